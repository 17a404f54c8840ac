import { Button } from "../parts/Button.tsx";
import { Notice } from "../parts/Notice.tsx";

/** What another device did to workspaces: also above a lock screen that took one's place. */
export function WorkspaceNews({ news = [] }: { news: readonly string[] | undefined }) {
  if (!news.length) return null;
  return (
    <div className="shell-notices">
      {news.map((text) => (
        <Notice
          key={text}
          tone="warn"
          text={text}
          actions={
            <Button small look="quiet" onClick={() => void assistant.workspaceNewsRead(text)}>
              Dismiss
            </Button>
          }
        />
      ))}
    </div>
  );
}
