// Checks a script before it is saved and converts it to plain JavaScript. Only what can't work
// counts as a problem, as most scripts have no types.

import { basename, dirname } from "node:path";
import ts from "typescript";

/** In a JavaScript file the compiler accepts more, but no types. */
const PLAIN_FILE = "/script.js";
const TYPED_FILE = "/script.ts";
const SCRIPT_FILES = [PLAIN_FILE, TYPED_FILE];
const GLOBALS_FILE = "/globals.d.ts";
const WRAPPER_PREFIX = "async function __script() {\n";
const WRAPPER_SUFFIX = "\n}";

const COMPILER_OPTIONS: ts.CompilerOptions = {
  target: ts.ScriptTarget.ES2023,
  lib: ["lib.es2023.d.ts"],
  types: [],
  allowJs: true,
  checkJs: true,
  strict: true,
  strictNullChecks: false,
  useUnknownInCatchVariables: false,
  noImplicitAny: false,
  noEmit: true,
  skipLibCheck: true,
};

export interface CheckedScript {
  problems: string[];
  /** Only set if it differs from the source. */
  compiledSource?: string;
}

export function checkScript(source: string, globalsDts: string): CheckedScript {
  const plain = findings(PLAIN_FILE, source, globalsDts);
  const hasTypes = plain.some(({ code }) => isSignOfTypes(code));
  // A JavaScript file that mentions "exports" counts as a module, so the compiler accepts names
  // that don't exist in a script.
  const isTyped = hasTypes || /\bexports\b/.test(source);
  const all = isTyped ? findings(TYPED_FILE, source, globalsDts) : plain;
  const problems = all.filter((found) => cannotWork(found, all)).map(describe);
  return problems.length ? { problems } : transpile(source);
}

/** In "new Set<string>()" the compiler can't read the code, or takes the type for a value. */
const isSignOfTypes = (code: number) =>
  (code >= 8000 && code < 9000) || code < 2000 || code === 2693;

/** The compiler's library files, parsed once, because every check needs all of them. */
const libCache = new Map<string, ts.SourceFile | undefined>();

function findings(scriptFile: string, source: string, globalsDts: string) {
  const files = new Map([
    [scriptFile, WRAPPER_PREFIX + source + WRAPPER_SUFFIX],
    [GLOBALS_FILE, globalsDts],
  ]);
  const system = ts.createCompilerHost(COMPILER_OPTIONS);
  const libraryFolder = dirname(system.getDefaultLibFileName(COMPILER_OPTIONS));
  // A script can name any file of this computer, but only these may be read.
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

  const program = ts.createProgram([GLOBALS_FILE, scriptFile], COMPILER_OPTIONS, host);
  return ts.getPreEmitDiagnostics(program);
}

/** Names and modules that don't exist, and variables that are used too early. */
const MISSING_NAMES = [
  2304, 2307, 2448, 2503, 2552, 2580, 2581, 2582, 2583, 2584, 2591, 2592, 2593, 2693, 2868,
];
const MISSING_PROPERTIES = [2339, 2551];
/** A name that is declared twice, and a constant that is changed. */
const LANGUAGE_RULES = [2300, 2451, 2588];
/** Calculating with or comparing different types, such as subtracting two dates. */
const OPERATORS = [2362, 2363, 2365, 2367];
const OTHER_TYPE_ASSIGNED = 2322;

function cannotWork(found: ts.Diagnostic, all: readonly ts.Diagnostic[]): boolean {
  const { code, file } = found;
  if (!file || !SCRIPT_FILES.includes(file.fileName)) return true;
  const node = nodeAt(found);
  const { parent } = node;
  if (OPERATORS.includes(code) || isInComment(found, node)) return false;
  // The language itself doesn't allow these.
  if (code < 2000 || LANGUAGE_RULES.includes(code)) return true;
  if (MISSING_NAMES.includes(code)) return !ts.isTypeOfExpression(parent);
  if (MISSING_PROPERTIES.includes(code)) {
    if ([UNKNOWN, MIXED].some((doubt) => doubt.test(messageOf(found)))) return false;
    return !isWrittenIn(file, parent.getText()) && !all.some((other) => outdates(other, found));
  }
  return isForTool(node) && ![WIDENED, MIXED].some((doubt) => doubt.test(messageOf(found)));
}

/**
 * Messages about types that the compiler can't know exactly: after a check that seems unnecessary,
 * for an object that was empty at first, and for a result that is either a value or a reason.
 */
const UNKNOWN = /on type '(never'|\{\}'|PromiseSettledResult<)/;

/** For the compiler, a word in a variable may be any text, even if it is an allowed word. */
const WIDENED = /Type '(string|number)' is not assignable to type '["\d].*'\.$/;

/** In a list such as ["Rent", 900], each part may be a text or a number for the compiler. */
const MIXED = /(Type|exist on type) '(string|number) \| /;

/** Whether the script itself sets a property such as "row.score", so that it can also read it. */
function isWrittenIn(node: ts.Node, property: string): boolean {
  const isIt =
    ts.isBinaryExpression(node) &&
    node.operatorToken.kind === ts.SyntaxKind.EqualsToken &&
    node.left.getText() === property;
  return isIt || ts.forEachChild(node, (child) => isWrittenIn(child, property)) === true;
}

/** Whether the script sets the property elsewhere, or gives the variable another type. */
function outdates(other: ts.Diagnostic, missing: ts.Diagnostic): boolean {
  if (other.file !== missing.file) return false;
  const isAssigned = (node: ts.Node) =>
    ts.isBinaryExpression(node.parent) &&
    node.parent.left === node &&
    node.parent.operatorToken.kind >= ts.SyntaxKind.FirstAssignment &&
    node.parent.operatorToken.kind <= ts.SyntaxKind.LastAssignment;
  if (messageOf(other) === messageOf(missing)) return isAssigned(nodeAt(other).parent);
  if (other.code !== OTHER_TYPE_ASSIGNED) return false;
  const [variable, { parent: read }] = [nodeAt(other), nodeAt(missing)];
  return ts.isPropertyAccessExpression(read) && read.expression.getText() === variable.getText();
}

/** Whether the message is about a comment. The compiler reads types in comments as code. */
function isInComment({ file, start = 0 }: ts.Diagnostic, around: ts.Node): boolean {
  const isBefore = (child: ts.Node) =>
    child.getStart(file, true) <= start && start < child.getStart(file);
  return ts.forEachChild(around, isBefore) === true;
}

function nodeAt({ file, start = 0 }: ts.Diagnostic): ts.Node {
  let node: ts.Node = file!;
  for (let inner: ts.Node | undefined = node; inner;) {
    node = inner;
    inner = ts.forEachChild(node, (child) =>
      child.getStart(file) <= start && start < child.end ? child : undefined,
    );
  }
  return node;
}

/** Whether the code is part of a tool's input. */
function isForTool(node: ts.Node): boolean {
  let call = node;
  while (!ts.isCallExpression(call)) {
    if (!call.parent) return false;
    call = call.parent;
  }
  const { expression } = call;
  const isMember =
    ts.isPropertyAccessExpression(expression) || ts.isElementAccessExpression(expression);
  return isMember && expression.expression.getText() === "tools";
}

const messageOf = ({ messageText }: ts.Diagnostic) =>
  ts.flattenDiagnosticMessageText(messageText, "; ");

function describe(found: ts.Diagnostic): string {
  const { file, start } = found;
  // The compiler's advice to install something doesn't help here.
  const message = messageOf(found).replace(/ Do you need to .*/s, "");
  if (!file || start === undefined) return message;
  if (!SCRIPT_FILES.includes(file.fileName)) return `${file.fileName}: ${message}`;
  // Lines are counted from 0, but the wrapper adds one.
  const { line } = file.getLineAndCharacterOfPosition(start);
  const hint = message.includes("on type 'Promise<")
    ? "it is an answer still to come: put await before the call, in brackets"
    : hintFor(nodeAt(found));
  return `line ${line}: ${message}${hint ? ` — ${hint}` : ""}`;
}

const NO_MODULES =
  "a script has no modules, files or processes: use plain JavaScript and the tools it is granted";
const NO_EXPORTS =
  "a script is no module but the body of a function: write its steps as they are, and end with return";
const NO_PAGE = "there is no page here: return the result instead";
const HINTS = new Map([
  ["fetch", "call tools.fetch({ url }), with the host under the grant's network"],
  ...["require", "process", "Buffer", "__dirname"].map((name): [string, string] => [
    name,
    NO_MODULES,
  ]),
  ...["module", "exports", "export", "default"].map((name): [string, string] => [name, NO_EXPORTS]),
  ...["window", "document", "localStorage", "alert"].map((name): [string, string] => [
    name,
    NO_PAGE,
  ]),
  ["setInterval", "to repeat the script, schedule it with job_schedule"],
  ["crypto", "a document gets its id when it is created; for anything else take Math.random()"],
]);

/** What to do about it, where the compiler's message doesn't say. */
function hintFor(node: ts.Node): string | undefined {
  // The error is after the last line of the script.
  if (ts.isSourceFile(node)) return "a bracket, quote or comment is not closed, or closed twice";
  const isImported = (each: ts.Node) => ts.isImportDeclaration(each) || ts.isImportTypeNode(each);
  const isModuleName =
    ts.isStringLiteral(node) && /^(require|import)\b/.test(node.parent.getText());
  if (isModuleName || ts.findAncestor(node, isImported)) return NO_MODULES;
  const name = node.getText();
  if (ts.isPropertyAccessExpression(node.parent) && node.parent.name === node) {
    const owner = node.parent.expression.getText();
    if (owner === "params") return `declare it in params_schema`;
    if (owner !== "tools") return undefined;
    if (name === "fetch") return "name the host under the grant's network";
    if (name.startsWith("store_")) return "name the document types under the grant's doc_types";
    return "name it under the grant's tools";
  }
  return /^store_[a-z]+$/.test(name) ? `call tools.${name}` : HINTS.get(name);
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

  // The compiler may add a line before that of the wrapper.
  const lines = outputText.trimEnd().split("\n");
  const wrapperAt = lines.indexOf(WRAPPER_PREFIX.trimEnd());
  const compiled = lines.slice(wrapperAt + 1, -1).join("\n");
  return compiled.trim() === source.trim() ? { problems } : { problems, compiledSource: compiled };
}
