import type { ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";

/** A component drawn inside an element that the editor owns. */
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
    // The editor may be going together with the screen that React is just taking down.
    setTimeout(() => this.#root.unmount());
  }
}
