import { useState } from "react";
import { Button } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";

/** Shown until the question about the code comes. What is behind it could show a code of the server. */
export function CodeNotice({ text }: { text: string }) {
  const [isOpen, setIsOpen] = useState(true);
  if (!isOpen) return null;
  const close = () => setIsOpen(false);
  return (
    <Dialog alone title="One moment…" onClose={close} foot={<Button onClick={close}>Close</Button>}>
      <p role="status">{text}</p>
    </Dialog>
  );
}
