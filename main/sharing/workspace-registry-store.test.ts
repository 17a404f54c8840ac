import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WorkspaceManager } from "../workspaces/registry.ts";
import { parseWorkspaceSharing, WorkspaceRegistryStore } from "./workspace-registry-store.ts";

let folder: string;
let registry: WorkspaceManager;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "registry-"));
  registry = new WorkspaceManager(folder);
});
afterEach(() => rmSync(folder, { recursive: true }));

const binding = { owner: "ann", workspace: "home", role: "member", status: "active" };

test("what one device lists, another lists the same, and nothing echoes", () => {
  const applied = vi.fn();
  const store = new WorkspaceRegistryStore(registry.syncBacking(), applied);
  const announced = vi.fn();
  store.onChange(announced);
  const data = { icon: "🌲", createdAt: 5, shared: binding };
  const created = store.create({ id: "w1", type: "workspace", title: "Wood", data });
  expect(created).toMatchObject({ title: "Wood", data: { ...data, encrypted: false } });
  expect(created.createdAt).toBe("1970-01-01T00:00:00.005Z");
  expect(store.get("w1")).toEqual(created);

  expect(store.update("w1", { title: "Forest" })).toEqual({ ...created, title: "Forest" });
  store.update("w1", { data: { icon: "🌲", createdAt: 5 } });
  expect(store.get("w1")!.data).not.toHaveProperty("shared");
  store.delete("w1");
  expect(store.get("w1")).toBeUndefined();
  expect(applied).toHaveBeenCalledTimes(4);
  expect(announced).not.toHaveBeenCalled();

  const { id } = registry.create({ name: "Own" });
  expect(announced).toHaveBeenCalledWith({ id, kind: "create", docType: "workspace" });
});

test("a document that other hands wrote cannot harm the list", () => {
  const store = new WorkspaceRegistryStore(registry.syncBacking());
  store.create({ id: "../../etc", type: "workspace", title: "Out" });
  store.create({ id: "w1", type: "workspace", title: "W", data: { icon: 3, createdAt: 1e300 } });
  expect(store.list().map(({ id }) => id)).toEqual(["default", "w1"]);
  expect(store.get("w1")).toMatchObject({ data: { icon: "📁", encrypted: false } });
  expect(() => store.update("gone", {})).toThrow("unknown workspace gone");
});

const bindings = [
  { name: "no status reads as active", value: { ...binding, status: undefined }, parsed: binding },
  { name: "what is invalid is dropped", value: { ...binding, into: "a b", x: 1 }, parsed: binding },
  { name: "an owner that is no id", value: { ...binding, owner: "../ann" }, parsed: undefined },
  { name: "an unknown role", value: { ...binding, role: "king" }, parsed: undefined },
  { name: "nothing", value: null, parsed: undefined },
];
test.each(bindings)("a binding: $name", ({ value, parsed }) => {
  expect(parseWorkspaceSharing(value)).toEqual(parsed);
});
