import type { ReadjustmentPlanJson } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const contractFields = {
  [OF]: "pedido.Contract",
  number: { caption: "Número do Contrato" },
} satisfies Fields<ContractJson>;

export const readjustmentPlanFields = {
  [OF]: "readjustmentplan.ReadjustmentPlan",
  name: { caption: "Nome" },
} satisfies Fields<ReadjustmentPlanJson>;
