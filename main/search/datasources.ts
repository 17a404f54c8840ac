// Gives the search the user's documents and earlier conversations.

import { withoutData } from "../../shared/long-addresses.ts";
import type { TaskMessage } from "../../shared/agent.ts";
import type { Document, DocumentData } from "../../shared/documents.ts";
import { eventTimesSummary } from "../../shared/event-rules.ts";
import { CALENDAR_TYPE, EVENT_TYPE } from "../../shared/events.ts";
import { excerpt } from "../../shared/text.ts";
import { describeRecur, recurOf, TODO_TYPE } from "../../shared/todos.ts";
import type { SqliteTaskStore } from "../agent/task-store.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { dataText } from "../documents/document-text.ts";
import type { ListedSource } from "./types.ts";

export function documentStoreDatasource(
  store: Pick<DocumentStore, "contentVersions" | "contentVersion" | "get" | "onChange">,
  /** Documents of the types in `leftOut` only serve the application: nobody should find them. */
  { leftOut = [] }: { leftOut?: readonly string[] } = {},
): ListedSource {
  return {
    id: "docs",
    capability: "enumerable",
    *listVersions() {
      for (const page of store.contentVersions()) {
        yield page.map(versionOf);
      }
    },
    readDoc: async (docId) => {
      const document = store.get(docId);
      if (!document || leftOut.includes(document.type)) return undefined;
      const { title, space, type, tags } = document;
      const parts = [withoutData(document.body), dataText(wordsIn(document))].filter(
        (part) => part.trim() !== "",
      );
      const text = parts.join("\n\n") || title;
      const stamp = store.contentVersion(docId);
      const version = stamp && versionOf({ id: docId, version: stamp }).version;
      return { docId, title, text, space, type, tags, version };
    },
    subscribe: (listener) =>
      store.onChange(({ id: docId, kind }) => listener({ docId, deleted: kind === "delete" })),
  };
}

/** A place in a list would look like a part of the text: "The password is sunflower a0". */
function wordsIn({ type, data }: Document): DocumentData {
  const { sortKey: _key, parentId: _parent, order: _order, seriesId: _series, ...words } = data;
  const recur = type === TODO_TYPE ? recurOf(data) : undefined;
  if (recur) return { ...words, recur: describeRecur(recur), seriesIndex: null, skippedTime: null };
  if (type !== EVENT_TYPE && type !== CALENDAR_TYPE) return words;
  // The stored end of an all-day event is the day after its last one.
  const { start: _start, end: _end, allDay: _allDay, ...others } = words;
  return { ...eventTimesSummary(data), ...others };
}

export function transcriptDatasource(
  store: Pick<SqliteTaskStore, "getMessages" | "transcriptVersions" | "onChange">,
): ListedSource {
  return {
    id: "transcripts",
    capability: "enumerable",
    *listVersions() {
      yield store.transcriptVersions().map(versionOf);
    },
    readDoc: async (docId) => {
      const messages = store.getMessages(docId);
      const text = messages
        .map(renderMessage)
        .filter((rendered) => rendered !== "")
        .join("\n\n");
      if (text.trim() === "") return undefined;
      const title = deriveTitle(docId, messages);
      const [known] = store.transcriptVersions(docId);
      const version = known && versionOf(known).version;
      return { docId, title, text, type: "conversation", version };
    },
    // The search notices that a deleted conversation can't be read any more.
    subscribe: (listener) => store.onChange(({ taskId }) => listener({ docId: taskId })),
  };
}

/** The version also names how a text is read, so an index made in an earlier way is renewed. */
function versionOf({ id, version }: { id: string; version: string }) {
  return { docId: id, version: `texts ${version}` };
}

/** Tool results are left out: they repeat documents, which are found by themselves. */
function renderMessage({ role, content }: TaskMessage): string {
  if (role === "system" || role === "tool" || !content) return "";
  return `${role === "user" ? "User" : "Assistant"}: ${content}`;
}

function deriveTitle(taskId: string, messages: TaskMessage[]): string {
  const first = messages.find((message) => message.role === "user" && message.content?.trim());
  if (!first?.content) return `Conversation ${taskId.slice(0, 8)}`;
  return excerpt(first.content.trim().slice(0, 1_000).replace(/\s+/g, " "), 80, 77);
}
