/**
 * What somebody sells without entering it lacks in no drawer: only a count of the goods misses it. Where nobody has counted for a quarter, whoever
 * releases refunds is asked to count at least the few goods that bring most.
 */
import { AjusteEstoqueSchema } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { isMeasured } from "../../../src/modules/products/shared/counted.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { isUntold } from "../../core/notifications.ts";
import { ASKED_FOR_DAYS, joinWeek, questionsAbout } from "../../core/weekWord.ts";

const permission = "vendas.pedido.estorno";
const KNOWN = "gateway.UncountedGoods";
const DAYS = 28;
/** Nobody counts hundreds of screws for a question. */
const [MOST_GOODS, MOST_PIECES] = [3, 50];
const WORTH_A_QUESTION = 300;

/** How many pieces of each product were sold in the last weeks, if staff sells at all. */
function soldLately(context: Context): Map<string, number> {
  const monthAgo = startOf(addDays(today(), -DAYS));
  const movements = context.records(MovimentoEstoqueSchema);
  const sales = { match: { origem: "VENDA", tipo: "SAIDA" } } as const;
  const isNew = !movements.exists({
    ...sales,
    conditions: [{ fieldName: "createdAt", operator: "LT", value: monthAgo }],
  });
  const [sold, sellers] = [new Map<string, number>(), new Set<string>()];
  if (isNew) return sold;
  const lately = movements.parts(["produtoId", "quantidade", "userId"], {
    ...sales,
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: monthAgo }],
  });
  for (const { produtoId = "", quantidade = 0, userId = "" } of lately) {
    sold.set(produtoId, (sold.get(produtoId) ?? 0) + quantidade);
    sellers.add(userId);
  }
  return [...sellers].some((id) => isUntold(context, permission, id)) ? sold : new Map();
}

function question(context: Context): string {
  const isCounted = context.records(AjusteEstoqueSchema).exists({
    match: { situacao: "SITUACAO_FINALIZADO" },
    conditions: [{ fieldName: "finalizadoEm", operator: "GTE", value: startOf(addDays(today(), -ASKED_FOR_DAYS)) }],
  });
  if (isCounted) return "";
  const goods = [...soldLately(context)]
    .flatMap(([id, pieces]) => {
      const product = context.records(ProdutoSchema).find(id);
      const { nome, quantidadeEstoqueTotal: left = 0, valorUnitario = 0 } = product ?? {};
      const isEasy = product && !isMeasured(product) && left >= 1 && left <= MOST_PIECES;
      return isEasy ? { text: `${quantityText(left)} ${nome}`, worth: pieces * valorUnitario } : [];
    })
    .filter(({ worth }) => worth >= WORTH_A_QUESTION)
    .toSorted((one, other) => other.worth - one.worth)
    .slice(0, MOST_GOODS);
  const list = someOf(goods.map(({ text }) => text));
  return list && `Ninguém contou o estoque nos últimos três meses. Conte ao menos o que mais rende: deve haver ${list}`;
}

joinWeek({
  permission,
  textOf: (context, _from, _until, note) => questionsAbout(context, note, KNOWN, ["goods"], () => question(context)),
});
