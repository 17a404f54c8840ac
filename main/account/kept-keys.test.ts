/*
 * Checks two decisions about vault keys: which home on this computer a sign-in is led to, and
 * whether a key sent by another device may replace the one here. The first table runs `homeOf`
 * against one shared set of kept keys with stubbed storage, and looks at both the home and the
 * questions put to the user. The second drives `noteKey` and `keyToStore` through a real file in a
 * temporary folder, which is emptied of that file before each case.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { KeyStore } from "../connections/credential-store.ts";
import { homeOf, keyToStore, noteKey } from "./kept-keys.ts";
import type { AccountSession } from "./types.ts";

const folder = mkdtempSync(join(tmpdir(), "kept-keys-"));
afterAll(() => rmSync(folder, { recursive: true }));

const ADA = "ada@home.example";
const CLEO = "cleo@home.example";
/**
 * The first key in a list counts as the current one: a link with "a" is led to `erased` without a
 * question, while "b" needs the user's consent. Entries without `confirmed` never match by address
 * alone, so they too can be claimed only through a question.
 */
const kept = {
  erased: { keys: ["a", "b"], label: ADA, confirmed: ADA },
  linked: { keys: ["c"], label: "lin@home.example" },
  // The server has named Ada's address for somebody else who had joined by a link.
  mislabelled: { keys: ["g"], label: ADA },
  elsewhere: { keys: ["d"], label: ADA, server: "http://other.example" },
  first: { keys: ["h"], label: CLEO, confirmed: CLEO },
  second: { keys: ["i"], label: CLEO, confirmed: CLEO },
};

/** Nobody has anything there yet. */
const NEW_HOME = /^[0-9a-f-]{36}$/;

const cases: {
  name: string;
  session: Partial<AccountSession>;
  /**
   * Part of the expected question, usually naming the writer of the notes. Without it, the case
   * must pass with no question at all.
   */
  asked?: string;
  /** By default, the one that the server's id names. */
  home?: string | RegExp;
  /**
   * Whether `ownerOf` knows the account that the server names; by default true unless its id is
   * "new". Homes with files are tried first, so with false for `first`, Cleo's `second` wins
   * although both have her confirmed address.
   */
  hasFiles?: boolean;
  owner?: string;
}[] = [
  { name: "Ada signs in again", session: { accountId: "erased", email: ADA, emailDoor: "google" } },
  {
    name: "the server had led Cleo and her files to another account for a while",
    session: { accountId: "first", email: CLEO, emailDoor: "google" },
    home: "second",
    hasFiles: false,
  },
  { name: "a link brings the same key", session: { accountId: "erased", vaultKeyHex: "a" } },
  {
    name: "a link brings an earlier key",
    session: { accountId: "erased", vaultKeyHex: "b" },
    asked: ADA,
  },
  {
    name: "the server names Ada's account for Eve's",
    session: { accountId: "erased", email: "eve@home.example", emailDoor: "google" },
    asked: ADA,
  },
  {
    name: "Ada has a new account, and Google now writes her address with a capital letter",
    session: { accountId: "new", email: "Ada@home.example", emailDoor: "google" },
    home: "erased",
  },
  {
    name: "a link gives Ada's address",
    session: { accountId: "new", email: ADA, vaultKeyHex: "e" },
    asked: ADA,
    home: "erased",
  },
  {
    name: "only a link has brought the key that is here",
    session: { accountId: "linked", email: "bea@home.example", emailDoor: "google" },
    asked: "somebody who has signed out",
  },
  {
    name: "whoever joined by a link has a new account",
    session: { accountId: "new", email: "lin@home.example", emailDoor: "google" },
    asked: "somebody who has signed out",
    home: "linked",
  },
  {
    name: "only an earlier version has stored the key",
    session: { accountId: "old", email: "bea@home.example", emailDoor: "google" },
    asked: "somebody who has signed out",
  },
  {
    name: "there are files, but the keychain is locked",
    session: { accountId: "ERASED", email: "bea@home.example", emailDoor: "google" },
    asked: "somebody who has signed out",
    hasFiles: true,
  },
  ...[ADA, CLEO].map((owner) => ({
    name: `the keychain is locked, and the files are ${owner}'s`,
    session: { accountId: "ERASED", email: ADA, emailDoor: "google" as const },
    hasFiles: true,
    owner,
    ...(owner === CLEO && { asked: CLEO }),
  })),
  {
    name: "a link gives the address that stands beside the files",
    session: { accountId: "new", email: CLEO, vaultKeyHex: "e" },
    owner: CLEO,
    asked: CLEO,
    home: "erased",
  },
  {
    name: "a link gives no address",
    session: { accountId: "new", email: null, vaultKeyHex: "e" },
    home: NEW_HOME,
  },
];

test.each(cases)(
  "whose notes are here: $name",
  async ({ session, asked, home, hasFiles = session.accountId !== "new", owner = "" }) => {
    const questions: string[] = [];
    const claimed = (isAgreed: boolean) =>
      homeOf(
        {
          credentials: {
            // Stands for the single key under the older naming, so `old` has a key without being
            // in `kept`.
            get: async (id: string) => (id === "account.vaultKey.old" ? "f" : undefined),
            // The same list also answers for the session entry. Read as a session it has no home,
            // so it adds neither an id nor a key.
            versions: async () => [{ secret: JSON.stringify(kept) }],
          } as unknown as KeyStore,
          // An empty object still means that there are files, but of an unnamed owner. A
          // `confirmed` given here overrides the one from the kept keys.
          ownerOf: (id) =>
            id !== session.accountId || hasFiles
              ? { ...(owner && { confirmed: owner }) }
              : undefined,
          // `push` returns the new length, which is above zero, so this records the text and
          // answers with `isAgreed`.
          confirm: async ({ text }) => questions.push(text) > 0 && isAgreed,
        },
        { server: "http://home.example", email: null, ...session } as AccountSession,
      );
    expect(await claimed(true)).toMatch(home ?? session.accountId!);
    // Has to come before the second claim, which adds its own questions to the same array.
    expect(questions).toEqual(asked ? [expect.stringContaining(asked)] : []);
    // After a refusal, `homeOf` goes on to the next candidate, and ends with a random id once all
    // are declined.
    if (asked) expect(await claimed(false)).toMatch(NEW_HOME);
  },
);

// `refusal` is part of the error: "no newer key" comes before the user is asked, "Nothing" after
// the user has declined.
test.each([
  { name: "a newer key", own: "own", keySince: 6 },
  { name: "no older key", own: "own", keySince: 4, refusal: "no newer key" },
  { name: "no key that it has", own: "sent", keySince: 6, refusal: "no newer key" },
  {
    name: "any key if its own is from the future, if its user says so",
    own: "own",
    keySince: 4,
    since: 1e15,
    refusal: "Nothing",
  },
  {
    name: "no earlier key than was left on it, if its user says so",
    keySince: 4,
    refusal: "Nothing",
  },
  {
    name: "no key that it had before, if its user says so, even if that seems to be new",
    own: "own",
    keySince: 6,
    earlier: "sent",
    refusal: "Nothing",
  },
])("a computer takes $name", async ({ own, keySince, since = 5, earlier = "own", refusal }) => {
  const keysFile = join(folder, "keys.json");
  // A time left by the previous case could make `noteKey` skip the first key, as it ignores keys
  // that aren't newer than the last one noted.
  rmSync(keysFile, { force: true });
  // Since each question is declined, a case that succeeds also shows that none was asked.
  const options = { keysFile, confirm: async () => false };
  noteKey(options, { vaultKeyHex: earlier, keySince: 1 });
  noteKey(options, { vaultKeyHex: "another", keySince: since });
  const received = { v: 1 as const, vaultKeyHex: "sent", keySince };
  const taking = keyToStore(options, { vaultKeyHex: own, keySince: since }, received);
  if (refusal) await expect(taking).rejects.toThrow(refusal);
  else {
    // `keyToStore` also returns `list`, here undefined, which `toEqual` ignores.
    const key = { vaultKeyHex: "sent", keySince, isFromElsewhere: true };
    expect(await taking).toEqual(key);
  }
});
