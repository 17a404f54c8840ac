// Short formatted texts. They aren't trusted: HTML is shown as text, links can't run anything, and
// pictures are only named, because loading one could send the user's data to somebody.

import { memo, type ComponentProps } from "react";
import ReactMarkdown, { type Components } from "react-markdown";
import remarkGfm from "remark-gfm";
import { withoutData } from "../../shared/long-addresses.ts";
import { remarkItemDays } from "../notes/item-days.ts";
import { isTooDeep } from "../notes/nesting.ts";

const PLUGINS = [remarkGfm, () => remarkItemDays];

const COMPONENTS: Components = {
  a: ({ node: _, href, children }) => {
    if (!href || !/^(https?:|mailto:)/i.test(href)) return <span>{children}</span>;
    return (
      // A page may have told the assistant to add something private to the address.
      <a href={href} title={href} target="_blank" rel="noreferrer noopener">
        {children}
      </a>
    );
  },
  img: ({ node: _, src, alt }) => {
    const address = typeof src === "string" && /^https?:/i.test(src) ? src : undefined;
    const label = alt || "Picture";
    if (!address) return <span>{label}</span>;
    return (
      <a href={address} title={address} target="_blank" rel="noreferrer noopener">
        {label}
      </a>
    );
  },
  table: ({ node: _, ...rest }: ComponentProps<"table"> & { node?: unknown }) => (
    <div className="markdown-table">
      <table {...rest} />
    </div>
  ),
};

export const MarkdownText = memo(function MarkdownText({ text }: { text: string }) {
  // Models sometimes repeat one character endlessly.
  if (isTooDeep(withoutData(text))) return <div className="markdown as-written">{text}</div>;
  return (
    <div className="markdown">
      <ReactMarkdown remarkPlugins={PLUGINS} components={COMPONENTS}>
        {text}
      </ReactMarkdown>
    </div>
  );
});
