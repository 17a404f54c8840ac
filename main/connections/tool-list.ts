// Reads the list of a server's tools. If one entry is invalid, only that tool is left out. The
// client library would refuse the whole list.

import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { isRecord, recordOf } from "../../shared/json.ts";
import type { McpToolInfo } from "./types.ts";

/** A limit, because the name and first sentence of every tool are part of each chat request. */
const TOOL_LIMIT = 256;
const TOOL_PAGES = 20;

export async function listTools(client: Client): Promise<McpToolInfo[]> {
  const { McpError, ErrorCode, ResultSchema } = await import("./client-library.ts");
  const tools: McpToolInfo[] = [];
  let cursor: unknown;
  for (let page = 0; page < TOOL_PAGES && tools.length < TOOL_LIMIT; page++) {
    const params = cursor ? { cursor } : {};
    let answer: Record<string, unknown>;
    try {
      answer = await client.request({ method: "tools/list", params }, ResultSchema);
    } catch (error) {
      // The server has no tools at all, only other things that aren't used here.
      if (error instanceof McpError && error.code === Number(ErrorCode.MethodNotFound)) break;
      throw error;
    }
    tools.push(...(Array.isArray(answer.tools) ? answer.tools.flatMap(toolIn) : []));
    cursor = answer.nextCursor;
    if (!cursor) break;
  }
  return tools.slice(0, TOOL_LIMIT);
}

function toolIn(entry: unknown): McpToolInfo[] {
  const { name, description, inputSchema, outputSchema, annotations } = recordOf(entry);
  if (typeof name !== "string" || !name) return [];
  return [
    {
      name,
      description: typeof description === "string" ? description : "",
      inputSchema: recordOf(inputSchema),
      ...(isRecord(outputSchema) && { outputSchema }),
      ...(recordOf(annotations).readOnlyHint === true && { onlyReads: true }),
    },
  ];
}
