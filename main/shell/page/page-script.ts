// Runs in every frame before the page's own scripts. It gives the application's page its object
// `assistant`, and makes sure that no other frame can reach the host.

import { createBridgeApi } from "../../../bridge/api.ts";
import { IPC_CHANNELS, type Channel } from "../../../bridge/channels.ts";
import { decodeBridge } from "../../../bridge/codec.ts";
import type { IpcEnvelope } from "../../../bridge/envelope.ts";
import type { BackendEvent } from "../../../bridge/events.ts";
import { LongData, type DataPart } from "../../../bridge/long-data.ts";
import { addLetters, joinParts } from "../../../shared/long-addresses.ts";
import type { HostMessage, PageConfig } from "./config.ts";
import { createPost, type Post } from "./posting.ts";

declare const pageConfig: PageConfig;

/** The page needs these answers before it can show anything. So they are requested ahead. */
const FIRST_QUESTIONS: Channel[] = [
  IPC_CHANNELS.workspaceState,
  IPC_CHANNELS.workspacesList,
  IPC_CHANNELS.accountStatus,
];

const { key, origin, accelerators } = pageConfig;
const names = globalThis as unknown as Record<string, unknown>;
const binding = names[key] as ((text: string) => void) | undefined;
delete names[key];

const longData = new LongData("page");
/** Enough for about twenty large pictures. */
const MAX_LETTERS = 100_000_000;

if (binding && self === top && location.origin === origin) {
  const post = createPost(binding, longData);
  exposeBridge(post);
  reportFocus(post);
  keepLinksOut(post);
  silenceBrowser(post);
  loadAhead();
}

function exposeBridge(post: Post): void {
  const waiting = new Map<number, (reply: IpcEnvelope) => void>();
  let lastId = 0;
  let deliver: (event: BackendEvent) => void = () => {};

  const accept = (message: WholeMessage) => {
    if ("forget" in message) return longData.forget(message.forget);
    for (const forget of longData.retireOldest(MAX_LETTERS)) post({ forget });
    if ("event" in message) {
      // An event may mean that answers from before it are outdated.
      asked.clear();
      return deliver(message.event as BackendEvent);
    }
    const answer = waiting.get(message.id);
    waiting.delete(message.id);
    answer?.(message.reply as IpcEnvelope);
  };
  /** Set while a long reply is loading. Later messages wait for it, so that all arrive in order. */
  let arriving: Promise<void> | undefined;

  Object.defineProperty(globalThis, `${key}r`, {
    value(text: string) {
      const { message, missing } = read(text);
      if ("name" in message) return waitingForPart.get(message.name)?.(message);
      if (!arriving && !missing.length && !("address" in message)) return accept(message);
      const whole =
        "address" in message ? readLong(message.id, message.address) : withData(text, missing);
      const turn = Promise.all([whole, arriving])
        .then(([next]) => accept(next))
        .catch(reportError)
        .finally(() => {
          if (arriving === turn) arriving = undefined;
        });
      arriving = turn;
    },
  });

  const onTheirWay = new Map<string, Promise<void>>();
  const waitingForPart = new Map<string, (part: DataPart) => void>();
  const fetchLetters = async (name: string) => {
    const parts: string[] = [];
    let from = 0;
    for (let isLast = false; !isLast;) {
      const part = await new Promise<DataPart>((resolve) => {
        waitingForPart.set(name, resolve);
        post({ wants: name, from });
      });
      addLetters(parts, part.letters);
      from += part.letters.length;
      isLast = part.isLast;
    }
    longData.keep(name, joinParts(parts));
    onTheirWay.delete(name);
  };
  const want = (name: string) => {
    const known = onTheirWay.get(name) ?? fetchLetters(name);
    onTheirWay.set(name, known);
    return known;
  };
  const withData = async (text: string, missing: string[]): Promise<WholeMessage> => {
    await Promise.all(missing.map(want));
    return read(text).message as WholeMessage;
  };
  const readLong = async (id: number, address: string): Promise<WholeMessage> => {
    try {
      const answer = await fetch(address);
      if (!answer.ok) throw new Error(`status ${answer.status}`);
      const text = await answer.text();
      return await withData(text, read(text).missing);
    } catch (error) {
      return { id, reply: { ok: false, error: `The answer did not arrive: ${String(error)}` } };
    }
  };

  const request = (channel: Channel, args: unknown[]) =>
    new Promise<IpcEnvelope>((resolve) => {
      waiting.set(++lastId, resolve);
      post({ id: lastId, channel, args });
    });
  const asked = new Map(FIRST_QUESTIONS.map((channel) => [channel, request(channel, [])]));
  const api = createBridgeApi({
    request(channel, args) {
      const answer = asked.get(channel);
      asked.delete(channel);
      return answer ?? request(channel, args);
    },
    onEvent: (listener) => (deliver = listener),
    // This also applies to frames at once. The browser's own zoom would show a message.
    setZoomFactor: (factor) => (document.documentElement.style.zoom = String(factor)),
  });
  Object.defineProperty(globalThis, "assistant", { value: api, enumerable: true });
}

/**
 * The first date in the user's language takes as long as drawing the whole screen. So the browser
 * loads what it needs for that while the page's code is still loading.
 */
function loadAhead(): void {
  const load = () => {
    // The browser loads the page's stored data when it is first used.
    void localStorage.length;
    const now = new Date();
    now.toLocaleDateString([], { weekday: "long", month: "long", day: "numeric" });
    now.toLocaleTimeString([], { hour: "numeric", minute: "2-digit" });
  };
  document.addEventListener("readystatechange", load, { once: true });
}

type WholeMessage = Exclude<HostMessage, { address: string } | DataPart>;

/** The names are those of pictures that have to be loaded before the message can be used. */
function read(text: string): { message: HostMessage; missing: string[] } {
  const missing = new Set<string>();
  const message = decodeBridge(text, (name) => {
    const data = longData.dataOf(name);
    if (data === undefined) missing.add(name);
    return data ?? "";
  }) as HostMessage;
  return { message, missing: [...missing] };
}

function reportFocus(post: Post): void {
  let focused: boolean | undefined;
  const look = () => {
    const now = document.hasFocus();
    if (now === focused) return;
    focused = now;
    post({ tell: now ? "focus" : "blur" });
  };
  addEventListener("focus", look, true);
  // When a frame in the page gets the focus, the page still has it for a moment.
  addEventListener("blur", () => setTimeout(look), true);
  // The page isn't told when a frame in it loses the focus.
  setInterval(look, 500);
}

/** Reports every link that would leave the page or open a window, so that the host can decide. */
function keepLinksOut(post: Post): void {
  const linkOf = (event: Event) =>
    event.composedPath().find((part) => part instanceof HTMLAnchorElement && part.href) as
      HTMLAnchorElement | undefined;

  const leaves = (event: MouseEvent) => {
    const link = linkOf(event);
    if (!link || link.hasAttribute("download")) return;
    const newWindow =
      (link.target !== "" && link.target !== "_self") ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      event.button === 1;
    const [address, place] = link.href.split("#", 2);
    if (!newWindow && place !== undefined && address === location.href.split("#", 1)[0]) return;
    // The host hears of these from the browser.
    if (!newWindow && /^https?:$/.test(link.protocol) && link.origin !== origin) return;
    event.preventDefault();
    post({ tell: "navigate", url: link.href, newWindow });
  };
  // Registered last, so that the page's own handlers can handle a click first.
  addEventListener("click", (event) => event.defaultPrevented || leaves(event));
  addEventListener("auxclick", (event) => event.defaultPrevented || leaves(event));

  globalThis.open = (url) => {
    try {
      post({
        tell: "navigate",
        url: new URL(String(url), location.href).href,
        newWindow: true,
      });
    } catch {
      // The address is invalid, so no window opens.
    }
    return null;
  };
}

/** Disables the browser's shortcuts and menus, except for searching the page. */
function silenceBrowser(post: Post): void {
  const editable = "input,textarea,[contenteditable]";
  const inEditable = (event: Event) =>
    event.target instanceof Element && event.target.closest(editable) !== null;

  // Runs after the page's own handlers, because editors ignore a key that was already handled.
  addEventListener("keydown", (event) => {
    const accelerator = accelerators.find((known) => pressed(event, known));
    if (accelerator) {
      event.preventDefault();
      post({ tell: "accelerator", accelerator });
      return;
    }
    const command = event.ctrlKey || event.metaKey;
    const name = event.key.length > 1 ? event.key : event.key.toLowerCase();
    const ofBrowser =
      (command && !event.shiftKey && /^[tnlujhpsod+=_0-]$/.test(name)) ||
      (command && event.shiftKey && /^[a-y+_=]$/.test(name) && name !== "v") ||
      (!command && /^F(1|3|5|6|7|10|11|12)$/.test(name)) ||
      (event.altKey && /^Arrow(Left|Right)$/.test(name) && !inEditable(event));
    if (ofBrowser) event.preventDefault();
  });
  addEventListener(
    "wheel",
    (event) => {
      if (event.ctrlKey) event.preventDefault();
    },
    { passive: false },
  );
  addEventListener("contextmenu", (event) => {
    if (!inEditable(event) && getSelection()?.isCollapsed !== false) event.preventDefault();
  });
  // A file that is dropped in the wrong place must not replace the page.
  const refuseFiles = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  };
  addEventListener("dragover", refuseFiles);
  addEventListener("drop", refuseFiles);
}

function pressed(event: KeyboardEvent, accelerator: string): boolean {
  const key = accelerator.replace("CmdOrCtrl+", "").replace("Plus", "+");
  return (event.ctrlKey || event.metaKey) && !event.altKey && event.key === key;
}
