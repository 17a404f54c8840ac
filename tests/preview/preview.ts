// The real interface on sample data, without a host: `npx vite tests/preview`. The query
// chooses a case: `?case=empty`, `long`, `busy`, `failing`, `signed-out`, `locked`.

import { sampleBridge } from "./sample-data.ts";

const scene = new URLSearchParams(location.search).get("case") ?? "day";
const bridge = sampleBridge(scene);
globalThis.assistant = bridge.api;
Object.assign(globalThis, { fakeBridge: bridge });
await import("../../renderer/main.tsx");
