import { useMemo, useState } from "react";
import type { Document } from "../../../shared/documents.ts";
import type { SharePerson } from "../../../shared/sharing.ts";
import { TAG_SHARE_TYPE, type TagShareData } from "../../../shared/todos.ts";
import { ShareDialog } from "../../account/people/ShareDialog.tsx";
import { useDocs } from "../../lib/use-docs.ts";
import { Button, CancelOrSubmit } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";
import { Sign, WidePlus } from "../../parts/Glyph.tsx";
import { cleanTag, type Todo } from "./order.ts";

interface SharedTag {
  tag: string;
  space: string;
  collectionId: string | null;
  people: SharePerson[];
}

interface SharedTagsProps {
  shared: readonly SharedTag[];
  onChanged: () => void;
  todos: readonly Todo[];
  knownTags: readonly string[];
}

export function useSharedTags(): { shared: readonly SharedTag[]; refresh: () => void } {
  const { docs, refresh } = useDocs<Partial<TagShareData>>(TAG_SHARE_TYPE);
  return { shared: useMemo(() => sharedTagsOf(docs), [docs]), refresh };
}

export function SharedTags({ shared, onChanged, todos, knownTags }: SharedTagsProps) {
  const [picking, setPicking] = useState(false);
  const [openTag, setOpenTag] = useState<string | null>(null);
  const entryOf = (tag: string) => shared.find((entry) => entry.tag.toLowerCase() === tag);
  const spaceOf = (tag: string) =>
    todos.find((todo) => todo.tags.some((other) => other.toLowerCase() === tag))?.space;

  const entry = openTag === null ? undefined : entryOf(openTag);
  return (
    <section>
      <h2 className="group-title">Shared tags</h2>
      <button
        type="button"
        className="row side-choice share-tag"
        title="Share a tag with someone"
        onClick={() => setPicking(true)}
      >
        <WidePlus /> Share a tag…
      </button>
      {shared.length === 0 && <p className="side-hint">Nothing shared yet.</p>}
      {shared.map(({ tag, space, people }) => (
        <button
          key={`${space} ${tag}`}
          type="button"
          className="row side-choice"
          title={`Manage sharing for “${tag}”`}
          onClick={() => setOpenTag(tag.toLowerCase())}
        >
          <Sign text="🔗" size={14} />
          <span className="ellipsis">{tag}</span>
          <small>{people.filter(({ status }) => status !== "revoked").length}</small>
        </button>
      ))}
      {picking && (
        <TagPickerDialog
          tags={knownTags.filter((tag) => !entryOf(tag.toLowerCase()))}
          onPick={(tag) => {
            setPicking(false);
            setOpenTag(tag.toLowerCase());
          }}
          onClose={() => setPicking(false)}
        />
      )}
      {openTag !== null && (
        <ShareDialog
          target={{
            kind: "tag",
            tag: openTag,
            space: entry?.space ?? spaceOf(openTag) ?? "personal",
          }}
          label={openTag}
          collectionId={entry?.collectionId ?? null}
          people={entry?.people ?? []}
          onChanged={onChanged}
          onClose={() => setOpenTag(null)}
        />
      )}
    </section>
  );
}

function sharedTagsOf(docs: readonly Document<Partial<TagShareData>>[]): SharedTag[] {
  return docs
    .flatMap(({ space, data: { tag, collectionId, people } }) =>
      typeof tag === "string"
        ? {
            tag,
            space,
            collectionId: typeof collectionId === "string" ? collectionId : null,
            people: Array.isArray(people) ? people : [],
          }
        : [],
    )
    .sort((a, b) => a.tag.localeCompare(b.tag));
}

interface TagPickerDialogProps {
  tags: readonly string[];
  onPick: (tag: string) => void;
  onClose: () => void;
}

function TagPickerDialog({ tags, onPick, onClose }: TagPickerDialogProps) {
  const [typed, setTyped] = useState("");
  const newTag = cleanTag(typed);
  return (
    <Dialog
      title="Share a tag"
      onClose={onClose}
      onSubmit={() => newTag && onPick(newTag)}
      foot={
        <CancelOrSubmit disabled={!newTag} onCancel={onClose}>
          Create &amp; share
        </CancelOrSubmit>
      }
    >
      <p className="dim">
        Pick a tag to share, or make a new one. Everyone on it sees every to-do carrying that tag,
        end-to-end encrypted.
      </p>
      {tags.length > 0 && (
        <div className="buttons">
          {tags.map((tag, index) => (
            <Button key={tag} small autoFocus={index === 0} onClick={() => onPick(tag)}>
              {tag}
            </Button>
          ))}
        </div>
      )}
      <input
        className="input"
        aria-label="New tag"
        placeholder="New tag…"
        autoFocus={tags.length === 0}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
      />
    </Dialog>
  );
}
