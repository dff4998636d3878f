/** What a note has just changed in what its customer owes. Client and gateway read it from the note's history, where it comes last. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { NfseJson } from "#schema/nfse/nfse_pb.js";

/** Code of these entries in the history of notes of goods. */
export const DEBT = "COBRANCA";

const REMARK = "TIPO_EVENTO_NFSE_NAO_ESPECIFICADO";

export const debtNews = (note?: NfeJson): string => {
  const last = note?.eventos?.at(-1);
  return last?.codigo === DEBT ? (last.descricao ?? "") : "";
};

export const serviceDebtNews = (note?: NfseJson): string => {
  const last = note?.eventos?.at(-1);
  return (last?.tipo ?? REMARK) === REMARK ? (last?.descricao ?? "") : "";
};
