// The code that runs in the engine before the script. It has its own references to all built-in
// functions, which the script may change.

import { EVERYDAY_SOURCE } from "./everyday.ts";
import { UNAWAITED } from "./unawaited.ts";

/** The limit for the text of an error and for a line of the console. */
const MAX_TEXT_LENGTH = 2_000;

/** `toolNames` and `paramsText` are only data in the code that this returns. */
export function buildPrelude(
  toolNames: readonly string[],
  paramsText: string,
  /** The limit for a result, and for the input of a tool. */
  maxJsonLength: number,
): string {
  // The text is a function that the host calls with its four functions before the script starts.
  // Built-ins are first copied into constants and later called through the saved `apply`, so a
  // script that replaces `join` or `JSON.stringify` changes nothing here. `map` and the tools pass
  // their promises to `watch`, which collects failures in groups: each `map` has its own, all tool
  // calls share one. `checkUnhandled` belongs after the script: it tells a group's failures only
  // if none of its failed promises was waited for. It throws the first one; `noteFailure` sends
  // later ones to the console.
  return `"use strict";
(hostCall, hostLog, askHost, wait) => {
  const { parse, stringify } = JSON;
  const { freeze, create, defineProperty, hasOwn } = Object;
  const { apply } = Reflect;
  const { slice } = String.prototype;
  const { join, forEach, map } = Array.prototype;
  const { isArray } = Array;
  const PromiseClass = Promise;
  const { then } = Promise.prototype;
  const text = String;
  const ErrorClass = Error;
  const cut = (value) => apply(slice, value, [0, ${MAX_TEXT_LENGTH}]);
  const show = (name, value) =>
    defineProperty(globalThis, name, { value, writable: true, configurable: true });

  const limited = (json, what) => {
    if (json === undefined || json.length <= ${maxJsonLength}) return json;
    throw new ErrorClass(
      what + " is too large (" + json.length + " characters, at most ${maxJsonLength})",
    );
  };

  // In JSON, a Map or a Set would be {}. Only when it leaves the engine, it becomes a list.
  let isLeaving = false;
  for (const { prototype } of [Map, Set]) {
    const value = function () { return isLeaving ? [...this] : this; };
    defineProperty(prototype, "toJSON", { value, writable: true, configurable: true });
  }
  const leaving = (value) => {
    isLeaving = true;
    try {
      return stringify(value);
    } finally {
      isLeaving = false;
    }
  };

  // The engine doesn't report failures for which nobody waits. But whoever waits for a promise
  // first reads its constructor.
  const awaited = new WeakSet();
  const asked = { get() { awaited.add(this); return PromiseClass; }, configurable: true };
  const failedGroups = new Set();
  const watch = (work, failures) => {
    if (!(work instanceof PromiseClass) || hasOwn(work, "constructor")) return work;
    const failed = (error) => {
      failures.push({ work, error });
      failedGroups.add(failures);
    };
    apply(then, work, [undefined, failed]);
    return defineProperty(work, "constructor", asked);
  };
  defineProperty(Array.prototype, "map", {
    value(work, self) {
      const made = apply(map, this, [work, self]);
      if (made[0] instanceof PromiseClass) {
        const failures = [];
        for (const each of made) watch(each, failures);
      }
      return made;
    },
    writable: true,
    configurable: true,
  });

  const tools = create(null);
  const failedCalls = [];
  for (const name of ${scriptText(JSON.stringify(toolNames))}) {
    const tool = async (input) => {
      const reply = await hostCall(name, limited(leaving(input), "the input of " + name) ?? "null");
      return parse(reply);
    };
    defineProperty(tools, name, { value: (input) => watch(tool(input), failedCalls), enumerable: true });
  }
  show("tools", freeze(tools));

  const written = (value) => {
    if (typeof value === "string") return value;
    try {
      return leaving(value) ?? text(value);
    } catch {
      return text(value);
    }
  };
  const log = (level) => (...values) => {
    const texts = [];
    for (let at = 0; at < values.length; at++) texts[at] = written(values[at]);
    hostLog(level, cut(apply(join, texts, [" "])));
  };
  show("console", freeze({ log: log("log"), warn: log("warn"), error: log("error") }));
  // Without a prototype, to which the script could give a toJSON of its own.
  const thrown = (error) => {
    if ((typeof error !== "object" || error === null) && typeof error !== "function") {
      return { __proto__: null, name: "Error", message: cut(text(error)) };
    }
    const { name, message, stack } = error;
    return {
      __proto__: null,
      name: typeof name === "string" ? cut(name) : "Error",
      message: cut(typeof message === "string" ? message : written(error)),
      stack: typeof stack === "string" ? cut(stack) : undefined,
    };
  };

  let unhandled;
  const noteFailure = (error) => {
    const { name, message } = thrown(error);
    if (unhandled) hostLog("error", name === "Error" ? message : cut(name + ": " + message));
    unhandled ??= { error };
  };
  const unawaited = (value) => {
    if (value instanceof PromiseClass) apply(then, value, [undefined, noteFailure]);
    else if (isArray(value)) apply(forEach, value, [unawaited]);
  };
  show("${UNAWAITED}", unawaited);
  for (const { prototype } of [Array, Map, Set]) {
    const { forEach } = prototype;
    defineProperty(prototype, "forEach", {
      value(work, self) {
        const each = (...args) => unawaited(apply(work, self, args));
        apply(forEach, this, [typeof work === "function" ? each : work]);
      },
      writable: true,
      configurable: true,
    });
  }
  (${EVERYDAY_SOURCE})(askHost, wait, show, unawaited);
  show("params", parse(${scriptText(JSON.stringify(paramsText))}));

  return {
    describe: (error) => stringify(thrown(error)),
    checkUnhandled: () => {
      for (const failures of failedGroups) {
        // A script that has caught one of several failures doesn't have to wait for the others.
        if (!failures.some(({ work }) => awaited.has(work))) failures.forEach(({ error }) => noteFailure(error));
      }
      if (unhandled) throw unhandled.error;
    },
    result: (value) =>
      limited(leaving(value instanceof ErrorClass ? thrown(value) : value), "the result"),
  };
}`;
}

/** JSON allows two line separators that older versions of the language don't accept in a text. */
function scriptText(json: string): string {
  // JSON is put into the source as a literal, so it must not hold a raw line separator; the
  // escapes read back as the same characters. Tool names are written as JSON once and become a
  // list. The params are JSON already and are written a second time, so they become a quoted text
  // that the engine's `parse` reads. Quotes are escaped by then, and a backtick or `${` means
  // nothing between double quotes. Going through `parse` also keeps a key named `__proto__` an
  // ordinary key, where an object literal would set the prototype.
  return json.replaceAll("\u2028", "\\u2028").replaceAll("\u2029", "\\u2029");
}
