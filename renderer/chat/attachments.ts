import type { Attachment } from "../../shared/agent.ts";
import { toBase64 } from "../lib/base64.ts";

const SUPPORTED_IMAGE_TYPES = ["image/jpeg", "image/png", "image/gif", "image/webp"];
const MAX_BYTES = 3 * 1024 * 1024;

/** The accepted file types for the file dialog. */
export const ACCEPT = SUPPORTED_IMAGE_TYPES.join(",");

/** An attachment with its file name, which is only shown to the user and not sent to the model. */
export type NamedAttachment = Attachment & { name?: string };

/** The chat doesn't accept this picture. The message is for the user. */
class AttachmentRejected extends Error {}

/** Converts all files that are pictures. If one of them isn't accepted, this throws. */
export function encodeImageFiles(files: Iterable<File>): Promise<NamedAttachment[]> {
  const images = [...files].filter((file) => file.type.toLowerCase().startsWith("image/"));
  return Promise.all(images.map(encodeAttachment));
}

export async function encodeAttachment(file: File): Promise<NamedAttachment> {
  const mediaType = file.type.toLowerCase();
  if (!SUPPORTED_IMAGE_TYPES.includes(mediaType)) {
    const name = file.name || "That file";
    throw new AttachmentRejected(
      `${name} isn't an image the model can read. Use JPEG, PNG, GIF or WebP.`,
    );
  }
  if (file.size > MAX_BYTES) {
    throw new AttachmentRejected(
      `${file.name || "That image"} is too large to send. Try a smaller one.`,
    );
  }
  const data = toBase64(new Uint8Array(await file.arrayBuffer()));
  return { mediaType, data, ...(file.name && { name: file.name }) };
}
