// Checks which file imports which, by the tables below. If an import is refused, the code you need
// usually belongs in shared/, or the caller should pass it in.

import { readdirSync, readFileSync } from "node:fs";
import { builtinModules } from "node:module";
import { dirname, join, posix } from "node:path";

const ROOT = join(import.meta.dirname, "..");

interface Layer {
  /** The folders from which its files may import, besides its own. */
  imports: string[];
  /** Whether it may use Node's modules and installed packages. */
  node?: boolean;
  packages?: boolean;
}

/** The first folder that contains a file decides. Tests may also import from tests/. */
const LAYERS: Record<string, Layer> = {
  "shared/": { imports: [] },
  "bridge/": { imports: ["shared/"] },
  "tour/": { imports: ["shared/"], packages: true },
  "renderer/": { imports: ["shared/", "bridge/"], packages: true },
  "account-server/": {
    imports: ["shared/", "main/lib/", "main/store/"],
    node: true,
    packages: true,
  },
  "main/application.ts": { imports: ["main/"], node: true },
  "main/": { imports: ["shared/", "bridge/", "main/"], node: true, packages: true },
};

/**
 * The host's folders from bottom to top. Each may import from those in the rows before its own.
 * Whatever follows the document store listens to its changes, and the store doesn't know who does.
 */
const HOST_FOLDERS = [
  ["lib"],
  ["store", "crypto", "shell"],
  ["sync", "connections", "documents"],
  ["tools"],
  ["agent"],
  ["plugins", "search", "sandbox"],
  ["calendar"],
  ["dispatch", "sharing"],
  ["account"],
  ["workspaces"],
  ["host"],
];

const BUILT_IN = new Set(builtinModules);

/** Why this file may not import that one; undefined if it may. */
export function refusal(file: string, specifier: string): string | undefined {
  const entry = Object.entries(LAYERS).find(([folder]) => file.startsWith(folder));
  if (!entry) return undefined;
  const [folder, layer] = entry;
  const isTest = /\.test\.tsx?$/.test(file);

  if (!specifier.startsWith(".")) {
    const name = specifier.replace(/^node:/, "");
    const isNode = specifier.startsWith("node:") || BUILT_IN.has(name);
    if (isTest || (isNode ? layer.node : layer.packages)) return undefined;
    return `${folder} uses no ${isNode ? "Node modules" : "packages"}`;
  }
  const target = posix.join(dirname(file), specifier);
  if (isTest && target.startsWith("tests/")) return undefined;
  const [own, other] = [hostRow(file), hostRow(target)];
  if (own && other && own.folder !== other.folder && other.row >= own.row && !isTest) {
    return `main/${own.folder}/ stands below or beside main/${other.folder}/`;
  }
  if ([folder, ...layer.imports].some((allowed) => target.startsWith(allowed))) return undefined;
  return `${folder} imports only ${[folder, ...layer.imports].join(", ")}`;
}

function hostRow(file: string): { folder: string; row: number } | undefined {
  const [main, folder = "", ...rest] = file.split("/");
  if (main !== "main" || rest.length === 0) return undefined;
  const row = HOST_FOLDERS.findIndex((folders) => folders.includes(folder));
  if (row < 0) throw new Error(`main/${folder}/ has no place in the order of scripts/layers.ts`);
  return { folder, row };
}

export function importsOf(source: string): string[] {
  const pattern = /(?:\bfrom\s*|\bimport\s*\(?\s*)["']([^"'\n]+)["']/g;
  return [...source.matchAll(pattern)].map((match) => match[1] as string);
}

/**
 * In these folders, files must not import each other in a circle, because none of them could then
 * be read or changed without the others. What a lower file needs from a higher one is passed in.
 */
const WITHOUT_CIRCLES = /^main\/(sync|account|sharing)\//;

export function circles(imports: Map<string, string[]>): string[] {
  const [under, done] = [new Set<string>(), new Set<string>()];
  const visit = (file: string): string[] => {
    if (under.has(file)) return [[...under].slice([...under].indexOf(file)).join(" → ")];
    if (done.has(file) || !WITHOUT_CIRCLES.test(file)) return [];
    under.add(file);
    const found = (imports.get(file) ?? []).flatMap((specifier) =>
      visit(posix.join(dirname(file), specifier)),
    );
    under.delete(file);
    done.add(file);
    return found;
  };
  return [...imports.keys()].flatMap(visit);
}

function checkAll(): string[] {
  const folders = new Set(Object.keys(LAYERS).map((name) => name.split("/", 1)[0] as string));
  const files = [...folders].flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: "utf8" })
      .filter((name) => /\.tsx?$/.test(name))
      .map((name) => posix.join(folder, name.replaceAll("\\", "/"))),
  );
  const imports = new Map(
    files.map((file) => [file, importsOf(readFileSync(join(ROOT, file), "utf8"))]),
  );
  const refused = [...imports].flatMap(([file, specifiers]) =>
    specifiers.flatMap((specifier) => {
      const reason = refusal(file, specifier);
      return reason ? [`${file} imports ${specifier}: ${reason}`] : [];
    }),
  );
  return [...refused, ...circles(imports).map((circle) => `these import each other: ${circle}`)];
}

if (import.meta.main) {
  const refused = checkAll();
  refused.forEach((line) => console.error(line));
  process.exit(refused.length ? 1 : 0);
}
