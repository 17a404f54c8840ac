import type { Attachment } from "./agent.ts";

/** A result with pictures, which the model sees beside the value. */
export class ToolAnswer {
  readonly value: unknown;
  readonly pictures: Attachment[];

  constructor(value: unknown, pictures: Attachment[]) {
    this.value = value;
    this.pictures = pictures;
  }
}
