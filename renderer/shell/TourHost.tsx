import { useEffect, useRef } from "react";
import { TOUR_DONE } from "../../shared/tour.ts";
import { getTheme } from "../lib/appearance.ts";
import { wayBack } from "../lib/keep-focus.ts";
import { closeTour, greetWithTour, useTour } from "../lib/tour.ts";

/** The tips page in a frame over the application, while the tour is open. */
export function TourHost() {
  const { open, first } = useTour();
  const frame = useRef<HTMLIFrameElement>(null);

  useEffect(greetWithTour, []);
  useEffect(() => {
    if (!open) return;
    const goBack = wayBack();
    // The frame hears it by itself, but only once it is there.
    const onKeyDown = ({ key }: KeyboardEvent) => {
      if (key === "Escape") closeTour();
    };
    const onMessage = (event: MessageEvent<{ type?: unknown } | null>) => {
      if (event.source !== frame.current?.contentWindow) return;
      if (event.data?.type === TOUR_DONE) closeTour();
    };
    window.addEventListener("message", onMessage);
    window.addEventListener("keydown", onKeyDown);
    return () => {
      window.removeEventListener("keydown", onKeyDown);
      window.removeEventListener("message", onMessage);
      goBack();
    };
  }, [open]);

  if (!open) return null;

  // The frame knows the system's colours, but not those chosen for this window.
  const isDark = getTheme() !== "paper" || matchMedia("(prefers-color-scheme: dark)").matches;
  const query = new URLSearchParams({ first: first ? "1" : "0", dark: isDark ? "1" : "0" });
  return (
    <div className="tour">
      <iframe
        ref={frame}
        title="Tips"
        src={`./tour.html?${query}`}
        // Without this the frame could reach the bridge through its parent.
        sandbox="allow-scripts"
        onLoad={() => frame.current?.focus()}
      />
    </div>
  );
}
