import { useEffect, useRef } from "react";
import { TOUR_DONE } from "../../shared/tour.ts";
import { isDark } from "../lib/appearance.ts";
import { rememberFocus } from "../lib/keep-focus.ts";
import { closeTour, greetWithTour, useTour } from "../lib/tour.ts";

/** Shows the tips page in a frame over the application. */
export function TourHost() {
  const { open, first } = useTour();
  const frame = useRef<HTMLIFrameElement>(null);

  useEffect(greetWithTour, []);
  useEffect(() => {
    if (!open) return;
    const restoreFocus = rememberFocus();
    // The frame handles Escape itself, but only after it has loaded.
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
      restoreFocus();
    };
  }, [open]);

  if (!open) return null;

  // The frame can find out the system's colours, but not those chosen for the application.
  const query = new URLSearchParams({ first: first ? "1" : "0", dark: isDark() ? "1" : "0" });
  return (
    <div className="tour">
      <iframe
        ref={frame}
        aria-label="Tips"
        src={`./tour.html?${query}`}
        // With other permissions, the frame could reach the host through its parent window.
        sandbox="allow-scripts"
        onLoad={() => frame.current?.focus()}
      />
    </div>
  );
}
