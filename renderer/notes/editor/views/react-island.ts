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
    // React may be removing the whole screen at this moment, and then this can't be done at once.
    setTimeout(() => this.#root.unmount());
  }
}
