import { useEffect, useState, type MouseEvent, type PointerEvent } from "react";
import { errorText } from "../../lib/error-text.ts";
import { drawDiagram, drawnDiagram, intrinsicWidth, useThemeEpoch } from "./diagrams.ts";
import { openLink } from "./links.ts";

/** The widths that the user has chosen for diagrams, by the text of the diagram. */
const sizeCache = new Map<string, number>();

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

  // An error from an earlier text doesn't count for the present one.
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
  // The width that the user has chosen with the corner, even if there is less space now.
  const width = Number.parseFloat(currentTarget.style.width);
  if (width) sizeCache.set(code, width);
}

/** A link in a diagram would open in the application's own window and replace it. */
function followLink(event: MouseEvent): void {
  const link = (event.target as Element).closest("a");
  if (!link) return;
  event.preventDefault();
  openLink(link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "");
}
