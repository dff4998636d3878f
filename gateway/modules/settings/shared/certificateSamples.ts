/** Certificates for tests and sample companies, made on the spot. */
import { createPrivateKey, generateKeyPairSync, X509Certificate } from "node:crypto";
import forge from "node-forge";
import type { Signer } from "./certificate.ts";

let made: forge.pki.rsa.PrivateKey | undefined;

/** Made when first asked for, since it takes a while. */
function ownKey(): forge.pki.rsa.PrivateKey {
  if (made) return made;
  const { privateKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
  return (made = forge.pki.privateKeyFromPem(privateKey.export({ type: "pkcs8", format: "pem" }).toString()));
}
const DAY = 86_400_000;
/** Documents of the past year carry a certificate that was valid on their day. */
const SINCE = 400 * DAY;

interface Wish {
  name?: string;
  from?: Date;
  until?: Date;
  /** Of somebody else than the one whose private key is in the file. */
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

/** The file as a certificate authority hands it out. */
export function pack(
  certificates: forge.pki.Certificate[],
  { password = "senha-a1", withKey = true, ...options }: Packing = {},
): Buffer {
  const packed = forge.pkcs12.toPkcs12Asn1(withKey ? ownKey() : null!, certificates, password, options);
  return Buffer.from(forge.asn1.toDer(packed).getBytes(), "binary");
}

/** With what a made-up company signs, without a file. */
export const sampleSigner = (name: string): Signer => ({
  key: createPrivateKey(forge.pki.privateKeyToPem(ownKey())),
  certificate: new X509Certificate(forge.pki.certificateToPem(issue({ name }))),
});
