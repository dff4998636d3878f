/** Simulates the authority for bills of lading (CT-e). Its messages are the official ones without accents. */
import { accessKeyDigit } from "../../../src/core/brazil/accessKey.ts";
import { isSameOwner, isValidCnpj } from "../../../src/core/format/text.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { defineCounterpart, type Decision, type Refused } from "../../core/counterparts.ts";
import type { Store } from "../../core/store.ts";
import { allAt, at, numberAt, readXml, textAt, type XmlRead } from "../../core/xml.ts";
import { signerOfXml } from "../nfe/shared/signature.ts";
import { factsOf } from "../settings/shared/certificate.ts";
import { isCalledBy } from "../settings/shared/installedCertificate.ts";
import { CTE } from "./ladingDocument.ts";
import { signedElement, type Verdict } from "./layout.ts";

/**
 * The keys form the type Code, so a check that returns a code without a text here does not
 * compile.
 */
const refusals = {
  "204": "Duplicidade de CT-e",
  "207": "CNPJ do emitente invalido",
  "213": "CNPJ-Base do Emitente difere do CNPJ-Base do Certificado Digital",
  "215": "Falha no Schema XML",
  "217": "CT-e nao consta na base de dados da SEFAZ",
  "218": "CT-e ja esta cancelado na base de dados da SEFAZ",
  "220": "CT-e autorizado ha mais de 7 dias (168 horas)",
  "297": "Assinatura difere do calculado",
  "539": "Duplicidade de CT-e com diferenca na Chave de Acesso",
};
type Code = keyof typeof refusals;

/**
 * A bill is sent as whole XML, while later events name it only by its access key. The optional at
 * sets the time of authorization, from which the period for cancelling is counted.
 */
export type LadingRequest =
  | { kind: "lading"; xml: string; at?: string }
  | { kind: "cancel" | "correct"; key: string; text: string; sequence?: number };

/**
 * KNOWN is indexed by the full access key and NUMBERS by the part that must be unique. Both are
 * needed to tell a repeated document from a different one with the same number.
 */
const KNOWN = "gateway.CteAuthority";
const NUMBERS = "gateway.CteAuthorityNumber";
const CANCEL_HOURS = 168;
const HOUR = 3_600_000;

interface Known {
  at: string;
  isCancelled?: boolean;
}

/**
 * The result has 15 digits: "1", the first four of the key, seven of the clock and three random
 * ones. A key that starts with "3525" gives "13525" and ten more.
 */
export const newProtocol = (key: string): string =>
  `1${key.slice(0, 2)}${key.slice(2, 4)}${String(Date.now()).slice(-7)}${String(Math.floor(Math.random() * 1000)).padStart(3, "0")}`;

/** The issuer's CNPJ in an access key. */
export const issuerIn = (key: string): string => key.slice(6, 20);

/** Issuer, model, series and number in an access key, which must be unique. */
const numberOf = (key: string) => key.slice(6, 34);

/**
 * A key that is already known is left alone, so a repeated call cannot reset its time or its
 * cancellation. Both records must be written together, as judge looks in each.
 */
export function rememberLading(store: Store, key: string, at: string): void {
  if (store.get(KNOWN, "", key)) return;
  store.put(KNOWN, "", { id: key, data: { at } });
  store.put(NUMBERS, "", { id: numberOf(key), data: { key } });
}

/** Checks the signature and access key of a document, and returns the error. */
export function signatureFault(
  xml: string,
  { part, root, namespace, prefix }: { part: string; root: string; namespace: string; prefix: string },
): "207" | "213" | "215" | "297" | undefined {
  // The order matters: the id must be well formed before it is used to find the signed element,
  // and the certificate must be known before its owner is compared with the issuer. Undefined
  // means no fault.
  const content = at(readXml(xml), `${root}.${part}`);
  const id = textAt(content, "@Id");
  const key = id.slice(prefix.length);
  // The last of the 44 digits must be the check digit of the first 43.
  if (!id.startsWith(prefix) || key.length !== 44 || accessKeyDigit(key.slice(0, 43)) !== key[43]) return "215";
  const certificate = signerOfXml(signedElement(xml, part, namespace), id, at(readXml(xml), `${root}.Signature`));
  if (!certificate) return "297";
  const issuer = textAt(content, "emit.CNPJ");
  if (!isValidCnpj(issuer)) return "207";
  return isSameOwner(factsOf(certificate).ownerDocument, issuer) ? undefined : "213";
}

/** Whether the document has all elements that the layout requires. */
function isWhole(lading: XmlRead): boolean {
  const told = ["ide.CFOP", "ide.natOp", "ide.cMunIni", "ide.cMunFim", "emit.IE", "vPrest.vTPrest"].every((path) =>
    textAt(lading, path),
  );
  const components = allAt(lading, "vPrest.Comp").map((component) => numberAt(component, "vComp"));
  // Without components there is nothing to compare. Otherwise they must add up to the total in
  // cents, which avoids false differences such as 0.1 + 0.2 against 0.3.
  const isSum = !components.length || toCents(sum(components)) === toCents(numberAt(lading, "vPrest.vTPrest"));
  return (
    told && isSum && (Boolean(textAt(lading, "infCTeNorm.infModal.rodo.RNTRC")) || Boolean(at(lading, "infCteComp")))
  );
}

function judge(xml: string, { store }: Context, receivedAt = new Date().toISOString()): Verdict | Refused<Code> {
  const lading = at(readXml(xml), "CTe.infCte");
  const fault =
    signatureFault(xml, { part: "infCte", root: "CTe", namespace: CTE.namespace, prefix: "CTe" }) ??
    (isWhole(lading) ? undefined : "215");
  if (fault) return { refused: fault };
  const key = textAt(lading, "@Id").slice(3);
  // The full key has to be checked first. Its number is stored too, so in the reverse order an
  // exact repeat would be reported as "539" instead of "204".
  if (store.get(KNOWN, "", key)) return { refused: "204" };
  if (store.get(NUMBERS, "", numberOf(key))) return { refused: "539" };
  // Stored only after all checks have passed, so a refused bill can be corrected and sent again
  // with the same number.
  rememberLading(store, key, receivedAt);
  return { cstat: "100", text: "Autorizado o uso do CT-e", protocol: newProtocol(key), at: receivedAt };
}

function decide(request: LadingRequest, context: Context): Verdict | Refused<Code> {
  if (request.kind === "lading") return judge(request.xml, context, request.at);
  const { kind, key } = request;
  // Events bring no signed XML, so the right to act is checked against the issuer contained in the
  // key, even before telling whether the bill exists.
  if (!isCalledBy(context, issuerIn(key))) return { refused: "213" };
  const known = context.store.get(KNOWN, "", key)?.data as unknown as Known | undefined;
  if (!known) return { refused: "217" };
  if (known.isCancelled) return { refused: "218" };
  const now = new Date().toISOString();
  if (kind === "cancel") {
    // The limit is 168 × 3,600,000 = 604,800,000 ms since authorization, and exactly that much is
    // still accepted. Corrections skip this check.
    if (Date.parse(now) - Date.parse(known.at) > CANCEL_HOURS * HOUR) return { refused: "220" };
    // Keeps the original time and adds the mark, after which both another cancellation and a
    // correction are refused with "218".
    context.store.put(KNOWN, "", { id: key, data: { ...known, isCancelled: true } });
  }
  return { cstat: "135", text: "Evento registrado e vinculado a CT-e", protocol: newProtocol(key), at: now };
}

export const ladingAuthority = defineCounterpart<LadingRequest, Verdict, Code>({
  name: "cte",
  title: "SEFAZ: conhecimentos de transporte (CT-e)",
  refusals,
  decide,
  timeoutSeconds: 10,
});

/**
 * Judges at once with the same rules as the counterpart, and adds the text to a refusal, since
 * decide returns only its code.
 */
export const judgeLading = (context: Context, request: LadingRequest): Decision<Verdict> => {
  const verdict = decide(request, context);
  return "refused" in verdict
    ? { refused: { code: verdict.refused, text: refusals[verdict.refused] } }
    : { answer: verdict };
};
