/** What accountants enter beside the notes: how one was cancelled, and which numbers no note has. Each with the authority's answer. */
import type { InutilizacaoJson } from "#schema/inutilizacao/inutilizacao_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { writeXml, type XmlObject } from "../../../core/xml.ts";
import type { Signer } from "../../settings/shared/certificate.ts";
import { EVENT, type Verdict } from "./authority.ts";
import { localTime, NAMESPACE } from "./document.ts";
import type { Issuer } from "./issuer.ts";
import { signatureOf } from "./signature.ts";

/**
 * Rebuilds request and answer as one document after the verdict is known, so the verdict's time
 * serves both as the event's time and as its registration.
 */
export function cancellationXml({ chave = "", protocolo }: NfeJson, reason: string, author: string, { cstat, text, protocol, at }: Verdict, signer: Signer): string {
  // Ends in the sequence number with two digits, "01" for nSeqEvento "1". The signature refers to
  // this Id, so both must get the same value.
  const id = `ID${EVENT.cancel}${chave}01`;
  const place: XmlObject = { cOrgao: chave.slice(0, 2), tpAmb: "2" };
  const event = writeXml("infEvento", {
    "@xmlns": NAMESPACE,
    "@Id": id,
    ...place,
    CNPJ: author,
    chNFe: chave,
    dhEvento: localTime(at),
    tpEvento: EVENT.cancel,
    nSeqEvento: "1",
    verEvento: "1.00",
    detEvento: { "@versao": "1.00", descEvento: "Cancelamento", nProt: protocolo, xJust: reason },
  });
  // Here nProt is the protocol of the cancellation itself, while detEvento above carries that of
  // the note's authorisation.
  const answer = writeXml("infEvento", {
    tpAmb: "2", verAplic: "1.0", cOrgao: chave.slice(0, 2), cStat: cstat, xMotivo: text, chNFe: chave, tpEvento: EVENT.cancel, nSeqEvento: "1", dhRegEvento: localTime(at), nProt: protocol,
  });
  // The event is signed while it still declares its namespace, because the digest covers that
  // declaration. It is dropped only afterwards, as the root declares the same one; dropping it
  // first would change the digest.
  return (
    `<?xml version="1.0" encoding="UTF-8"?><procEventoNFe xmlns="${NAMESPACE}" versao="1.00"><evento versao="1.00">${event.replace(` xmlns="${NAMESPACE}"`, "")}` +
    `${signatureOf(event, id, signer)}</evento><retEvento versao="1.00">${answer}</retEvento></procEventoNFe>`
  );
}

/** The models of notes in their keys. */
export const models = { nfe: "55", nfce: "65" } as const;

export function voidingXml({ modelo, serie = 0, numeroInicial = 0, numeroFinal = 0, justificativa }: InutilizacaoJson, { cnpj, cidadeCodigo }: Issuer, { cstat, text, protocol, at }: Verdict, signer: Signer): string {
  // Shared by request and answer, so both name the same numbers. The year has two digits and comes
  // from the answer's local time: 2031-01-05 gives "31".
  const range = { cUF: cidadeCodigo.slice(0, 2), ano: localTime(at).slice(2, 4), CNPJ: cnpj, mod: models[modelo as keyof typeof models], serie, nNFIni: numeroInicial, nNFFin: numeroFinal };
  const digits = (value: number, length: number) => String(value).padStart(length, "0");
  // Fixed widths keep the parts apart: series 1 with numbers 7 to 12 ends in 001, 000000007,
  // 000000012. The elements in range stay unpadded.
  const id = `ID${range.cUF}${range.ano}${cnpj}${range.mod}${digits(serie, 3)}${digits(numeroInicial, 9)}${digits(numeroFinal, 9)}`;
  const request = writeXml("infInut", { "@xmlns": NAMESPACE, "@Id": id, tpAmb: "2", xServ: "INUTILIZAR", ...range, xJust: justificativa });
  const answer = writeXml("infInut", { tpAmb: "2", verAplic: "1.0", cStat: cstat, xMotivo: text, ...range, dhRecbto: localTime(at), nProt: protocol });
  // As with the cancellation, sign first and strip the namespace after; the answer carries no
  // signature.
  return (
    `<?xml version="1.0" encoding="UTF-8"?><ProcInutNFe xmlns="${NAMESPACE}" versao="4.00"><inutNFe versao="4.00">${request.replace(` xmlns="${NAMESPACE}"`, "")}` +
    `${signatureOf(request, id, signer)}</inutNFe><retInutNFe versao="4.00">${answer}</retInutNFe></ProcInutNFe>`
  );
}
