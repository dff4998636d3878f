/** Keeps stages with open documents from being deleted. */
import { AcompanhamentoSchema, type AcompanhamentoJson } from "#schema/acompanhamento/acompanhamento_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { livesOn } from "../../core/uses.ts";

livesOn({
  of: AcompanhamentoSchema,
  by: PedidoSchema,
  at: "acompanhamento.id",
  named: ({ etapas = [] }: AcompanhamentoJson) => etapas.map(({ id }) => id),
  words: ["o documento nº", "documentos em aberto"],
  only: [{ fieldName: "situacao", value: "PENDENTE" }],
});
