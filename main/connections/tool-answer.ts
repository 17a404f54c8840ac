// Converts the answer of a tool server. It has blocks (texts, links, files, pictures) and perhaps
// structured data, which many servers repeat as a text.

import { isDeepStrictEqual } from "node:util";
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js";
import type { Attachment } from "../../shared/agent.ts";
import { ToolAnswer } from "../../shared/tool-answer.ts";
import { parseJson } from "../../shared/json.ts";

type Block = CallToolResult["content"][number];

/** The image types that models accept. */
const PICTURES = /^image\/(png|jpeg|gif|webp)$/;

/** Structured data isn't turned into text, because the calendar reads it too. */
export function answerOf({ content, structuredContent: data }: CallToolResult): unknown {
  const pictures = content.flatMap((block) => pictureIn(block) ?? []);
  const text = textOf(
    content.filter(
      (block) => !data || block.type !== "text" || !isDeepStrictEqual(parseJson(block.text), data),
    ),
  );
  const value = data ? { ...data, ...(text && { furtherContent: text }) } : text || null;
  return pictures.length ? new ToolAnswer(value, pictures) : value;
}

export function textOf(content: readonly Block[]): string {
  return content.map(blockText).join("\n");
}

function pictureIn(block: Block): Attachment | undefined {
  const { mimeType, data } =
    block.type === "resource" && "blob" in block.resource
      ? { mimeType: block.resource.mimeType, data: block.resource.blob }
      : block.type === "image"
        ? block
        : {};
  return mimeType && data && PICTURES.test(mimeType) ? { mediaType: mimeType, data } : undefined;
}

function blockText(block: Block): string {
  switch (block.type) {
    case "text":
      return block.text;
    case "resource_link": {
      const { uri, name, title, description } = block;
      return `[${title ?? name}](${uri})${description ? ` — ${description}` : ""}`;
    }
    case "resource":
      if ("text" in block.resource) return `${block.resource.uri}:\n${block.resource.text}`;
      return fileText(block.resource.blob, block.resource.mimeType, block.resource.uri);
    default:
      return fileText(block.data, block.mimeType);
  }
}

function fileText(base64: string, mimeType = "unknown type", uri?: string): string {
  const kilobytes = Math.ceil((base64.length * 3) / 4 / 1024);
  const note = PICTURES.test(mimeType) ? "picture" : "file that can't be read here";
  return `[${note}, ${mimeType}, ${kilobytes} KB${uri ? `: ${uri}` : ""}]`;
}
