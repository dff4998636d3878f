/** Reads A1 certificates: PKCS#12 files with a company's certificate and its private key. */
import { createPrivateKey, X509Certificate, type KeyObject } from "node:crypto";
import type forge from "node-forge";
import { invalid } from "../../../core/errors.ts";
import { loadForge } from "../forge.ts";

export interface CertificateFacts {
  /** Name of the owner. */
  owner: string;
  /** CNPJ or CPF of the owner; empty if the certificate has none. */
  ownerDocument: string;
  validUntil: Date;
}

/** Key and certificate for signing documents. */
export interface Signer {
  key: KeyObject;
  certificate: X509Certificate;
}

const dayText = (date: Date) => date.toLocaleDateString("pt-BR", { timeZone: "America/Sao_Paulo" });

const derOf = (asn1: forge.asn1.Asn1) => Buffer.from(loadForge().asn1.toDer(asn1).getBytes(), "binary");

function open(file: Buffer, password: string): forge.pkcs12.Pkcs12Pfx {
  const { asn1, pkcs12, util } = loadForge();
  let content: forge.asn1.Asn1;
  try {
    content = asn1.fromDer(util.createBuffer(file.toString("binary")));
  } catch {
    throw invalid("O arquivo não é um certificado A1. Use o arquivo .pfx ou .p12 que a certificadora entregou.");
  }
  const read = (typed: string) => pkcs12.pkcs12FromAsn1(content, typed);
  try {
    try {
      return read(password);
    } catch (error) {
      const otherwise = util.encodeUtf8(password);
      // With the wrong encoding, one file in some hundred seems to be decrypted, and fails only when its content is read.
      if (otherwise === password || /mac could not be verified/i.test((error as Error).message)) throw error;
      // Skip the integrity check: the password is correct, but was encoded in UTF-8, which differs for accents.
      (content.value as forge.asn1.Asn1[]).length = 2;
      return read(otherwise);
    }
  } catch (error) {
    const isWrongPassword = /password|mac could not be verified|decrypt/i.test((error as Error).message);
    throw invalid(
      isWrongPassword ? "A senha do certificado está incorreta." : "O arquivo não é um certificado A1 válido.",
    );
  }
}

/** The certificate that belongs to the private key; others in the file are those of the authorities. */
function ownCertificate(pfx: forge.pkcs12.Pkcs12Pfx): Signer | undefined {
  const { pki } = loadForge();
  const bags = (type: string) => pfx.getBags({ bagType: type })[type] ?? [];
  const { pkcs8ShroudedKeyBag, keyBag, certBag } = pki.oids as Record<string, string>;
  const [keyed] = [...bags(pkcs8ShroudedKeyBag), ...bags(keyBag)];
  if (!keyed) return undefined;
  // Take unsupported kinds of keys and certificates as they are in the file.
  const keyInfo = keyed.key ? pki.wrapRsaPrivateKey(pki.privateKeyToAsn1(keyed.key)) : keyed.asn1;
  const key = createPrivateKey({ key: derOf(keyInfo), format: "der", type: "pkcs8" });
  const certificate = bags(certBag)
    .map(({ cert, asn1 }) => new X509Certificate(derOf(cert ? pki.certificateToAsn1(cert) : asn1)))
    .find((certificate) => certificate.checkPrivateKey(key));
  return certificate && { key, certificate };
}

/** Opens a certificate file; refuses one that can never sign, with a message for the user. */
export function openSigner(file: Buffer, password: string): Signer {
  const signer = ownCertificate(open(file, password));
  if (!signer) throw invalid("O arquivo não traz a chave privada do certificado. Exporte o certificado A1 completo.");
  return signer;
}

/** Refuses a certificate that is expired or not valid yet. */
export function demandValid({ certificate: { validFrom, validTo } }: Signer, now = new Date()): void {
  if (new Date(validTo) < now)
    throw invalid(`O certificado venceu em ${dayText(new Date(validTo))}. Use o certificado renovado.`);
  if (new Date(validFrom) > now) throw invalid(`O certificado só vale a partir de ${dayText(new Date(validFrom))}.`);
}

export function readSigner(file: Buffer, password: string, now = new Date()): Signer {
  const signer = openSigner(file, password);
  demandValid(signer, now);
  return signer;
}

/** Data of a certificate. Brazilian authorities write the common name as "NAME:DOCUMENT". */
export function factsOf(certificate: X509Certificate): CertificateFacts {
  const name = String(certificate.toLegacyObject().subject.CN ?? "");
  const [, owner = name, ownerDocument = ""] = /^(.*):(\w{11}|\w{14})$/.exec(name) ?? [];
  return { owner, ownerDocument, validUntil: new Date(certificate.validTo) };
}

export const readCertificate = (file: Buffer, password: string, now = new Date()): CertificateFacts =>
  factsOf(readSigner(file, password, now).certificate);
