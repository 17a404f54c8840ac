// The application's screens, in the order of the navigation. To add one, add a line here and its id
// to `SCREEN_IDS`. The screens of plugins are placed between them.

import type { ReactNode } from "react";
import { type HostedUiView, SCREEN_IDS } from "../../shared/ui-views.ts";
import type { ChatSession } from "../chat/chat-session.ts";
import { ChatView } from "../chat/ChatView.tsx";
import { HomeView } from "../home/HomeView.tsx";
import { later } from "../parts/later.tsx";

const TodosView = later(async () => (await import("../planning/todos/TodosView.tsx")).TodosView);
const CalendarView = later(
  async () => (await import("../planning/calendar/CalendarView.tsx")).CalendarView,
);
const ListsView = later(async () => (await import("../planning/lists/ListsView.tsx")).ListsView);
const AlarmTimerView = later(
  async () => (await import("../planning/ringing/AlarmTimerView.tsx")).AlarmTimerView,
);
const SettingsView = later(async () => (await import("../settings/SettingsView.tsx")).SettingsView);
const AccountView = later(async () => (await import("../account/AccountView.tsx")).AccountView);
const ConnectionsView = later(
  async () => (await import("../settings/connections/ConnectionsView.tsx")).ConnectionsView,
);
const TimelineView = later(async () => (await import("../timeline/TimelineView.tsx")).TimelineView);
const PluginsView = later(async () => (await import("../settings/PluginsView.tsx")).PluginsView);
const SchemaView = later(async () => (await import("../views/SchemaView.tsx")).SchemaView);
// Loaded last, because the editors are larger than everything else together.
const NotesView = later(async () => (await import("../notes/NotesView.tsx")).NotesView);

export interface Navigation {
  openView: (panelId: string) => void;
  /** Opens a screen with the form for something new. */
  openNew: (panelId: string) => void;
  openNote: (noteId: string) => void;
  hasView: (panelId: string) => boolean;
  /** The note with which the notes screen begins. */
  noteToOpen: string | null;
  /** The screen was opened to create something new. */
  startsNew: boolean;
}

export interface ScreenProps extends Navigation {
  /** The conversation of the chat screen. It is kept when the user opens another screen. */
  chat: ChatSession;
}

export interface Panel {
  id: string;
  label: string;
  /** Used if a screen has no icon of its own. */
  icon: string;
  screen: (props: ScreenProps) => ReactNode;
}

type OwnPanel = Panel & { id: (typeof SCREEN_IDS)[number] };

const BEFORE_VIEWS: readonly OwnPanel[] = [
  { id: "home", label: "Home", icon: "🏠", screen: (to) => <HomeView {...to} /> },
  { id: "chat", label: "Chat", icon: "💬", screen: ({ chat }) => <ChatView session={chat} /> },
  {
    id: "notes",
    label: "Notes",
    icon: "📝",
    screen: ({ noteToOpen, startsNew }) => (
      <NotesView initialNoteId={noteToOpen} startsNew={startsNew} />
    ),
  },
];

const AFTER_VIEWS: readonly OwnPanel[] = [
  { id: "connections", label: "Connections", icon: "🔌", screen: () => <ConnectionsView /> },
  { id: "timeline", label: "Timeline", icon: "📜", screen: () => <TimelineView /> },
  { id: "plugins", label: "Plugins", icon: "🧩", screen: () => <PluginsView /> },
  { id: "settings", label: "Settings", icon: "⚙️", screen: () => <SettingsView /> },
  { id: "account", label: "Account", icon: "👤", screen: () => <AccountView /> },
];

/** Screens of plugins that aren't drawn from their description. */
const VIEW_SCREENS: Readonly<Record<string, (props: ScreenProps) => ReactNode>> = {
  events: ({ startsNew }) => <CalendarView startsNew={startsNew} />,
  lists: () => <ListsView />,
  todos: ({ startsNew }) => <TodosView startsNew={startsNew} />,
  timers: () => <AlarmTimerView />,
};

/** The screens at the bottom of the navigation. The first ones are in a group that can be folded. */
export const ASSISTANT_GROUP_IDS = ["timeline", "memory", "jobs", "scripts", "plugins"];
export const FOOT_IDS = ["settings", "account"];

export function buildPanels(views: readonly HostedUiView[]): Panel[] {
  const taken = new Set<string>(SCREEN_IDS);
  const declared = views.flatMap((view): Panel[] => {
    // A plugin must not replace one of the application's own screens.
    if (taken.has(view.id)) return [];
    taken.add(view.id);
    const { id, label, icon } = view;
    const own = Object.hasOwn(VIEW_SCREENS, id) ? VIEW_SCREENS[id] : undefined;
    return [{ id, label, icon, screen: (props) => own?.(props) ?? <SchemaView view={view} /> }];
  });
  return [...BEFORE_VIEWS, ...declared, ...AFTER_VIEWS];
}
