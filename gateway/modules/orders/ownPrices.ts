/**
 * Resellers and firms have prices of their own, and pay at the till like anybody. Whoever enters one of them on a stranger's purchase, or chooses
 * the table for wholesale, keeps the difference. Their own bags are so much larger that no sum shows it, but there are more purchases, which are
 * held against his weeks before.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { addCents, lineTotal, type Cents } from "../../../src/core/money/money.ts";
import { isCash, isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { tellsAgain, weeksBefore, type Note, type ToldSums } from "../../core/weekWord.ts";
import { costsMore, type DealtBy } from "./extraCash.ts";
import { belowChosenTable } from "./offPrices.ts";
import { ownPricesOf } from "./shared/lines.ts";

const KNOWN = "gateway.OwnPrices";
const MOST_WEEKS = 10;
/** Each purchase counts as so much: five more in a week are worth a look, if they have brought as much less in truth. */
const EACH = 20_00;
const WORTH_A_LINE = 100_00;

/** For each colleague the sales that were paid to him in cash, and how many of them were at the prices of which customer. */
export type Week = Record<string, { sales: number; own: Record<string, number> }>;

/** New resellers bring purchases of their own: only those count who have bought in the first of these weeks. */
function dealtIn(weeks: readonly Week[]): DealtBy[] {
  const first = weeks.slice(0, Math.ceil(weeks.length / 3));
  const known = new Set(first.flatMap((week) => Object.values(week).flatMap(({ own }) => Object.keys(own))));
  return weeks.map((week) => {
    const dealt: DealtBy = {};
    for (const [name, { sales, own }] of Object.entries(week)) {
      const count = addCents(Object.entries(own).map(([id, times]) => (known.has(id) ? times : 0)));
      dealt[name] = { count: sales, worth: sales, cost: EACH * count, squares: EACH ** 2 * count };
    }
    return dealt;
  });
}

const inShop = (week: Week): Week => {
  const all = { sales: 0, own: {} as Record<string, number> };
  for (const { sales, own } of Object.values(week)) {
    all.sales += sales;
    for (const [id, times] of Object.entries(own)) all.own[id] = (all.own[id] ?? 0) + times;
  }
  return { all };
};

/** How many purchases it were, and would have been before. Who has a colleague's customers this week has no more of them: the shop has as many. */
export function oftener(weeks: readonly Week[], name: string): { now: number; usual: number } | undefined {
  const more = costsMore(dealtIn(weeks.map(inShop)), "all") && costsMore(dealtIn(weeks), name);
  return more && { now: Math.round(more.now / EACH), usual: Math.round(more.usual / EACH) };
}

export class OwnPrices {
  private readonly context: Context;
  private readonly nameOf: (id?: string) => string;
  /** The customers and groups that have prices without anybody's choice. */
  private readonly favoured: ReadonlySet<string | undefined>;
  private readonly week: Week = {};
  private readonly off = new Map<string, Cents[]>();

  /** `nameOf` names those who are to be told of. */
  constructor(context: Context, nameOf: (id?: string) => string) {
    this.context = context;
    this.nameOf = nameOf;
    const tables = context.records(TabelaPrecoSchema).list();
    this.favoured = new Set(
      tables.flatMap(({ clientes = [], grupos = [] }) => [
        ...clientes.map(({ clienteId }) => clienteId || undefined),
        ...grupos.map(({ grupoId }) => grupoId || undefined),
      ]),
    );
  }

  private ownOff(sale: PedidoJson): Cents {
    const { id } = sale.pessoa ?? {};
    const groupOf = () => this.context.records(PersonSchema).find(id!)?.grupoId || "";
    if (!id || !this.favoured.size || !(this.favoured.has(id) || this.favoured.has(groupOf()))) return 0;
    const priceOf = ownPricesOf(this.context, sale);
    const lines = sale.produtos ?? [];
    return addCents(lines.map((line) => lineTotal(priceOf(productIdOf(line))?.less, line.quantidade)));
  }

  add(sale: PedidoJson): void {
    const payment = sale.pagamentos?.find((one) => isEffective(one) && isCash(one));
    const name = payment && this.nameOf(payment.userId);
    if (!name) return;
    const week = (this.week[name] ??= { sales: 0, own: {} });
    week.sales++;
    const off = belowChosenTable(this.context, sale) || this.ownOff(sale);
    if (!off) return;
    const id = sale.pessoa?.id || sale.tabelaPreco || "";
    week.own[id] = (week.own[id] ?? 0) + 1;
    this.off.set(name, [...(this.off.get(name) ?? []), off]);
  }

  lines(note: Note): string[] {
    const { context, week } = this;
    const weeks = [...weeksBefore(context, note, KNOWN, week, MOST_WEEKS), week];
    const told = structuredClone(context.store.get(KNOWN, context.orgId, "told")?.data ?? {}) as unknown as ToldSums;
    const names = Object.keys(week).flatMap((name) => {
      const more = oftener(weeks, name);
      const least = (this.off.get(name) ?? []).toSorted((a, b) => a - b).slice(0, more && more.now - more.usual);
      if (!more || addCents(least) < WORTH_A_LINE || !tellsAgain(told, name, more.now - more.usual)) return [];
      return `${name} ${more.now} (antes, com tantas vendas, ${more.usual})`;
    });
    note(KNOWN, "told", told);
    return names.length ? [`Vendas em dinheiro a preços de revenda ou de cliente, por semana: ${someOf(names)}`] : [];
  }
}
