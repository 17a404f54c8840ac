/*
 * Draws a button with a popover of actions and moves the focus through them by keyboard. The menu
 * owns the open state and passes its close function down through a context, so entries can close
 * it from any depth. Keys are handled on the list, which looks up its entries in the DOM at each
 * press, so entries may come and go while it is open.
 */
import {
  createContext,
  useContext,
  useEffect,
  useRef,
  useState,
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
} from "react";
import { useDismiss } from "./use-dismiss.ts";

interface MenuProps {
  /** The accessible name of the menu, and of its button if that shows only an icon. */
  label: string;
  button: ReactNode;
  buttonClass?: string;
  children: ReactNode;
}

/**
 * The default does nothing, so an entry outside a menu can still be clicked.
 */
const CloseMenu = createContext<() => void>(() => {});

/** A button that opens a list of actions, with the usual keys. */
export function Menu(props: MenuProps) {
  const { label, button, buttonClass = "btn quiet icon", children } = props;
  const [open, setOpen] = useState(false);
  const anchor = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  useDismiss(open, anchor, () => setOpen(false));

  useEffect(() => {
    // Runs after the list is in the page; before that, there is no entry to focus.
    if (open) items(list.current)[0]?.focus();
  }, [open]);

  const close = () => {
    setOpen(false);
    // The focused entry is about to disappear, which would drop the focus to the page. The first
    // button inside the anchor is the menu's own, because it stands before the list.
    anchor.current?.querySelector("button")?.focus();
  };

  return (
    <div ref={anchor} className="menu-anchor">
      <button
        type="button"
        className={buttonClass}
        title={label}
        aria-label={label}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {button}
      </button>
      {open && (
        <div
          ref={list}
          className="popover end menu"
          role="menu"
          aria-label={label}
          onKeyDown={(event) => moveFocus(event, items(list.current))}
        >
          <CloseMenu value={close}>{children}</CloseMenu>
        </div>
      )}
    </div>
  );
}

interface MenuItemProps extends ComponentProps<"button"> {
  danger?: boolean;
  /** Set this if the entry shows its result in the menu. */
  keepOpen?: boolean;
}

export function MenuItem({ danger, keepOpen, onClick, ...rest }: MenuItemProps) {
  const close = useContext(CloseMenu);
  return (
    <button
      type="button"
      role="menuitem"
      tabIndex={-1}
      {...rest}
      className={danger ? "menu-item danger" : "menu-item"}
      onClick={(event) => {
        // Closing comes first, so the focus is back on the menu's button when the action runs. A
        // dialog opened by the action can then take the focus without the menu pulling it away
        // again.
        if (!keepOpen) close();
        onClick?.(event);
      }}
    />
  );
}

export function MenuLine() {
  return <div className="menu-line" role="separator" />;
}

/**
 * The prefix also matches roles such as menuitemcheckbox. Disabled entries are left out, since
 * they can't take the focus.
 */
function items(list: HTMLElement | null): HTMLElement[] {
  return [...(list?.querySelectorAll<HTMLElement>('[role^="menuitem"]:not(:disabled)') ?? [])];
}

function moveFocus(event: KeyboardEvent, all: HTMLElement[]): void {
  // This is -1 when no entry has the focus. Down then goes to index 0 and Up to the last entry.
  // Both wrap around: with three entries, Down from index 2 gives 3 % 3 = 0.
  const at = all.indexOf(document.activeElement as HTMLElement);
  let next: HTMLElement | undefined;
  if (event.key === "ArrowDown") next = all[(at + 1) % all.length];
  else if (event.key === "ArrowUp") next = all.at(at <= 0 ? -1 : at - 1);
  else if (event.key === "Home") next = all[0];
  else if (event.key === "End") next = all.at(-1);
  else if (event.key.length === 1 && event.key !== " ") {
    const letter = event.key.toLowerCase();
    // The search starts after the current entry and ends with it, so pressing the same letter
    // again steps through the entries that share it.
    const rest = [...all.slice(at + 1), ...all.slice(0, at + 1)];
    next = rest.find((item) => firstLetter(item) === letter);
  }
  // Keys without a target, such as Tab, Enter and Space, keep their normal effect. An empty list
  // also ends here.
  if (!next) return;
  event.preventDefault();
  next.focus();
}

/** The first letter after the entry's icon. */
function firstLetter({ textContent }: HTMLElement): string | undefined {
  // "🗑 Delete" gives "d". An entry without letters or digits gives undefined and is never matched.
  return /[\p{L}\p{N}]/u.exec(textContent)?.[0].toLowerCase();
}
