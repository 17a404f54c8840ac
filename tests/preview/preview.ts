// The real interface with sample data and without a host: run `npx vite tests/preview`. The address
// chooses a case: `?case=empty`, `long`, `busy`, `failing`, `signed-out`, `locked`.

import { sampleBridge } from "./sample-data.ts";

const scene = new URLSearchParams(location.search).get("case") ?? "day";
const bridge = sampleBridge(scene);
globalThis.assistant = bridge.api;
Object.assign(globalThis, { fakeBridge: bridge });
await import("../../renderer/main.tsx");
