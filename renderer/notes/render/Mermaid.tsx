import { useEffect, useState, type MouseEvent, type PointerEvent } from "react";
import { errorText } from "../../lib/error-text.ts";
import { drawDiagram, drawnDiagram, intrinsicWidth, useThemeEpoch } from "./diagrams.ts";
import { openLink } from "./links.ts";

/** Widths that the user gave to diagrams, by their text. */
const sizeCache = new Map<string, number>();

/** A diagram drawn from its text. */
export function Mermaid({ code }: { code: string }) {
  const epoch = useThemeEpoch();
  const [svg, setSvg] = useState(() => drawnDiagram(code));
  const [failure, setFailure] = useState<{ code: string; epoch: number; message: string }>();

  useEffect(() => {
    let current = true;
    drawDiagram(code).then(
      (drawn) => {
        if (!current) return;
        setSvg(drawn);
        setFailure(undefined);
      },
      (error: unknown) => {
        if (current) setFailure({ code, epoch, message: errorText(error) });
      },
    );
    return () => {
      current = false;
    };
  }, [code, epoch]);

  // The failure of an earlier text says nothing of this one.
  if (failure?.code === code && failure.epoch === epoch) {
    return (
      <div className="mermaid-error" role="img" aria-label="Diagram failed to render">
        <div className="mermaid-error-title">Diagram error</div>
        <div>{failure.message}</div>
        <pre className="mermaid-error-src">{code}</pre>
      </div>
    );
  }
  if (svg === undefined) return <div className="mermaid-loading">Rendering diagram…</div>;

  return (
    <div
      className="mermaid"
      style={{ width: sizeCache.get(code) ?? intrinsicWidth(svg) }}
      onPointerUp={(event) => rememberWidth(code, event)}
      onClick={followLink}
      dangerouslySetInnerHTML={{ __html: svg }}
    />
  );
}

function rememberWidth(code: string, { currentTarget }: PointerEvent<HTMLElement>): void {
  // What the corner was dragged to, which is wider than the box while there is no room.
  const width = Number.parseFloat(currentTarget.style.width);
  if (width) sizeCache.set(code, width);
}

/** Links of a drawing name no window of their own, and would replace the application. */
function followLink(event: MouseEvent): void {
  const link = (event.target as Element).closest("a");
  if (!link) return;
  event.preventDefault();
  openLink(link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "");
}
