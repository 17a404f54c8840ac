// When what has the focus goes (a row that was deleted, a form that was closed), the browser
// drops the focus, and somebody at the keyboard starts again from the top of the page. So it is
// given to what took the place: the same control of the next row, or the nearest one.

interface Place {
  parent: Element;
  /** Among the parent's children. */
  at: number;
}

/** Never a text field: what is typed next, and the undo key, would go there. */
const STOPS = [
  "button:not(:disabled)",
  "a[href]",
  "input:is([type=checkbox], [type=radio]):not(:disabled)",
  "[tabindex]:not(input, textarea, [contenteditable])",
]
  .map((stop) => `${stop}:not([tabindex="-1"])`)
  .join(", ");

/** A screen of its own: the focus stays within. */
const ROOMS = "main, nav, aside.rail, [role=dialog], body";

/** What had it last, unless it was left on purpose. */
let focused: Element | null = null;

/** To be asked for before something else takes the focus. */
export function wayBack(): () => void {
  const { activeElement, body } = document;
  // A button that works is off meanwhile, and has lost the focus.
  const from = activeElement === body ? focused : activeElement;
  if (!from) return () => {};
  const places = placesOf(from);
  return () => {
    const isThere = from.isConnected && !from.matches(":disabled");
    const back = isThere ? from : stopNear(places, from);
    if (back instanceof HTMLElement) back.focus();
  };
}

/** Returns the way to stop it. */
export function keepFocus(): () => void {
  let places: Place[] = [];
  let byKeyboard = false;
  let isOff = false;

  const onFocusIn = ({ target }: FocusEvent) => {
    focused = target as Element;
    places = placesOf(focused);
    byKeyboard = focused.matches(":focus-visible");
    isOff = false;
  };
  // One that is removed, on its way out or off for a while loses the focus too. By the next task that is told
  // from one that was left.
  const onFocusOut = ({ target }: FocusEvent) => {
    setTimeout(() => {
      if (focused !== target || focused === document.activeElement) return;
      if (focused?.isConnected && !focused.closest("[inert], :disabled")) focused = null;
    });
  };
  const observer = new MutationObserver(() => {
    if (!focused) return;
    const isLost = document.activeElement === document.body;
    if (focused.isConnected) {
      const wasOff = isOff;
      isOff = focused.matches(":disabled");
      if (wasOff && !isOff && isLost && focused instanceof HTMLElement) focused.focus();
      return;
    }
    if (!isLost) return;
    const isScreenGone = byKeyboard && !places.some(({ parent }) => parent.isConnected);
    const next = isScreenGone ? firstStopInstead(focused) : stopNear(places, focused);
    // What takes the place may still be on its way.
    if (!next) return;
    focused = null;
    next.focus();
  });
  document.addEventListener("focusin", onFocusIn);
  document.addEventListener("focusout", onFocusOut);
  observer.observe(document.body, {
    childList: true,
    subtree: true,
    attributeFilter: ["disabled"],
  });
  return () => {
    document.removeEventListener("focusin", onFocusIn);
    document.removeEventListener("focusout", onFocusOut);
    observer.disconnect();
  };
}

function placesOf(element: Element): Place[] {
  const places: Place[] = [];
  let child = element;
  while (child.parentElement && !child.matches(ROOMS)) {
    const parent = child.parentElement;
    places.push({ parent, at: Array.prototype.indexOf.call(parent.children, child) });
    child = parent;
  }
  return places;
}

function stopNear(places: readonly Place[], gone: Element): HTMLElement | undefined {
  const control = controlOf(gone);
  for (const { parent, at } of places) {
    if (!parent.isConnected) continue;
    const children = [...parent.children];
    for (const child of [...children.slice(at), ...children.slice(0, at).reverse()]) {
      const stops = [child, ...child.querySelectorAll(STOPS)].filter(isStop);
      const same =
        // Where the next one is chosen.
        stops.find((stop) => stop.matches("[role=treeitem]")) ??
        (control && stops.find((stop) => controlOf(stop) === control));
      // A second press of Enter must not undo what the first has done.
      const next = same ?? stops.find((stop) => !stop.matches(".danger"));
      if (next) return next;
    }
  }
  return undefined;
}

/** Its last class tells one kind of control from another; all buttons share the first. */
function controlOf({ classList }: Element): string | null {
  return classList.item(classList.length - 1);
}

/** Another screen, or another workspace, has taken the place of the one it was on. */
function firstStopInstead(gone: Element): HTMLElement | undefined {
  const room = document.querySelector(gone.closest("main") ? "main" : "nav");
  return room ? [...room.querySelectorAll(STOPS)].find(isStop) : undefined;
}

function isStop(element: Element): element is HTMLElement {
  return element.matches(STOPS) && element.checkVisibility() && !element.closest("[inert]");
}
