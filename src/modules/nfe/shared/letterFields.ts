/*
 * Describes how a correction letter is listed: the states its `situacao` can show, and a caption
 * for each field, with a type, options or a formatter where plain text won't do.
 */
import type { CceJson } from "#schema/cce/cce_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

export const letterStates = [
  { value: "DIGITADA", label: "Digitada" },
  { value: "PENDENTE", label: "Aguarda a SEFAZ" },
  { value: "AUTORIZADA", label: "Autorizada" },
];

/**
 * A letter with `sequencia` "0" shows an empty number; `satisfies` rejects keys that don't fit
 * while keeping the literal types.
 */
export const letterFields = {
  [OF]: "cce.Cce",
  nfeNumero: { caption: "NF-e", type: "number" },
  chave: { caption: "Chave da NF-e" },
  pessoaNome: { caption: "Destinatário" },
  sequencia: { caption: "Carta nº", show: (value) => (value === "0" ? "" : value) },
  correcao: { caption: "Correção" },
  situacao: { caption: "Situação", options: letterStates },
  protocolo: { caption: "Protocolo" },
  dataHoraEvento: { caption: "Autorizada em", type: "datetime" },
  createdAt: { caption: "Criada em", type: "datetime" },
} satisfies Fields<CceJson>;
