/*
 * Follows the link's store and turns its two final stages into a notice: “done” tells how many
 * documents came, “failed” shows the stored error. Other stages show nothing. Dismissing resets
 * the link, which `reset` must manage without its `this`.
 */
import { useStore } from "../../lib/store.ts";
import { Notice } from "../../parts/Notice.tsx";
import type { DeviceLink, DeviceLinkState } from "./device-link.ts";
import { documentCount } from "./pairing-texts.ts";

/** Tells the user of a new device that its data has arrived. */
export function JoinedNotice({ link }: { link: DeviceLink }) {
  const state = useStore(link);
  const notice = noticeOf(state);
  return notice && <Notice {...notice} onDismiss={link.reset} />;
}

function noticeOf({ stage, error, docs }: DeviceLinkState) {
  switch (stage) {
    case "done":
      return {
        tone: "ok",
        text: `✅ This device is linked — ${documentCount(docs)} synced.`,
      } as const;
    case "failed":
      return { tone: "bad", text: error } as const;
    default:
      return null;
  }
}
