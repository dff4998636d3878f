/** Common parts of the XML layouts of bills of lading and manifests. */
import { randomInt } from "node:crypto";
import { makeAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { round, type Decimal } from "../../../src/core/money/money.ts";
import { localTime, writeXml, type Xml, type XmlObject } from "../../core/xml.ts";
import { fiscalText, neighbourhoodText } from "../nfe/shared/fiscalText.ts";
import type { Issuer } from "../nfe/shared/issuer.ts";
import { signatureOf } from "../nfe/shared/signature.ts";
import { documentElement } from "../nfe/shared/anyDocument.ts";
import type { Signer } from "../settings/shared/certificate.ts";

export const PROGRAM = "Orbiva 1.0";
/** The test environment: documents of this server have no legal value. */
export const ENVIRONMENT = "2";

export const text = fiscalText;
export const fixed = (value: Decimal, decimals = 2): string => round(value, decimals).toFixed(decimals);
export const optional = (value: Decimal, decimals = 2): string | undefined =>
  Number(value ?? 0) ? fixed(value, decimals) : undefined;
export const digits = (value?: string | number): string | undefined => onlyNumber(value) || undefined;

/** The digits of a telephone number, at most the last fourteen. */
export const phoneOf = (value?: string): string | undefined => /\d{6,14}$/.exec(onlyNumber(value))?.[0];

/** The first e-mail address in what somebody typed. */
export const mailOf = (value = ""): string | undefined => text(/[^\s;,@]+@[^\s;,@.]+\.[^\s;,@]+/.exec(value)?.[0]);

export const issuerAddress = (issuer: Issuer): XmlObject => ({
  xLgr: text(issuer.endereco),
  nro: text(issuer.numero) ?? "S/N",
  xBairro: neighbourhoodText(issuer.bairro),
  cMun: issuer.cidadeCodigo,
  xMun: text(issuer.cidade),
  CEP: digits(issuer.cep),
  UF: issuer.uf,
  fone: phoneOf(issuer.telefone),
});

interface Numbered {
  model: string;
  series: number;
  number: number;
  at: string;
  emissionType?: number;
  /** The document's former key, whose random code is kept if it is sent again. */
  before?: string;
}

export function keyOf(issuer: Issuer, { model, series, number, at, emissionType, before = "" }: Numbered): string {
  const code = before.slice(35, 43) || String(randomInt(10_000_000, 99_999_999));
  return makeAccessKey({
    ufCode: issuer.cidadeCodigo.slice(0, 2),
    issuedAt: localTime(at).slice(0, 10),
    issuer: issuer.cnpj,
    model,
    series,
    number,
    emissionType,
    code: Number(code) === number ? String(number + 1) : code,
  });
}

interface Root {
  /** The root element, such as "CTe". */
  name: string;
  /** The element that is signed. */
  part: string;
  namespace: string;
  version: string;
  id: string;
  content: Record<string, Xml>;
  /** An element between the signed one and its signature. */
  supplement?: string;
}

/** Signs a document and returns its XML, with the namespace in the root element. */
export function signedDocument(
  { name, part, namespace, version, id, content, supplement = "" }: Root,
  signer: Signer,
): string {
  const element = writeXml(part, { "@xmlns": namespace, "@Id": id, "@versao": version, ...content });
  return `<${name} xmlns="${namespace}">${element.replace(/ xmlns="[^"]+"/, "")}${supplement}${signatureOf(element, id, signer)}</${name}>`;
}

/** Cuts the signed element out of a document. */
export function signedElement(xml: string, part: string, namespace: string): string {
  const found = new RegExp(`<${part}[ >][^]*?</${part}>`).exec(xml)?.[0] ?? "";
  return found.replace(`<${part}`, `<${part} xmlns="${namespace}"`);
}

export interface Verdict {
  cstat: string;
  text: string;
  protocol: string;
  at: string;
}

/** The document with the authority's protocol, which is stored and passed on. */
export function withProtocol(
  xml: string,
  { name, short, namespace, version }: { name: string; short: string; namespace: string; version: string },
  key: string,
  { cstat, text: reason, protocol, at }: Verdict,
): string {
  const digest = /<DigestValue>([^<]+)/.exec(xml)?.[1];
  const answer = writeXml("infProt", {
    tpAmb: ENVIRONMENT,
    verAplic: "1.0",
    [`ch${short}`]: key,
    dhRecbto: localTime(at),
    nProt: protocol,
    digVal: digest,
    cStat: cstat,
    xMotivo: reason,
  });
  return `<?xml version="1.0" encoding="UTF-8"?><${name}Proc xmlns="${namespace}" versao="${version}">${xml.replace(` xmlns="${namespace}"`, "")}<prot${short} versao="${version}">${answer}</prot${short}></${name}Proc>`;
}

interface Event {
  short: "CTe" | "MDFe";
  namespace: string;
  version: string;
  key: string;
  type: string;
  sequence: number;
  author: string;
  detail: XmlObject;
}

/** The XML of an event (such as a cancellation) with the authority's answer. */
export function eventXml(
  { short, namespace, version, key, type, sequence, author, detail }: Event,
  { cstat, text: reason, protocol, at }: Verdict,
  signer: Signer,
): string {
  const id = `ID${type}${key}${String(sequence).padStart(short === "CTe" ? 3 : 2, "0")}`;
  const cOrgao = key.slice(0, 2);
  const common = { [`ch${short}`]: key, tpEvento: type, nSeqEvento: String(sequence) };
  const event = writeXml("infEvento", {
    "@xmlns": namespace,
    "@Id": id,
    cOrgao,
    tpAmb: ENVIRONMENT,
    ...documentElement(author),
    [`ch${short}`]: key,
    dhEvento: localTime(at),
    tpEvento: type,
    nSeqEvento: String(sequence),
    detEvento: { "@versaoEvento": version, ...detail },
  });
  const answer = writeXml("infEvento", {
    tpAmb: ENVIRONMENT,
    verAplic: "1.0",
    cOrgao,
    cStat: cstat,
    xMotivo: reason,
    ...common,
    dhRegEvento: localTime(at),
    nProt: protocol,
  });
  return (
    `<?xml version="1.0" encoding="UTF-8"?><procEvento${short} xmlns="${namespace}" versao="${version}"><evento${short} versao="${version}">${event.replace(` xmlns="${namespace}"`, "")}` +
    `${signatureOf(event, id, signer)}</evento${short}><retEvento${short} versao="${version}">${answer}</retEvento${short}></procEvento${short}>`
  );
}
