/** How notes of services stand, in the words of people and of sales documents. */
import type { SituacaoJson } from "#schema/nfse/nfse_pb.js";

export const situationLabels: Readonly<Record<SituacaoJson, string>> = {
  SITUACAO_NAO_ESPECIFICADA: "NÃO ESPECIFICADA",
  SITUACAO_DIGITADA: "DIGITADA",
  SITUACAO_REJEITADA: "REJEITADA",
  SITUACAO_PROCESSANDO: "PROCESSANDO",
  SITUACAO_AUTORIZADA: "AUTORIZADA",
  SITUACAO_CANCELADA: "CANCELADA",
  SITUACAO_INCONSISTENTE: "INCONSISTENTE",
  SITUACAO_SUBSTITUIDA: "SUBSTITUÍDA",
};

/** A value that the table does not know stays as it is. */
export const situationLabel = (situacao = ""): string => situationLabels[situacao as SituacaoJson] ?? situacao;
