import { Suspense, useEffect, useState, type ReactNode } from "react";
import type { HostedUiView } from "../../shared/ui-views.ts";
import { isWorkspaceShared, type PublicWorkspace } from "../../shared/workspaces.ts";
import { createChatSession, type ChatSession } from "../chat/chat-session.ts";
import { onBridgeEvent, useBridgeEvent } from "../lib/bridge.ts";
import { errorText } from "../lib/error-text.ts";
import { clearFormDrafts, draftOf, putDraft, readFormDrafts } from "../lib/form-drafts.ts";
import { showWorkspace } from "../lib/leaving.ts";
import { useLatestOnly } from "../lib/latest-only.ts";
import { clearOpenDoc, setActiveView } from "../lib/open-doc.ts";
import { KeptLists, useKeptLists } from "../lib/kept-lists.ts";
import { clearUndo } from "../lib/undo.ts";
import { clearSelectedPictures } from "../notes/addresses.ts";
import { Boundary } from "../parts/Boundary.tsx";
import { Loading } from "../parts/Loading.tsx";
import { AssistantRail } from "./AssistantRail.tsx";
import { buildPanels } from "./panels.tsx";
import { Sidebar } from "./Sidebar.tsx";
import { TypeAhead } from "./TypeAhead.tsx";
import { useFramePart, useIsNarrower, useRoomRef } from "./use-room.ts";
import { VelmoraField } from "./VelmoraField.tsx";
import { WorkspaceSharedContext } from "../lib/workspace-shared.ts";
import "./shell.css";

interface AppShellProps {
  workspaces: PublicWorkspace[];
  activeId: string | null;
  /** Another workspace is opening in its place. */
  isLeft: boolean;
  workspaceMenu: ReactNode;
}

/** The frame around all screens of a workspace: the navigation and the assistant. */
export function AppShell({ workspaces, activeId, isLeft, workspaceMenu }: AppShellProps) {
  const { views, viewError } = useDeclaredViews();
  const [panelId, setPanelId] = useState("home");
  const [noteToOpen, setNoteToOpen] = useState<string | null>(null);
  const [startsNew, setStartsNew] = useState(false);
  const railPart = useFramePart("assistant-rail-open", 1100);
  const isRailOver = useIsNarrower(860);
  const roomRef = useRoomRef();
  const keptLists = useKeptLists();

  const panels = buildPanels(views);
  const panel = panels.find((known) => known.id === panelId) ?? panels[0];
  const shownId = panel?.id ?? "home";
  useEffect(() => setActiveView(shownId), [shownId]);
  const chats = useChats(shownId === "chat");

  useEffect(showWorkspace, []);
  // Actions from this workspace must not be offered or taken back in the next one.
  useEffect(
    () => () => {
      clearUndo();
      clearFormDrafts();
      clearOpenDoc();
      clearSelectedPictures();
    },
    [],
  );

  const show = (id: string, noteId: string | null, isForNew = false) => {
    setNoteToOpen(noteId);
    setStartsNew(isForNew);
    setPanelId(id);
    // In a small window the assistant would cover the screen that was just opened.
    if (isRailOver) railPart.setOpen(false);
  };
  const openView = (id: string) => show(id, null);
  const openNew = (id: string) => show(id, null, true);
  const openNote = (id: string) => show("notes", id);
  useBridgeEvent(["pair-link"], () => openView("account"));

  const hasView = (id: string) => panels.some((known) => known.id === id);
  const navigation = { openView, openNew, openNote, hasView, noteToOpen, startsNew };
  const workspace = workspaces.find((known) => known.id === activeId);
  return (
    <KeptLists value={keptLists}>
      <WorkspaceSharedContext value={workspace ? isWorkspaceShared(workspace) : false}>
        <div className="shell" inert={isLeft}>
          <VelmoraField />
          <Sidebar
            panels={panels}
            activeId={shownId}
            workspaceMenu={workspaceMenu}
            error={viewError && `Plugin UI failed to load: ${viewError}`}
            onOpen={openView}
          />
          <main key={shownId} ref={roomRef} className="content" aria-label={panel?.label}>
            {startsNew && <TypeAhead />}
            <Boundary>
              <Suspense fallback={<Loading />}>
                {panel?.screen({ ...navigation, chat: chats.panel })}
              </Suspense>
            </Boundary>
          </main>
          <AssistantRail
            chat={chats.rail}
            open={railPart.open}
            over={isRailOver}
            hidden={shownId === "chat"}
            onToggle={() => railPart.setOpen(!railPart.open)}
            onOpenSettings={() => openView("settings")}
          />
        </div>
      </WorkspaceSharedContext>
    </KeptLists>
  );
}

/** The chat screen and the narrow column. Both go on while hidden; the shown one has the chat. */
function useChats(panelShown: boolean) {
  const [chats] = useState(() => ({ panel: createChatSession(), rail: createChatSession() }));
  useEffect(() => {
    const stops = [chats.panel.start(), chats.rail.start()];
    let isClosed = false;
    // If the earlier drafts can't be read, the forms are empty.
    void readFormDrafts()
      .catch(() => {})
      .then(() => {
        // By now these may already be the drafts of the next workspace.
        if (isClosed) return;
        for (const [name, chat] of Object.entries(chats))
          stops.push(keepDraft(`chat ${name}`, chat));
      });
    return () => {
      isClosed = true;
      stops.forEach((stop) => stop());
    };
  }, [chats]);
  useEffect(() => {
    const [shown, before] = panelShown ? [chats.panel, chats.rail] : [chats.rail, chats.panel];
    shown.show(before.getSnapshot());
  }, [chats, panelShown]);
  return chats;
}

/** Keeps the unsent message to the assistant as a draft, as forms do. */
function keepDraft(name: string, chat: ChatSession): () => void {
  const earlier = draftOf(name);
  if (typeof earlier === "string" && !chat.getSnapshot().draft) chat.setDraft(earlier);
  return chat.subscribe(() => putDraft(name, chat.getSnapshot().draft || undefined));
}

function useDeclaredViews() {
  const [views, setViews] = useState<HostedUiView[]>([]);
  const [viewError, setViewError] = useState<string | null>(null);
  const guard = useLatestOnly();

  useEffect(() => {
    // Most answers are the same. React would keep each new one until the frame is drawn again.
    let shown = "";
    const read = () => {
      const isLatest = guard.begin();
      assistant.uiViews().then(
        (next) => {
          const text = JSON.stringify(next);
          if (!isLatest() || text === shown) return;
          shown = text;
          setViews(next);
        },
        (failure: unknown) => setViewError(errorText(failure)),
      );
    };
    read();
    const stop = onBridgeEvent(["docs-changed"], ({ changed }) => {
      // When the user allows an extension, no document changes, so `changed` has no types.
      if (!changed?.types.length || changed.types.includes("plugin")) read();
    });
    return () => {
      stop();
      guard.drop();
    };
  }, [guard]);

  return { views, viewError };
}
