// Shows a note as a formatted page. Everything that the user wrote goes through the sanitiser. The
// code that draws formulas and colours code comes after it and is trusted.

import "katex/dist/katex.min.css";
import {
  createContext,
  memo,
  useContext,
  useEffect,
  useRef,
  useState,
  type ComponentProps,
} from "react";
import ReactMarkdown, { type Components, type ExtraProps, type Options } from "react-markdown";
import rehypeHighlight from "rehype-highlight";
import rehypeKatex from "rehype-katex";
import rehypeRaw from "rehype-raw";
import remarkGfm from "remark-gfm";
import { remarkCellPipes, remarkSoftBreak, remarkTaskMarkers } from "../markdown-kit.ts";
import { remarkNoteMath } from "../note-math.ts";
import { whenVisible } from "../editor/views/when-visible.ts";
import { Boundary } from "../../parts/Boundary.tsx";
import { Notice } from "../../parts/Notice.tsx";
import { remarkItemDays } from "../item-days.ts";
import { isTooDeep } from "../nesting.ts";
import { inPortions } from "../portions.ts";
import "../note-page.css";
import { CodeBlock } from "./CodeBlock.tsx";
import { isOpenable } from "./links.ts";
import { Mermaid } from "./Mermaid.tsx";
import { splitPage, type PagePiece } from "./page-pieces.ts";
import { blockStarts } from "./page-place.ts";
import {
  codeOf,
  rehypeCodeLanguage,
  rehypeFootnoteList,
  rehypeMathBlock,
  rehypePortions,
  rehypeSanitizeNote,
  remarkCallouts,
  remarkFootnoteNumbers,
  remarkWikiLink,
  textOf,
} from "./page-steps.ts";
import { ReducedMotionImage } from "./ReducedMotionImage.tsx";

const REMARK: Options["remarkPlugins"] = [
  remarkGfm,
  remarkNoteMath,
  () => remarkCellPipes,
  () => remarkTaskMarkers,
  () => remarkItemDays,
  remarkCallouts,
  remarkWikiLink,
  () => remarkSoftBreak,
];

const REHYPE: Options["rehypePlugins"] = [
  rehypeRaw,
  rehypeSanitizeNote,
  rehypeMathBlock,
  [rehypeKatex, { strict: false }],
  rehypeCodeLanguage,
  [rehypeHighlight, { detect: true, plainText: ["mermaid"] }],
  rehypePortions,
];

const STEPS = {
  all: { remarkPlugins: REMARK, rehypePlugins: REHYPE },
  numbers: { remarkPlugins: [...REMARK, remarkFootnoteNumbers], rehypePlugins: REHYPE },
  list: { remarkPlugins: REMARK, rehypePlugins: [rehypeFootnoteList, ...REHYPE] },
} satisfies Record<string, Options>;

type Drawn<Tag extends keyof React.JSX.IntrinsicElements> = ComponentProps<Tag> & ExtraProps;

const OpenWikiLink = createContext<((target: string) => void) | undefined>(undefined);

/** Where the text of a piece begins in the note. */
const PieceStart = createContext(0);

/** Makes a component for this tag that also notes where its text begins in the note. */
const placed = (Tag: "h1" | "h2" | "h3" | "h4" | "h5" | "h6" | "p" | "li") =>
  function Placed({
    node,
    className,
    value,
    children,
  }: Pick<Drawn<"li">, "node" | "className" | "value" | "children">) {
    const start = useContext(PieceStart);
    const offset = node?.position?.start.offset;
    const place = (block: Element | null) => {
      if (block && offset !== undefined) blockStarts.set(block, start + offset);
    };
    return (
      <Tag ref={place} className={className} {...(value && { value })}>
        {children}
      </Tag>
    );
  };

const COMPONENTS: Components = {
  h1: placed("h1"),
  h2: placed("h2"),
  h3: placed("h3"),
  h4: placed("h4"),
  h5: placed("h5"),
  h6: placed("h6"),
  p: placed("p"),
  li: placed("li"),
  table: ({ children }) => <table>{children}</table>,
  pre: Preformatted,
  a: NoteLink,
  img: ({ node: _, ...image }) => <ReducedMotionImage {...image} />,
};

interface NoteMarkdownProps {
  text: string;
  /** Pass the same function each time, because a new one draws the whole page again. */
  onOpenWikiLink?: (target: string) => void;
}

export const NO_PAGE = "This note can't be shown as a page, so you see how it is written.";

export const NoteMarkdown = memo(function NoteMarkdown({
  text,
  onOpenWikiLink,
}: NoteMarkdownProps) {
  const asWritten = (
    <>
      <Notice text={NO_PAGE} />
      <pre className="note-as-written">
        {inPortions(text).map((portion, index) => (
          <span key={index} className="portion">
            {portion}
          </span>
        ))}
      </pre>
    </>
  );
  if (isTooDeep(text)) return asWritten;
  return (
    <Boundary of={text} instead={asWritten}>
      <OpenWikiLink value={onOpenWikiLink}>
        <div className="zuravu">
          {splitPage(text).map(({ start, ...piece }, index) => (
            <PieceStart key={index} value={start}>
              {index === 0 ? <NotePage {...piece} /> : <LaterPage {...piece} />}
            </PieceStart>
          ))}
        </div>
      </OpenWikiLink>
    </Boundary>
  );
});

export const NotePage = memo(function NotePage({ text, footnotes, goesOn }: PagePiece) {
  const { remarkPlugins, rehypePlugins } = STEPS[footnotes ?? "all"];
  const page = (
    <ReactMarkdown
      remarkPlugins={remarkPlugins}
      rehypePlugins={rehypePlugins}
      // The sanitiser already adds a prefix to all ids.
      remarkRehypeOptions={{ clobberPrefix: "" }}
      components={COMPONENTS}
      // The addresses have already been checked.
      urlTransform={(address) => address}
    >
      {text}
    </ReactMarkdown>
  );
  return goesOn ? <div className="list-goes-on">{page}</div> : page;
});

/** Drawn only when the user scrolls near it. Until then it has about the height it will need. */
function LaterPage(piece: PagePiece) {
  const [isNear, setIsNear] = useState(false);
  const start = useContext(PieceStart);
  const room = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isNear || !room.current) return;
    blockStarts.set(room.current, start);
    return whenVisible(room.current, () => setIsNear(true));
  }, [isNear, start]);
  if (isNear) return <NotePage {...piece} />;
  const lines = piece.text.split("\n").length;
  return <div ref={room} style={{ height: Math.max(piece.text.length / 3, lines * 24) }} />;
}

function Preformatted({ node, children }: Drawn<"pre">) {
  const language = node?.properties.dataLanguage;
  const code = node && codeOf(node);
  const text = code ? textOf(code) : "";
  // Without the last line break it is the live editor's text, and so has the same width.
  if (language === "mermaid") return <Mermaid code={text.replace(/\n$/, "")} />;
  return (
    <CodeBlock language={typeof language === "string" ? language : undefined} code={text}>
      {children}
    </CodeBlock>
  );
}

function NoteLink({ node: _, className, href, title, children, ...rest }: Drawn<"a">) {
  const openWikiLink = useContext(OpenWikiLink);
  if (className?.includes("wikilink")) {
    return (
      <button type="button" className="wikilink" onClick={() => openWikiLink?.(title ?? "")}>
        {children}
      </button>
    );
  }
  // Without an address a link can't open anything, whichever key is pressed with the click.
  const address = href && isOpenable(href) ? href : undefined;
  return (
    <a {...rest} href={address} title={title} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}
