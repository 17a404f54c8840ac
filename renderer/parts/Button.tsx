import {
  useEffect,
  useRef,
  useState,
  type ComponentProps,
  type KeyboardEvent as ReactKeyboardEvent,
} from "react";
import { Sign } from "./Glyph.tsx";

export interface ButtonProps extends ComponentProps<"button"> {
  /** Each screen or dialog has at most one primary button, for what most people will do next. */
  look?: "plain" | "primary" | "quiet" | "danger";
  small?: boolean;
}

export function Button({ look = "plain", small, className, ...rest }: ButtonProps) {
  const classes = ["btn", small && "small", look !== "plain" && look, className];
  return <button type="button" {...rest} className={classes.filter(Boolean).join(" ")} />;
}

/** Nobody reads a question faster. */
const UNREAD_MS = 1000;

/**
 * Gives others something, or agrees to what they have asked for. It can appear under a click or a key
 * that was meant for something else. So it can't be used in its first second, nor in the second after
 * a press elsewhere, such as on a dialog that covers it, or after the window has come to the front.
 */
export function AgreeButton(props: ButtonProps) {
  const [presses, setPresses] = useState(0);
  const [read, setRead] = useState<number>();
  const button = useRef<HTMLButtonElement>(null);
  // Whoever was writing may look elsewhere, and come here with the keys that were for their form.
  const [wasWriting] = useState(() =>
    document.activeElement?.matches("input, textarea, [contenteditable]"),
  );
  const focusedAt = useRef(0);
  const refuseHurry = (event: ReactKeyboardEvent) => {
    const isHurry = event.timeStamp - focusedAt.current < UNREAD_MS;
    if (wasWriting && isHurry && [" ", "Enter"].includes(event.key)) event.preventDefault();
  };
  useEffect(() => {
    const timer = setTimeout(() => setRead(presses), UNREAD_MS);
    return () => clearTimeout(timer);
  }, [presses]);
  useEffect(() => {
    const onPress = (event: Event) => {
      const key = event instanceof KeyboardEvent ? event.key : "";
      const isMove = key.length > 1 && key !== "Enter";
      if (!isMove && event.target !== button.current) setPresses((count) => count + 1);
    };
    addEventListener("pointerdown", onPress, true);
    addEventListener("keydown", onPress, true);
    addEventListener("focus", onPress);
    return () => {
      removeEventListener("pointerdown", onPress, true);
      removeEventListener("keydown", onPress, true);
      removeEventListener("focus", onPress);
    };
  }, []);
  return (
    <Button
      ref={button}
      look="primary"
      {...props}
      disabled={read !== presses || props.disabled}
      onFocus={(event) => (focusedAt.current = event.timeStamp)}
      onKeyDown={refuseHurry}
    />
  );
}

interface CancelOrSubmitProps extends ButtonProps {
  onCancel: () => void;
  /** Others have asked for this. */
  agrees?: boolean;
  /** The action is running, and neither button can be used. */
  busy?: boolean;
}

/** The two buttons of most forms and dialogs. All other attributes are for the submit button. */
export function CancelOrSubmit(props: CancelOrSubmitProps) {
  const { onCancel, agrees, busy, disabled, ...submit } = props;
  const Submit = agrees ? AgreeButton : Button;
  return (
    <>
      <Button small={submit.small} disabled={busy} onClick={onCancel}>
        Cancel
      </Button>
      <Submit type="submit" look="primary" {...submit} disabled={busy || disabled} />
    </>
  );
}

interface IconButtonProps extends Omit<ButtonProps, "aria-label"> {
  /** The accessible name, and also the tooltip unless `title` is given. */
  label: string;
}

export function IconButton({ label, look = "quiet", className, ...rest }: IconButtonProps) {
  const classes = ["icon", className].filter(Boolean).join(" ");
  return <Button title={label} {...rest} look={look} className={classes} aria-label={label} />;
}

/** The ✕ that deletes or dismisses something. */
export function CrossButton(props: Omit<IconButtonProps, "children">) {
  return (
    <IconButton small {...props}>
      <Sign text="✕" size={14} />
    </IconButton>
  );
}
