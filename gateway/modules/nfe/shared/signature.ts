/** XML signatures of fiscal documents, with the algorithms that the layout prescribes. */
import { createHash, createSign, createVerify, X509Certificate } from "node:crypto";
import { textAt, type XmlRead } from "../../../core/xml.ts";
import type { Signer } from "../../settings/shared/certificate.ts";

const DSIG = "http://www.w3.org/2000/09/xmldsig#";
const C14N = "http://www.w3.org/TR/2001/REC-xml-c14n-20010315";

const digestOf = (canonical: string) => createHash("sha1").update(canonical, "utf8").digest("base64");

const signedInfo = (id: string, digest: string) =>
  `<SignedInfo xmlns="${DSIG}"><CanonicalizationMethod Algorithm="${C14N}"></CanonicalizationMethod>` +
  `<SignatureMethod Algorithm="${DSIG}rsa-sha1"></SignatureMethod><Reference URI="#${id}"><Transforms>` +
  `<Transform Algorithm="${DSIG}enveloped-signature"></Transform><Transform Algorithm="${C14N}"></Transform></Transforms>` +
  `<DigestMethod Algorithm="${DSIG}sha1"></DigestMethod><DigestValue>${digest}</DigestValue></Reference></SignedInfo>`;

/** Signs an element in canonical form, including its namespace. */
export function signatureOf(canonical: string, id: string, { key, certificate }: Signer): string {
  const info = signedInfo(id, digestOf(canonical));
  const value = createSign("RSA-SHA1").update(info, "utf8").sign(key, "base64");
  return (
    `<Signature xmlns="${DSIG}">${info.replace(` xmlns="${DSIG}"`, "")}<SignatureValue>${value}</SignatureValue>` +
    `<KeyInfo><X509Data><X509Certificate>${certificate.raw.toString("base64")}</X509Certificate></X509Data></KeyInfo></Signature>`
  );
}

/** The certificate of a valid signature; nothing if the element or the signature was changed. */
export function signerOfXml(canonical: string, id: string, signature: XmlRead): X509Certificate | undefined {
  try {
    const certificate = new X509Certificate(
      Buffer.from(textAt(signature, "KeyInfo.X509Data.X509Certificate"), "base64"),
    );
    const info = signedInfo(id, digestOf(canonical));
    const value = textAt(signature, "SignatureValue").replace(/\s/g, "");
    const isGenuine = createVerify("RSA-SHA1").update(info, "utf8").verify(certificate.publicKey, value, "base64");
    return isGenuine ? certificate : undefined;
  } catch {
    return undefined;
  }
}
