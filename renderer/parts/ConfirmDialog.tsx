import { CancelOrSubmit } from "./Button.tsx";
import { Dialog } from "./Dialog.tsx";

interface ConfirmDialogProps {
  title: string;
  /** An empty line begins a new paragraph. */
  text: string;
  /** The text of the button, such as "Delete". */
  action: string;
  /** The action deletes or ends nothing. */
  isHarmless?: boolean;
  /** Others have asked for the action. */
  agrees?: boolean;
  onConfirm: () => void;
  onClose: () => void;
}

/** Asks before something that can't simply be undone. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { title, text, action, isHarmless, agrees, onConfirm, onClose } = props;
  const confirm = () => {
    onClose();
    onConfirm();
  };
  const foot = (
    <CancelOrSubmit look={isHarmless ? "primary" : "danger"} agrees={agrees} onCancel={onClose}>
      {action}
    </CancelOrSubmit>
  );
  return (
    <Dialog title={title} foot={foot} onClose={onClose} onSubmit={confirm}>
      {text.split("\n\n").map((paragraph) => (
        <p key={paragraph}>{paragraph}</p>
      ))}
    </Dialog>
  );
}
