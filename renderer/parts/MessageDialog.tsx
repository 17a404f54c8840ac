import { Button } from "./Button.tsx";
import { Dialog } from "./Dialog.tsx";

interface MessageDialogProps {
  title: string;
  text: string;
  onClose: () => void;
}

/** An important message, for when there is no screen left that could show it. */
export function MessageDialog({ title, text, onClose }: MessageDialogProps) {
  const foot = (
    <Button autoFocus look="primary" type="submit">
      OK
    </Button>
  );
  return (
    <Dialog title={title} foot={foot} onClose={onClose} onSubmit={onClose}>
      {text}
    </Dialog>
  );
}
