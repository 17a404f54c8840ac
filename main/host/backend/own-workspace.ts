// A space is only a label within a workspace. Some models used it for the name of another
// workspace, and told the user that they had put something there. This refuses such calls.

import { isRecord, recordOf } from "../../../shared/json.ts";
import type { PublicWorkspace } from "../../../shared/workspaces.ts";
import { DEFAULT_SPACE } from "../../documents/document-store.ts";
import { PermanentError } from "../../lib/errors.ts";
import type { WorkspaceToolsHost } from "../../plugins/workspaces.ts";
import { filledText } from "../../tools/arguments.ts";
import type { ToolRegistry } from "../../tools/tool-registry.ts";

export function keepToWorkspace(
  registry: ToolRegistry,
  workspaces: Pick<WorkspaceToolsHost, "list" | "activeId">,
  spaces: () => string[],
): void {
  const check = (space: string) => {
    if (space === DEFAULT_SPACE || spaces().includes(space)) return;
    const isNamed = ({ name }: PublicWorkspace) => name.toLowerCase() === space.toLowerCase();
    const named = workspaces.list().filter(isNamed);
    if (named.length === 0 || named.some(({ id }) => id === workspaces.activeId())) return;
    throw new PermanentError(
      `nothing was done: "${space}" is another workspace, and you reach only the open one. The user can switch to it in the workspace list, and ask there`,
    );
  };
  for (const tool of registry.list()) {
    const properties = tool.inputSchema?.properties;
    if (!isRecord(properties) || !("space" in properties)) continue;
    const execute = tool.execute.bind(tool);
    tool.execute = async (input, context) => {
      const space = filledText(recordOf(input).space);
      // A script in a shared workspace could guess the names of the others.
      if (space && context?.inChat) check(space);
      return execute(input, context);
    };
  }
}
