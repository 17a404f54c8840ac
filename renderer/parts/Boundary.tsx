import { Component, type ReactNode } from "react";
import { errorText } from "../lib/error-text.ts";
import { ErrorBanner } from "./Notice.tsx";

interface BoundaryProps {
  children: ReactNode;
  /** Shown in place of what failed. Without it, a message says that it failed. */
  instead?: ReactNode;
  /** The data that the children show. After a failure, they are drawn again when it changes. */
  of?: unknown;
}

interface BoundaryState {
  failure: string | null;
}

/** If one part of the window fails, the rest stays usable. */
export class Boundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = { failure: null };

  static getDerivedStateFromError(failure: unknown): BoundaryState {
    return { failure: errorText(failure) };
  }

  override componentDidUpdate({ of }: BoundaryProps): void {
    if (this.state.failure !== null && of !== this.props.of) this.setState({ failure: null });
  }

  override render(): ReactNode {
    const { failure } = this.state;
    if (failure === null) return this.props.children;
    if (this.props.instead !== undefined) return this.props.instead;
    return (
      <div className="boundary">
        <ErrorBanner
          message={`This part of the window failed: ${failure}`}
          // Code that couldn't be loaded is only requested again when the page reloads.
          onRetry={() => location.reload()}
        />
      </div>
    );
  }
}
