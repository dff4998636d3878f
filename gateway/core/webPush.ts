/** Web Push: messages that only one browser can read (RFC 8291), sent with this server's own signature (RFC 8292). */
import {
  createCipheriv,
  createECDH,
  createPrivateKey,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
  sign,
} from "node:crypto";
import { publicWeb } from "./publicWeb.ts";

/** The server's key pair: three coordinates of a point on P-256, as a JSON web key writes them. */
export interface PushKeys {
  x: string;
  y: string;
  d: string;
}

export interface PushSubscriber {
  endpoint: string;
  /** The browser's public key and its secret, both in base64url. */
  p256dh: string;
  auth: string;
}

const HOUR = 3600;
const RECORD_SIZE = 4096;

export function makePushKeys(): PushKeys {
  const { x, y, d } = generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey.export({ format: "jwk" });
  return { x: x!, y: y!, d: d! };
}

/** The public key in the format that browsers need to subscribe. */
export const publicKeyOf = ({ x, y }: PushKeys): string =>
  Buffer.concat([Buffer.of(4), Buffer.from(x, "base64url"), Buffer.from(y, "base64url")]).toString("base64url");

const insideNames = /\.(local|localhost|localdomain|internal|intranet|private|lan|corp|home|test)$/;

/** Accepts only public sites as push services: otherwise a browser could make this server call its own network. */
export function isPushService(endpoint: string): boolean {
  if (!URL.canParse(endpoint)) return false;
  const { protocol, hostname, username, port } = new URL(endpoint);
  return (
    protocol === "https:" &&
    !username &&
    !port &&
    /^([a-z\d-]+\.)+[a-z]{2,}$/.test(hostname) &&
    !insideNames.test(hostname)
  );
}

const derive = (secret: Uint8Array, salt: Uint8Array, info: Uint8Array | string, length: number) =>
  Buffer.from(hkdfSync("sha256", secret, salt, info, length));

/** The message as one encrypted record. Salt and sender key are new each time; tests give known ones. */
export function encrypt(
  text: string,
  { p256dh, auth }: Pick<PushSubscriber, "p256dh" | "auth">,
  salt: Buffer = randomBytes(16),
  privateKey?: Buffer,
): Buffer {
  const sender = createECDH("prime256v1");
  if (privateKey) sender.setPrivateKey(privateKey);
  else sender.generateKeys();
  const senderKey = sender.getPublicKey();
  const receiverKey = Buffer.from(p256dh, "base64url");

  const info = Buffer.concat([Buffer.from("WebPush: info\0"), receiverKey, senderKey]);
  const secret = derive(sender.computeSecret(receiverKey), Buffer.from(auth, "base64url"), info, 32);
  const key = derive(secret, salt, "Content-Encoding: aes128gcm\0", 16);
  const nonce = derive(secret, salt, "Content-Encoding: nonce\0", 12);
  const cipher = createCipheriv("aes-128-gcm", key, nonce);
  // The closing 2 marks the last record.
  const content = Buffer.concat([
    cipher.update(text),
    cipher.update(Buffer.of(2)),
    cipher.final(),
    cipher.getAuthTag(),
  ]);

  const recordSize = Buffer.alloc(4);
  recordSize.writeUInt32BE(RECORD_SIZE);
  return Buffer.concat([salt, recordSize, Buffer.of(senderKey.length), senderKey, content]);
}

function signature(endpoint: string, keys: PushKeys): string {
  const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString("base64url");
  const claims = {
    aud: new URL(endpoint).origin,
    exp: Math.floor(Date.now() / 1000) + 12 * HOUR,
    sub: "mailto:admin@orbiva.local",
  };
  const content = `${encode({ typ: "JWT", alg: "ES256" })}.${encode(claims)}`;
  const key = createPrivateKey({ key: { kty: "EC", crv: "P-256", ...keys }, format: "jwk" });
  return `${content}.${sign("sha256", Buffer.from(content), { key, dsaEncoding: "ieee-p1363" }).toString("base64url")}`;
}

/** Hands a message to the browser's push service. "gone": the browser has ended the subscription. */
export async function sendPush(
  subscriber: PushSubscriber,
  text: string,
  keys: PushKeys,
  { urgent = false, seconds = 24 * HOUR } = {},
): Promise<"sent" | "gone"> {
  const headers = {
    Authorization: `vapid t=${signature(subscriber.endpoint, keys)}, k=${publicKeyOf(keys)}`,
    "Content-Encoding": "aes128gcm",
    "Content-Type": "application/octet-stream",
    TTL: String(seconds),
    Urgency: urgent ? "high" : "normal",
  };
  const { status, text: reason } = await publicWeb.post(subscriber.endpoint, headers, encrypt(text, subscriber));
  if (status === 404 || status === 410) return "gone";
  if (status < 200 || status > 299) throw new Error(`${new URL(subscriber.endpoint).host}: ${status} ${reason}`);
  return "sent";
}
