import { Notice } from "../parts/Notice.tsx";

/** Says what another device did to workspaces. It is also shown above a lock screen. */
export function WorkspaceNews({ news = [] }: { news: readonly string[] | undefined }) {
  if (!news.length) return null;
  return (
    <div className="shell-notices">
      {news.map((text) => (
        <Notice
          key={text}
          tone="warn"
          text={text}
          onDismiss={() => void assistant.workspaceNewsRead(text)}
        />
      ))}
    </div>
  );
}
