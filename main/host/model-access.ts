// Which model answers a chat run, chosen from the settings at the moment the run is
// built. The account's access token can do anything the account can, so of all model
// servers only the account's own ever sees it.

import type { ModelInfo } from "../../shared/agent.ts";
import type { Settings } from "../../shared/settings.ts";
import { resolveActiveServer, serverModelsToModelInfo } from "../../shared/settings-rules.ts";
import { authFor, type TokenSource } from "../agent/account-auth.ts";
import { cancelledError } from "../agent/attempt-guard.ts";
import { localModelInfo, modelDir, resolveLocalSpec } from "../agent/local/catalogue.ts";
import { localClientFor } from "../agent/local/chat-client.ts";
import { errorText, PermanentError } from "../lib/errors.ts";
import type { RetryNotice } from "../lib/retry.ts";
import {
  StreamingModelClient,
  type OnPiece,
  type StreamingModelClientOptions,
} from "../agent/server-clients.ts";
import type { ModelClient } from "../agent/types.ts";
import { ACCOUNT_SERVER_URL } from "./environment.ts";

export const SIGNED_OUT_MESSAGE =
  "Sign in to your account (Account panel) to use the model server.";

function noModelMessage(): string {
  return `There is no language model yet that could answer. Close the application and name one when you start it, for example: ACCOUNT_SERVER_MODEL_URL=http://127.0.0.1:11434 ACCOUNT_SERVER_MODEL=llama3.2 npm start. Or run one on this computer: choose "On device" in the assistant's model settings (⚙) and put the file it names into ${modelDir()}.`;
}

export interface RunHandlers {
  /** The run's stop switch. */
  signal?: AbortSignal;
  onDelta?: OnPiece;
  onReasoning?: OnPiece;
  onRetry?: (notice: RetryNotice) => void;
}

export interface ModelAccess {
  client: ModelClient;
  listModels(): Promise<ModelInfo[]>;
}

export type ModelAccessFactory = (
  settings: Settings,
  handlers: RunHandlers,
  tokens: TokenSource,
) => ModelAccess;

export const defaultModelAccess: ModelAccessFactory = (settings, handlers, tokens) =>
  settings.modelProvider === "local"
    ? localAccess(settings, handlers)
    : serverAccess(settings, handlers, tokens);

/** The account's token for its own server, nothing for any other. */
export function tokenSourceFor(serverUrl: string, tokens: TokenSource): TokenSource | undefined {
  return authFor(serverUrl, ACCOUNT_SERVER_URL, tokens);
}

export function serverClientFor(
  baseUrl: string,
  tokens: TokenSource,
  options: Omit<StreamingModelClientOptions, "baseUrl" | "auth"> = {},
): StreamingModelClient {
  const auth = tokenSourceFor(baseUrl, tokens);
  return new StreamingModelClient({ baseUrl, ...(auth && { auth }), ...options });
}

function localAccess(settings: Settings, handlers: RunHandlers): ModelAccess {
  const { signal, onDelta, onReasoning } = handlers;
  const spec = resolveLocalSpec(settings.localModel);
  // Shared by all runs on this model, which it answers one after another.
  const model = localClientFor(spec, settings.localThinking);

  const clientWith = (sink?: { onText?: OnPiece; onThought?: OnPiece }): ModelClient => ({
    complete: async (request) => {
      if (signal?.aborted) throw cancelledError();
      return model.complete(request, sink);
    },
    silent: () => clientWith(),
  });
  return {
    client: clientWith({ onText: onDelta, onThought: onReasoning }),
    listModels: async () => [localModelInfo(spec)],
  };
}

function serverAccess(settings: Settings, handlers: RunHandlers, tokens: TokenSource): ModelAccess {
  const server = resolveActiveServer(settings);
  const streaming = serverClientFor(server?.url ?? "", tokens, handlers);

  // Asked before every call: whoever signs out in the middle of a run ends it.
  const signedIn = (client: StreamingModelClient): ModelClient => ({
    complete: async (request) => {
      if (!(await tokens.token())) throw new PermanentError(SIGNED_OUT_MESSAGE);
      try {
        return await client.complete(request);
      } catch (error) {
        // The account server's own words are for whoever runs it.
        if (errorText(error).includes('"no_model"')) throw new PermanentError(noModelMessage());
        throw error;
      }
    },
    silent: () => signedIn(client.silent()),
  });
  return {
    client: signedIn(streaming),
    listModels: async () => {
      if (server && server.models.length > 0) return serverModelsToModelInfo(server.models);
      try {
        return await streaming.listModels();
      } catch (error) {
        // The attempt itself may have shown that the session is over.
        throw (await tokens.token()) ? error : new PermanentError(SIGNED_OUT_MESSAGE);
      }
    },
  };
}
