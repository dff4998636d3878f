/** Where no program changes the pumps' prices, nozzles sell at the price of their fuel, however that has changed. */
import { BicoSchema, type BicoJson } from "#schema/bico/bico_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { companiesWith } from "../../core/access/orgGroups.ts";
import { Context } from "../../core/context.ts";
import { followRecords } from "../../core/records.ts";
import { agentOf } from "./agent.ts";

const prices = [
  ["precoAvista", "valorUnitario"],
  ["precoAprazo", "precoVendaAprazo"],
] as const;

/** A nozzle with a price of its own keeps it beside others that sell at the fuel's. */
function follow(context: Context, produtoId: string, before: ProdutoJson, now: ProdutoJson): void {
  const nozzles = context.records(BicoSchema);
  const own = nozzles.list({ match: { produtoId } });
  const changes = new Map<BicoJson, BicoJson>();
  for (const [member, source] of prices) {
    const [was, is] = [Number(before[source] ?? 0), Number(now[source] ?? 0)];
    if (was === is) continue;
    const usual = own.some((bico) => Number(bico[member] ?? 0) === was) ? was : Number(own[0]?.[member] ?? 0);
    for (const bico of own)
      if (Number(bico[member] ?? 0) === usual) changes.set(bico, { ...changes.get(bico), [member]: is });
  }
  for (const [bico, change] of changes) nozzles.update(bico.id!, { ...bico, ...change });
}

followRecords((store, desc, { org, id, before }) => {
  if (desc.typeName !== ProdutoSchema.typeName || !before) return;
  const [was, now] = [before as ProdutoJson, (store.get(desc.typeName, org, id)?.data ?? {}) as ProdutoJson];
  // Fuel is never sold for nothing.
  if (!now.codigoAnp || !Number(now.valorUnitario) || prices.every(([, source]) => was[source] === now[source])) return;
  for (const orgId of companiesWith(store, desc, org)) {
    const context = new Context(store, { orgId });
    if (!agentOf(context)?.pareamentoId) follow(context, id, was, now);
  }
});
