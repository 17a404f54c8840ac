// Checks the types of a script and turns it into plain JavaScript. The compiler sees the
// script, its declarations and its own library, and no other file of this computer: a
// script can name any. It is large and slow to load, so it has a thread of its own
// (type-check-thread.ts).

import { basename, dirname } from "node:path";
import ts from "typescript";

const SCRIPT_FILE = "/script.ts";
const GLOBALS_FILE = "/globals.d.ts";
const WRAPPER_PREFIX = "async function __script() {\n";
const WRAPPER_SUFFIX = "\n}";

const COMPILER_OPTIONS: ts.CompilerOptions = {
  target: ts.ScriptTarget.ES2023,
  lib: ["lib.es2023.d.ts"],
  types: [],
  strict: true,
  useUnknownInCatchVariables: false,
  noImplicitAny: false,
  noEmit: true,
  skipLibCheck: true,
};

export interface CheckedScript {
  problems: string[];
  /** Only when it differs from the source. */
  compiledSource?: string;
}

export function checkScript(source: string, globalsDts: string): CheckedScript {
  const problems = typecheck(source, globalsDts);
  return problems.length ? { problems } : transpile(source);
}

/** Parsed once; every check needs them all. */
const libCache = new Map<string, ts.SourceFile | undefined>();

function typecheck(source: string, globalsDts: string): string[] {
  const files = new Map([
    [SCRIPT_FILE, WRAPPER_PREFIX + source + WRAPPER_SUFFIX],
    [GLOBALS_FILE, globalsDts],
  ]);
  const system = ts.createCompilerHost(COMPILER_OPTIONS);
  const libraryFolder = dirname(system.getDefaultLibFileName(COMPILER_OPTIONS));
  const isLibrary = (file: string) =>
    dirname(file) === libraryFolder && /^lib\.[\w.]+\.d\.ts$/.test(basename(file));
  const host: ts.CompilerHost = {
    ...system,
    fileExists: (file) => files.has(file) || (isLibrary(file) && system.fileExists(file)),
    readFile: (file) => files.get(file) ?? (isLibrary(file) ? system.readFile(file) : undefined),
    directoryExists: () => false,
    getDirectories: () => [],
    getSourceFile(file, options) {
      const text = files.get(file);
      if (text !== undefined) return ts.createSourceFile(file, text, options);
      if (!isLibrary(file)) return undefined;
      if (!libCache.has(file)) libCache.set(file, system.getSourceFile(file, options));
      return libCache.get(file);
    },
    writeFile: () => {},
  };

  const program = ts.createProgram([GLOBALS_FILE, SCRIPT_FILE], COMPILER_OPTIONS, host);
  return ts.getPreEmitDiagnostics(program).map(({ messageText, file, start }) => {
    const message = ts.flattenDiagnosticMessageText(messageText, "; ");
    if (!file || start === undefined) return message;
    if (file.fileName !== SCRIPT_FILE) return `${file.fileName}: ${message}`;
    // The wrapper's line and counting from zero make up for each other.
    return `line ${file.getLineAndCharacterOfPosition(start).line}: ${message}`;
  });
}

function transpile(source: string): CheckedScript {
  const { outputText, diagnostics = [] } = ts.transpileModule(
    WRAPPER_PREFIX + source + WRAPPER_SUFFIX,
    {
      compilerOptions: { target: ts.ScriptTarget.ES2023 },
      reportDiagnostics: true,
    },
  );
  const problems = diagnostics
    .filter(({ category }) => category === ts.DiagnosticCategory.Error)
    .map(({ messageText }) => ts.flattenDiagnosticMessageText(messageText, "; "));
  if (problems.length) return { problems };

  // The compiler may put a line of its own before the wrapper's.
  const lines = outputText.trimEnd().split("\n");
  const wrapperAt = lines.indexOf(WRAPPER_PREFIX.trimEnd());
  const compiled = lines.slice(wrapperAt + 1, -1).join("\n");
  return compiled.trim() === source.trim() ? { problems } : { problems, compiledSource: compiled };
}
