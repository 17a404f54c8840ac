import type { ReceivedShare } from "../../../shared/sharing.ts";
import { ConfirmDialog } from "../../parts/ConfirmDialog.tsx";

interface LeaveShareDialogProps {
  share: Omit<ReceivedShare, "role">;
  onError: (failure: unknown) => void;
  onLeft?: () => void;
  onClose: () => void;
}

/** Gives back what somebody else shares. */
export function LeaveShareDialog({ share, onError, onLeft, onClose }: LeaveShareDialogProps) {
  const { collectionId, kind, title } = share;
  const what = {
    folder: "The folder, and what others wrote in it, disappears",
    list: "The list disappears",
    tag: "These to-dos disappear",
  }[kind];
  return (
    <ConfirmDialog
      title={title ? `Leave “${title}”?` : "Leave what is shared?"}
      text={`${what} from all your devices. Everybody else keeps it.\n\nTo see it again, you would need a new invite.`}
      action="Leave"
      onConfirm={() => void assistant.shareLeave(collectionId).then(onLeft, onError)}
      onClose={onClose}
    />
  );
}
