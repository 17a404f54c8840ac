/*
 * Lists the tags that are shared with others and opens the sharing dialog for one of them.
 * Tag-share documents are turned into sorted entries by useSharedTags, and the parent passes these
 * back in along with a refresh callback. Pressing an entry opens it directly, while a new share
 * goes through the picker first, which yields an entry without a collection. The open dialog is
 * tied to the live list, so it follows changes made while it is showing.
 */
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
  /**
   * Null until a collection is known for the tag, as with one that has just been picked.
   */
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
  // Memoized so that the sorted list keeps its identity until the documents change.
  return { shared: useMemo(() => sharedTagsOf(docs), [docs]), refresh };
}

export function SharedTags({ shared, onChanged, todos, knownTags }: SharedTagsProps) {
  const [picking, setPicking] = useState(false);
  // Holds the entry as it was when opened. It may be outdated, or not yet in the shared list at
  // all.
  const [opened, setOpened] = useState<SharedTag | null>(null);
  // Ignores case, so a tag shared as "Home" isn't offered again as "home".
  const isShared = (tag: string) =>
    shared.some((one) => one.tag.toLowerCase() === tag.toLowerCase());
  // Expects a tag already in lower case, since only the to-do's side is lowered here. The first
  // to-do carrying the tag decides the space.
  const spaceOf = (tag: string) =>
    todos.find((todo) => todo.tags.some((other) => other.toLowerCase() === tag))?.space;

  // Earlier versions could share one tag twice, with different people.
  const isOpened = ({ tag, space, collectionId }: SharedTag) =>
    opened?.collectionId
      ? opened.collectionId === collectionId
      : opened?.tag === tag && opened.space === space;
  // The live entry wins, so people added from the dialog show up after a refresh. A newly picked
  // tag has no entry yet and falls back to the opened one. Once closed, opened is null, nothing
  // matches and the dialog goes away.
  const entry = shared.find(isOpened) ?? opened;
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
      {shared.map((one) => (
        <button
          key={`${one.space} ${one.tag} ${one.collectionId}`}
          type="button"
          className="row side-choice"
          title={`Manage sharing for “${one.tag}”`}
          onClick={() => setOpened(one)}
        >
          <Sign text="🔗" size={14} />
          <span className="ellipsis">{one.tag}</span>
          <small>{one.people.filter(({ status }) => status !== "revoked").length}</small>
        </button>
      ))}
      {picking && (
        <TagPickerDialog
          tags={knownTags.filter((tag) => !isShared(tag))}
          onPick={(picked) => {
            setPicking(false);
            const tag = picked.toLowerCase();
            // A tag that no to-do carries has no space to take over, so it goes into the personal
            // one.
            const space = spaceOf(tag) ?? "personal";
            // Without a collection, the entry is matched by tag and space, and so is replaced by
            // the stored one as soon as that arrives.
            setOpened({ tag, space, collectionId: null, people: [] });
          }}
          onClose={() => setPicking(false)}
        />
      )}
      {entry && (
        <ShareDialog
          target={{ kind: "tag", tag: entry.tag, space: entry.space }}
          label={entry.tag}
          collectionId={entry.collectionId}
          people={entry.people}
          onChanged={onChanged}
          onClose={() => setOpened(null)}
        />
      )}
    </section>
  );
}

/**
 * The fields are checked because the data is only partly typed. A document without a text tag is
 * dropped, while a bad collectionId or people list is replaced by null or an empty list. Sorting
 * in place is fine here, since flatMap has made a new array.
 */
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
  /**
   * Tags already shared have been filtered out by the caller.
   */
  tags: readonly string[];
  onPick: (tag: string) => void;
  onClose: () => void;
}

function TagPickerDialog({ tags, onPick, onClose }: TagPickerDialogProps) {
  const [typed, setTyped] = useState("");
  // An empty result disables the button and also stops a submit by Enter, so no nameless tag can
  // be picked.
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
