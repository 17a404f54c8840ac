// The sockets over which signed-in devices hear of changes. Nothing is kept for a device
// that is away: it catches up by itself.

import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocketServer, type WebSocket } from "ws";
import type { Caller, Notice } from "./routes.ts";

const PING_MS = 30_000;
const PROTOCOL_PREFIX = "bearer.";

export class NoticeHub {
  readonly #server = new WebSocketServer({
    noServer: true,
    // Clients refuse a socket that does not name their protocol.
    handleProtocols: (offered) => [...offered][0] ?? false,
  });
  readonly #open = new Map<WebSocket, Caller & { heard: boolean }>();
  readonly #pings = setInterval(() => this.#ping(), PING_MS);

  accept(
    request: IncomingMessage,
    socket: Duplex,
    head: Buffer,
    callerOf: (token: string) => Caller | undefined,
  ): void {
    const protocol = request.headers["sec-websocket-protocol"]?.split(",")[0]?.trim() ?? "";
    const caller = protocol.startsWith(PROTOCOL_PREFIX)
      ? callerOf(protocol.slice(PROTOCOL_PREFIX.length))
      : undefined;
    if (!caller) {
      socket.end("HTTP/1.1 401 Unauthorized\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
      return;
    }
    this.#server.handleUpgrade(request, socket, head, (client) => {
      const entry = { ...caller, heard: true };
      this.#open.set(client, entry);
      client.on("pong", () => (entry.heard = true));
      client.on("close", () => this.#open.delete(client));
      client.on("error", () => client.terminate());
    });
  }

  /** Tells all connected devices of these accounts, except the one that the notice came from. */
  send({ account, device }: Caller, notice: Notice, accounts = [account]): void {
    const text = JSON.stringify({ ...notice, from: device });
    for (const [client, to] of this.#open) {
      if (accounts.includes(to.account) && to.device !== device) client.send(text);
    }
  }

  disconnect(device: string): void {
    for (const [client, to] of this.#open) if (to.device === device) client.close();
  }

  close(): void {
    clearInterval(this.#pings);
    for (const client of this.#open.keys()) client.terminate();
    this.#server.close();
  }

  #ping(): void {
    for (const [client, entry] of this.#open) {
      if (!entry.heard) {
        client.terminate();
        continue;
      }
      entry.heard = false;
      client.ping();
    }
  }
}
