import { Component, type ReactNode } from "react";
import { errorText } from "../lib/error-text.ts";
import { ErrorBanner } from "./Notice.tsx";

interface BoundaryProps {
  children: ReactNode;
  /** Shown in place of what failed; else a banner says that it did. */
  instead?: ReactNode;
  /** What the children show: they are tried again when it is another. */
  of?: unknown;
}

interface BoundaryState {
  failure: string | null;
}

/** Keeps a fault in one part of the window from blanking all of it. */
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
          // Code that could not be loaded is only asked for again by a new page.
          onRetry={() => location.reload()}
        />
      </div>
    );
  }
}
