/*
 * Holds the captions of form fields, one object for each message. Each object names its message
 * under the OF key and gives captions for some of that message's fields. The satisfies clause
 * checks it against Fields of the JSON type, yet keeps the object's own narrower type for those
 * who import it.
 */
import type {
  RejeitaFechamentoRequestJson,
  OperacaoCaixaRequestJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import type { LancarRequestJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import type { CentroCustoJson } from "#schema/centrocusto/centro_custo_pb.js";
import type { BankAccountJson, CardJson } from "#schema/caixa/caixa_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const bankAccountFields = {
  [OF]: "caixa.BankAccount",
  bankName: { caption: "Banco" },
  agency: { caption: "Agência" },
  account: { caption: "Número da conta" },
} satisfies Fields<BankAccountJson>;

export const cardFields = {
  [OF]: "caixa.Card",
  cardName: { caption: "Nome do cartão" },
  cardNumber: { caption: "Número do cartão" },
  cardBrand: { caption: "Bandeira" },
} satisfies Fields<CardJson>;

export const centroCustoFields = {
  [OF]: "centrocusto.CentroCusto",
  nome: { caption: "Nome" },
} satisfies Fields<CentroCustoJson>;

export const planoContaFields = {
  [OF]: "planocontas.PlanoConta",
  codigo: { caption: "Código" },
  nome: { caption: "Nome" },
} satisfies Fields<PlanoContaJson>;

export const launchFields = {
  [OF]: "conciliacao.LancarRequest",
  descricao: { caption: "Descrição" },
} satisfies Fields<LancarRequestJson>;

/**
 * The same field name and caption occur in tillOperationFields; the two stay apart because each
 * object is bound by OF to its own message.
 */
export const rejectClosingFields = {
  [OF]: "fechamentocaixa.RejeitaFechamentoRequest",
  motivo: { caption: "Motivo" },
} satisfies Fields<RejeitaFechamentoRequestJson>;

export const tillOperationFields = {
  [OF]: "fechamentocaixa.OperacaoCaixaRequest",
  motivo: { caption: "Motivo" },
} satisfies Fields<OperacaoCaixaRequestJson>;
