/*
 * Describes receipts twice: captions and formats for their fields, and columns built from these
 * with the further headings by which each is known.
 */
import type { ReciboJson } from "#schema/recibo/recibo_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { tableColumns } from "../../../core/fields/table.ts";
import { formatDocument } from "../../../core/format/text.ts";

/**
 * The codes are single letters, unlike the "rec" and "pag" of titles. The text is a phrase that
 * the amount can follow.
 */
export const receiptKinds = [
  { value: "r", label: "Recebido", text: "Recebemos o valor" },
  { value: "p", label: "Pago", text: "Pagamos o valor" },
];

/** What a receipt says that it stands for; those of many titles name them all as long as they fit. */
export const LONGEST_REFERENCE = 2000;

export const receiptFields = {
  [OF]: "recibo.Recibo",
  numero: { caption: "Número", type: "number" },
  tipo: { caption: "Tipo", options: receiptKinds },
  pessoaNome: { caption: "Pessoa" },
  pessoaCpfCnpj: { caption: "CPF/CNPJ", show: formatDocument },
  valor: { caption: "Valor", type: "currency" },
  referente: { caption: "Referente a" },
  recebidoPor: { caption: "Recebido por" },
  dataHoraRegistro: { caption: "Data", type: "date" },
} satisfies Fields<ReciboJson>;

/**
 * Kind, person, amount and reference are required. The receipt's number has a caption above but no
 * column here. An alias should belong to one column only, or a heading would be ambiguous.
 */
export const receiptColumns = tableColumns<ReciboJson, typeof receiptFields>(receiptFields, {
  tipo: { required: true, aliases: ["Pago ou recebido"] },
  pessoaNome: { required: true, aliases: ["Nome", "Cliente", "Fornecedor"] },
  pessoaCpfCnpj: { aliases: ["CPF", "CNPJ", "Documento"] },
  valor: { required: true },
  referente: { required: true, aliases: ["Referente", "Descrição"] },
  recebidoPor: {},
  dataHoraRegistro: { aliases: ["Registro"] },
});
