import { expect, test } from "vitest";
import { toBase64 } from "../crypto/encodings.ts";
import { initCrdtDoc, saveCrdtDoc } from "../sync/merging/crdt-document.ts";
import type { SnapshotPayload } from "../sync/engine/types.ts";
import { gapsIn } from "./backup-gaps.ts";

const cases = [
  { type: "note", isBack: true },
  { type: "recipe", isBack: true, why: "a plugin's own" },
  { type: "alarm", isBack: false, why: "it would ring again" },
];

test.each(cases)("a deleted $type comes back from a backup: $isBack", async ({ type, isBack }) => {
  const createdAt = "2026-01-01T00:00:00.000Z";
  const fields = { type, space: "personal", title: "Soup", body: "Leek", data: {}, tags: [] };
  const state = toBase64(saveCrdtDoc(initCrdtDoc({ ...fields, createdAt }, "aa")));
  const backup: SnapshotPayload = {
    v: 1,
    accountId: "ada",
    upToSeq: 1,
    createdAt,
    docs: [{ docId: "soup", state }],
  };
  expect(await gapsIn(backup, { get: () => undefined })).toHaveLength(isBack ? 1 : 0);
});
