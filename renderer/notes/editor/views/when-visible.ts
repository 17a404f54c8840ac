const waiting = new WeakMap<Element, () => void>();
let observer: IntersectionObserver | undefined;

/** Does some work once, when the element is nearly visible, unless it is cancelled before. */
export function whenVisible(element: Element, work: () => void): () => void {
  if (typeof IntersectionObserver === "undefined") {
    work();
    return () => {};
  }
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue;
        observer?.unobserve(target);
        waiting.get(target)?.();
      }
    },
    { rootMargin: "400px" },
  );
  waiting.set(element, work);
  observer.observe(element);
  return () => observer?.unobserve(element);
}
