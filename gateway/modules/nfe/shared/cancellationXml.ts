/** The event by which a note was cancelled, with the authority's answer: accountants enter it beside the note. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { writeXml, type XmlObject } from "../../../core/xml.ts";
import type { Signer } from "../../settings/shared/certificate.ts";
import { EVENT, type Verdict } from "./authority.ts";
import { localTime, NAMESPACE } from "./document.ts";
import { signatureOf } from "./signature.ts";

/**
 * Writes the cancellation event and the authority's answer as two infEvento elements, signs only
 * the first, and joins both by hand into one procEventoNFe string.
 */
export function cancellationXml({ chave = "", protocolo }: NfeJson, reason: string, author: string, { cstat, text, protocol, at }: Verdict, signer: Signer): string {
  const id = `ID${EVENT.cancel}${chave}01`;
  // The access key begins with the issuer's two-digit state code: a key starting with 3524 gives
  // 35.
  const place: XmlObject = { cOrgao: chave.slice(0, 2), tpAmb: "2" };
  // nProt is here the protocol that authorised the note; the answer below carries that of the
  // cancellation.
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
  const answer = writeXml("infEvento", {
    tpAmb: "2", verAplic: "1.0", cOrgao: chave.slice(0, 2), cStat: cstat, xMotivo: text, chNFe: chave, tpEvento: EVENT.cancel, nSeqEvento: "1", dhRegEvento: localTime(at), nProt: protocol,
  });
  // The signature is made over the event with its own xmlns. The copy in the file drops it, since
  // it inherits the same namespace from procEventoNFe.
  return (
    `<?xml version="1.0" encoding="UTF-8"?><procEventoNFe xmlns="${NAMESPACE}" versao="1.00"><evento versao="1.00">${event.replace(` xmlns="${NAMESPACE}"`, "")}` +
    `${signatureOf(event, id, signer)}</evento><retEvento versao="1.00">${answer}</retEvento></procEventoNFe>`
  );
}
