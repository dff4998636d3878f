/**
 * The paper of one sale may go to the next customer who buys the same in cash, so that nothing is entered for him: what each colleague has printed
 * again of sales to nobody in particular is kept by days, for the word of the week. Few read on it how the first one has paid.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isEffective } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { isAnybody } from "./orders.ts";

/** Whoever chooses another layout, or prints again what the printer has crumpled, holds one paper. */
export const ONE_PAPER = 10 * 60_000;

/** So many of different sales in a row are filed. Two customers may come one after the other. */
export const FILED = 3;

const PAPERS = "gateway.SalePapers";
const COPIES = "gateway.SaleCopies";

interface Copy {
  id: string;
  at: number;
  userId: string;
  cents: Cents;
}

const copiesOf = ({ store, orgId }: Context, day: Day): Copy[] =>
  (store.get(COPIES, orgId, day)?.data.copies ?? []) as unknown as Copy[];

/** For each paper of a sale, be that its receipt or its note, unless it is printed with those of many others. */
export function notePaper(context: Context, order: PedidoJson = {}): void {
  const { id = "", dataHoraFechamento = "", pagamentos = [], pessoa = {}, situacao, valorTotal } = order;
  const { store, orgId, caller } = context;
  const isPaid = pagamentos.some(isEffective);
  if (!caller.user?.id || situacao !== "FECHADO" || !isPaid || !isAnybody(pessoa) || pessoa.telefone) return;
  const before = String(store.get(PAPERS, orgId, id)?.data.at ?? dataHoraFechamento);
  const at = Date.now();
  store.put(PAPERS, orgId, { id, data: { at: new Date(at).toISOString() } });
  if (at - Date.parse(before) < ONE_PAPER) return;
  const copies = [...copiesOf(context, today()), { id, at, userId: caller.user.id, cents: toCents(valorTotal) }];
  store.put(COPIES, orgId, { id: today(), data: { copies } as object as JsonObject });
}

/** What was printed again on the days from one moment until before the other, but not by those who file the papers of a day in a row. */
export function copiesIn(context: Context, from: string, until: string): Copy[] {
  const copies: Copy[] = [];
  for (let day = dayOf(from); day < dayOf(until); day = addDays(day, 1)) copies.push(...copiesOf(context, day));
  const isInRow = (one: Copy) =>
    new Set(copies.flatMap(({ id, at }) => (Math.abs(at - one.at) < ONE_PAPER ? id : []))).size >= FILED;
  return copies.filter((one) => !isInRow(one));
}
