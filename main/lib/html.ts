// The readable text of a web page. Pages are as large and as broken as their makers
// like, so each step passes over the text once: a page can't make one take long.

const NAMED: [string, string][] = [
  ["&#x27;", "'"],
  ["&#39;", "'"],
  ["&#x2F;", "/"],
  ["&#47;", "/"],
  ["&amp;", "&"],
  ["&lt;", "<"],
  ["&gt;", ">"],
  ["&quot;", '"'],
  ["&nbsp;", " "],
];

// Tags within a word or sentence; all others part words.
const INLINE_TAG =
  /^<\/?(?:a|abbr|b|cite|code|del|em|font|i|ins|kbd|label|mark|q|s|small|span|strong|sub|sup|time|u|wbr)[\s/>]/i;

/** Entities that it doesn't know stay as written. */
export function decodeEntities(text: string): string {
  const named = NAMED.reduce((result, [entity, sign]) => result.replaceAll(entity, sign), text);
  return named.replace(/&#(\d+);/g, (entity, digits: string) => {
    const code = Number(digits);
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : entity;
  });
}

/** Takes tags out and leaves the words apart that they kept apart. */
export function removeTags(html: string): string {
  const lastEnd = html.lastIndexOf(">") + 1;
  const text = html
    .slice(0, lastEnd)
    .replace(/<[^>]*>/g, (tag) => (INLINE_TAG.test(tag) ? "" : " "));
  return text + html.slice(lastEnd);
}

/** A piece of a page as one line of text. */
export function stripTags(html: string): string {
  return decodeEntities(removeTags(html)).replace(/\s+/g, " ").trim();
}

/** Of a page's markup; what follows is left out. Its text is far more than anybody is shown. */
const MOST_MARKUP = 1_000_000;

export function pageToText(html: string): string {
  return stripTags(withoutUnread(html).slice(0, MOST_MARKUP));
}

/** Undefined when the page names none. */
export function pageTitle(html: string): string | undefined {
  // Up to the next tag at most: a page of nothing but openings would be read once for each.
  const start = /<title(?:\s[^<>]*)?>/i.exec(html);
  if (!start) return undefined;
  const rest = html.slice(start.index + start[0].length);
  const end = rest.search(/<\/title/i);
  return stripTags(end < 0 ? "" : rest.slice(0, end)) || undefined;
}

/** Without scripts, styles and comments; one that never ends takes the rest with it. */
function withoutUnread(html: string): string {
  const start = /<(script|style)(?=[\s/>])|<!--/gi;
  const pieces: string[] = [];
  let at = 0;
  for (let opening = start.exec(html); opening; opening = start.exec(html)) {
    pieces.push(html.slice(at, opening.index));
    const closing = opening[1] ? new RegExp(`</${opening[1]}`, "gi") : /--(?=>)/g;
    closing.lastIndex = start.lastIndex;
    const end = closing.exec(html) ? html.indexOf(">", closing.lastIndex) : -1;
    if (end < 0) return pieces.join(" ");
    at = start.lastIndex = end + 1;
  }
  pieces.push(html.slice(at));
  return pieces.join(" ");
}

/** Many older pages are not in UTF-8, and say so; read as such, they lose every umlaut. */
export function decodePage(bytes: ArrayBuffer, headers: Headers): string {
  const beginning = new TextDecoder("latin1").decode(bytes.slice(0, 1024));
  const said = `${headers.get("content-type")} ${beginning}`;
  const [, charset = "utf-8"] = /charset\s*=\s*["']?([\w-]+)/i.exec(said) ?? [];
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    // No such encoding.
    return new TextDecoder().decode(bytes);
  }
}
