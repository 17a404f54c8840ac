// What the server stores for the backups of phones: the key that opens the encrypted vault keys in
// the user's own key store, and how far each backup reaches in the logs. The server deletes nothing
// newer than that.

import {
  isoTime,
  notFound,
  Refusal,
  route,
  textOf,
  type Route,
  type ServerContext,
} from "./routes.ts";

export function backupRoutes({ store, now }: ServerContext): Route[] {
  return [
    route("POST", "/v1/backup/confirmed", ({ account, body }) => {
      const { workspaces } = body;
      if (!Array.isArray(workspaces)) {
        throw new Refusal(400, "The request needs its list of workspaces.", "malformed");
      }
      for (const mark of workspaces as Record<string, unknown>[]) {
        store.run`INSERT OR REPLACE INTO backup_holds VALUES (${account},
          ${textOf(mark, "workspace")}, ${Number(mark.upToSeq)}, ${isoTime(now())})`;
      }
    }),

    route("PUT", "/v1/backup/shares/:id", ({ account, params, body }) => {
      const share = textOf(body, "r");
      store.run`INSERT OR REPLACE INTO backup_shares VALUES (${account}, ${params.id!}, ${share})`;
    }),
    route("GET", "/v1/backup/shares/:id", ({ account, params }) => {
      const share = store.one<{ r: string }>`SELECT r FROM backup_shares
        WHERE account = ${account} AND share_id = ${params.id!}`;
      if (!share) throw notFound();
      return { r: share.r };
    }),
    route("DELETE", "/v1/backup/shares/:id", ({ account, params }) => {
      store.run`DELETE FROM backup_shares WHERE account = ${account} AND share_id = ${params.id!}`;
    }),
  ];
}
