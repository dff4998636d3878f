/** Sign-in with the fingerprint, face or screen lock of this device. */
import { isPhoneApp, phonePlugin } from "@/core/phoneApp";
import type { AuthService } from "./AuthService";
import { getDeviceId } from "@/core/session/device";
import type { UserService } from "./shared/UserService";

const STORED = "passkey";
/**
 * Kept apart from the passkey itself, so clearing the passkey does not forget that the offer was
 * declined.
 */
const DECLINED = "passkeyOfferDeclined";
/**
 * One minute, for creating a passkey as well as for signing with it.
 */
const TIMEOUT_MS = 60_000;
/** Signature algorithms by their COSE numbers: ES256, then RS256. */
const algorithms = [-7, -257].map((alg) => ({ type: "public-key" as const, alg }));
/**
 * "platform" asks for the authenticator built into the device, not a separate security key, and
 * "required" makes it verify the person each time. A discoverable credential is only preferred,
 * because sign-in names the credential by its id.
 */
const authenticator = {
  authenticatorAttachment: "platform",
  userVerification: "required",
  residentKey: "preferred",
} as const;

/** The account to which this device's passkey belongs. It holds no secret. */
interface StoredPasskey {
  email: string;
  /**
   * In base64url, as the server receives it; getPasskeyAssertion turns it back into bytes for the
   * browser.
   */
  credentialId: string;
  /**
   * A passkey answers only for the rpId it was created with, so sign-in must use this one again.
   */
  rpId: string;
}

interface NewCredential {
  credentialId: string;
  publicKey: string;
  /**
   * Spelled differently from clientDataJSON in PasskeyAssertion. Both names leave the device as
   * they stand, this one as a field of setDevicePasskey and the other inside the JSON text for
   * login, so neither can be renamed here alone.
   */
  clientDataJson: string;
}

/**
 * signInWithPasskey turns this whole object into the password text, so its member names are part
 * of what the server reads.
 */
interface PasskeyAssertion {
  credentialId: string;
  authenticatorData: string;
  clientDataJSON: string;
  signature: string;
}

interface PasskeyAccount {
  email: string;
  userId: string;
  name?: string;
}

export const isNativeShell = isPhoneApp;

/** Whether this device could hold a passkey at all; browsers offer them on secure addresses only. */
export const isPasskeySupported = (): boolean => isNativeShell() || "PublicKeyCredential" in window;

/** Whether to offer a passkey unasked. No device is asked: people switch it on in their profile. */
export const isPasskeyAvailable = (): Promise<boolean> => Promise.resolve(false);

/**
 * Gives null both when nothing is stored and when the stored text is not valid JSON, so callers
 * have one case to handle.
 */
export function getStoredPasskey(): StoredPasskey | null {
  try {
    return JSON.parse(localStorage.getItem(STORED) ?? "null");
  } catch {
    return null;
  }
}

/** Keeps the passkey when the account's e-mail changes. */
export function renameStoredPasskey(before: string, email: string): void {
  const stored = getStoredPasskey();
  // A passkey of another account on this device is left alone. The credential and its rpId stay as
  // they were, as only the e-mail used to ask for a challenge has changed.
  if (stored?.email === before) localStorage.setItem(STORED, JSON.stringify({ ...stored, email }));
}

export const clearStoredPasskey = (): void => localStorage.removeItem(STORED);
export const isPasskeyOfferDeclined = (): boolean => localStorage.getItem(DECLINED) === "1";
export const declinePasskeyOffer = (): void => localStorage.setItem(DECLINED, "1");

/**
 * Each byte becomes one character, which is what btoa accepts, and the result is made fit for
 * addresses. The bytes 251 and 255 give "+/8=" and end as "-_8".
 */
export const toBase64Url = (bytes: ArrayBuffer | Uint8Array): string =>
  btoa(Array.from(new Uint8Array(bytes), (byte) => String.fromCharCode(byte)).join(""))
    .replace(/\+/g, "-")
    .replace(/\//g, "_")
    .replace(/=+$/, "");

/**
 * The reverse of toBase64Url: "-_8" becomes "+/8" and then the bytes 251 and 255. The padding need
 * not be restored, since atob accepts text without it; characters outside the alphabet make it
 * throw.
 */
export const fromBase64Url = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text.replace(/-/g, "+").replace(/_/g, "/")), (character) => character.charCodeAt(0));

interface NativePlugin {
  create(request: { requestJson: string }): Promise<{ responseJson: string }>;
  get(request: { requestJson: string }): Promise<{ responseJson: string }>;
}

interface NativeAnswer {
  id: string;
  response?: { publicKey?: string; clientDataJSON: string; authenticatorData: string; signature: string };
}

/** Asks the phone app, whose plugin takes and answers JSON texts. */
export async function callNativePasskey(method: "create" | "get", request: object): Promise<NativeAnswer> {
  try {
    const answer = await phonePlugin<NativePlugin>("Passkey")![method]({ requestJson: JSON.stringify(request) });
    return JSON.parse(answer.responseJson);
  } catch (failure) {
    const { message, code = "" } = failure as { message?: string; code?: string };
    // Browsers report a cancelled prompt as NotAllowedError. Giving the phone's cancellation the
    // same name lets callers treat both alike; other codes become the error's name unchanged.
    const name = /cancellation/i.test(code) ? "NotAllowedError" : code || "Error";
    throw Object.assign(new Error(message || "Falha na digital do aparelho"), { name });
  }
}

/**
 * The phone app and the browser take the same options but differ in form: JSON for the plugin
 * carries the challenge and user id as base64url text, while the browser wants bytes. Either way
 * the caller gets texts, and an error if no public key came back, so a passkey that could not be
 * checked later is not sent to the server.
 */
export async function createPasskeyCredential(
  challenge: string,
  rpId: string,
  email: string,
  userId: string,
  name?: string,
): Promise<NewCredential> {
  const id = new TextEncoder().encode(userId);
  const user = { name: email, displayName: name || email };
  const common = {
    rp: { id: rpId, name: rpId },
    pubKeyCredParams: algorithms,
    authenticatorSelection: authenticator,
    attestation: "none" as const,
    timeout: TIMEOUT_MS,
  };
  if (isNativeShell()) {
    const answer = await callNativePasskey("create", { ...common, challenge, user: { ...user, id: toBase64Url(id) } });
    if (!answer.response?.publicKey) throw new Error("O aparelho não entregou a chave pública da digital.");
    return {
      credentialId: answer.id,
      publicKey: answer.response.publicKey,
      clientDataJson: answer.response.clientDataJSON,
    };
  }
  const publicKey = { ...common, challenge: fromBase64Url(challenge), user: { ...user, id } };
  const credential = (await navigator.credentials.create({ publicKey })) as PublicKeyCredential;
  const response = credential.response as AuthenticatorAttestationResponse;
  // Older browsers lack getPublicKey, and it may return null for an algorithm the browser does not
  // know; both end in the error below.
  const key = response.getPublicKey?.();
  if (!key) throw new Error("Este navegador não entrega a chave da digital. Atualize o navegador ou use outro.");
  return {
    credentialId: toBase64Url(credential.rawId),
    publicKey: toBase64Url(key),
    clientDataJson: toBase64Url(response.clientDataJSON),
  };
}

/**
 * Has the device sign the challenge with one given credential. As in createPasskeyCredential, the
 * phone app works with texts and the browser with bytes, and both paths end in the same four
 * texts.
 */
export async function getPasskeyAssertion(
  challenge: string,
  rpId: string,
  credentialId: string,
): Promise<PasskeyAssertion> {
  const common = { rpId, userVerification: "required" as const, timeout: TIMEOUT_MS };
  const type = "public-key" as const;
  if (isNativeShell()) {
    const request = { ...common, challenge, allowCredentials: [{ type, id: credentialId }] };
    const { id, response } = await callNativePasskey("get", request);
    const { authenticatorData, clientDataJSON, signature } = response!;
    return { credentialId: id, authenticatorData, clientDataJSON, signature };
  }
  // Naming the one credential keeps the browser from offering other passkeys, and works even if
  // this one is not discoverable.
  const allowCredentials = [{ type, id: fromBase64Url(credentialId) }];
  const publicKey = { ...common, challenge: fromBase64Url(challenge), allowCredentials };
  const credential = (await navigator.credentials.get({ publicKey })) as PublicKeyCredential;
  const response = credential.response as AuthenticatorAssertionResponse;
  return {
    credentialId: toBase64Url(credential.rawId),
    authenticatorData: toBase64Url(response.authenticatorData),
    clientDataJSON: toBase64Url(response.clientDataJSON),
    signature: toBase64Url(response.signature),
  };
}

type PasskeyKeeper = Pick<UserService, "setDevicePasskey">;

/** Gives this device a passkey for the account. Nothing is kept here before the server has accepted it. */
export async function registerPasskey(
  auth: AuthService,
  users: PasskeyKeeper,
  { email, userId, name }: PasskeyAccount,
): Promise<void> {
  // The token belongs to this challenge and goes back with the new credential, so the two must
  // come from the same answer.
  const { data } = await auth.getPasskeyChallenge(email, isNativeShell());
  const { challenge = "", token = "" } = data;
  // The value chosen here is used for creating, sent to the server and stored, so all three agree
  // even when the server names none.
  const rpId = data.rpId || location.hostname;
  const credential = await createPasskeyCredential(challenge, rpId, email, userId, name);
  await users.setDevicePasskey({ deviceId: getDeviceId(), ...credential, token, rpId });
  const stored: StoredPasskey = { email, credentialId: credential.credentialId, rpId };
  localStorage.setItem(STORED, JSON.stringify(stored));
}

export async function removeDevicePasskey(users: PasskeyKeeper): Promise<void> {
  // The server comes first: if this call fails, the error goes to the caller and the local entry
  // stays, so the removal can be tried again.
  await users.setDevicePasskey({ deviceId: getDeviceId(), credentialId: "" });
  clearStoredPasskey();
}

/** The ordinary sign-in, with the challenge's token as user name and the signed answer as password. */
export async function signInWithPasskey(auth: AuthService, orgId?: string) {
  // Needs an earlier registerPasskey on this device; without one it fails before the server is
  // asked.
  const stored = getStoredPasskey();
  if (!stored) throw new Error("A entrada pela digital não está ativa neste aparelho.");
  const { data } = await auth.getPasskeyChallenge(stored.email, isNativeShell());
  const assertion = await getPasskeyAssertion(data.challenge ?? "", stored.rpId, stored.credentialId);
  return auth.login(data.token ?? "", JSON.stringify(assertion), "", orgId);
}
