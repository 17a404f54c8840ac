/*
 * Replaces one field at a time in sample data of each document type by an odd value, then creates
 * the document, opens the workspace again, lists the calendar and deletes the document. Failures
 * are collected and printed at the end, not asserted.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "vitest";
import { backendOptions } from "../../../tests/stand-ins/workspace.ts";
import { DesktopBackend } from "./backend.ts";
import { TYPES } from "/tmp/a1/types.ts";
test.each([{ toString: 1, valueOf: 1 }, 5, [], null, "x".repeat(10)])("odd %j", async (odd) => {
  const folder = mkdtempSync(join(tmpdir(), "zz-"));
  // Keyed by type, field, step and message, so a failure that repeats is listed once.
  const errors = new Map<string, string>();
  const out = console.error; 
  // Catches what background work throws outside the awaited calls.
  process.on("uncaughtException", (e) => errors.set("UNCAUGHT " + e.message, (e.stack ?? "").split("\n")[1]!));
  for (const [type, data] of Object.entries(TYPES)) {
    for (const field of Object.keys(data)) {
      let backend = await DesktopBackend.create(backendOptions(folder, { isShared: () => true, confirmGrant: async () => true }));
      let step = "create"; let id = "";
      // The current value of step tells which phase failed.
      const fail = (e: unknown) => errors.set(`${type}.${field} ${step}: ${(e as Error).message}`, (e as Error).stack!.split("\n").slice(1, 3).join(" "));
      try { id = backend.documents.create({ type, title: "x", data: { ...data, [field]: odd } }).id; } catch (e) { fail(e); }
      // Gives background work a moment to run before the workspace is closed.
      await new Promise((r) => setTimeout(r, 5));
      const tools = ((backend as any).registry ?? (backend as any).tools) as any;
      await backend.close();
      step = "open";
      // The second opening has to read the odd value from disk.
      try { backend = await DesktopBackend.create(backendOptions(folder, { isShared: () => true, confirmGrant: async () => true }));
        await new Promise((r) => setTimeout(r, 5));
        step = "cal"; await backend.calendar.facade.list({ from: "2026-01-01", to: "2027-12-31" });
        step = "delete"; backend.documents.delete(id);
        await backend.close(); }
      catch (e) { fail(e); }
      // The next field starts without the documents of this one.
      rmSync(folder, { recursive: true });
    }
  }
  for (const [k, v] of errors) out("ERR", k, v);
}, 300_000);
