// What each type of document may do and needs. Whoever adds a type answers every question
// here; the types that plugins bring of their own get the cautious answers.

import { EVENT_WHOLES } from "./events.ts";

interface DocumentTypeRules {
  /** False for documents that only concern the device that made them. They never leave it. */
  syncs: boolean;
  /**
   * Other people can write to what is shared on its own. So scripts can't be, as they would run
   * with the receiver's rights, nor memories, as the assistant trusts them.
   */
  isSharedSingly: boolean;
  /** It is about one person, so others don't get it, even if they share the whole workspace. */
  isPrivate: boolean;
  /** Private as soon as it has a text: others don't get the descriptions of connected events. */
  hasPrivateText: boolean;
  /** People write text into it. Text added on one device survives a deletion on another. */
  holdsWords: boolean;
  /** The application or a calendar creates it. Nobody misses it in a deleted workspace. */
  comesByItself: boolean;
  /** People want to keep it: importing a backup brings it back if it was deleted since. */
  isKept: boolean;
  /** Fields that only make sense together, so merging takes all of them from one version. */
  together: readonly (readonly string[])[];
  /** Several of its fields describe one thing, so it has its own rule for merging them. */
  hasJoinedData: boolean;
  /** The application runs it, so whoever can write one can start scripts or the assistant. */
  runs: boolean;
  /** Its data says who hears it ring. A write that doesn't mention this leaves it as it is. */
  rings: boolean;
  /** The group under which a search finds this type. */
  searchScope: "notes+calendar" | "memory" | null;
}

const BY_DEFAULT = {
  syncs: true,
  isSharedSingly: false,
  isPrivate: false,
  hasPrivateText: false,
  holdsWords: false,
  comesByItself: false,
  isKept: true,
  together: [],
  hasJoinedData: false,
  runs: false,
  rings: false,
  searchScope: null,
} as const satisfies DocumentTypeRules;

/** Not kept: an old alarm would ring again, and connected calendars bring their own events. */
const BY_ITSELF = { ...BY_DEFAULT, comesByItself: true, isKept: false } as const;

/** The fields that decide what a script or plugin does. */
export const PROGRAM_FIELDS = [
  "description",
  "paramsSchema",
  "source",
  "compiledSource",
  "compiledFrom",
  "manifest",
  "impls",
  "hooks",
  "grant",
] as const;

/** If the code of one version came together with the rights of another, nobody would have allowed that. */
const PROGRAM = {
  ...BY_DEFAULT,
  runs: true,
  hasJoinedData: true,
  together: [[...PROGRAM_FIELDS, "approvedGrant"]],
} as const satisfies DocumentTypeRules;

/** Each of these needs a plugin with its tools in main/plugins/tool-set.ts. */
const CORE_TYPES = {
  note: {
    ...BY_DEFAULT,
    isSharedSingly: true,
    holdsWords: true,
    searchScope: "notes+calendar",
  },
  list: { ...BY_DEFAULT, isSharedSingly: true, holdsWords: true },
  todo: {
    ...BY_DEFAULT,
    isSharedSingly: true,
    holdsWords: true,
    hasJoinedData: true,
    together: [["status", "completedAt"]],
  },
  event: {
    ...BY_DEFAULT,
    hasJoinedData: true,
    together: EVENT_WHOLES,
    searchScope: "notes+calendar",
  },
  memory: { ...BY_DEFAULT, isPrivate: true, searchScope: "memory" },
  job: { ...BY_DEFAULT, isKept: false, syncs: false, runs: true },
} as const satisfies Record<string, DocumentTypeRules>;

export type CoreType = keyof typeof CORE_TYPES;

const DOCUMENT_TYPES = {
  ...CORE_TYPES,
  // The host makes the plugins for these, or they need no tools of their own.
  folder: { ...BY_DEFAULT, isSharedSingly: true },
  tagShare: BY_ITSELF,
  "calendar-event": {
    ...BY_ITSELF,
    hasPrivateText: true,
    together: EVENT_WHOLES,
    searchScope: "notes+calendar",
  },
  "calendar-source": BY_ITSELF,
  "mirror-lease": BY_ITSELF,
  timer: { ...BY_ITSELF, hasJoinedData: true, rings: true },
  alarm: {
    ...BY_ITSELF,
    together: [["hour", "minute", "second"]],
    hasJoinedData: true,
    rings: true,
  },
  spotlight: { ...BY_ITSELF, isPrivate: true },
  bookmark: BY_DEFAULT,
  script: PROGRAM,
  plugin: { ...PROGRAM, isKept: false },
  workspace: {
    ...BY_DEFAULT,
    isKept: false,
    together: [["encrypted", "kdf", "verifier"]],
    hasJoinedData: true,
  },
} as const satisfies Record<string, DocumentTypeRules>;

type Types = typeof DOCUMENT_TYPES;

/** The types with a rule for merging their data: each of them needs one. */
export type JoinedType = {
  [Type in keyof Types]: Types[Type]["hasJoinedData"] extends true ? Type : never;
}[keyof Types];

export function rulesOf(type: string): DocumentTypeRules {
  return Object.hasOwn(DOCUMENT_TYPES, type) ? DOCUMENT_TYPES[type as keyof Types] : BY_DEFAULT;
}

/** The fields of its data that change only as a whole with this one, itself among them. */
export function fieldsWith(type: string, field: string): readonly string[] {
  return rulesOf(type).together.find((fields) => fields.includes(field)) ?? [field];
}

export function typesWhere(isMeant: (rules: DocumentTypeRules) => boolean): string[] {
  return Object.keys(DOCUMENT_TYPES).filter((type) => isMeant(rulesOf(type)));
}
