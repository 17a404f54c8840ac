import type { ComponentProps } from "react";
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

interface CancelOrSubmitProps extends ButtonProps {
  onCancel: () => void;
  /** The action is running, and neither button can be used. */
  busy?: boolean;
}

/** The two buttons of most forms and dialogs. All other attributes are for the submit button. */
export function CancelOrSubmit({ onCancel, busy, disabled, ...submit }: CancelOrSubmitProps) {
  return (
    <>
      <Button small={submit.small} disabled={busy} onClick={onCancel}>
        Cancel
      </Button>
      <Button type="submit" look="primary" {...submit} disabled={busy || disabled} />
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
