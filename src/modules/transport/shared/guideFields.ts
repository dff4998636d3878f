import type { GnreJson } from "#schema/gnre/gnre_pb.js";
import { dayOf, today } from "../../../core/money/days.ts";
import { type Fields, OF } from "../../../core/fields/fields.ts";

export const guideStates = [
  { value: "SITUACAO_DIGITADA", label: "Digitada" },
  { value: "SITUACAO_PROCESSANDO", label: "Processando" },
  { value: "SITUACAO_EMITIDA", label: "Emitida" },
  { value: "SITUACAO_REJEITADA", label: "Rejeitada" },
];

/** Not taken by the portal: it may still change. */
export const openGuide = (situacao?: string | null): boolean =>
  !situacao || !["SITUACAO_PROCESSANDO", "SITUACAO_EMITIDA"].includes(situacao);

/** Issued for a day that is over: banks take it no more. Whoever has not paid it issues it anew. */
export const lapsedGuide = ({ situacao, dataPagamento, notaCancelada }: GnreJson): boolean =>
  situacao === "SITUACAO_EMITIDA" && !notaCancelada && Boolean(dataPagamento) && dayOf(dataPagamento!) < today();

/** The tax itself; "12" is the share of the fund against poverty. */
export const TAX_VALUE = "11";
export const FUND_VALUE = "12";

export const guideFields = {
  [OF]: "gnre.Gnre",
  situacao: { caption: "Situação", options: guideStates },
  ufFavorecida: { caption: "UF favorecida" },
  valorTotal: { caption: "Valor", type: "currency" },
  nfeNumero: { caption: "NF-e", type: "number", show: (value) => (value === "0" ? "" : value) },
  nfeChave: { caption: "Chave da NF-e" },
  numeroRecibo: { caption: "Recibo" },
  nossoNumero: { caption: "Nosso número" },
  linhaDigitavel: { caption: "Linha digitável" },
  codigoBarras: { caption: "Código de barras" },
  dataPagamento: { caption: "Pagar até", type: "date" },
  dataEmissao: { caption: "Emitida em", type: "datetime" },
  createdAt: { caption: "Criada em", type: "datetime" },
  "contribuinteEmitente.razaoSocial": { caption: "Contribuinte" },
  "contribuinteEmitente.cpfCnpj": { caption: "CPF/CNPJ do contribuinte" },
  "itens[*].receita": { caption: "Receita" },
  "itens[*].dataVencimento": { caption: "Vencimento", type: "date" },
  "itens[*].convenio": { caption: "Convênio" },
  "contribuinteEmitente.ie": { caption: "Inscrição estadual" },
} satisfies Fields<GnreJson>;
