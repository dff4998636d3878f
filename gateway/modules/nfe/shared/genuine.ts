/** Verifies signature and authorisation of a document from another system. */
import { createHash, createVerify, X509Certificate } from "node:crypto";
import { XMLParser } from "fast-xml-parser";
import { invalid } from "../../../core/errors.ts";
import { at, escapeText, escapeValue, readXml, textAt, type XmlRead } from "../../../core/xml.ts";
import { factsOf } from "../../settings/shared/certificate.ts";

type Node = Record<string, Node[] | string | Record<string, string>>;
type Names = Record<string, string>;

const ATTRIBUTES = ":@";
const TEXT = "#text";

/** Keep order, blanks and prefixes, since other systems write the same document differently. */
const parser = new XMLParser({
  preserveOrder: true,
  ignoreAttributes: false,
  attributeNamePrefix: "",
  parseTagValue: false,
  parseAttributeValue: false,
  trimValues: false,
  htmlEntities: true,
  ignoreDeclaration: true,
  ignorePiTags: true,
});

const nameOf = (node: Node) => Object.keys(node).find((key) => key !== ATTRIBUTES) ?? "";
const insideOf = (node: Node) => node[nameOf(node)] as Node[];
const attributesOf = (node: Node) => (node[ATTRIBUTES] ?? {}) as Names;
const isNamed = (name: string) => (node: Node) => nameOf(node).replace(/^.*:/, "") === name;
const namespacesOf = (node: Node): Names =>
  Object.fromEntries(Object.entries(attributesOf(node)).filter(([name]) => /^xmlns(:|$)/.test(name)));

const sorted = (entries: [string, string][]) => entries.sort(([one], [other]) => (one < other ? -1 : 1));

/** The element in canonical form; `written` are namespaces that were declared already. */
function canonical(node: Node, inherited: Names = {}, written: Names = {}): string {
  const name = nameOf(node);
  if (name === TEXT) return escapeText(node[name] as unknown as string);
  const known = { ...inherited, ...namespacesOf(node) };
  const names = sorted(Object.entries(known).filter(([key, value]) => written[key] !== value));
  const others = sorted(Object.entries(attributesOf(node)).filter(([key]) => !(key in known)));
  const head = [...names, ...others].map(([key, value]) => ` ${key}="${escapeValue(value)}"`).join("");
  const content = insideOf(node)
    .map((child) => canonical(child, {}, known))
    .join("");
  return `<${name}${head}>${content}</${name}>`;
}

const algorithm = (name: string) => (/sha256$/.test(name) ? "sha256" : "sha1");

export interface Signed {
  /** Names of the root and the signed element, such as "NFe" with "infNFe", and of the protocol, "nfeProc.protNFe". */
  root: string;
  part: string;
  protocol: string;
}

function isGenuine(xml: string, { root, part, protocol }: Signed): boolean {
  const read = readXml(xml);
  const found = (parser.parse(xml.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n")) as Node[]).find(
    (node) => nameOf(node) !== TEXT,
  )!;
  const document = isNamed(root)(found) ? found : insideOf(found).find(isNamed(root));
  const signature = document && insideOf(document).find(isNamed("Signature"));
  const element = document && insideOf(document).find(isNamed(part));
  const info = signature && insideOf(signature).find(isNamed("SignedInfo"));
  if (!element || !info) return false;
  const own = namespacesOf(document);
  // Ignore later additions around the document, except the usual namespace, which may have moved there.
  const around = own.xmlns ? own : { ...own, ...(namespacesOf(found).xmlns && { xmlns: namespacesOf(found).xmlns }) };
  const told = at(read, `${isNamed(root)(found) ? "" : `${nameOf(found).replace(/^.*:/, "")}.`}${root}`);
  const fact = (path: string) => textAt(at(told, "Signature"), path).replace(/\s/g, "");
  const id = textAt(at(told, part), "@Id");
  const digest = fact("SignedInfo.Reference.DigestValue");
  const method = algorithm(textAt(at(told, "Signature"), "SignedInfo.Reference.DigestMethod.@Algorithm"));
  if (
    fact("SignedInfo.Reference.@URI") !== `#${id}` ||
    createHash(method).update(canonical(element, around), "utf8").digest("base64") !== digest
  )
    return false;
  const certificate = new X509Certificate(Buffer.from(fact("KeyInfo.X509Data.X509Certificate"), "base64"));
  const signed = canonical(info, { ...around, ...namespacesOf(signature) });
  const key = id.replace(/^\D+/, "");
  return (
    createVerify(algorithm(textAt(at(told, "Signature"), "SignedInfo.SignatureMethod.@Algorithm")))
      .update(signed, "utf8")
      .verify(certificate.publicKey, fact("SignatureValue"), "base64") &&
    // Farmers sign with their CPF.
    factsOf(certificate).ownerDocument.padStart(14, "0").slice(0, 8) === key.slice(6, 14) &&
    isItsOwn(at(read, `${protocol}.infProt`), key, digest)
  );
}

/** Whether the protocol belongs to the document, by the key and, if given, the digest. */
function isItsOwn(answer: XmlRead, key: string, digest: string): boolean {
  const named = ["chNFe", "chCTe", "chMDFe"].map((name) => textAt(answer, name)).find(Boolean);
  const seen = textAt(answer, "digVal").trim();
  return named === key && (!seen || seen === digest);
}

/**
 * Refuses a document without a valid signature and a matching authorisation. Otherwise users without permission to issue notes could import
 * made-up ones.
 */
export function demandGenuine(xml: string, signed: Signed): void {
  let holds = false;
  try {
    holds = isGenuine(xml, signed);
  } catch (error) {
    // The certificate is malformed.
    console.warn(`A signed file could not be checked: ${(error as Error).message}`);
  }
  if (!holds) throw invalid("O arquivo foi alterado depois de assinado.");
}
