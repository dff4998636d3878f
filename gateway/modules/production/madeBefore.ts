/** Pieces that are in stock already when somebody reports that they were made. */
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProductionOrderSchema, type ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { isStanding } from "../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { movedFirst } from "../stock/shared/sameGoods.ts";

/** For so many days it is known that two colleagues make as many on one day. */
const KNOWN_DAYS = 7;
/** For so many days it is known that more is made than was planned. */
const DAYS_OF_MORE = 30;

/**
 * The order in which a colleague has reported as many pieces today: both may have them from the same slip. Where several make as many of this, or
 * these two of anything, they work in turns.
 */
export function toldByColleague(context: Context, produtoId = "", quantity: number): ProductionOrderJson | undefined {
  const { user } = context.caller;
  const madeSince = (day: Day, match: MovimentoEstoqueJson) =>
    context
      .records(MovimentoEstoqueSchema)
      .list({
        match: { ...match, origem: "PRODUCAO", tipo: "ENTRADA" },
        conditions: [{ fieldName: "createdAt", operator: "GTE", value: startOf(day) }],
        orderBy: [{ fieldName: "createdAt" }],
        limit: 0,
      })
      .filter(isStanding);
  const last = madeSince(today(), { produtoId }).findLast(({ quantidade }) => quantidade === quantity);
  if (!user || !last || last.userId === user.id) return undefined;
  const alike = Map.groupBy(madeSince(addDays(today(), -KNOWN_DAYS), {}), (one) =>
    [dayOf(one.createdAt!), one.produtoId, one.quantidade].join(" "),
  );
  const isUsual = [...alike.values()].some((made) => {
    const makers = new Set(made.map(({ userId }) => userId));
    const isThis = made[0]!.produtoId === produtoId && made[0]!.quantidade === quantity;
    return makers.size > 1 && (isThis || (makers.has(user.id) && makers.has(last.userId)));
  });
  return isUsual ? undefined : context.records(ProductionOrderSchema).find(last.origemId!);
}

/** Whether an entry has as many pieces as a colleague's last one of that day, though no more were to be made. */
function isRepeated({ entries = [], plannedQuantity = 0 }: ProductionOrderJson, index: number): boolean {
  const [last, own] = [entries[index - 1], entries[index]!];
  return (
    last?.goodQuantity === own.goodQuantity &&
    dayOf(last?.createdAt ?? "") === dayOf(own.createdAt!) &&
    last?.userId !== own.userId &&
    entries.slice(0, index + 1).reduce((sum, { goodQuantity = 0 }) => sum + goodQuantity, 0) > plannedQuantity
  );
}

/** Whether more of a product than was planned has lately been made like this, such as of the dough that was left. */
const isOftenMore = (context: Context, productId = ""): boolean =>
  context
    .records(ProductionOrderSchema)
    .list({
      match: { productId },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: startOf(addDays(today(), -DAYS_OF_MORE)) }],
      limit: 0,
    })
    .some((order) => order.entries?.some((_, index) => isRepeated(order, index)));

/**
 * Asks about pieces that a colleague has reported for this order today, though no more of them are to be made, or that somebody has entered by hand,
 * such as whoever takes them from the kitchen.
 */
export function demandNotMade(
  context: Context,
  order: ProductionOrderJson,
  quantidade: number,
  isSame?: boolean,
): void {
  if (isSame === false || !quantidade) return;
  const { productId: produtoId = "", entries = [] } = order;
  const last = entries.at(-1);
  const own = { goodQuantity: quantidade, userId: context.caller.user?.id, createdAt: new Date().toISOString() };
  const isTold =
    last && isRepeated({ ...order, entries: [...entries, own] }, entries.length) && !isOftenMore(context, produtoId);
  const told = isTold && `${last.userName} já registrou hoje ${quantityText(quantidade)} nesta ordem`;
  if (told && isSame) throw invalid(`${told}: a produção já está no estoque.`);
  if (told) throw new Refusal(409, "JA_MOVIDO", `${told}. É esta produção? Então ela não entra de novo.`);
  const lines = [{ lineId: "", produtoId, quantidade }];
  const entered = movedFirst(context, { origemId: "" }, lines, ["MANUAL"], "PRODUCAO");
  if (!entered) return;
  const text = `Estas mercadorias já entraram ${entered.name}`;
  if (!isSame) throw new Refusal(409, "JA_MOVIDO", `${text}?`);
  throw invalid(`${text}. Cancele essa entrada e registre aqui a produção, que também dá baixa no material.`);
}
