// Keeps scripts and the assistant from adding web pictures to notes. Everybody who opens such a
// note sends a request, and the picture's address may contain any text. A script can only add
// pictures from hosts that it may reach. Once the assistant has read text that may come from a
// stranger, it can't add any. The picture is replaced by a plain link.
//
// The whole text is compared with the earlier one, because an address can be put together in
// several writes. It isn't parsed, because the page and the editor each read notes in their own
// way. Everything that may be a picture counts as one, even in code, because a later write could
// turn it into a picture. If something can't be read with certainty, it is only accepted if it was
// there before. Changes that sync merges from two devices aren't checked here.

import { piecesOf } from "../../shared/long-addresses.ts";
import { NOTE_TYPE } from "../../shared/notes-order.ts";
import { PluginError } from "../lib/errors.ts";
import type { BodyWrite } from "./document-store.ts";

type IsAllowed = (url: URL) => boolean;

export function withoutWebPictures(write: BodyWrite, isAllowed: IsAllowed): string {
  // In all other texts, the screens show links in place of pictures.
  if (write.type !== NOTE_TYPE) return write.body;
  const before = write.bodyBefore();
  let text = write.body;
  const mayRequest = (address: string) => {
    const url = URL.parse(address);
    return url !== null && isAllowed(url);
  };
  const isHarmless = () => !bringsPicture({ ...write, body: text }, mayRequest);
  if (isHarmless()) return text;

  const known = new Set(before.match(PLAIN_PICTURES));
  text = text.replace(PLAIN_PICTURES, (picture) => {
    const address = matchAt(PLAIN_PICTURE, picture, 0)![1]!;
    const stays = known.has(picture) || /^data:/i.test(address) || mayRequest(address);
    return stays ? picture : `[${picture.slice(2).replace(/^\]/, `${address}]`)}`;
  });
  if (isHarmless()) return text;

  // Only the new text can have created the other kinds: pictures by reference, tags and diagrams.
  const start = commonLength(before, text);
  const rest = text.slice(start);
  const end = rest.length - commonEnd(before.slice(start), rest);
  text = text.slice(0, start).replace(/!$/, "") + asPlainText(rest.slice(0, end)) + rest.slice(end);
  if (isHarmless()) return text;
  throw new PluginError("nothing was written: together with the rest it would fetch a web picture");
}

function asPlainText(text: string): string {
  return text
    .replace(/!(?=\[|$)/g, "")
    .replace(/\]:/g, "] :")
    .replace(/<(?=[a-z!/?])/gi, "&lt;")
    .replace(/(`{3,}|~{3,})[^\n]*(?:mermaid|&)[^\n]*/gi, "$1text");
}

function commonLength(one: string, other: string): number {
  let at = 0;
  while (at < one.length && one[at] === other[at]) at++;
  return at;
}

function commonEnd(one: string, other: string): number {
  let length = 0;
  while (
    length < Math.min(one.length, other.length) &&
    one.at(-1 - length) === other.at(-1 - length)
  ) {
    length++;
  }
  return length;
}

function bringsPicture(write: BodyWrite, mayRequest: (address: string) => boolean): boolean {
  let known: Set<string> | undefined;
  for (const source of sourcesIn(write.body)) {
    if (staysHere(source)) continue;
    const isReadable = source.kind === "address" && PLAIN_HOST.test(source.text);
    if (isReadable && mayRequest(source.text)) continue;
    known ??= new Set(sourcesIn(write.bodyBefore()).map(({ kind, text }) => kind + text));
    if (!known.has(source.kind + source.text)) return true;
  }
  return false;
}

/** A part of a note that contains everything about one possible request. */
interface Source {
  text: string;
  kind: "address" | "unclear" | "harmless";
}

const PLAIN_HOST = /^https?:\/\/[\p{L}\d.:[\]-]+(?=[/?#]|$)/iu;

/** Whether the source is in the note itself or can't contain the name of a host. */
function staysHere({ text, kind }: Source): boolean {
  if (kind !== "address") return kind === "harmless";
  return /^data:/i.test(text) || !/[:&\\]|^[^!-~]*\/(?!\w)/.test(text);
}

function* sourcesIn(body: string): Generator<Source> {
  // A pasted picture has millions of letters. Only those near a "=" can matter.
  const note = piecesOf(body)
    .map((piece, at) => (at % 2 && !piece.slice(0, -2).includes("=") ? piece.slice(-20) : piece))
    .join("");
  // The parts may overlap, so their total length is limited.
  let lettersLeft = 4 * note.length + 100_000;
  for (const sources of [inMarkdown, inTags, inDiagrams]) {
    for (const source of sources(note)) {
      lettersLeft -= source.text.length;
      if (lettersLeft < 0) {
        yield { text: note, kind: "unclear" };
        return;
      }
      yield source;
    }
  }
}

/** A picture in which nothing can change where it ends, or where its address comes from. */
const PLAIN_PICTURE = /!\[[^[\]\\`<$\r\n]*\]\(([^\0- \x7f()<>\\|]*)(?: "[^"\\|\r\n]*")?\)/y;
const PLAIN_PICTURES = new RegExp(PLAIN_PICTURE, "g");
/** The address of a picture. On the next line, it may come after the marks of a quote. */
const DESTINATION = /[ \t\r\n>]*(?:<([^>\\\r\n]*)>|(<[^\r\n]*)|([^ \t\r\n]*))/y;

function* inMarkdown(note: string): Generator<Source> {
  // Any other picture may end at each link in the rest of its paragraph, or use any definition.
  let isOpen = false;
  let usesDefinitions = false;
  for (const { 0: mark, index } of note.matchAll(/!\[|\]\(|\n[ \t]*\r?\n/g)) {
    if (mark === "![") {
      const plain = matchAt(PLAIN_PICTURE, note, index);
      if (plain) yield { text: plain[1]!, kind: "address" };
      else isOpen = usesDefinitions = true;
    } else if (mark !== "](") isOpen = false;
    else if (isOpen) yield destinationAt(note, index + 2);
  }
  if (!usesDefinitions) return;
  for (const { index } of note.matchAll(/\]:/g)) yield destinationAt(note, index + 2);
}

function destinationAt(note: string, at: number): Source {
  const [, bracketed, tangled, bare] = matchAt(DESTINATION, note, at)!;
  return { text: bracketed ?? tangled ?? bare!, kind: tangled ? "unclear" : "address" };
}

/** Attributes that can cause a request: for pictures, colours of drawings and diagrams. */
const ATTRIBUTE =
  /(?<=[\s/"'>])(src(?:set)?|class(?:name)?|fill|stroke|marker-?[a-z]+)[\s>]*=[\s>]*/gi;
const VALUE = /"([^"]*)|'([^']*)|([^ \t\r\n>]*)/y;
const COULD_NAME_FILE = /url\((?!#)|[\\&\r\n]/i;

function* inTags(note: string): Generator<Source> {
  const firstTag = note.search(/<(?:img|image|source|svg|code)/i);
  if (firstTag < 0) return;
  for (const { 0: start, 1: written, index } of note.matchAll(ATTRIBUTE)) {
    if (index < firstTag) continue;
    const name = written!.toLowerCase();
    const text = matchAt(VALUE, note, index + start.length)!
      .slice(1)
      .join("");
    if (name === "src" && !/[\r\n]/.test(text)) yield { text, kind: "address" };
    else if (name.startsWith("class") && NAMES_DIAGRAM.test(text)) {
      yield { text: note.slice(index), kind: "unclear" };
    } else {
      const couldFetch = name.startsWith("src") || COULD_NAME_FILE.test(text);
      yield { text, kind: couldFetch ? "unclear" : "harmless" };
    }
  }
}

/** Entities can stand for the letters of any name, so they count as well. */
const NAMES_DIAGRAM = /mermaid|&/i;

/** These only look like escapes and tags, but are harmless. */
const BREAKS_AND_COLOURS = /(?<=[^\s/>])\\n|<br ?\/?>|(?<=(?:fill|stroke|color):)#[\da-f]+;/gi;
/** The start of an address; escapes that could spell one; comments and tags that could cut one. */
const COULD_NAME_HOST =
  /\/[\s>]*\/|h[\s>]*t[\s>]*t[\s>]*p[\s>s]*:|\\|&#|[&#]\w+;|\ufb02\xb0|%%|(?<!<)<[a-z!?/]/i;

/** Diagrams can cause requests in many ways, but never without an address. */
function* inDiagrams(note: string): Generator<Source> {
  const lines = `${note.replace(/\r\n?/g, "\n")}\n`;
  for (const { 0: line, 1: fence, index } of lines.matchAll(/(`{3,}|~{3,})[^\n]*/g)) {
    if (!NAMES_DIAGRAM.test(line)) continue;
    const before = lines.slice(lines.lastIndexOf("\n", index) + 1, index);
    // Only the same fence at the same depth is sure to end a diagram.
    const closing = `\n${before.replace(/[^\t>]/g, " ")}${fence}\n`;
    const end = before.includes("[") ? -1 : lines.indexOf(closing, index);
    const text = lines.slice(index + line.length, end < 0 ? undefined : end);
    const couldFetch = COULD_NAME_HOST.test(text.replace(BREAKS_AND_COLOURS, ""));
    yield { text, kind: couldFetch ? "unclear" : "harmless" };
  }
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}
