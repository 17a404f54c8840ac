import type { ComponentProps } from "react";

export interface ButtonProps extends ComponentProps<"button"> {
  /** Each screen or dialog has at most one primary button, for what most people will do next. */
  look?: "plain" | "primary" | "quiet" | "danger";
  small?: boolean;
}

export function Button({ look = "plain", small, className, ...rest }: ButtonProps) {
  const classes = ["btn", small && "small", look !== "plain" && look, className];
  return <button type="button" {...rest} className={classes.filter(Boolean).join(" ")} />;
}

interface IconButtonProps extends Omit<ButtonProps, "aria-label"> {
  /** The accessible name, and also the tooltip unless `title` is given. */
  label: string;
}

export function IconButton({ label, look = "quiet", className, ...rest }: IconButtonProps) {
  const classes = ["icon", className].filter(Boolean).join(" ");
  return <Button title={label} {...rest} look={look} className={classes} aria-label={label} />;
}
