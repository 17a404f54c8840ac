import { useEffect, useRef, useState } from "react";
import { isWorkspaceShared, type PublicWorkspace } from "../../shared/workspaces.ts";
import { errorText } from "../lib/error-text.ts";
import { Sign } from "../parts/Glyph.tsx";
import { MenuItem } from "../parts/Menu.tsx";
import { isFirstPress } from "../planning/double-click.ts";

interface CopyToWorkspaceItemsProps {
  docId: string;
  title: string;
}

type Step =
  | { kind: "closed" | "working" }
  | { kind: "choosing"; others: PublicWorkspace[]; ready: readonly string[] }
  /** Others would get the copy, and the list may have moved under the pointer. */
  | { kind: "asking"; workspace: PublicWorkspace }
  | { kind: "done"; text: string };

/** Copies a document to another workspace. The question and the result are shown in the menu. */
export function CopyToWorkspaceItems({ docId, title }: CopyToWorkspaceItemsProps) {
  const [step, setStep] = useState<Step>({ kind: "closed" });

  const go = async (work: () => Promise<Step>) => {
    setStep({ kind: "working" });
    try {
      setStep(await work());
    } catch (failure) {
      setStep({ kind: "done", text: errorText(failure) });
    }
  };
  const choose = () =>
    go(async () => {
      const [list, { activeId }, ready] = await Promise.all([
        assistant.workspacesList(),
        assistant.workspaceState(),
        assistant.docsCopyTargets(),
      ]);
      const others = list.filter(
        ({ id, shared }) => id !== activeId && shared?.status !== "pending",
      );
      if (others.length > 0) return { kind: "choosing", others, ready };
      return { kind: "done", text: "Make another workspace first, then copy into it." };
    });
  const copyTo = ({ id, name }: PublicWorkspace) =>
    go(async () => {
      const { copied } = await assistant.docsCopyToWorkspace([docId], id);
      return { kind: "done", text: `✓ Copied “${title}”${andItems(copied - 1)} to ${name}.` };
    });

  switch (step.kind) {
    case "closed":
      return (
        <MenuItem keepOpen onClick={() => void choose()}>
          <Sign text="📋" /> Copy to workspace…
        </MenuItem>
      );
    case "working":
      return <MenuItem disabled>Copying…</MenuItem>;
    case "done":
      return <Line text={step.text} />;
    case "asking":
      return (
        <>
          <Line text={`Everyone in ${step.workspace.name} will see the copy.`} />
          <MenuItem
            keepOpen
            onClick={(event) => isFirstPress(event) && void copyTo(step.workspace)}
          >
            Copy “{title}” there
          </MenuItem>
        </>
      );
    case "choosing": {
      const { others, ready } = step;
      return (
        <>
          <Line text={`Copy “${title}” to…`} />
          {others.map((workspace) => (
            <Target
              key={workspace.id}
              workspace={workspace}
              isReady={ready.includes(workspace.id)}
              onChoose={() =>
                isWorkspaceShared(workspace)
                  ? setStep({ kind: "asking", workspace })
                  : void copyTo(workspace)
              }
            />
          ))}
        </>
      );
    }
  }
}

/** Says how many other documents were copied with a folder. */
function andItems(count: number): string {
  if (count < 1) return "";
  return ` and the ${count === 1 ? "item" : `${count} items`} in it`;
}

interface TargetProps {
  workspace: PublicWorkspace;
  isReady: boolean;
  onChoose: () => void;
}

function Target({ workspace, isReady, onChoose }: TargetProps) {
  const { icon, name, encrypted } = workspace;
  const isShared = isWorkspaceShared(workspace);
  // Without that tick, it locks again as soon as the user comes back here.
  const obstacle = encrypted
    ? "Locked — unlock it with “Remember on this device”"
    : "Open it here once first";
  const hint = isReady ? (isShared ? "shared" : undefined) : obstacle;
  const title = isReady && isShared ? "Shared — everyone in it will see the copy" : undefined;
  return (
    <MenuItem
      keepOpen
      disabled={!isReady}
      title={isReady ? title : obstacle}
      onClick={(event) => isFirstPress(event) && onChoose()}
    >
      <span>
        {icon} {name}
        {hint && <span className="dim"> · {hint}</span>}
      </span>
    </MenuItem>
  );
}

/**
 * Takes over the focus from the clicked entry. So the arrow keys work, and it is read aloud. If a workspace
 * had the focus, a second Enter would copy, and everybody in there would see it.
 */
function Line({ text }: { text: string }) {
  const line = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (document.activeElement === document.body) line.current?.focus();
  }, []);
  return (
    <div ref={line} className="menu-text" role="menuitem" aria-disabled="true" tabIndex={-1}>
      {text}
    </div>
  );
}
