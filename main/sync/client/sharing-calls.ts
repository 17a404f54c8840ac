// The requests that concern other people. Records and keys are encrypted. Public keys are sent as
// hex, all other bytes as base64.

import { recordOf } from "../../../shared/json.ts";
import { normalizeEmail, type BlockedSender, type SenderReport } from "../../../shared/sharing.ts";
import { addressOf } from "../../../shared/text.ts";
import { readMs } from "../../../shared/time.ts";
import { fromBase64, fromHex, toBase64 } from "../../crypto/encodings.ts";
import { isSafeId } from "../../lib/files.ts";
import { answerOf, hasTexts, jsonPost } from "./net.ts";
import { DEFAULT_WORKSPACE, workspaceQuery, type LogIdentity } from "./partitions.ts";
import { SignedInCalls } from "./signed-in-calls.ts";

export interface IncomingInvite {
  id: string;
  fromEmail: string | null;
  fromAccount: string;
  /** Anything that the sender has written, so check it first. */
  payload: unknown;
  createdAt: string;
  expiresAt: string;
}

export interface OutgoingInvite {
  id: string;
  targetEmail: string;
  status: string;
  payload: unknown;
  acceptor?: string;
  /** As hex. Absent until this account has published a key. */
  acceptorPublicKey?: string;
  createdAt: string;
  expiresAt: string;
}

export type CollectionRole = "viewer" | "editor";

export interface CollectionGrant {
  granteeAccount: string;
  inviteId: string;
  role: CollectionRole;
  status: string;
}

export interface SharedWithMe {
  collectionId: string;
  owner?: string;
  /** The owner's public key as hex. */
  ownerKey?: string | null;
  role: CollectionRole;
  /** The collection's key, encrypted for this account, in base64. */
  wrappedKey: string;
  /** The workspace into which it was accepted. */
  workspace?: string;
}

export interface CollectionChange {
  seq: number;
  authorAccount: string;
  deviceId: string;
  data: Uint8Array;
}

export interface CollectionPage extends LogIdentity {
  changes: CollectionChange[];
  latest: number;
}

export interface SharedWorkspaceRow {
  owner: string;
  workspace: string;
  role: "owner" | "member";
  status: string;
  memberStatus: string;
  inviteId: string | null;
  keyEpoch: number;
  sharedFromSeq: number;
}

export interface WorkspaceKeys {
  /** Null while the workspace is not shared. */
  keyEpoch: number | null;
  keys: { epoch: number; wrappedKey: Uint8Array }[];
}

export interface RosterMember {
  account: string;
  email: string | null;
  role: "owner" | "member";
  publicKey: Uint8Array | null;
}

export interface WorkspaceRoster {
  /** The owner comes first. */
  members: RosterMember[];
  /** Only the owner gets the used invites and the people who have left. */
  spentInvites: string[];
  departed: { account: string; status: string; removedEpoch: number }[];
}

export abstract class SharingCalls extends SignedInCalls {
  /** What each invite first said. The server could change that once the user has agreed to it. */
  readonly #invites = new Map<
    string,
    Pick<IncomingInvite, "fromAccount" | "fromEmail" | "payload">
  >();

  /** The account's own public key as hex. Those of others can't be requested. */
  async getSharingKey(): Promise<{ publicKey: string | null }> {
    return this.read("/v1/sharing/key", (body) => {
      return body.publicKey === null || hasTexts(body, "publicKey");
    });
  }

  async publishSharingKey(publicKey: string): Promise<void> {
    const init = { method: "PUT", body: JSON.stringify({ publicKey }) };
    await this.request("/v1/sharing/key", init);
  }

  async createInvite(email: string, payload: object, id?: string): Promise<OutgoingInvite> {
    // With any other text, the invite would be missing in the list, and couldn't be taken back.
    const targetEmail = addressOf(email);
    if (!targetEmail) throw new Error("That is not a valid email address.");
    const response = await this.request("/v1/invites", jsonPost({ id, targetEmail, payload }));
    return answerOf(response, (body) => hasTexts(body, "id"));
  }

  async listIncomingInvites(): Promise<IncomingInvite[]> {
    const listed = await this.list<IncomingInvite>("/v1/invites/incoming", "invites");
    // Without its id, the account's computers couldn't note that they have left what it was for. And
    // the assistant reads ids and dates, which could be orders otherwise.
    const invites = listed.filter((invite) => {
      const { id, createdAt, expiresAt } = recordOf(invite);
      return isSafeId(id) && [createdAt, expiresAt].every((time) => readMs(time) !== undefined);
    });
    // Only these members go on to the window, which any others could hold up.
    const known = invites.map(
      ({ id, createdAt, expiresAt, fromAccount, fromEmail: named, payload }) => {
        const said = this.#invites.get(id) ?? { fromAccount, fromEmail: addressOf(named), payload };
        this.#invites.set(id, said);
        return { id, createdAt, expiresAt, ...said };
      },
    );
    // Nobody invites themselves, but the server could pass off a stranger's notes as the user's own.
    const own = normalizeEmail(this.ownEmail ?? "");
    return known.filter(({ fromEmail }) => !own || normalizeEmail(fromEmail ?? "") !== own);
  }

  async listOutgoingInvites(): Promise<OutgoingInvite[]> {
    const invites = await this.list<OutgoingInvite>("/v1/invites/outgoing", "invites");
    // The assistant reads the date of an invite, which could be an order otherwise.
    return invites.filter(
      ({ targetEmail, createdAt }) => addressOf(targetEmail) && readMs(createdAt) !== undefined,
    );
  }

  /** Only this workspace will contain the shared documents. */
  async acceptInvite(id: string, workspaceId = DEFAULT_WORKSPACE): Promise<void> {
    await this.request(`${invitePath(id, "accept")}${workspaceQuery(workspaceId)}`, POST);
  }

  /** Declines the invite for good. */
  async declineInvite(id: string): Promise<void> {
    await this.request(invitePath(id, "decline"), POST);
  }

  /** Rejects with status 404 if the invite was already answered. */
  async cancelInvite(id: string): Promise<void> {
    await this.request(invitePath(id, "cancel"), POST);
  }

  async listBlockedSenders(): Promise<BlockedSender[]> {
    const blocks = await this.list<BlockedSender>("/v1/sharing/blocks", "blocks");
    return blocks.filter(({ email }) => addressOf(email));
  }

  /** Also hides this sender's invites that are still open. */
  async blockSender(email: string): Promise<void> {
    await this.request("/v1/sharing/blocks", jsonPost({ email }));
  }

  async unblockSender(email: string): Promise<void> {
    const path = `/v1/sharing/blocks/${encodeURIComponent(email)}`;
    await this.request(path, { method: "DELETE" });
  }

  /** This also blocks the sender. */
  async reportSender({ email, reason, note, inviteId }: SenderReport): Promise<void> {
    await this.request("/v1/sharing/reports", jsonPost({ email, reason, note, inviteId }));
  }

  /** Can be repeated without harm. */
  async createCollection(id: string): Promise<void> {
    await this.request("/v1/collections", jsonPost({ id }));
  }

  /** The server takes the account from the accepted invite. Repeating this replaces the key. */
  async createGrant(
    collectionId: string,
    { inviteId, role, wrappedKey }: { inviteId: string; role: CollectionRole; wrappedKey: string },
  ): Promise<CollectionGrant> {
    const grant = jsonPost({ inviteId, role, wrappedKey });
    const response = await this.request(collectionPath(collectionId, "grants"), grant);
    return answerOf(response, (body) => hasTexts(body, "granteeAccount"));
  }

  /** The owner gets all grants. Others only get their own. */
  async listGrants(collectionId: string): Promise<CollectionGrant[]> {
    return this.list(collectionPath(collectionId, "grants"), "grants");
  }

  /** Returns false if another device has already revoked it. */
  async revokeGrant(collectionId: string, granteeAccount: string): Promise<boolean> {
    const grants = collectionPath(collectionId, "grants");
    const path = `${grants}/${encodeURIComponent(granteeAccount)}/revoke`;
    const answer = await answerOf<{ ended?: number }>(await this.request(path, POST));
    return answer.ended !== 0;
  }

  async leaveCollection(collectionId: string): Promise<void> {
    await this.request(collectionPath(collectionId, "leave"), POST);
  }

  async listSharedWithMe(): Promise<SharedWithMe[]> {
    return this.list("/v1/shared-with-me", "collections");
  }

  async pushCollectionChanges(
    collectionId: string,
    blobs: Uint8Array[],
    known?: string,
  ): Promise<LogIdentity> {
    const query = known ? `?known=${encodeURIComponent(known)}` : "";
    const path = collectionPath(collectionId, "changes") + query;
    return answerOf(await this.postRecords(path, blobs));
  }

  async pullCollectionChanges(
    collectionId: string,
    since: number,
    known?: string,
  ): Promise<CollectionPage> {
    const query = known ? `since=${since}&known=${encodeURIComponent(known)}` : `since=${since}`;
    const path = `${collectionPath(collectionId, "changes")}?${query}`;
    return this.readRecords<CollectionPage>(path, since);
  }

  /** Empties the log, so that the owner can send everything again. */
  async resetCollection(collectionId: string): Promise<void> {
    await this.request(collectionPath(collectionId, "reset"), POST);
  }

  /** The key of the first epoch, encrypted for the owner. */
  async shareWorkspace(logName: string, wrappedKey: Uint8Array): Promise<SharedWorkspaceRow> {
    const share = jsonPost({ workspace: logName, wrappedKey: toBase64(wrappedKey) });
    const response = await this.request("/v1/shared-workspaces", share);
    return answerOf(response, (body) => hasTexts(body, "owner", "workspace"));
  }

  /** Includes workspaces in which the account was a member earlier. */
  async listSharedWorkspaces(): Promise<SharedWorkspaceRow[]> {
    return this.list("/v1/shared-workspaces", "workspaces");
  }

  async sharedWorkspaceKeys(owner: string, logName: string): Promise<WorkspaceKeys> {
    const answer = await this.read<{
      keyEpoch?: number | null;
      keys: { epoch: number; wrappedKey: string }[];
    }>(sharedWorkspacePath(owner, logName, "keys"), (body) => Array.isArray(body.keys));
    return {
      keyEpoch: answer.keyEpoch ?? null,
      keys: answer.keys.map(({ epoch, wrappedKey }) => {
        return { epoch, wrappedKey: fromBase64(wrappedKey) };
      }),
    };
  }

  async sharedWorkspaceRoster(owner: string, logName: string): Promise<WorkspaceRoster> {
    const answer = await this.read<
      Partial<Omit<WorkspaceRoster, "members">> & {
        members: (Omit<RosterMember, "publicKey"> & { publicKey: string | null })[];
      }
    >(sharedWorkspacePath(owner, logName, "members"), (body) => Array.isArray(body.members));
    return {
      members: answer.members.map((member) => {
        const publicKey = member.publicKey ? fromHex(member.publicKey) : null;
        return { ...member, email: addressOf(member.email), publicKey };
      }),
      spentInvites: answer.spentInvites ?? [],
      departed: answer.departed ?? [],
    };
  }

  async sharedWorkspaceMembers(owner: string, logName: string): Promise<RosterMember[]> {
    return (await this.sharedWorkspaceRoster(owner, logName)).members;
  }

  async sharedWorkspaceOwnerKey(owner: string, logName: string): Promise<Uint8Array> {
    const members = await this.sharedWorkspaceMembers(owner, logName);
    const key = members.find(({ account }) => account === owner)?.publicKey;
    if (!key) throw new Error("The owner of this workspace has no key just now.");
    return key;
  }

  /** Gives the keys of all epochs to the account that has accepted the invite. */
  async addWorkspaceMember(
    owner: string,
    logName: string,
    inviteId: string,
    wrappedKeys: { epoch: number; wrappedKey: Uint8Array }[],
  ): Promise<RosterMember[]> {
    const admission = jsonPost({
      inviteId,
      wrappedKeys: wrappedKeys.map(({ epoch, wrappedKey }) => {
        return { epoch, wrappedKey: toBase64(wrappedKey) };
      }),
    });
    await this.request(sharedWorkspacePath(owner, logName, "members"), admission);
    return this.sharedWorkspaceMembers(owner, logName);
  }

  /** Removes members and gives the next key to everybody else, in one step. */
  async rotateWorkspaceKey(
    owner: string,
    logName: string,
    remove: string[],
    epoch: number,
    wrappedKeys: { member: string; wrappedKey: Uint8Array }[],
  ): Promise<unknown> {
    const rotation = jsonPost({
      remove,
      epoch,
      wrappedKeys: wrappedKeys.map(({ member, wrappedKey }) => {
        return { member, wrappedKey: toBase64(wrappedKey) };
      }),
    });
    return answerOf(await this.request(sharedWorkspacePath(owner, logName, "rotate"), rotation));
  }

  async leaveSharedWorkspace(owner: string, logName: string): Promise<void> {
    await this.request(sharedWorkspacePath(owner, logName, "leave"), POST);
  }

  async unshareWorkspace(owner: string, logName: string): Promise<void> {
    await this.request(sharedWorkspacePath(owner, logName, "unshare"), POST);
  }
}

const POST: RequestInit = { method: "POST" };

function invitePath(id: string, step: string): string {
  return `/v1/invites/${encodeURIComponent(id)}/${step}`;
}

function collectionPath(collectionId: string, part: string): string {
  return `/v1/collections/${encodeURIComponent(collectionId)}/${part}`;
}

function sharedWorkspacePath(owner: string, logName: string, part: string): string {
  const workspace = `${encodeURIComponent(owner)}/${encodeURIComponent(logName)}`;
  return `/v1/shared-workspaces/${workspace}/${part}`;
}
