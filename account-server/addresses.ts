// Signing in without an outside service: this server takes everybody's word for their address. There
// is no password, which is only right on one person's own machine. What the accounts contain is still
// encrypted with their vault keys.

import { issueIdToken, normalAddress } from "./identity.ts";
import { openRoute, optionalText, Refusal, type Route, type ServerContext } from "./routes.ts";

export function addressRoutes({ store, url, now }: ServerContext, usual = ""): Route[] {
  return [
    openRoute("POST", "/v1/auth/address", ({ body }) => {
      const email = normalAddress(optionalText(body, "email") ?? usual);
      if (!/^[^@\s]+@[^@\s]+$/.test(email)) throw new Refusal(400, "That is no e-mail address.");
      return { idToken: issueIdToken(store.signingKey, url(), email, now()) };
    }),
  ];
}
