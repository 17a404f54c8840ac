// Sends copies between the account's devices over the server. One asks, and another that has all
// data answers when its user agrees, or when it has just let the first one in.

import type { CopyResult, RelayRequest } from "../../shared/account.ts";
import { fromHex } from "../crypto/encodings.ts";
import { pollUntil } from "../lib/poll-until.ts";
import { throughDrops } from "../sync/client/net.ts";
import type { RelayTransferRow } from "../sync/client/transport.ts";
import {
  fetchSnapshotTransfer,
  serveSnapshotTransfer,
  type TransferProgress,
} from "../sync/copies/relay-transfer.ts";
import { protectSnapshot } from "../sync/copies/snapshot-file.ts";
import type { Account } from "./account.ts";
import { isWhole } from "./engines.ts";
import type { Snapshots } from "./snapshots.ts";

/** In place of a workspace, this name asks for a copy of all of them. */
const ALL_WORKSPACES_TRANSFER = "_all";

export interface RelayTransfer extends RelayTransferRow {
  workspaceId: string;
}

export interface WaitOptions {
  pollMs?: number;
  timeoutMs?: number;
}

interface SentCopy {
  chunks: number;
  bytes: number;
}

export interface ServedCopy extends SentCopy {
  served: boolean;
}

type IsAwaited = (request: RelayTransfer) => boolean;

const NOT_SERVED: ServedCopy = { served: false, chunks: 0, bytes: 0 };

export class RelayCopies {
  readonly #account: Account;
  readonly #snapshots: Snapshots;
  /** The workspace that each request is for, by the id of the request. */
  readonly #workspaces = new Map<string, string>();
  /** Recognises requests of devices that were just let in. These are answered automatically. */
  readonly #awaited = new Set<IsAwaited>();
  #hasTakenAll = false;
  /** The running answers by request. Two answers to one request would mix their parts. */
  readonly #answers = new Map<string, Promise<SentCopy>>();

  constructor(account: Account, snapshots: Snapshots) {
    this.#account = account;
    this.#snapshots = snapshots;
  }

  /**
   * Asks for a copy of the open workspace, or of all if another one lacks data too. Those missing
   * after a full copy were locked on the other device, so they are requested one by one.
   */
  async requestRelayBootstrap(): Promise<RelayTransfer> {
    const { binding, engines, parked } = this.#account;
    const needsAll = parked.stranded.size > 0 || ![...engines.background.values()].every(isWhole);
    if (needsAll && !this.#hasTakenAll) return this.requestFullSync();
    if (!binding) throw new Error("No workspace is open.");
    return this.#request(binding.workspaceId);
  }

  async requestFullSync(targetDeviceId?: string): Promise<RelayTransfer> {
    return this.#request(ALL_WORKSPACES_TRANSFER, targetDeviceId);
  }

  /** Installs the copy in the workspace that needs it, even if another one is open by then. */
  async awaitRelayBootstrap(transferId: string, wait: WaitOptions = {}): Promise<CopyResult> {
    const account = this.#account;
    const transport = account.requireTransport();
    const workspaceId = this.#workspaces.get(transferId) ?? account.binding?.workspaceId;
    const whileSignedIn = <T>(call: () => Promise<T>) => {
      if (account.isClosed || account.transport !== transport) throw new Error("sign in first");
      return throughDrops(call, account.timers);
    };
    try {
      const bytes = await fetchSnapshotTransfer(
        {
          listTransfers: (id) => whileSignedIn(() => transport.listTransfers(id)),
          downloadTransferChunk: (id, index) =>
            whileSignedIn(() => transport.downloadTransferChunk(id, index)),
        },
        transferId,
        { ...wait, workspaceId, now: account.now, timers: account.timers },
      );
      if (workspaceId === ALL_WORKSPACES_TRANSFER) return await this.#installFullCopy(bytes);
      const { docs, upToSeq } = await this.#snapshots.importCopy(bytes, workspaceId!);
      return { docs, upToSeq };
    } finally {
      this.#workspaces.delete(transferId);
      // Without this, other devices would still offer to answer.
      await transport.deleteTransfer(transferId).catch(() => {});
    }
  }

  /** The requests for the user. Requests to this device alone are answered automatically. */
  async listRelayRequests(): Promise<RelayRequest[]> {
    // Some can't be answered from here. The error then tells the user what helps.
    const requests = await this.#openRequests();
    return requests
      .filter(({ targetDeviceId }) => !targetDeviceId)
      .filter((request) => !this.#awaitedBy(request))
      .map((request) => ({
        ...request,
        requesterName: this.#account.devices.nameOf(request.requesterDeviceId),
        workspaceName: this.#nameOf(request.workspaceId),
      }));
  }

  async servableRelayRequests(): Promise<RelayTransfer[]> {
    return (await this.#openRequests()).filter((request) => this.#has(request));
  }

  async #openRequests(): Promise<RelayTransfer[]> {
    const { engines, binding, session } = this.#account;
    const transport = this.#account.requireTransport();
    engines.refreshBackground();
    const open = binding?.workspaceId;
    const known = this.#account.registry()?.list() ?? [];
    const ids = [...known.map(({ id }) => id), ALL_WORKSPACES_TRANSFER];
    const lists = await Promise.all(
      ids.map(async (workspaceId) => {
        const listed = transport.listTransfers(workspaceId);
        const rows = await (workspaceId === open ? listed : listed.catch(() => []));
        return rows.map((row) => ({ ...row, workspaceId }));
      }),
    );
    const isOpen = (request: RelayTransfer) =>
      request.requesterDeviceId !== session?.deviceId && request.status !== "complete";
    const requests = lists.flat().filter(isOpen);
    for (const { id, workspaceId } of requests) this.#workspaces.set(id, workspaceId);
    return requests;
  }

  serveRelayRequest(
    transferId: string,
    onChunk?: (progress: TransferProgress) => void,
  ): Promise<SentCopy> {
    const answer =
      this.#answers.get(transferId) ??
      this.#serve(transferId, onChunk).finally(() => this.#answers.delete(transferId));
    this.#answers.set(transferId, answer);
    return answer;
  }

  async #serve(
    transferId: string,
    onChunk?: (progress: TransferProgress) => void,
  ): Promise<SentCopy> {
    const account = this.#account;
    const { session, timers } = account;
    if (!session?.vaultKeyHex) throw new Error("Sign in and set up the vault before serving");
    const transport = account.requireTransport();
    if (!this.#workspaces.has(transferId)) await this.servableRelayRequests();
    const workspaceId = this.#workspaces.get(transferId) ?? account.binding?.workspaceId;

    const checkSession = account.sessionCheck();
    const payload = await this.#payloadOf(workspaceId);
    checkSession();
    const copy = protectSnapshot(payload, { kind: "vault" }, fromHex(session.vaultKeyHex));
    const sent = await serveSnapshotTransfer(
      {
        uploadTransferChunk: (...chunk) =>
          throughDrops(() => transport.uploadTransferChunk(...chunk), timers),
        completeTransfer: (...end) =>
          throughDrops(() => transport.completeTransfer(...end), timers),
      },
      transferId,
      copy,
      onChunk,
    );
    this.#workspaces.delete(transferId);
    return sent;
  }

  async serveNextRelayRequest(
    isAwaited: IsAwaited,
    wait: Required<WaitOptions>,
    onChunk?: (progress: TransferProgress) => void,
  ): Promise<ServedCopy> {
    const { now, timers, transport } = this.#account;
    const findNext = async () => {
      const requests = await throughDrops(() => this.servableRelayRequests(), timers);
      const next = requests
        .filter((request) => this.#awaitedBy(request) === isAwaited)
        .find(({ id, status }) => status === "pending" && !this.#answers.has(id));
      // Started here, or it could be taken for the request of another device that was just let in.
      return next && { copy: this.serveRelayRequest(next.id, onChunk) };
    };
    // The user may sign out, or in to another account.
    const isStopped = () => this.#account.isClosed || this.#account.transport !== transport;
    this.#awaited.add(isAwaited);
    try {
      const answer = await pollUntil(findNext, { ...wait, isStopped, now, timers });
      return answer ? { served: true, ...(await answer.copy) } : NOT_SERVED;
    } finally {
      this.#awaited.delete(isAwaited);
    }
  }

  /** The latest one counts: an earlier device may be off, and the user has started again. */
  #awaitedBy(request: RelayTransfer): IsAwaited | undefined {
    return [...this.#awaited].findLast((isAwaited) => isAwaited(request));
  }

  async #request(workspaceId: string, targetDeviceId?: string): Promise<RelayTransfer> {
    const transport = this.#account.requireTransport();
    await this.#rereadList();
    const transfer = await transport.createTransfer(workspaceId, targetDeviceId);
    this.#workspaces.set(transfer.id, workspaceId);
    return { ...transfer, workspaceId };
  }

  /** A copy of one workspace lacks the list of workspaces, but the server has all of it. */
  async #rereadList(): Promise<void> {
    const { engines, rounds, onError } = this.#account;
    try {
      await engines.registry?.engine.rereadPartition();
      await rounds.syncAll();
    } catch (error) {
      onError("registry:reread", error);
    }
  }

  async #installFullCopy(bytes: Uint8Array): Promise<CopyResult> {
    const { docs, upToSeq, filled } = await this.#snapshots.installFullCopy(bytes);
    this.#hasTakenAll = true;
    const { plans } = this.#account;
    const listed = this.#account.registry()?.list() ?? [];
    const names = new Map(listed.map(({ id, name }) => [id, name]));
    const notCopied = listed
      .filter(({ id }) => !filled.includes(id) && !plans.of(id).isWaiting)
      .map(({ name }) => name);
    const copied = filled.map((id) => names.get(id) ?? id);
    return { docs, upToSeq, workspaces: { copied, notCopied } };
  }

  async #payloadOf(workspaceId: string | undefined): Promise<unknown> {
    const { engines, session } = this.#account;
    if (workspaceId === ALL_WORKSPACES_TRANSFER) {
      await this.#snapshots.catchUp();
      return this.#snapshots.accountSnapshotPayload({ carried: new Map(), include: isWhole });
    }
    const running = workspaceId === undefined ? undefined : engines.of(workspaceId);
    if (!running) throw new Error("Unlock that workspace on this device to send it");
    await running.round();
    if (!isWhole(running)) {
      throw new Error(
        "This device is missing data of that workspace itself. Send it from another, or import a backup file here first.",
      );
    }
    const payload = running.engine.snapshotPayload(session!.accountId);
    return { ...payload, workspace: workspaceId, list: engines.list() };
  }

  #has({ workspaceId }: RelayTransfer): boolean {
    const running = this.#account.engines.of(workspaceId);
    return workspaceId === ALL_WORKSPACES_TRANSFER || (running !== undefined && isWhole(running));
  }

  #nameOf(workspaceId: string): string | undefined {
    if (workspaceId === ALL_WORKSPACES_TRANSFER) return "all your workspaces";
    return this.#account.registry()?.get(workspaceId)?.name;
  }
}
