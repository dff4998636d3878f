/** Guests at tables, what kitchen and bar have heard of them, and whose table is kept. For steps and sentences. */
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { Context } from "../core/context.ts";
import { priceOf, reais, type Deal, type Line } from "./paper.ts";
import { cents } from "./sales.ts";
import { COMPANY, ORG, perTown, products, type ProductId, type Town } from "./town.ts";

/** Guests who stay longer sit here; all others eat and go at once. */
export const numbers = [18, 19, 20];

export interface Table extends Deal {
  number: number;
  lines: Line[];
  isOver?: boolean;
  /** What stands on the tickets of kitchen and bar. */
  made: Map<string, number>;
  /** Whether they have heard of the last change. */
  isTold?: boolean;
}
export const tables = perTown((): Table[] => []);

/** Tables that are kept for somebody, from one moment to the other. */
export const bookings = perTown((): { number: number; name: string; from: number; until: number }[] => []);

const printers: Partial<Record<ProductId, string>> = { queijo: "Cozinha", pote: "Bar" };
export const openKitchen = perTown(({ store }) => {
  const context = new Context(store, { orgId: ORG });
  for (const nome of ["Cozinha", "Bar"])
    context.records(ImpressoraSchema).create({ nome, grupo: nome, tipoConexao: "REDE", porta: 9100, ativo: true });
  const known = context.records(ProdutoSchema);
  for (const [id, grupoProducao] of Object.entries(printers)) known.update(id, { ...known.get(id), grupoProducao });
  return { isOpen: true };
});

/** What kitchen and bar have to make, by its name. */
export function wanted(lines: readonly Line[]): Map<string, number> {
  const all = new Map<string, number>();
  for (const { product, quantity } of lines)
    if (product in printers) addTo(all, products[product as ProductId].name, quantity);
  return all;
}
export function addTo(all: Map<string, number>, name: string, quantity: number): void {
  const sum = Math.round(((all.get(name) ?? 0) + quantity) * 1e4) / 1e4;
  if (sum) all.set(name, sum);
  else all.delete(name);
}

/** The service fee: 10 % of the bill. */
export const feeOf = (lines: readonly Line[]): number => Math.round(priceOf(lines) / 10);

/** The guests pay what their bill says by Pix. Of joined tables, each has its own fee. */
export async function payTable(town: Town, table: Deal, lines: readonly Line[], fee = feeOf(lines)): Promise<void> {
  town.paper.owe("guest", COMPANY, priceOf(lines) + fee, "a meal", table);
  const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${table.id}`);
  const asked = cents(pedido.divida);
  town.paper.ask("guest", "the bill of a table", asked, town.paper.owes("guest", table));
  await town.call("Ana", "POST", `/pedidos/${table.id}/payments`, {
    payments: [{ formaPagamentoId: "pix", valorPago: pedido.divida }],
  });
  town.paper.pay("guest", "bank", asked, "Ana", table);
  town.tell(`They pay ${reais(asked)}.`);
}
