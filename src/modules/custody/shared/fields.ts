/*
 * Maps form members to their Portuguese captions: one table for the custody record and one for
 * each of three requests on it, namely return, replacement and loss. Each table names its schema
 * message under `OF`, and `satisfies` checks it against that message's JSON type.
 */
import type {
  CustodiaJson,
  DevolverRequestJson,
  SubstituirEquipamentoRequestJson,
  MarcarPerdidoRequestJson,
} from "#schema/custodia/custodia_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const custodiaFields = {
  [OF]: "custodia.Custodia",
  serialNumber: { caption: "Número de série" },
  obs: { caption: "Observações" },
} satisfies Fields<CustodiaJson>;

export const returnFields = {
  [OF]: "custodia.DevolverRequest",
  condicaoDevolucao: { caption: "Condição do equipamento" },
  obs: { caption: "Observações" },
} satisfies Fields<DevolverRequestJson>;

export const replaceFields = {
  [OF]: "custodia.SubstituirEquipamentoRequest",
  motivo: { caption: "Motivo" },
} satisfies Fields<SubstituirEquipamentoRequestJson>;

export const lossFields = {
  [OF]: "custodia.MarcarPerdidoRequest",
  motivo: { caption: "Motivo" },
} satisfies Fields<MarcarPerdidoRequestJson>;
