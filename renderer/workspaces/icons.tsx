import type { KeyboardEvent } from "react";

/** The first icon is the one for a new workspace. */
export const WORKSPACE_ICONS = [
  "🗂️",
  "💼",
  "🏠",
  "🧪",
  "🎨",
  "📚",
  "💰",
  "🎮",
  "🚀",
  "🔒",
  "🌱",
  "⚙️",
] as const;

const COLUMNS = 6;
const STEPS: Readonly<Record<string, number>> = {
  ArrowLeft: -1,
  ArrowRight: 1,
  ArrowUp: -COLUMNS,
  ArrowDown: COLUMNS,
};

interface IconGridProps {
  chosen: string;
  onChoose: (icon: string) => void;
}

/** The icons to choose from. The Tab key stops here once, and the arrow keys move through them. */
export function IconGrid({ chosen, onChoose }: IconGridProps) {
  const stop = WORKSPACE_ICONS.find((icon) => icon === chosen) ?? WORKSPACE_ICONS[0];
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const step = STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    event.stopPropagation();
    const buttons = [...event.currentTarget.querySelectorAll("button")];
    const at = buttons.indexOf(event.target as HTMLButtonElement);
    buttons[at + step]?.focus();
  };
  return (
    <div className="icon-grid" role="group" aria-label="Icon" onKeyDown={onKeyDown}>
      {WORKSPACE_ICONS.map((icon) => (
        <button
          key={icon}
          type="button"
          aria-label={`Icon ${icon}`}
          aria-pressed={icon === chosen}
          tabIndex={icon === stop ? 0 : -1}
          // The focus stays in the name field after a click.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => onChoose(icon)}
        >
          {icon}
        </button>
      ))}
    </div>
  );
}
