/**
 * Discounts within the limit, and cheaper price tables, ask for no release. But whoever receives the full price in cash and types
 * them afterwards keeps the difference, and no drawer misses it: they stand in the word of the day.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { lineTotal, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { termsOf } from "../../../src/modules/orders/shared/limits.ts";
import { isCash } from "../../../src/modules/orders/shared/totals.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { joinSales } from "./shared/joining.ts";
import { listPrice } from "./shared/lines.ts";
import { tellTakenBack } from "./shared/takenBack.ts";

/** What the user himself has let off, unless somebody has released it. */
function letOff(context: Context, order: PedidoJson): Cents {
  if (order.limites?.userId !== context.user.id || order.liberacao?.userId) return 0;
  const { linhas = [], geralValor } = termsOf(order);
  return linhas.reduce(
    (sum, { quantidade, valorUnitario, valorUnitarioOriginal, descontoValor }) =>
      sum +
      toCents(descontoValor) +
      Math.max(0, lineTotal(valorUnitarioOriginal, quantidade) - lineTotal(valorUnitario, quantidade)),
    toCents(geralValor),
  );
}

/** How much less the chosen price tables ask for than the usual one, of a customer whom nobody knows. */
function cheaperTables(context: Context, order: PedidoJson): Cents {
  if (order.pessoa?.id) return 0;
  const usual = { ...order, tabelaPreco: "" };
  return (order.produtos ?? [])
    .filter(({ tabelaPreco, comodato }) => (tabelaPreco || order.tabelaPreco) && !comodato)
    .reduce((sum, line) => {
      const product = context.records(ProdutoSchema).find(productIdOf(line));
      const price = product ? listPrice(context, usual, product) : 0;
      const difference = lineTotal(price, line.quantidade) - lineTotal(line.valorUnitarioOriginal, line.quantidade);
      return sum + Math.max(0, difference);
    }, 0);
}

joinSales("givenAway", {
  of: ["ped", "os"],
  changed: (context, order, before) => {
    const isSold = order.situacao === "FECHADO" && before?.situacao === "PENDENTE" && !before.primeiroFechamento;
    if (!isSold || !context.caller.user || !order.pagamentos?.some(isCash)) return;
    tellTakenBack(context, {
      what: `${documentLabel(order)}: desconto`,
      amount: letOff(context, order) + cheaperTables(context, order),
      actionUrl: documentPath(order),
      isUsual: true,
    });
  },
});
