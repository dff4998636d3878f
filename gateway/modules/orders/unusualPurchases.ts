/** Purchases at a customer's own terms that look as if somebody else had made them in his name. */
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { isOnCredit } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { between, fold, type Match, type Query } from "../../core/filter.ts";
import { members } from "../../core/notifications.ts";
import { orders } from "./shared/orders.ts";

/** So many purchases in a day are usual for anybody. */
const DAYS_PURCHASES = 2;
const MONTH = 30 * 86_400_000;
/** Who buys for so many times his best month is building a house, or his friends buy in his name. */
const FAR_MORE = 3;

/** Whether somebody buys more often today, or for far more this month, than ever in the three months before. */
function buysUnusually(context: Context, { id, pessoa, valorTotal }: PedidoJson): boolean {
  if (!pessoa?.id) return false;
  const since = new Date(Date.now() - 4 * MONTH).toISOString();
  const days = new Map<string, number>();
  const months = [toCents(valorTotal), 0, 0, 0];
  for (const sale of orders(context).parts(["id", "createdAt", "valorTotal"], {
    match: { "pessoa.id": pessoa.id, situacao: "FECHADO" },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: since }],
  })) {
    if (sale.id === id) continue;
    const day = dayOf(sale.createdAt!);
    days.set(day, (days.get(day) ?? 0) + 1);
    months[Math.max(0, Math.floor((Date.now() - Date.parse(sale.createdAt!)) / MONTH))]! += toCents(sale.valorTotal);
  }
  const [now = 0, ...before] = months;
  const ofToday = 1 + (days.get(today()) ?? 0);
  days.delete(today());
  const most = Math.max(...before);
  return ofToday > Math.max(DAYS_PURCHASES, ...days.values()) || (most > 0 && now > FAR_MORE * most);
}

/** Whoever was registered so many months ago has had the time to buy more than once. */
const NEW_MONTHS = 2;

/** Whether friends could buy in somebody's name without his knowing or minding: a colleague, or who has bought nothing for months. */
export function lendsName(context: Context, order: PedidoJson): boolean {
  const { delivery, pagamentos = [], pessoa = {} } = order;
  const { id, nome = "" } = pessoa;
  if (!id) return false;
  const [from, until, isNewSince] = [4, 1, NEW_MONTHS].map((months) =>
    new Date(Date.now() - months * MONTH).toISOString(),
  );
  const match = { "pessoa.id": id, situacao: "FECHADO" };
  const isNew = (context.records(PersonSchema).find(id)?.fields?.createdAt ?? "") > isNewSince!;
  // After his first purchase, what is taken along and paid at the counter need not be his. This sale is not closed yet.
  const isHis = () =>
    Boolean(delivery?.address?.address) ||
    pagamentos.some((one) => isOnCredit(one.tipoPagamento)) ||
    !orders(context).exists({ match });
  if (members(context).some(({ name = "" }) => fold(name) === fold(nome))) return true;
  if ((isNew && isHis()) || orders(context).exists({ match, conditions: between("createdAt", from!, until!) }))
    return false;
  // A company that has just begun has no customers of months ago.
  const conditions: FilterConditionJson[] = [{ fieldName: "createdAt", operator: "LT", value: isNewSince }];
  return orders(context).exists({ match: { situacao: "FECHADO" }, conditions });
}

/** So many new customers a month are usual for any colleague. */
const MONTHS_FIRSTS = 2;

/**
 * Whether whoever has entered the sale gives discounts for first purchases on a far larger part of his sales this month than
 * colleagues and former months do: with a new number each time, the same friend always buys for the first time.
 */
function meetsManyNew(context: Context, { userId = "", descontoAplicado: given, valorTotal }: PedidoJson): boolean {
  const rules = context.records(DescontoSchema).listWithHidden({ match: { somentePrimeiraCompra: true } });
  const ids = rules.map(({ id }) => id!);
  if (!given || ![given.id!, ...(given.regras ?? [])].some((id) => ids.includes(id))) return false;

  const sales = orders(context);
  const firsts = { "descontoAplicado.id": [...ids, given.id!] };
  const since = (months: number, match: Match<PedidoJson>): Query<PedidoJson> => {
    const value = new Date(Date.now() - months * MONTH).toISOString();
    return {
      match: { ...match, situacao: "FECHADO" },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value }],
    };
  };
  if (sales.count(since(1, { userId, ...firsts })) < MONTHS_FIRSTS) return false;
  const shareOf = (gave: number, sold: number) => (sold > 0 ? gave / sold : 0);
  const gave = (months: number, match = {}) =>
    sales.sum("descontoAplicado.valor", since(months, { ...match, ...firsts }));
  const sold = (months: number, match = {}) => sales.sum("valorTotal", since(months, match));
  const [ownGave, ownSold] = [gave(1, { userId }), sold(1, { userId })];
  const usual = shareOf(gave(4) - ownGave, sold(4) - ownSold);
  return shareOf(ownGave + Number(given.valor), ownSold + Number(valorTotal)) > FAR_MORE * usual;
}

export const isUnusual = (context: Context, order: PedidoJson): boolean =>
  buysUnusually(context, order) || meetsManyNew(context, order);
