// The readable text of web pages. They may be very large and broken, so each step reads the text
// only once.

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

// Tags that occur inside a sentence. All others separate words.
const INLINE_TAG =
  /^<\/?(?:a|abbr|b|cite|code|del|em|font|i|ins|kbd|label|mark|q|s|small|span|strong|sub|sup|time|u|wbr)[\s/>]/i;

/** Unknown entities stay as they are. */
export function decodeEntities(text: string): string {
  const named = NAMED.reduce((result, [entity, sign]) => result.replaceAll(entity, sign), text);
  return named.replace(/&#(\d+);/g, (entity, digits: string) => {
    const code = Number(digits);
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : entity;
  });
}

/** Words that a tag has separated stay separated. */
export function removeTags(html: string): string {
  const lastEnd = html.lastIndexOf(">") + 1;
  const text = html
    .slice(0, lastEnd)
    .replace(/<[^>]*>/g, (tag) => (INLINE_TAG.test(tag) ? "" : " "));
  return text + html.slice(lastEnd);
}

export function stripTags(html: string): string {
  return decodeEntities(removeTags(html)).replace(/\s+/g, " ").trim();
}

/** Only this much of a page's source is read. It has far more text than anybody is shown. */
const MAX_MARKUP = 1_000_000;

export function pageToText(html: string): string {
  return stripTags(withoutUnread(html).slice(0, MAX_MARKUP));
}

export function pageTitle(html: string): string | undefined {
  // The title ends at the next tag. Otherwise a page full of opening tags would be searched to its
  // end for each of them.
  const start = /<title(?:\s[^<>]*)?>/i.exec(html);
  if (!start) return undefined;
  const rest = html.slice(start.index + start[0].length);
  const end = rest.search(/<\/title/i);
  return stripTags(end < 0 ? "" : rest.slice(0, end)) || undefined;
}

/** If a script, style or comment never ends, the rest of the page goes with it. */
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

/** Many older pages aren't in UTF-8 and would lose their umlauts. */
export function decodePage(bytes: ArrayBuffer, headers: Headers): string {
  const beginning = new TextDecoder("latin1").decode(bytes.slice(0, 1024));
  const declaration = `${headers.get("content-type")} ${beginning}`;
  const [, charset = "utf-8"] = /charset\s*=\s*["']?([\w-]+)/i.exec(declaration) ?? [];
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    // The page names an encoding that doesn't exist.
    return new TextDecoder().decode(bytes);
  }
}
