import { lazy, Suspense } from "react";

// Loaded later: the markdown parser is a quarter of the interface's code, and the first screen
// rarely needs it.
const MarkdownText = lazy(async () => {
  const { MarkdownText } = await import("./MarkdownText.tsx");
  return { default: MarkdownText };
});

/**
 * A short formatted text from the assistant or a document. It is plain until the parser has loaded.
 */
export function Markdown({ text }: { text: string }) {
  return (
    <Suspense fallback={<div className="markdown">{text}</div>}>
      <MarkdownText text={text} />
    </Suspense>
  );
}
