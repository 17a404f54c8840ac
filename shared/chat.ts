// A chat message on its way to the assistant, and a conversation on its way back.

import type { Attachment, ConversationSummary, TaskMessage } from "./agent.ts";

/** The note or list the user had open when sending. */
export interface OpenDocRef {
  kind: string;
  id: string;
}

export interface ChatSendInput {
  /** When this is absent, the message begins a new conversation. */
  conversationId?: string;
  /** The id for a new conversation, so that its sender recognises its run among others. */
  newId?: string;
  text: string;
  attachments?: Attachment[];
  openDoc?: OpenDocRef;
}

export interface Transcript {
  task: ConversationSummary;
  messages: TaskMessage[];
}
