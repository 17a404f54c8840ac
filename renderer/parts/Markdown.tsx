import { Suspense } from "react";
import { later } from "./later.tsx";

// The markdown parser is a quarter of the interface's code, and the first screen rarely needs it.
const MarkdownText = later(async () => (await import("./MarkdownText.tsx")).MarkdownText);

/** A short formatted text. It is plain until the parser has loaded. */
export function Markdown({ text }: { text: string }) {
  return (
    <Suspense fallback={<div className="markdown">{text}</div>}>
      <MarkdownText text={text} />
    </Suspense>
  );
}
