// The ways to sign in to an account.

import { generateDeviceKeyPair } from "../crypto/keys.ts";
import { unverifiedIdTokenEmail } from "../connections/google-identity.ts";
import {
  AccountClient,
  type DeviceIntroduction,
  type SignInResult,
} from "../sync/client/account-client.ts";
import { DEFAULT_WORKSPACE } from "../sync/client/partitions.ts";
import type { Account } from "./account.ts";

export interface SignInOutcome {
  accountId: string;
  hasRemoteData: boolean;
}

export async function signInWithGoogle(
  account: Account,
  { idToken, deviceName }: { idToken: string; deviceName: string },
): Promise<SignInOutcome> {
  return signIn(account, "google", idToken, deviceName, (client, device) =>
    client.signInWithGoogle({ idToken, ...device }),
  );
}

export async function signInWithApple(
  account: Account,
  params: { identityToken: string; authorizationCode?: string; deviceName: string },
): Promise<SignInOutcome> {
  const { deviceName, ...identity } = params;
  return signIn(account, "apple", params.identityToken, deviceName, (client, device) =>
    client.signInWithApple({ ...identity, ...device }),
  );
}

async function signIn(
  account: Account,
  emailDoor: "google" | "apple",
  token: string,
  deviceName: string,
  request: (client: AccountClient, device: DeviceIntroduction) => Promise<SignInResult>,
): Promise<SignInOutcome> {
  const { privateKeyPem, publicKey } = generateDeviceKeyPair();
  const installId = await account.installId();
  const client = new AccountClient(account.serverUrl());
  const { session } = account;
  const result = await request(client, { deviceName, devicePublicKey: publicKey, installId });
  // Somebody else may have signed in while the answer was on its way.
  if (account.session !== session) throw new Error("Somebody has signed in here meanwhile.");
  // The server could name the address of somebody else who has used this device.
  const email = unverifiedIdTokenEmail(token);
  await account.adoptSession(result, {
    ...(email ? { email, emailDoor } : { email: null }),
    devicePrivateKeyPem: privateKeyPem,
  });
  const hasRemoteData = await probeRemoteData(account);
  account.changed();
  return { accountId: result.accountId, hasRemoteData };
}

/** This is only a hint for the caller, so a failure does not undo the sign-in. */
async function probeRemoteData(account: Account): Promise<boolean> {
  try {
    const log = await account.requireTransport().listChanges(0, false, 1, DEFAULT_WORKSPACE);
    return log.latest > 0;
  } catch (error) {
    account.onError("probe remote data", error);
    return false;
  }
}
