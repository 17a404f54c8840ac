import { Component, type ReactNode } from "react";
import { errorText } from "../lib/error-text.ts";
import { ErrorBanner } from "./Notice.tsx";

interface BoundaryState {
  failure: string | null;
}

/** Keeps a fault in one part of the window from blanking all of it. */
export class Boundary extends Component<{ children: ReactNode }, BoundaryState> {
  override state: BoundaryState = { failure: null };

  static getDerivedStateFromError(failure: unknown): BoundaryState {
    return { failure: errorText(failure) };
  }

  override render(): ReactNode {
    const { failure } = this.state;
    if (failure === null) return this.props.children;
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
