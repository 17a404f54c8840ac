/*
 * Asks for confirmation before this account leaves a shared collection, with a warning that
 * depends on its kind and on whether the share has ended.
 */
import type { ReceivedShare } from "../../../shared/sharing.ts";
import { ConfirmDialog } from "../../parts/ConfirmDialog.tsx";
import { useSharedWithMe } from "./shared-items.ts";

interface LeaveShareDialogProps {
  /**
   * The role plays no part here, so a caller can open the dialog without knowing it.
   */
  share: Omit<ReceivedShare, "role">;
  onError: (failure: unknown) => void;
  /**
   * May be left out: a promise's then ignores an undefined callback.
   */
  onLeft?: () => void;
  onClose: () => void;
}

export function LeaveShareDialog({ share, onError, onLeft, onClose }: LeaveShareDialogProps) {
  const { collectionId, kind, title } = share;
  const what = {
    folder: "The folder, and what others wrote in it, disappears",
    list: "The list disappears",
    tag: "These to-dos disappear",
  }[kind];
  // Looked up by collection id at each render. A collection that isn't found counts as still
  // shared.
  const hasEnded = useSharedWithMe().some(
    (shared) => shared.collectionId === collectionId && shared.hasEnded,
  );
  const others = hasEnded
    ? "It is no longer shared, so yours may be the last copy: what nobody else has is then gone for good."
    : "Everybody else keeps it.\n\nTo see it again, you would need a new invite.";
  return (
    <ConfirmDialog
      title={title ? `Leave “${title}”?` : "Leave what is shared?"}
      text={`${what} from all your devices. ${others}`}
      action="Leave"
      onConfirm={() => void assistant.shareLeave(collectionId).then(onLeft, onError)}
      onClose={onClose}
    />
  );
}
