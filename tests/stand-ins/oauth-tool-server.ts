// A remote tool server with its own sign-in page. It is as strict as real ones can be: it only
// redirects to the address that was registered, accepts each code and refresh token once, and
// checks the proof of who asked for them.

import { createHash, randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";

/**
 * One local server describes itself, issues tokens and serves tools. A client without a token is
 * refused at `/mcp` with a pointer to the metadata, registers its redirect addresses, gets a code
 * through `/authorize` and trades it at `/token` for the access token that `/mcp` wants. What has
 * been granted lives in maps and sets that belong to this one call, so two started servers share
 * nothing. A test steers the sign-in through `behaviour`, which is read at each request, and
 * checks the outcome in `seen` and `clients`.
 */
export async function startOAuthToolServer() {
  const clients = new Map<string, string[]>();
  const codes = new Map<string, { clientId: string; challenge: string }>();
  const accessTokens = new Set<string>();
  const refreshTokens = new Map<string, string>();
  /** The headers of all requests, by path. */
  const seen: { path: string; authorization?: string; extra?: string }[] = [];
  const server = createServer((request, response) => void answer(request, response));
  const behaviour = {
    /** What the user does on the sign-in page. */
    user: "agrees" as "agrees" | "declines" | "leaves",
    /** The address of the sign-in page according to the server's metadata. */
    signInPage: undefined as string | undefined,
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const target = new URL(request.url!, url);
    const { authorization } = request.headers;
    const extra = request.headers["x-extra"] as string | undefined;
    // Noted before any check, so that refused requests and unknown paths are in the list, too.
    seen.push({ path: target.pathname, authorization, extra });
    const json = (status: number, body: unknown, headers = {}) =>
      response
        .writeHead(status, { "content-type": "application/json", ...headers })
        .end(JSON.stringify(body));
    // The body can be read only once, so it is read here and handed on as text, also to
    // `serveTools`.
    const text = await readAll(request);

    // A prefix is enough, because the refusal at `/mcp` names this path with `/mcp` at its end.
    if (target.pathname.startsWith("/.well-known/oauth-protected-resource")) {
      return void json(200, { resource: `${url}/mcp`, authorization_servers: [url] });
    }
    switch (target.pathname) {
      case "/.well-known/oauth-authorization-server":
        return void json(200, {
          issuer: url,
          authorization_endpoint: behaviour.signInPage ?? `${url}/authorize`,
          token_endpoint: `${url}/token`,
          registration_endpoint: `${url}/register`,
          response_types_supported: ["code"],
          code_challenge_methods_supported: ["S256"],
          token_endpoint_auth_methods_supported: ["none"],
        });
      case "/register": {
        const metadata = JSON.parse(text) as { redirect_uris: string[] };
        const clientId = randomUUID();
        clients.set(clientId, metadata.redirect_uris);
        return void json(201, { ...metadata, client_id: clientId });
      }
      case "/authorize": {
        const query = target.searchParams;
        const clientId = query.get("client_id")!;
        const redirect = query.get("redirect_uri")!;
        // The address must equal a registered one character for character. An unknown client ends
        // here as well, and gets an error instead of a redirect.
        if (!clients.get(clientId)?.includes(redirect)) {
          return void json(400, { error: "invalid redirect_uri" });
        }
        const back = new URL(redirect);
        back.searchParams.set("state", query.get("state")!);
        // `state` goes back in both cases, so the client can match a refusal to its request. Only
        // "declines" is refused here; "leaves" takes effect in `browse`.
        if (behaviour.user === "declines") back.searchParams.set("error", "access_denied");
        else {
          const code = randomUUID();
          codes.set(code, { clientId, challenge: query.get("code_challenge")! });
          back.searchParams.set("code", code);
        }
        return void response.writeHead(302, { location: back.href }).end();
      }
      case "/token": {
        const form = new URLSearchParams(text);
        // The check uses up the code or refresh token, so it must run just once for each request.
        if (!isGranted(form)) return void json(400, { error: "invalid_grant" });
        const [access, refresh] = [randomUUID(), randomUUID()];
        accessTokens.add(access);
        refreshTokens.set(refresh, form.get("client_id")!);
        return void json(200, {
          access_token: access,
          refresh_token: refresh,
          token_type: "Bearer",
          expires_in: 3600,
        });
      }
      case "/mcp": {
        const token = authorization?.replace("Bearer ", "");
        if (!token || !accessTokens.has(token)) {
          const metadata = `${url}/.well-known/oauth-protected-resource/mcp`;
          const challenge = `Bearer resource_metadata="${metadata}"`;
          return void json(401, { error: "invalid_token" }, { "www-authenticate": challenge });
        }
        return serveTools(request, response, text);
      }
      default:
        return void json(404, {});
    }
  }

  function isGranted(form: URLSearchParams): boolean {
    const clientId = form.get("client_id")!;
    if (form.get("grant_type") === "refresh_token") {
      const token = form.get("refresh_token")!;
      const owner = refreshTokens.get(token);
      // Deleted before the owner is compared, so even an attempt by the wrong client uses the
      // token up. A successful one gets a new refresh token from `/token`.
      refreshTokens.delete(token);
      return owner === clientId;
    }
    const code = codes.get(form.get("code")!);
    codes.delete(form.get("code")!);
    // With S256 the challenge is the SHA-256 of the verifier in base64url without padding: 32
    // bytes become 43 characters.
    const proof = createHash("sha256").update(form.get("code_verifier")!).digest("base64url");
    return code?.clientId === clientId && code.challenge === proof;
  }

  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // The port is known only once the server listens. `answer` reads `url` when a request comes, not
  // when it is defined.
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    url,
    behaviour,
    clients,
    seen,
    // Refresh tokens stay valid, so a client can get a new access token without the user. After
    // `revokeAll` it has to send the user to sign in again.
    expireAccess: () => accessTokens.clear(),
    revokeAll() {
      accessTokens.clear();
      refreshTokens.clear();
    },
    /** Does what `user` says on the sign-in page. */
    async browse(address: string) {
      // `fetch` follows the redirect, which delivers the code or the error to the client's own
      // address.
      if (behaviour.user !== "leaves") await fetch(address);
    },
    async [Symbol.asyncDispose]() {
      // `close` waits for open connections, and one that is kept alive would hold it up.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

async function serveTools(request: IncomingMessage, response: ServerResponse, text: string) {
  const tools = new McpServer({ name: "members only", version: "1.0.0" });
  tools.registerTool("whoami", { description: "Who is signed in" }, () => ({
    content: [{ type: "text", text: `A member with ${request.headers.authorization}` }],
  }));
  // Without a session id nothing is remembered between requests, so each one gets its own server
  // and transport.
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
  await tools.connect(transport);
  // The stream has been read already, so the transport needs the parsed body. An empty text would
  // make `JSON.parse` throw.
  await transport.handleRequest(request, response, text ? JSON.parse(text) : undefined);
}

async function readAll(request: IncomingMessage): Promise<string> {
  let text = "";
  for await (const chunk of request) text += String(chunk);
  return text;
}
