/*
 * Draws the main navigation, which can shrink to a column of icons. The panels are split by id
 * into a main list, a folding assistant group and a foot, and one shared function draws the button
 * for each. Opening a panel is left to the parent, while the hooks here hold whether the sidebar
 * and the group are open.
 */
import type { ReactNode } from "react";
import { useNoticedList } from "../account/use-noticed-list.ts";
import { useStoredFlag } from "../lib/stored.ts";
import { IconButton } from "../parts/Button.tsx";
import { Caret } from "../parts/Disclosure.tsx";
import { Glyph, PanelIcon, Sign, Waiting } from "../parts/Glyph.tsx";
import { ASSISTANT_GROUP_IDS, FOOT_IDS, type Panel } from "./panels.tsx";
import { useFramePart } from "./use-room.ts";

interface SidebarProps {
  panels: readonly Panel[];
  activeId: string;
  workspaceMenu: ReactNode;
  /**
   * Only shown while the sidebar is open, as the collapsed column has no text.
   */
  error: string | null;
  onOpen: (panelId: string) => void;
}

export function Sidebar({ panels, activeId, workspaceMenu, error, onOpen }: SidebarProps) {
  const { open, setOpen } = useFramePart("assistant-sidebar-open", 760);
  const [groupOpen, setGroupOpen] = useStoredFlag("assistant-nav-group-open", false);

  // These ids are left out of the main list, so that no panel appears both there and below.
  const foot = [...ASSISTANT_GROUP_IDS, ...FOOT_IDS];
  // Follows the order of the ids, not of the panels. An id without a panel becomes an empty list,
  // which flatMap drops, so a panel that isn't offered leaves no gap.
  const named = (ids: readonly string[]) =>
    ids.flatMap((id) => panels.find((panel) => panel.id === id) ?? []);
  const group = named(ASSISTANT_GROUP_IDS);
  // A closed group hides its active panel, so the group's own button is marked as current instead.
  // Once the group is open, the panel's button carries the mark alone.
  const groupActive = !groupOpen && group.some((panel) => panel.id === activeId);

  // Only whether this is above zero matters: it puts a sign on the account button.
  const invites = useNoticedList(() => assistant.sharesIncoming(), "share").items.length;

  // Collapsed, the button loses its visible text, so the title and the aria-label have to carry
  // the name.
  const item = (panel: Panel) => (
    <button
      key={panel.id}
      type="button"
      className="row dim nav-item"
      title={panel.label}
      aria-label={panel.label}
      aria-current={panel.id === activeId ? "page" : undefined}
      onClick={() => onOpen(panel.id)}
    >
      <PanelIcon id={panel.id} emoji={panel.icon} />
      {open && <span className="ellipsis">{panel.label}</span>}
      {panel.id === "account" && invites > 0 && <Waiting label="An invite waits here" />}
    </button>
  );

  return (
    <nav className={open ? "sidebar" : "sidebar collapsed"} aria-label="Main">
      <div className="sidebar-head">
        {open && workspaceMenu}
        <IconButton
          small
          label={open ? "Collapse menu" : "Open menu"}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          <Sign text={open ? "⟨⟨" : "⟩⟩"} />
        </IconButton>
      </div>
      <div className="sidebar-main">
        {panels.filter((panel) => !foot.includes(panel.id)).map(item)}
        {error && open && (
          <p className="sidebar-error" role="alert">
            {error}
          </p>
        )}
      </div>
      <div className="sidebar-foot">
        {group.length > 0 && (
          <>
            <button
              type="button"
              className="row dim nav-item"
              title="Assistant"
              aria-label="Assistant"
              aria-expanded={groupOpen}
              aria-current={groupActive || undefined}
              onClick={() => setGroupOpen(!groupOpen)}
            >
              <Glyph name="assistant" />
              {open && (
                <>
                  <span className="ellipsis">Assistant</span>
                  <Caret open={groupOpen} />
                </>
              )}
            </button>
            <div className="nav-group" inert={!groupOpen} data-open={groupOpen || undefined}>
              <div>{group.map(item)}</div>
            </div>
          </>
        )}
        {named(FOOT_IDS).map(item)}
      </div>
    </nav>
  );
}
