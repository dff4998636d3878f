import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import type { Context } from "../../core/context.ts";
import { between } from "../../core/filter.ts";
import { keptOf } from "../nfe/shared/kept.ts";
import { agentOf } from "./agent.ts";
import { nozzles } from "./shared/fuels.ts";

export interface SoldByHand {
  numBico: number;
  produtoId: string;
  produtoNome?: string;
  litros: number;
  cents: number;
}

/**
 * Fuel sold by hand without a reported fill-up, by nozzle and fuel. Where no program reads the pumps, cashiers also sell it by its
 * name alone: it counts at the fuel's first nozzle.
 */
export function soldByHand(context: Context, from: string, until: string): SoldByHand[] {
  const firstOf = new Map(
    agentOf(context)?.pareamentoId
      ? []
      : nozzles(context)
          .toReversed()
          .map(({ produtoId, numero }) => [produtoId, numero]),
  );
  const sold = new Map<string, SoldByHand>();
  const conditions = between("createdAt", from, until);
  for (const order of context.records(PedidoSchema).iterate({ match: { situacao: "FECHADO" }, conditions })) {
    // Fuel that was sold to the wrong customer comes back on paper, and is sold once more.
    for (const line of keptOf(context, order).produtos ?? []) {
      const numBico = Number(line.postoNumBico) || firstOf.get(line.produtoId);
      if (!numBico || isPumped(line)) continue;
      const { produtoId = "", nome: produtoNome } = line;
      const key = `${numBico} ${produtoId}`;
      const { litros, cents } = sold.get(key) ?? { litros: 0, cents: 0 };
      sold.set(key, {
        numBico,
        produtoId,
        produtoNome,
        litros: litros + Number(line.quantidade),
        cents: cents + toCents(line.valorTotal),
      });
    }
  }
  return [...sold.values()];
}
