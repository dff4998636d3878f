/** Generates certificates for tests and sample companies. */
import { createPrivateKey, generateKeyPairSync, X509Certificate } from "node:crypto";
import forge from "node-forge";
import type { Signer } from "./certificate.ts";

let made: forge.pki.rsa.PrivateKey | undefined;

/** The key is generated when first needed, since that takes a while. */
function ownKey(): forge.pki.rsa.PrivateKey {
  if (made) return made;
  const { privateKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
  return (made = forge.pki.privateKeyFromPem(privateKey.export({ type: "pkcs8", format: "pem" }).toString()));
}
const DAY = 86_400_000;
/** Sample certificates are valid since then, because the samples include documents of the past year. */
const SINCE = 400 * DAY;

interface Wish {
  name?: string;
  from?: Date;
  until?: Date;
  /** Another public key, for a certificate that does not match its private key. */
  publicKey?: forge.pki.PublicKey;
}

export function issue({
  name,
  from,
  until,
  publicKey = forge.pki.setRsaPublicKey(ownKey().n, ownKey().e),
}: Wish = {}): forge.pki.Certificate {
  const certificate = forge.pki.createCertificate();
  certificate.publicKey = publicKey;
  certificate.serialNumber = "01";
  certificate.validity.notBefore = from ?? new Date(Date.now() - SINCE);
  certificate.validity.notAfter = until ?? new Date(Date.now() + 365 * DAY);
  certificate.setSubject([{ name: "commonName", value: name ?? "EMPORIO SERRA AZUL LTDA:12345678000195" }]);
  certificate.setIssuer([{ name: "commonName", value: "AC Exemplo" }]);
  certificate.sign(ownKey(), forge.md.sha256.create());
  return certificate;
}

interface Packing {
  password?: string;
  withKey?: boolean;
  algorithm?: "3des" | "aes256";
  useMac?: boolean;
}

/** Packs a file like those of a certificate authority. */
export function pack(
  certificates: forge.pki.Certificate[],
  { password = "senha-a1", withKey = true, ...options }: Packing = {},
): Buffer {
  const packed = forge.pkcs12.toPkcs12Asn1(withKey ? ownKey() : null!, certificates, password, options);
  return Buffer.from(forge.asn1.toDer(packed).getBytes(), "binary");
}

/** A signer for a sample company, without a file. */
export const sampleSigner = (name: string): Signer => ({
  key: createPrivateKey(forge.pki.privateKeyToPem(ownKey())),
  certificate: new X509Certificate(forge.pki.certificateToPem(issue({ name }))),
});
