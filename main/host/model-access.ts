// Chooses the model for a chat run from the settings. With the account's token one can do everything
// that the account can, so only its own server gets it. Other model servers get the key that the
// user has entered for them.

import type { ModelInfo } from "../../shared/agent.ts";
import type { ModelServer, ServerModel, Settings } from "../../shared/settings.ts";
import {
  mergeServerModels,
  modelToAsk,
  resolveActiveServer,
  serverModelsToModelInfo,
} from "../../shared/settings-rules.ts";
import { sameOrigin, type TokenSource } from "../agent/account-auth.ts";
import { CancelledError } from "../agent/attempt-guard.ts";
import { localModelInfo, modelDir, resolveLocalSpec } from "../agent/local/catalogue.ts";
import { localClientFor } from "../agent/local/chat-client.ts";
import { PermanentError } from "../lib/errors.ts";
import type { RetryNotice } from "../lib/retry.ts";
import {
  brokenOff,
  linkedErrors,
  ServerRefusal,
  StreamingModelClient,
  type OnPiece,
} from "../agent/server-clients.ts";
import type { ModelClient } from "../agent/types.ts";
import { ACCOUNT_SERVER_URL } from "./environment.ts";
import { addressProblem, plainFailure } from "./model-failures.ts";
import type { ModelKeys } from "./model-keys.ts";

export const SIGNED_OUT_MESSAGE =
  "Sign in to your account (Account panel) to use the model server.";

const OTHER_MODEL_MESSAGE = "You have chosen another model meanwhile. Send your message again.";

function noModelMessage(): string {
  return `There is no language model yet that could answer. Open Settings → Model, press “+ Add server”, and enter the address of a model server, for example http://127.0.0.1:11434. Or run a model on this computer: choose “On device” there, and put the file it names into ${modelDir()}.`;
}

interface RunHandlers {
  signal?: AbortSignal;
  onDelta?: OnPiece;
  onReasoning?: OnPiece;
  onRetry?: (notice: RetryNotice) => void;
  /** Whether the account server may still answer. The user can keep it out while it does. */
  isServerLet?: () => boolean;
}

interface ModelAccess {
  client: ModelClient;
  listModels(): Promise<ModelInfo[]>;
  /** The model that will answer if a conversation wants this one, which may be gone. */
  modelFor(wanted: string): string;
}

export interface ModelLogins {
  account: TokenSource;
  keys: ModelKeys;
}

export type ModelAccessFactory = (
  settings: Settings,
  handlers: RunHandlers,
  logins: ModelLogins,
) => ModelAccess;

export const defaultModelAccess: ModelAccessFactory = (settings, handlers, logins) =>
  settings.modelProvider === "local"
    ? localAccess(settings, handlers)
    : serverAccess(settings, handlers, logins);

export function isAccountServer(url: string): boolean {
  return sameOrigin(url, ACCOUNT_SERVER_URL);
}

export function tokenSourceFor(server: ModelServer, { account, keys }: ModelLogins): TokenSource {
  return isAccountServer(server.url) ? account : keys.sourceFor(server);
}

/** If this fails, the message tells the user what to do. */
export async function listServerModels(
  server: ModelServer,
  logins: ModelLogins,
): Promise<ModelInfo[]> {
  const { client, telling } = clientOf(server, logins);
  return telling(() => client.listModels());
}

function localAccess(settings: Settings, handlers: RunHandlers): ModelAccess {
  const { signal, onDelta, onReasoning } = handlers;
  const spec = resolveLocalSpec(settings.localModel);
  // All runs share this model. It answers them one after another.
  const model = localClientFor(spec, settings.localThinking);

  const clientWith = (sink?: { onText?: OnPiece; onThought?: OnPiece }): ModelClient => ({
    complete: async (request) => {
      let textSoFar = "";
      const onText: OnPiece = (text, first) => {
        textSoFar = first ? text : textSoFar + text;
        sink?.onText?.(text, first);
      };
      try {
        return await model.complete(request, { ...sink, onText }, signal);
      } catch (error) {
        throw brokenOff(signal?.aborted ? new CancelledError() : error, textSoFar);
      }
    },
    silent: () => clientWith(),
  });
  return {
    client: clientWith({ onText: onDelta, onThought: onReasoning }),
    listModels: async () => [localModelInfo(spec)],
    modelFor: () => localModelInfo(spec).id,
  };
}

const NO_SERVER: ModelServer = { id: "", name: "Model server", url: "", models: [] };

function clientOf(server: ModelServer, logins: ModelLogins, handlers: RunHandlers = {}) {
  const auth = tokenSourceFor(server, logins);
  const { onRetry } = handlers;
  const client = new StreamingModelClient({
    baseUrl: server.url,
    auth,
    ...handlers,
    // The account server's failures are shown as they are.
    ...(onRetry &&
      !isAccountServer(server.url) && {
        onRetry: (notice) =>
          onRetry({ ...notice, error: plainFailure(notice.error, server, false) }),
      }),
  });
  const telling = async <T>(work: () => Promise<T>): Promise<T> => {
    if (isAccountServer(server.url)) return work();
    const problem = addressProblem(server);
    if (problem) throw new PermanentError(problem);
    try {
      return await work();
    } catch (error) {
      throw plainFailure(error, server, Boolean(await auth.token()));
    }
  };
  return { client, telling };
}

function serverAccess(settings: Settings, handlers: RunHandlers, logins: ModelLogins): ModelAccess {
  const server = resolveActiveServer(settings) ?? NO_SERVER;
  const { client: streaming, telling } = clientOf(server, logins, handlers);
  // If no models are stored yet, `listModels` reads them.
  let models: ServerModel[] = server.models;
  const modelFor = (wanted: string) =>
    modelToAsk(wanted, { ...server, models }, settings.activeModel.modelId);
  // The user's own servers answer without the account, as a model on this computer does.
  const mayAsk = async () => !isAccountServer(server.url) || Boolean(await logins.account.token());

  // Checked before every call, so that signing out also ends a run.
  const checked = (client: StreamingModelClient): ModelClient => ({
    complete: async ({ conversation_id, ...request }) => {
      if (!(await mayAsk())) throw new PermanentError(SIGNED_OUT_MESSAGE);
      if (isAccountServer(server.url) && handlers.isServerLet?.() === false)
        throw new PermanentError(OTHER_MODEL_MESSAGE);
      const sent = {
        ...request,
        model: modelFor(request.model),
        // Other servers refuse fields that they don't know.
        ...(conversation_id && isAccountServer(server.url) && { conversation_id }),
      };
      try {
        return await telling(() => client.complete(sent));
      } catch (error) {
        // The account server's own message is for the person who runs it.
        if (saysNoModel(error)) throw new PermanentError(noModelMessage());
        throw error;
      }
    },
    silent: () => checked(client.silent()),
  });
  return {
    client: checked(streaming),
    listModels: async () => {
      if (models.length > 0) return serverModelsToModelInfo(models);
      try {
        const listed = await telling(() => streaming.listModels());
        models = mergeServerModels([], listed);
        return listed;
      } catch (error) {
        // The attempt itself may have shown that the session has ended.
        throw (await mayAsk()) ? error : new PermanentError(SIGNED_OUT_MESSAGE);
      }
    },
    modelFor,
  };
}

function saysNoModel(error: unknown): boolean {
  return [...linkedErrors(error)].some(
    (link) => link instanceof ServerRefusal && link.body?.includes('"no_model"'),
  );
}
