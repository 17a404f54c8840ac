/*
 * Checks the labels of the model options in a table of cases, from a server with routes to no
 * server at all, and then the rounding of file sizes.
 */
import { expect, test } from "vitest";
import type { ModelServer, ServerModel } from "../../shared/settings.ts";
import { fmtSize, modelOptions } from "./model-options.ts";

function model(id: string, more: Partial<ServerModel> = {}): ServerModel {
  const unknown = {
    contextWindow: null,
    maxOutputTokens: null,
    pricing: null,
    cacheTtlSeconds: null,
  };
  // `more` comes last, so a case can replace any of the defaults, including the owner that makes
  // the model a route.
  return { id, manual: false, ownedBy: "route", ...unknown, ...more };
}
const server = (...models: ServerModel[]): ModelServer => ({ id: "s", name: "S", url: "", models });
/**
 * Neither of these is a route. The first case expects both to be left out, the second only the
 * embedding model.
 */
const others = [model("embed", { kind: "embedding" }), model("raw", { ownedBy: "someone" })];

const cases = [
  {
    name: "routes only, with their context",
    server: server(model("auto", { displayContext: "1M" }), ...others),
    selected: "",
    labels: ["auto · 1M"],
  },
  {
    name: "the models themselves of a server without routes",
    server: server(...others, model("big", { ownedBy: "" })),
    selected: "",
    labels: ["auto · raw", "raw", "big"],
  },
  {
    name: "a route that is gone stays selected",
    server: server(model("auto")),
    selected: "fast",
    labels: ["fast · not on this server", "auto"],
  },
  {
    name: "no catalogue yet",
    server: server(),
    selected: "",
    labels: ["auto · refresh to load routes"],
  },
  {
    name: "no server",
    server: undefined,
    selected: "fast",
    labels: ["fast · refresh to load routes"],
  },
];
for (const { name, server, selected, labels } of cases) {
  test(name, () =>
    expect(modelOptions(server, selected).map((option) => option.label)).toEqual(labels),
  );
}

test("sizes of model files", () => {
  // 999.6e6 is still below 1e9, so it stays in megabytes and rounds up to 1000.
  expect([508e6, 1.3e9, 999.6e6].map(fmtSize)).toEqual(["508 MB", "1.3 GB", "1000 MB"]);
});
