// The one object through which the page talks to the host.

import { Listeners } from "../shared/listeners.ts";
import { IPC_CHANNELS, type BridgeCalls, type BridgeKey, type Channel } from "./channels.ts";
import { openEnvelope, type IpcEnvelope } from "./envelope.ts";
import type { BackendEvent } from "./events.ts";

type RequestMethods = {
  [Key in BridgeKey]: (
    ...args: Parameters<BridgeCalls[Key]>
  ) => Promise<ReturnType<BridgeCalls[Key]>>;
};

export interface AssistantBridge extends RequestMethods {
  /** Takes effect at once, without asking the host. */
  setZoomFactor(factor: number): void;
  /**
   * Says which workspace the page shows (`WorkspaceState.place`). From then on, the host refuses requests
   * that would reach another one.
   */
  setPlace(place: string | undefined): void;
  place(): string | undefined;
  /**
   * The requests for work that takes long: they only reach the workspace that the page shows now, whatever is
   * opened meanwhile.
   */
  here(): RequestMethods;
  /** Returns the function that unsubscribes. */
  onEvent(listener: (event: BackendEvent) => void): () => void;
}

interface BridgeTransport {
  /** The first argument is the place. */
  request(channel: Channel, args: unknown[]): Promise<IpcEnvelope>;
  /** Must be called exactly once. Earlier events are lost. */
  onEvent(deliver: (event: BackendEvent) => void): void;
  setZoomFactor(factor: number): void;
}

export function createBridgeApi(transport: BridgeTransport): AssistantBridge {
  const listeners = new Listeners<[event: BackendEvent]>();
  transport.onEvent(listeners.call);

  let place: string | undefined;
  const requestsTo = (placeNow: () => string | undefined) => {
    const send = async (key: BridgeKey, args: unknown[]) =>
      openEnvelope(await transport.request(IPC_CHANNELS[key], [placeNow(), ...args]));
    const keys = Object.keys(IPC_CHANNELS) as BridgeKey[];
    const calls = keys.map((key) => [key, (...args: unknown[]) => send(key, args)]);
    return Object.fromEntries(calls) as unknown as RequestMethods;
  };
  const api = {
    ...requestsTo(() => place),
    here() {
      const shown = place;
      return requestsTo(() => shown);
    },
    setPlace: (shown: string | undefined) => (place = shown),
    place: () => place,
    setZoomFactor: (factor: number) => transport.setZoomFactor(factor),
    onEvent: listeners.add,
  };
  return Object.freeze(api);
}
