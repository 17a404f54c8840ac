// A chat message on its way to the assistant, and a conversation on its way back.

import type { Attachment, ConversationSummary, TaskMessage } from "./agent.ts";

/** The note or list the user had open when sending. */
export interface OpenDocRef {
  kind: string;
  id: string;
}

export interface ChatSendInput {
  /** Absent: a new conversation. */
  conversationId?: string;
  /** What a new conversation is to be called, so that its sender knows its run among others. */
  newId?: string;
  text: string;
  attachments?: Attachment[];
  openDoc?: OpenDocRef;
}

export interface Transcript {
  task: ConversationSummary;
  messages: TaskMessage[];
}
