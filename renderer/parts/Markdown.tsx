import { lazy, Suspense } from "react";

// The reader of markdown is a quarter of the interface's code, and the first screen
// seldom has any.
const MarkdownText = lazy(async () => {
  const { MarkdownText } = await import("./MarkdownText.tsx");
  return { default: MarkdownText };
});

/** A short text of the assistant or of a document, formatted; plain until its reader is loaded. */
export function Markdown({ text }: { text: string }) {
  return (
    <Suspense fallback={<div className="markdown">{text}</div>}>
      <MarkdownText text={text} />
    </Suspense>
  );
}
