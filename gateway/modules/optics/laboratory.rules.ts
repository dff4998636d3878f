/** What follows from the way of glasses, however they are moved: by the buttons of the sale, or as a card of the board. */
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { LENTE_CONTATO } from "../../../src/modules/optics/shared/block.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { closeMember } from "../../core/guards.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { makeStages } from "../orders/shared/stages.ts";
import { ensureLaboratory, laboratoryCodes } from "./pipeline.ts";

closeMember(PedidoSchema, "otica", "vendas.otica.consulta");

makeStages((context, { otica }, code) => {
  if (!otica?.receita?.tipo || !laboratoryCodes.includes(code)) return;
  if (!ensureLaboratory(context))
    throw invalid("As etapas do laboratório estão desativadas. Reative em Cadastros Gerais › Etapas.");
});

const ready = ["PRONTO_RETIRADA", "ENTREGUE"];
const isNowReady = ({ acompanhamento }: PedidoJson, before: PedidoJson | undefined): boolean =>
  Boolean(before) && acompanhamento?.id !== before?.acompanhamento?.id && ready.includes(acompanhamento?.code ?? "");

/** Glasses that are ready have no rework left. */
function withReworkDone(order: PedidoJson): PedidoJson {
  const { ocorrencias = [] } = order.otica!;
  if (ocorrencias.every(({ resolvidaEm }) => resolvidaEm)) return order;
  const resolvidaEm = new Date().toISOString();
  return {
    ...order,
    otica: {
      ...order.otica,
      ocorrencias: ocorrencias.map((entry) => ({ ...entry, resolvidaEm: entry.resolvidaEm ?? resolvidaEm })),
    },
  };
}

joinSales("laboratory", {
  check(context, order, before) {
    const { receita, pares = [] } = order.otica ?? {};
    if (!receita?.tipo) return;
    const hasLenses = pares.some(({ lenteProdutoId, lenteDescricao }) => lenteProdutoId || lenteDescricao);
    if (receita.tipo !== LENTE_CONTATO && hasLenses) ensureLaboratory(context);
    if (isNowReady(order, before) && order.acompanhamento?.code === "ENTREGUE" && Number(order.divida ?? 0) > 0)
      throw new Refusal(409, "FALTA_RECEBER", `Falta receber ${formataDinheiro(order.divida)} do cliente.`);
  },
  complete: (_context, order, before) =>
    order.otica?.receita?.tipo && isNowReady(order, before) ? withReworkDone(order) : order,
});
