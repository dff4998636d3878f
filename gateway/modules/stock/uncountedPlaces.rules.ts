/**
 * Goods that somebody carries to another place are no loss, but in a place where nothing moves nobody misses them either. So whoever
 * releases refunds is asked now and then to look whether they are there, and reads who has carried them.
 */
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { sum } from "../../../src/core/money/money.ts";
import { isStanding } from "../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { isUntold } from "../../core/notifications.ts";
import { ASKED_FOR_DAYS, joinWeek, questionsAbout } from "../../core/weekWord.ts";
import { costOf } from "./shared/losses.ts";

const permission = "vendas.pedido.estorno";
const KNOWN = "gateway.UncountedPlaces";
/** Most goods are sold, counted or carried on within four weeks. */
const DAYS = 28;
const WORTH_A_QUESTION = 300;

/** What staff has carried by hand, and nobody has touched since. */
function untouched(context: Context): MovimentoEstoqueJson[] {
  const movements = context.records(MovimentoEstoqueSchema);
  const since = startOf(addDays(today(), -ASKED_FOR_DAYS - DAYS));
  const moved = movements
    .list({
      match: { origem: ["AJUSTE", "MANUAL"] },
      conditions: between("createdAt", since, new Date().toISOString()),
      limit: 0,
    })
    .filter(isStanding);
  const keyOf = ({ createdAt = "", produtoId, quantidade, userId }: MovimentoEstoqueJson) =>
    `${userId} ${produtoId} ${quantidade} ${dayOf(createdAt)}`;
  const left = Map.groupBy(
    moved.filter(({ tipo }) => tipo === "SAIDA"),
    keyOf,
  );
  return moved.filter((one) => {
    const { createdAt = "", estoqueId, produtoId, tipo, userId = "" } = one;
    const isCarried = tipo === "ENTRADA" && left.get(keyOf(one))?.some((other) => other.estoqueId !== estoqueId);
    if (!isCarried || !isUntold(context, permission, userId)) return false;
    const conditions = [{ fieldName: "createdAt", operator: "GT", value: createdAt } as const];
    const later = movements.parts(["tipo", "userId"], { match: { estoqueId, produtoId }, conditions });
    return ![...later].some((other) => other.tipo === "SAIDA" || other.userId !== userId);
  });
}

/** Who sells from there sees what lacks; and slow goods lie in any shop for weeks. */
const isSoldFrom = (context: Context, estoqueId: string, since: string): boolean =>
  context.records(MovimentoEstoqueSchema).exists({
    match: { estoqueId, origem: "VENDA", tipo: "SAIDA" },
    conditions: [{ fieldName: "createdAt", operator: "GT", value: since }],
  });

function questionOf(context: Context, id: string, own: readonly MovimentoEstoqueJson[]): string {
  const monthAgo = startOf(addDays(today(), -DAYS));
  const worth = sum(
    own.map(({ custoUnitario, produtoId, quantidade = 0 }) => quantidade * costOf(context, produtoId, custoUnitario)),
  );
  const isNew = !own.some(({ createdAt = "" }) => createdAt < monthAgo);
  if (isNew || worth < WORTH_A_QUESTION || isSoldFrom(context, id, monthAgo)) return "";
  const goods = Array.from(
    Map.groupBy(own, ({ produtoNome, userName }) => `${produtoNome}, por ${userName}`),
    ([what, all]) => `${quantityText(sum(all.map(({ quantidade }) => quantidade)))} ${what}`,
  );
  return `${context.records(EstoqueSchema).find(id)?.nome}: confira se está lá o que foi levado (${someOf(goods)})`;
}

joinWeek({
  permission,
  textOf(context, _from, _until, note) {
    const places = Map.groupBy(untouched(context), ({ estoqueId = "" }) => estoqueId);
    return questionsAbout(context, note, KNOWN, [...places.keys()], (id) => questionOf(context, id, places.get(id)!));
  },
});
