/** Passkeys (WebAuthn): a key pair in the user's device, whose public key is stored here. */
import { createHash, createPublicKey, type KeyObject, randomBytes, verify } from "node:crypto";
import type { UserJson } from "#schema/user/user_pb.js";
import { invalid, Refusal } from "../errors.ts";
import { makeToken, spendToken } from "./proofs.ts";
import type { Store } from "../store.ts";

const PASSKEY = "gateway.Passkey";
const CHALLENGE = "passkey";
const CHALLENGE_MINUTES = 5;
/** Flags of the authenticator: the user was present, and was verified by the device. */
const PRESENT_AND_VERIFIED = 0b101;

interface Passkey {
  userId: string;
  deviceId: string;
  publicKey: string;
  rpId: string;
  /** The device's signature counter; 0 if it does not count. */
  counter: number;
}

/** A challenge for the device to sign, and the token that identifies it in the answer. */
export function makeChallenge(store: Store, email: string): { challenge: string; token: string } {
  const challenge = randomBytes(32).toString("base64url");
  return { challenge, token: makeToken(store, CHALLENGE, challenge, CHALLENGE_MINUTES, { email }) };
}

const decode = (text: string) => Buffer.from(text, "base64url");
const sha256 = (data: string | Buffer) => createHash("sha256").update(data).digest();

/** Checks the browser's report against the challenge, and answers the e-mail for which that was made. */
function checkClientData(store: Store, token: string, clientData: string, type: string, rpId: string): string {
  const { subject: challenge, data } = spendToken(
    store,
    CHALLENGE,
    token,
    "O pedido da digital venceu. Tente de novo.",
  );
  let report: { type?: string; challenge?: string; origin?: string } | null;
  try {
    report = JSON.parse(decode(clientData).toString("utf8"));
  } catch {
    throw invalid("A resposta do aparelho não pode ser lida.");
  }
  const isOurs =
    report?.type === type && report.challenge === challenge && URL.parse(report.origin ?? "")?.hostname === rpId;
  if (!isOurs) throw invalid("A resposta do aparelho não é deste pedido. Tente de novo.");
  return data.email as string;
}

function readKey(publicKey: string): KeyObject {
  try {
    const key = createPublicKey({ key: decode(publicKey), format: "der", type: "spki" });
    const isKnown = key.asymmetricKeyType === "rsa" || key.asymmetricKeyDetails?.namedCurve === "prime256v1";
    if (isKnown) return key;
  } catch {
    // Refused below, like a wrong key.
  }
  throw invalid("O aparelho não entregou uma chave conhecida.", "publicKey");
}

interface NewPasskey {
  deviceId: string;
  credentialId: string;
  publicKey: string;
  clientDataJson: string;
  token: string;
  rpId: string;
}

export function savePasskey(
  store: Store,
  user: UserJson,
  { token, clientDataJson, credentialId, ...passkey }: NewPasskey,
): void {
  const email = checkClientData(store, token, clientDataJson, "webauthn.create", passkey.rpId);
  const taken = store.get(PASSKEY, "", credentialId)?.data as Passkey | undefined;
  if (email !== user.email || !credentialId || (taken && taken.userId !== user.id)) {
    throw invalid("Esta chave é de outra conta.");
  }
  readKey(passkey.publicKey);
  store.transaction(() => {
    dropPasskey(store, user.id!, passkey.deviceId);
    store.put(PASSKEY, "", { id: credentialId, data: { ...passkey, userId: user.id!, counter: 0 } });
  });
}

/** Deletes the passkey of one device, or all of the user's. */
export function dropPasskey(store: Store, userId: string, deviceId?: string): void {
  for (const { id, data } of store.list(PASSKEY, "")) {
    if (data.userId === userId && (deviceId === undefined || data.deviceId === deviceId)) store.remove(PASSKEY, "", id);
  }
}

/** Deletes the user's passkeys, but for the one of the device at which he sits. */
export function dropOtherPasskeys(store: Store, userId: string, deviceId?: string): void {
  for (const { id, data } of store.list(PASSKEY, ""))
    if (data.userId === userId && data.deviceId !== deviceId) store.remove(PASSKEY, "", id);
}

interface Assertion {
  credentialId: string;
  authenticatorData: string;
  clientDataJSON: string;
  signature: string;
}

/** Reads a passkey's signature that was sent in place of a password. */
export function readAssertion(text: string): Assertion | undefined {
  if (!text.startsWith("{")) return undefined;
  try {
    const assertion = JSON.parse(text) as Assertion;
    const parts = [assertion.credentialId, assertion.authenticatorData, assertion.clientDataJSON, assertion.signature];
    return parts.every((part) => typeof part === "string") ? assertion : undefined;
  } catch {
    return undefined;
  }
}

/** Verifies a passkey's signature, and answers the id of its user. */
export function checkPasskey(store: Store, token: string, assertion: Assertion): string {
  const { credentialId, authenticatorData, clientDataJSON, signature } = assertion;
  const passkey = store.get(PASSKEY, "", credentialId)?.data as Passkey | undefined;
  if (!passkey) {
    throw new Refusal(
      401,
      "PASSKEY_NOT_FOUND",
      "A entrada pela digital não vale mais neste aparelho. Entre com e-mail e senha.",
    );
  }
  checkClientData(store, token, clientDataJSON, "webauthn.get", passkey.rpId);
  const report = decode(authenticatorData);
  const content = Buffer.concat([report, sha256(decode(clientDataJSON))]);
  const isValid =
    report.length >= 37 &&
    report.subarray(0, 32).equals(sha256(passkey.rpId)) &&
    (report[32] & PRESENT_AND_VERIFIED) === PRESENT_AND_VERIFIED &&
    verify("sha256", content, readKey(passkey.publicKey), decode(signature));
  const counter = isValid ? report.readUInt32BE(33) : 0;
  // If the counter does not grow, the key was copied.
  if (!isValid || (passkey.counter > 0 && counter <= passkey.counter)) {
    throw new Refusal(401, "INVALID_PASSKEY", "O aparelho não confirmou a digital. Entre com e-mail e senha.");
  }
  store.put(PASSKEY, "", { id: credentialId, data: { ...passkey, counter } });
  return passkey.userId;
}
