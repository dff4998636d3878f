/** Access to deleted records: commands cannot be restored, and fill-ups only with the permission to correct them. */
import { AbastecimentoSchema } from "#schema/abastecimento/abastecimento_pb.js";
import { ComandoSchema } from "#schema/comando/comando_pb.js";
import { forbidden } from "../../core/errors.ts";
import { guardRecords } from "../../core/guards.ts";

guardRecords(AbastecimentoSchema, (context, right) => {
  context.demand(right === "consulta" ? "posto.abastecimento.consulta" : "posto.abastecimento.corrige");
  return [];
});
guardRecords(ComandoSchema, (context, right) => {
  if (right !== "consulta") throw forbidden();
  context.demand("posto.comando.consulta");
  return [];
});
