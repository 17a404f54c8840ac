// When the focused element disappears, such as a deleted row, a keyboard user would have to start
// again from the top of the page. So this moves the focus to what is now in that place: the same
// control in the next row, or else the nearest one.

interface Place {
  parent: Element;
  at: number;
}

/** Text fields aren't among them, since the next letters and the undo key would go there. */
const STOPS = [
  "button:not(:disabled)",
  "a[href]",
  "input:is([type=checkbox], [type=radio]):not(:disabled)",
  "[tabindex]:not(input, textarea, [contenteditable])",
]
  .map((stop) => `${stop}:not([tabindex="-1"])`)
  .join(", ");

/** Parts of the page that the focus doesn't leave. */
const REGIONS = "main, nav, aside.rail, [role=dialog], body";

/** The element that last had the focus, unless the user has left it on purpose. */
let focused: Element | null = null;

/** Call this before something takes the focus. It returns a function that gives the focus back. */
export function rememberFocus(): () => void {
  const { activeElement, body } = document;
  // A button is disabled while its action runs, so it has already lost the focus.
  const from = activeElement === body ? focused : activeElement;
  if (!from) return () => {};
  const places = placesOf(from);
  return () => {
    const isThere = from.isConnected && !from.matches(":disabled");
    const target = isThere ? from : stopNear(places, from);
    if (target instanceof HTMLElement) target.focus();
  };
}

export function keepFocus(): () => void {
  let places: Place[] = [];
  let byKeyboard = false;
  let isDisabled = false;

  const onFocusIn = ({ target }: FocusEvent) => {
    focused = target as Element;
    places = placesOf(focused);
    byKeyboard = focused.matches(":focus-visible");
    isDisabled = false;
  };
  // An element also loses the focus when it is removed or disabled. Only a moment later can this be
  // told from a user who has left it.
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
      const wasDisabled = isDisabled;
      isDisabled = focused.matches(":disabled");
      if (wasDisabled && !isDisabled && isLost && focused instanceof HTMLElement) focused.focus();
      return;
    }
    if (!isLost) return;
    const isScreenGone = byKeyboard && !places.some(({ parent }) => parent.isConnected);
    const next = isScreenGone ? firstStopOfNewScreen(focused) : stopNear(places, focused);
    // The replacement may appear a little later.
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
  while (child.parentElement && !child.matches(REGIONS)) {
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
        // In a tree, the focus goes to the row itself.
        stops.find((stop) => stop.matches("[role=treeitem]")) ??
        (control && stops.find((stop) => controlOf(stop) === control));
      // If the user presses Enter a second time, that must not delete the next thing.
      const next = same ?? stops.find((stop) => !stop.matches(".danger"));
      if (next) return next;
    }
  }
  return undefined;
}

/** The last class says what kind of control it is. The first one is the same for all buttons. */
function controlOf({ classList }: Element): string | null {
  return classList.item(classList.length - 1);
}

/** Used when another screen or workspace has replaced the one that had the focus. */
function firstStopOfNewScreen(gone: Element): HTMLElement | undefined {
  const region = document.querySelector(gone.closest("main") ? "main" : "nav");
  return region ? [...region.querySelectorAll(STOPS)].find(isStop) : undefined;
}

function isStop(element: Element): element is HTMLElement {
  return element.matches(STOPS) && element.checkVisibility() && !element.closest("[inert]");
}
