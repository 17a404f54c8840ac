import type { ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";

/** Draws a React component inside an element that belongs to the editor. */
export class ReactIsland {
  readonly dom: HTMLElement;
  readonly #root: Root;

  constructor(dom: HTMLElement) {
    this.dom = dom;
    this.#root = createRoot(dom);
  }

  render(content: ReactNode): void {
    this.#root.render(content);
  }

  remove(): void {
    this.dom.remove();
    // React may be drawing at this moment, and can't unmount anything until it has finished.
    setTimeout(() => this.#root.unmount());
  }
}
