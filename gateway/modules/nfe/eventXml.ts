/** XML of events and voided numbers with the authority's answers, as accountants need it. */
import type { InutilizacaoJson } from "#schema/inutilizacao/inutilizacao_pb.js";
import type { NfeEventoJson, NfeJson } from "#schema/nfe/nfe_pb.js";
import { noteKind } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../core/context.ts";
import { localTime, writeXml, type XmlObject } from "../../core/xml.ts";
import type { Signer } from "../settings/shared/certificate.ts";
import { EVENT, type Verdict } from "./shared/authority.ts";
import { NAMESPACE } from "./document.ts";
import type { Issuer } from "./shared/issuer.ts";
import { fiscalText } from "./shared/fiscalText.ts";
import { signatureOf } from "./shared/signature.ts";
import { readXmlFile } from "./shared/xmlFiles.ts";

/**
 * What differs between one kind of event and another; the exported builders fill it in and
 * eventXml adds the envelope, the signature and the answer.
 */
interface NoteEvent {
  /**
   * Key of the note the event concerns; its first two digits serve as the organ when none is
   * given.
   */
  chave: string;
  type: string;
  /** Sequence number among events of the same type. */
  sequence: number;
  /**
   * Written into the CNPJ element, so it has to be the number of a company.
   */
  author: string;
  /** Code of the authority that registers the event; missing: that of the issuer's state. */
  organ?: string;
  /**
   * Spread into detEvento after its version, so the entries follow in the order in which the
   * caller lists them.
   */
  detail: XmlObject;
}

/**
 * Builds both halves of the stored document from one set of values: the signed request and the
 * authority's answer to it. The time of the verdict serves as both the event's time and its
 * registration time.
 */
function eventXml(
  { chave, type, sequence, author, organ, detail }: NoteEvent,
  { cstat, text, protocol, at }: Verdict,
  signer: Signer,
): string {
  // The signature refers to the event by this Id. Sequence 3 becomes "03"; padding only lengthens,
  // so 100 would keep its three digits.
  const id = `ID${type}${chave}${String(sequence).padStart(2, "0")}`;
  const cOrgao = organ ?? chave.slice(0, 2);
  // Kept in a variable with its own namespace declaration, because signatureOf needs the element
  // as it stands alone, while the envelope takes it without the declaration.
  const event = writeXml("infEvento", {
    "@xmlns": NAMESPACE,
    "@Id": id,
    cOrgao,
    tpAmb: "2",
    CNPJ: author,
    chNFe: chave,
    dhEvento: localTime(at),
    tpEvento: type,
    nSeqEvento: String(sequence),
    verEvento: "1.00",
    detEvento: { "@versao": "1.00", ...detail },
  });
  const answer = writeXml("infEvento", {
    tpAmb: "2",
    verAplic: "1.0",
    cOrgao,
    cStat: cstat,
    xMotivo: text,
    chNFe: chave,
    tpEvento: type,
    nSeqEvento: String(sequence),
    dhRegEvento: localTime(at),
    nProt: protocol,
  });
  // The envelope already declares the namespace, so the repeated declaration is dropped from the
  // event. Canonical XML puts an inherited namespace back on a signed element, hence the signature
  // is made over the text that still has it.
  return (
    `<?xml version="1.0" encoding="UTF-8"?><procEventoNFe xmlns="${NAMESPACE}" versao="1.00"><evento versao="1.00">${event.replace(` xmlns="${NAMESPACE}"`, "")}` +
    `${signatureOf(event, id, signer)}</evento><retEvento versao="1.00">${answer}</retEvento></procEventoNFe>`
  );
}

/** `substitute`: key of the note that was issued in its place. */
export const cancellationXml = (
  { chave = "", protocolo }: NfeJson,
  { reason, substitute }: { reason: string; substitute?: string },
  author: string,
  verdict: Verdict,
  signer: Signer,
): string =>
  eventXml(
    {
      chave,
      type: substitute ? EVENT.substitute : EVENT.cancel,
      sequence: 1,
      author,
      detail: substitute
        ? {
            descEvento: "Cancelamento por substituicao",
            ...{ cOrgaoAutor: chave.slice(0, 2), tpAutor: "1", verAplic: "1.0" },
            ...{ nProt: protocolo, xJust: fiscalText(reason, 255), chNFeRef: substitute },
          }
        : { descEvento: "Cancelamento", nProt: protocolo, xJust: fiscalText(reason, 255) },
    },
    verdict,
    signer,
  );

/** Prescribed legal text on what a letter may correct; without it the authority refuses the event. */
export const TERMS =
  "A Carta de Correcao e disciplinada pelo paragrafo 1o-A do art. 7o do Convenio S/N, de 15 de dezembro de 1970 e pode ser utilizada para regularizacao de erro ocorrido " +
  "na emissao de documento fiscal, desde que o erro nao esteja relacionado com: I - as variaveis que determinam o valor do imposto tais como: base de calculo, aliquota, " +
  "diferenca de preco, quantidade, valor da operacao ou da prestacao; II - a correcao de dados cadastrais que implique mudanca do remetente ou do destinatario; " +
  "III - a data de emissao ou de saida.";

/**
 * A note can have several letters, so the caller supplies the sequence; it goes into both the Id
 * and nSeqEvento.
 */
export const correctionXml = (
  chave: string,
  sequence: number,
  text: string,
  author: string,
  verdict: Verdict,
  signer: Signer,
): string =>
  eventXml(
    {
      chave,
      type: EVENT.correct,
      sequence,
      author,
      detail: { descEvento: "Carta de Correcao", xCorrecao: fiscalText(text, 1000), xCondUso: TERMS },
    },
    verdict,
    signer,
  );

/** Code of the national authority, to which recipients of notes report. */
const NATIONAL = "91";

/**
 * Sequence is fixed at 1 and the organ is the national one, whatever state the key begins with.
 * The description loses its accents by splitting letters from their marks and dropping the marks:
 * "Ciência" becomes "Ciencia".
 */
export const recipientXml = (
  chave: string,
  { type, text, reason }: { type: string; text: string; reason?: string },
  author: string,
  verdict: Verdict,
  signer: Signer,
): string =>
  eventXml(
    {
      chave,
      type,
      sequence: 1,
      author,
      organ: NATIONAL,
      detail: { descEvento: text.normalize("NFD").replace(/\p{M}/gu, ""), xJust: fiscalText(reason, 255) },
    },
    verdict,
    signer,
  );

/** The event with its protocol, as stored when it was registered. */
export function eventProof(
  { store, orgId }: Context,
  { chave = "" }: NfeJson,
  { codigo = "", descricao = "" }: NfeEventoJson,
): string {
  // Either code leads to the same file, which is stored under the note's key alone.
  if (codigo === EVENT.cancel || codigo === EVENT.substitute) return readXmlFile(store, orgId, "cancelled", chave);
  if (codigo === EVENT.correct) {
    // The sequence is read from the description, as the first digits directly before a colon:
    // "Carta 2: texto" gives "2". Without such digits it falls back to "1".
    const [, sequence = "1"] = /(\d+):/.exec(descricao) ?? [];
    return readXmlFile(store, orgId, "corrected", `${chave}-${sequence}`);
  }
  // Recipient events are told apart by their code, not by a sequence. Any other code gives an
  // empty string.
  return /^2102\d\d$/.test(codigo) ? readXmlFile(store, orgId, "told", `${chave}-${codigo}`) : "";
}

/**
 * Follows the same pattern as eventXml, for a range of numbers that has no note and therefore no
 * key: request and answer come from shared values, and only the request is signed.
 */
export function voidingXml(
  { modelo, serie = 0, numeroInicial = 0, numeroFinal = 0, justificativa }: InutilizacaoJson,
  { cnpj, cidadeCodigo }: Issuer,
  { cstat, text, protocol, at }: Verdict,
  signer: Signer,
): string {
  // Spread into both request and answer so that the two cannot disagree. The year is the two
  // digits after the century in the verdict's local time: 2025 gives "25".
  const range = {
    cUF: cidadeCodigo.slice(0, 2),
    ano: localTime(at).slice(2, 4),
    CNPJ: cnpj,
    mod: noteKind(modelo).model,
    serie,
    nNFIni: numeroInicial,
    nNFFin: numeroFinal,
  };
  const digits = (value: number, length: number) => String(value).padStart(length, "0");
  // Series and numbers are padded here to a fixed width but stay plain in the elements: series 1,
  // numbers 10 to 12, end the Id with 001, 000000010 and 000000012.
  const id = `ID${range.cUF}${range.ano}${cnpj}${range.mod}${digits(serie, 3)}${digits(numeroInicial, 9)}${digits(numeroFinal, 9)}`;
  const request = writeXml("infInut", {
    "@xmlns": NAMESPACE,
    "@Id": id,
    tpAmb: "2",
    xServ: "INUTILIZAR",
    ...range,
    xJust: fiscalText(justificativa, 255),
  });
  const answer = writeXml("infInut", {
    tpAmb: "2",
    verAplic: "1.0",
    cStat: cstat,
    xMotivo: text,
    ...range,
    dhRecbto: localTime(at),
    nProt: protocol,
  });
  // As with events, the signature covers the request with its namespace, and the copy inside the
  // envelope inherits it instead.
  return (
    `<?xml version="1.0" encoding="UTF-8"?><ProcInutNFe xmlns="${NAMESPACE}" versao="4.00"><inutNFe versao="4.00">${request.replace(` xmlns="${NAMESPACE}"`, "")}` +
    `${signatureOf(request, id, signer)}</inutNFe><retInutNFe versao="4.00">${answer}</retInutNFe></ProcInutNFe>`
  );
}
