// Converts the records of a log for the server, and back.

import { fromBase64, toBase64, utf8Decode } from "../../crypto/encodings.ts";
import { decryptJson, encryptJson } from "../../crypto/envelope.ts";
import { isRecord, parseJson } from "../../../shared/json.ts";
import { causeCode, continuesLog, netFetch, SyncNetworkError } from "../client/net.ts";
import { openRecord, sealForMembers, type AccountKey } from "./log-record.ts";

export interface Parcel {
  url: string;
  headers: [string, string][];
  /** More fields for the request. */
  members: object | undefined;
  timeoutMs: number | undefined;
}

/** A response in a form that can be sent to another thread, or the reason why there is none. */
export type Reply =
  | { text: string; status: number; headers: [string, string][] }
  | { failure: ConstructorParameters<typeof SyncNetworkError> };

export const recordWork = {
  /** Encrypts records with another key or with more fields. */
  reseal: (records: Uint8Array[], from: Uint8Array, to: Uint8Array, members: object = {}) =>
    records.map((record) =>
      encryptJson(to, { ...(decryptJson(from, record) as object), ...members }),
    ),

  sealForMembers: (records: Uint8Array[], own: AccountKey, memberKey: Uint8Array) =>
    records.map((record) => sealForMembers(record, own, memberKey)),

  open: openRecord,

  async send(records: Uint8Array[], { url, headers, members, timeoutMs }: Parcel): Promise<Reply> {
    const body = JSON.stringify({ changes: records.map(toBase64), ...members });
    try {
      const response = await netFetch(url, { method: "POST", headers, body }, timeoutMs);
      const { status, headers: answered } = response;
      return { text: await response.text(), status, headers: [...answered] };
    } catch (error) {
      if (!(error instanceof SyncNetworkError)) throw error;
      const { kind, host, message, cause } = error;
      return { failure: [kind, host, message, causeCode(cause)] };
    }
  },

  /** Undefined if the page doesn't continue after `since`. */
  unpack(answer: Uint8Array, since: number): object | undefined {
    const page = parseJson(utf8Decode(answer));
    if (!isRecord(page) || !continuesLog(page, since)) return undefined;
    const changes = page.changes as { data: string }[];
    return {
      ...page,
      changes: changes.map((change) => ({ ...change, data: fromBase64(change.data) })),
    };
  },
};

export type RecordWork = typeof recordWork;
