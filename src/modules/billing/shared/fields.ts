/*
 * Holds captions for the fields of plans, carteiras and boleto requests, each map tied to its
 * schema message by the name under OF. With satisfies, a map is checked against the message's JSON
 * type and still keeps its own exact keys.
 */
import type {
  CancelarBoletoRequestJson,
  GerarAvulsoRequestJson,
  EnviarBoletosRequestJson,
} from "#schema/boleto/boleto_pb.js";
import type { CarteiraJson } from "#schema/carteira/carteira_pb.js";
import type { BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const billingPlanFields = {
  [OF]: "billingplan.BillingPlan",
  name: { caption: "Nome" },
} satisfies Fields<BillingPlanJson>;

/**
 * numero is the carteira's number at the bank; the account is held apart, in conta and
 * contaDigito.
 */
export const carteiraFields = {
  [OF]: "carteira.Carteira",
  nome: { caption: "Nome" },
  numero: { caption: "Carteira no banco" },
  agencia: { caption: "Agência" },
  conta: { caption: "Conta" },
  contaDigito: { caption: "Dígito" },
  convenio: { caption: "Convênio" },
  instrucoes: { caption: "Instruções ao pagador" },
} satisfies Fields<CarteiraJson>;

/**
 * Only the free text has an entry; the carteira, person, value and due date of the request have
 * none here.
 */
export const singleBoletoFields = {
  [OF]: "boleto.GerarAvulsoRequest",
  descricao: { caption: "Referente a" },
} satisfies Fields<GerarAvulsoRequestJson>;

export const cancelBoletoFields = {
  [OF]: "boleto.CancelarBoletoRequest",
  motivo: { caption: "Motivo" },
} satisfies Fields<CancelarBoletoRequestJson>;

export const sendBoletosFields = {
  [OF]: "boleto.EnviarBoletosRequest",
  email: { caption: "E-mail" },
} satisfies Fields<EnviarBoletosRequestJson>;
