// The server's tables. Times are ISO text in UTC, so they can be compared as text. Encrypted
// content is stored as bytes.

import { generateKeyPairSync, randomBytes } from "node:crypto";
import { openDatabase, type SqlValue } from "../main/store/sqlite.ts";

/**
 * Opens the database, creates the tables that aren't there yet, and gives back a small set of
 * functions that share one connection. Statements arrive as tagged templates and leave as rows, an
 * iterator or a count of changes. Two long-lived keys sit in the meta table beside the data: they
 * are made on the first opening and read back on later ones. Deletions lean on the foreign keys:
 * removing an account takes its partitions, and those take their changes. Parents must therefore
 * be inserted first, such as a partition before its changes. Some callers insert without naming
 * columns, so the order of columns here matters to them.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;

  CREATE TABLE IF NOT EXISTS accounts (
    id TEXT PRIMARY KEY,
    issuer TEXT NOT NULL,
    subject TEXT NOT NULL,
    email TEXT,
    sharing_key TEXT,
    deletion_at TEXT,
    created_at TEXT NOT NULL,
    UNIQUE (issuer, subject)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS devices (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    install_id TEXT NOT NULL,
    name TEXT NOT NULL,
    public_key TEXT NOT NULL,
    enrolled_at TEXT NOT NULL,
    last_seen_at TEXT,
    refresh_gen INTEGER NOT NULL,
    refresh_expires_at TEXT,
    UNIQUE (account, install_id)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS pairings (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    token_hash TEXT NOT NULL,
    status TEXT NOT NULL,
    new_public_key TEXT,
    device_name TEXT,
    sealed_payload TEXT,
    grant_token TEXT,
    expires_at TEXT NOT NULL
  ) STRICT;

  -- The devices that made or approved a pairing. If one of them is removed, the pairing ends.
  CREATE TABLE IF NOT EXISTS pairing_devices (
    pairing TEXT NOT NULL REFERENCES pairings ON DELETE CASCADE,
    device TEXT NOT NULL,
    PRIMARY KEY (pairing, device)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS vault_requests (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    device TEXT NOT NULL REFERENCES devices ON DELETE CASCADE,
    device_name TEXT NOT NULL,
    public_key TEXT NOT NULL,
    status TEXT NOT NULL,
    sealed_payload TEXT,
    approved_by TEXT,
    expires_at TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS partitions (
    owner TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    workspace TEXT NOT NULL,
    latest INTEGER NOT NULL,
    floor INTEGER NOT NULL,
    PRIMARY KEY (owner, workspace)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS changes (
    owner TEXT NOT NULL,
    workspace TEXT NOT NULL,
    seq INTEGER NOT NULL,
    device TEXT NOT NULL,
    key_epoch INTEGER,
    data BLOB NOT NULL,
    PRIMARY KEY (owner, workspace, seq),
    FOREIGN KEY (owner, workspace) REFERENCES partitions ON DELETE CASCADE
  ) STRICT;

  CREATE TABLE IF NOT EXISTS transfers (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    workspace TEXT NOT NULL,
    requester TEXT NOT NULL REFERENCES devices ON DELETE CASCADE,
    target TEXT REFERENCES devices ON DELETE CASCADE,
    status TEXT NOT NULL,
    chunk_count INTEGER,
    served_by TEXT,
    created_at TEXT NOT NULL,
    expires_at TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS transfer_chunks (
    transfer TEXT NOT NULL REFERENCES transfers ON DELETE CASCADE,
    device TEXT NOT NULL,
    idx INTEGER NOT NULL,
    data BLOB NOT NULL,
    PRIMARY KEY (transfer, device, idx)
  ) STRICT;

  -- The payload is the sender's. It names the workspace or collection, which are repeated below.
  CREATE TABLE IF NOT EXISTS invites (
    id TEXT PRIMARY KEY,
    from_account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    target_email TEXT NOT NULL,
    target_key TEXT NOT NULL,
    payload TEXT NOT NULL,
    status TEXT NOT NULL,
    to_account TEXT,
    into_workspace TEXT,
    spent INTEGER NOT NULL,
    created_at TEXT NOT NULL,
    expires_at TEXT NOT NULL,
    workspace TEXT,
    collection TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS invites_by_target ON invites (target_key);

  CREATE TABLE IF NOT EXISTS blocks (
    account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    email TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (account, email)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS collections (
    id TEXT PRIMARY KEY,
    owner TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    latest INTEGER NOT NULL,
    epoch INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS grants (
    collection TEXT NOT NULL REFERENCES collections ON DELETE CASCADE,
    invite TEXT NOT NULL,
    grantee TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    role TEXT NOT NULL,
    wrapped_key TEXT NOT NULL,
    status TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (collection, invite)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS collection_changes (
    collection TEXT NOT NULL REFERENCES collections ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    account TEXT NOT NULL,
    device TEXT NOT NULL,
    data BLOB NOT NULL,
    PRIMARY KEY (collection, seq)
  ) STRICT;

  -- Changes under earlier keys are refused: whoever was taken out of the collection has them.
  CREATE TABLE IF NOT EXISTS document_keys (
    collection TEXT NOT NULL REFERENCES collections ON DELETE CASCADE,
    document TEXT NOT NULL,
    gen INTEGER NOT NULL,
    -- NULL if it was made to take the document out, and no guest has it.
    shared_at TEXT,
    PRIMARY KEY (collection, document, gen)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS shared_workspaces (
    owner TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    workspace TEXT NOT NULL,
    status TEXT NOT NULL,
    key_epoch INTEGER NOT NULL,
    shared_from_seq INTEGER NOT NULL,
    PRIMARY KEY (owner, workspace)
  ) STRICT;

  -- One for each time that an account was a member. It outlives the account itself, so
  -- that the owner learns who has gone, and replaces the key.
  CREATE TABLE IF NOT EXISTS stints (
    invite TEXT PRIMARY KEY,
    owner TEXT NOT NULL,
    workspace TEXT NOT NULL,
    account TEXT NOT NULL,
    status TEXT NOT NULL,
    removed_epoch INTEGER,
    created_at TEXT NOT NULL,
    FOREIGN KEY (owner, workspace) REFERENCES shared_workspaces ON DELETE CASCADE
  ) STRICT;

  CREATE TABLE IF NOT EXISTS workspace_keys (
    owner TEXT NOT NULL,
    workspace TEXT NOT NULL,
    epoch INTEGER NOT NULL,
    account TEXT NOT NULL,
    wrapped_key TEXT NOT NULL,
    PRIMARY KEY (owner, workspace, epoch, account),
    FOREIGN KEY (owner, workspace) REFERENCES shared_workspaces ON DELETE CASCADE
  ) STRICT;

  CREATE TABLE IF NOT EXISTS backup_shares (
    account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    share_id TEXT NOT NULL,
    r TEXT NOT NULL,
    PRIMARY KEY (account, share_id)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS backup_holds (
    account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    workspace TEXT NOT NULL,
    up_to_seq INTEGER NOT NULL,
    confirmed_at TEXT NOT NULL,
    PRIMARY KEY (account, workspace)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS reports (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    kind TEXT NOT NULL,
    body TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
`;

/** Takes statements only as templates, so that a value can never become part of the statement. */
export interface Store {
  /**
   * Undefined means that no row matched, which callers turn into a refusal. Row is only the
   * caller's claim about the columns: nothing compares it with the statement.
   */
  one<Row>(sql: TemplateStringsArray, ...values: SqlValue[]): Row | undefined;
  /**
   * No match gives an empty array, so callers can count or map the result at once. With 3 parts
   * expected and 2 rows found, for example, the length of 2 shows that a transfer is incomplete.
   */
  all<Row>(sql: TemplateStringsArray, ...values: SqlValue[]): Row[];
  /**
   * For results that are walked through row by row, without an array of them all.
   */
  each<Row>(sql: TemplateStringsArray, ...values: SqlValue[]): Iterable<Row>;
  /**
   * Returns the number of changed rows, so a caller can tell whether its condition matched.
   */
  run(sql: TemplateStringsArray, ...values: SqlValue[]): number;
  /**
   * Hands back what the work returns. The work should be synchronous: a promise would be passed on
   * as it is, without being awaited here.
   */
  transaction<T>(work: () => T): T;
  /** The key for the tokens of this server. */
  readonly secret: string;
  /** The key that signs identities, as PEM. */
  readonly signingKey: string;
  close(): void;
}

/**
 * The order matters: foreign keys are switched on, then the tables are made, and only then can the
 * keys be looked up in meta.
 */
export function openStore(path: string): Store {
  const db = openDatabase(path);
  // SQLite keeps this setting per connection, and ignores a change to it inside a transaction.
  // Without it, the ON DELETE CASCADE clauses do nothing, and deleting a transfer would leave its
  // chunks behind.
  db.exec("PRAGMA foreign_keys = ON");
  // Runs at each opening. IF NOT EXISTS leaves a present table as it is, so a column added to the
  // schema doesn't reach a database that already has that table.
  db.exec(SCHEMA);

  // Reads a value from meta, or makes and stores it if there is none. It takes a function, so that
  // the costly RSA key pair is generated only when needed.
  const kept = (key: string, make: () => string): string => {
    // Takes the first entry of the column, which is undefined when the key has no row.
    const [known] = db.column`SELECT value FROM meta WHERE key = ${key}`;
    if (known) return known;
    const value = make();
    // A plain INSERT: if the key already had a row, the primary key would make this fail rather
    // than replace a key that is in use.
    db.run`INSERT INTO meta VALUES (${key}, ${value})`;
    return value;
  };

  // Both keys are settled while this object is built, before any caller has the store. They then
  // stay the same strings for its lifetime.
  return {
    one: (sql, ...values) => db.get(sql, ...values),
    all: (sql, ...values) => db.all(sql, ...values),
    // Joining the pieces of the template with question marks leaves one placeholder per value: "a
    // = ${1} AND b = ${2}" becomes "a = ? AND b = ?", and 1 and 2 are bound in that order.
    each: <Row>(sql: TemplateStringsArray, ...values: SqlValue[]) =>
      db.prepare(sql.join("?")).iterate(...values) as Iterable<Row>,
    // Passes on only the count from the result of the statement.
    run: (sql, ...values) => db.run(sql, ...values).changes,
    transaction: (work) => db.transaction(work),
    secret: kept("token secret", () => randomBytes(32).toString("hex")),
    signingKey: kept("signing key", () =>
      generateKeyPairSync("rsa", { modulusLength: 2048 })
        .privateKey.export({ format: "pem", type: "pkcs8" })
        .toString(),
    ),
    // Ends the connection that all the functions above share, so it belongs after their last use,
    // including any iterator from each.
    close: () => db.close(),
  };
}
