// Shows a part of the interface with a fake bridge, in a page without layout.

import { act, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { leftovers } from "../leftovers.ts";
import { createFakeBridge, type FakeBridge } from "./fake-bridge.ts";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// These don't exist in jsdom. They do nothing, because the tests look at content and not at sizes.
globalThis.ResizeObserver ??= class {
  observe() {}
  unobserve() {}
  disconnect() {}
};
Element.prototype.scrollTo ??= () => {};
Element.prototype.scrollIntoView ??= () => {};
Element.prototype.checkVisibility ??= () => true;

export interface Page {
  bridge: FakeBridge;
  root: HTMLElement;
  text: () => string;
  /** The button or field with this accessible name or text. */
  button: (name: string) => HTMLButtonElement;
  click: (name: string) => Promise<void>;
  type: (selector: string, text: string) => Promise<void>;
  /** Makes a change and waits until the page has been drawn again. */
  settle: (change?: () => unknown) => Promise<void>;
  unmount: () => Promise<void>;
}

/** The visible text, without what is only there for copying. */
function seenText(element: Element): string {
  const copy = element.cloneNode(true) as Element;
  for (const hidden of copy.querySelectorAll("[hidden]")) hidden.remove();
  return copy.textContent.trim();
}

export async function mountPage(
  element: ReactNode,
  bridge: FakeBridge = createFakeBridge(),
): Promise<Page> {
  globalThis.assistant = bridge.api;
  const root = document.createElement("div");
  document.body.replaceChildren(root);
  const react = createRoot(root);
  // If a screen weren't removed, its timers would go on after its page is gone.
  leftovers.push(() => act(async () => react.unmount()));

  const settle: Page["settle"] = (change) =>
    act(async () => {
      await change?.();
      // Requests are answered after a few turns of the event loop.
      for (let turn = 0; turn < 5; turn++) await new Promise((done) => setTimeout(done));
    });
  const button = (name: string) => {
    const all = [...document.querySelectorAll("button")];
    const found = all.find(
      (each) => each.getAttribute("aria-label") === name || seenText(each) === name,
    );
    if (!found)
      throw new Error(`no button "${name}" among: ${all.map((b) => b.textContent).join(" | ")}`);
    return found;
  };

  await settle(() => react.render(element));
  return {
    bridge,
    root,
    text: () => document.body.textContent,
    button,
    click: (name) => settle(() => button(name).click()),
    type: (selector, text) =>
      settle(() => {
        const field = document.querySelector<HTMLInputElement | HTMLTextAreaElement>(selector)!;
        // React only notices a change that is made with the original setter.
        Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value")!.set!.call(
          field,
          text,
        );
        field.dispatchEvent(new Event("input", { bubbles: true }));
      }),
    settle,
    unmount: () => settle(() => react.unmount()),
  };
}

/** An answer that waits until the test gives it. */
export function held<Value>() {
  return Promise.withResolvers<Value>();
}
