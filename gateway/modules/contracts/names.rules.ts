/** Plans for readjustments, whose names are copied to open contracts. */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ReadjustmentPlanSchema } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { bearsName } from "../../core/names.ts";

bearsName({
  of: ReadjustmentPlanSchema,
  by: PedidoSchema,
  at: "contract.readjustment.planId",
  name: "planName",
  only: [{ fieldName: "situacao", value: "PENDENTE" }],
});
