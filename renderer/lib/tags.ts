/*
 * Derives how tags look and in which order they stand. Color and abbreviation are worked out from
 * the tag's text, while the order is kept in a document per account, which `save` changes or, if
 * there is none yet, creates.
 */
import type { Document } from "../../shared/documents.ts";
import { useAccountId } from "./use-account-id.ts";
import { hashOf } from "../../shared/text.ts";
import { changeData } from "./document-changes.ts";
import { useDocs } from "./use-docs.ts";

const TAG_ORDER_TYPE = "tag-order";
const TAG_COLORS = ["blue", "purple", "teal", "amber", "green", "red"];

export function tagColor(tag: string): string {
  return `var(--tok-${TAG_COLORS[hashOf(tag) % TAG_COLORS.length]})`;
}

export function tagAbbrev(tag: string): string {
  // Spreading splits by code point, so a surrogate pair isn't cut in half. "##work" gives "wor".
  return [...tag.replace(/^#+/, "").trim()].slice(0, 3).join("");
}

/** All used tags. Those with a saved order come first, the others follow by name. */
export function orderedTags(saved: readonly string[], used: Iterable<string>): string[] {
  const others = new Set(used);
  // `delete` is true only once for each used tag, which drops saved tags that are unused or
  // repeated: saved b, x, b with used c, a, b gives b, a, c.
  const placed = saved.filter((tag) => others.delete(tag));
  return [...placed, ...[...others].sort()];
}

export interface TagOrder {
  saved: string[];
  save: (tags: string[]) => Promise<void>;
}

export function useTagOrder(): TagOrder {
  const accountId = useAccountId();
  const { docs } = useDocs(TAG_ORDER_TYPE);

  // If the account has several such documents, the one updated last counts.
  const mine = docs
    .filter((doc) => accountId !== null && doc.data.account === accountId)
    .reduce<Document | undefined>(
      (newest, doc) => (newest && newest.updatedAt >= doc.updatedAt ? newest : doc),
      undefined,
    );
  const tags = Array.isArray(mine?.data.tags) ? (mine.data.tags as unknown[]) : [];

  return {
    saved: tags.filter((tag) => typeof tag === "string"),
    async save(next) {
      if (accountId === null) throw new Error("Sign in to save a tag order.");
      if (mine) await changeData(mine.id, (data) => ({ ...data, tags: next }));
      else {
        const data = { account: accountId, tags: next };
        await assistant.docsCreate({ type: TAG_ORDER_TYPE, title: "Tag order", data });
      }
    },
  };
}
