// The ways to sign in to an account.

import { generateDeviceKeyPair } from "../crypto/keys.ts";
import { unverifiedIdTokenEmail } from "../connections/google-identity.ts";
import {
  AccountClient,
  type DeviceIntroduction,
  type SignInResult,
} from "../sync/client/account-client.ts";
import type { Account } from "./account.ts";

export interface SignInOutcome {
  accountId: string;
}

export interface GoogleSignInParams {
  /** It can take minutes until the user has it from Google's page. */
  idToken: string | Promise<string>;
  deviceName: string;
}

export async function signInWithGoogle(
  account: Account,
  { idToken, deviceName }: GoogleSignInParams,
): Promise<SignInOutcome> {
  return signIn(account, "google", idToken, deviceName, (client, device, token) =>
    client.signInWithGoogle({ idToken: token, ...device }),
  );
}

export async function signInWithApple(
  account: Account,
  params: { identityToken: string; authorizationCode?: string; deviceName: string },
): Promise<SignInOutcome> {
  // The identity token is used twice: inside identity for the request, and on its own so that
  // signIn can read the email from it. That is why the callback doesn't take the token as a
  // parameter.
  const { deviceName, ...identity } = params;
  return signIn(account, "apple", params.identityToken, deviceName, (client, device) =>
    client.signInWithApple({ ...identity, ...device }),
  );
}

async function signIn(
  account: Account,
  emailDoor: "google" | "apple",
  identity: string | Promise<string>,
  deviceName: string,
  request: (
    client: AccountClient,
    device: DeviceIntroduction,
    token: string,
  ) => Promise<SignInResult>,
): Promise<SignInOutcome> {
  // Begun before the wait for the token, which can take minutes. The same attempt goes to the
  // client and to adoptSession, so both belong to this sign-in.
  const attempt = account.beginAttempt();
  const token = await identity;
  // Each sign-in makes a new key pair once the token is there. Only the public half goes into the
  // request; the private half is handed to adoptSession.
  const { privateKeyPem, publicKey } = generateDeviceKeyPair();
  const device = { deviceName, devicePublicKey: publicKey, installId: await account.installId() };
  const result = await request(new AccountClient(account.serverUrl(), attempt), device, token);
  // The server could name the address of somebody else who has used this device.
  const email = unverifiedIdTokenEmail(token);
  // Without an email in the token the door is left out too, so emailDoor is passed only together
  // with an address.
  const door = email ? { email, emailDoor } : { email: null };
  await account.adoptSession(result, { ...door, devicePrivateKeyPem: privateKeyPem }, attempt);
  account.changed();
  return { accountId: result.accountId };
}
