/** Fill-ups and commands are what happened at the pumps: nobody brings an earlier version of them back. */
import { AbastecimentoSchema } from "#schema/abastecimento/abastecimento_pb.js";
import { ComandoSchema } from "#schema/comando/comando_pb.js";
import { forbidden } from "../../core/errors.ts";
import { guardRecords } from "../../core/guards.ts";

for (const [record, permission] of [
  [AbastecimentoSchema, "posto.abastecimento"],
  [ComandoSchema, "posto.comando"],
] as const) {
  guardRecords(record, (context, right) => {
    if (right !== "consulta") throw forbidden();
    context.demand(`${permission}.consulta`);
    return [];
  });
}
