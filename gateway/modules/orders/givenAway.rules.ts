/**
 * Discounts within the limit, coupons and cheaper price tables ask for no release. But whoever receives the full price in cash and
 * types them afterwards keeps the difference, and no drawer misses it: they stand in the word of the day.
 */
import type { ItemComposicaoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { lineTotal, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { soldLines, termsOf } from "../../../src/modules/orders/shared/limits.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import { isCash } from "../../../src/modules/orders/shared/totals.ts";
import { isCounted } from "../../../src/modules/products/shared/counted.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { joinSales } from "./shared/joining.ts";
import { listPrice, usualParts } from "./shared/lines.ts";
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

/**
 * How much less price tables ask for than anybody pays who is not known. A customer's own table counts as well, since anybody can
 * write a name on a sale.
 */
function cheaperTables(context: Context, order: PedidoJson): Cents {
  const { pessoa, tabelaPreco, produtos = [] } = order;
  const usual = { ...order, tabelaPreco: "", pessoa: undefined };
  return produtos
    .filter((line) => (pessoa?.id || tabelaPreco || line.tabelaPreco) && !line.comodato && !isPumped(line))
    .reduce((sum, line) => {
      const product = context.records(ProdutoSchema).find(productIdOf(line));
      const price = product ? listPrice(context, usual, product) + Number(line.valorPartes ?? 0) : 0;
      const difference = lineTotal(price, line.quantidade) - lineTotal(line.valorUnitarioOriginal, line.quantidade);
      return sum + Math.max(0, difference);
    }, 0);
}

/** What is missing to whole pieces: half a portion is sold every day, and the tenth of a bottle is a receipt for the door. */
const cutPieces = (context: Context, { produtos = [] }: PedidoJson): Cents =>
  produtos.reduce((sum, line) => {
    const quantity = Number(line.quantidade ?? 0);
    if (Number.isInteger(quantity) || isPumped(line)) return sum;
    const product = context.records(ProdutoSchema).find(productIdOf(line));
    return product && isCounted(product) ? sum + lineTotal(line.valorUnitario, Math.ceil(quantity) - quantity) : sum;
  }, 0);

/** Coupons that were typed at the till. Those of the online store came with its cart. */
const typedCoupon = ({ cupomAplicado, convertidoDeId }: PedidoJson): Cents =>
  convertidoDeId ? 0 : toCents(cupomAplicado?.valor);

const costOf = (context: Context, parts: readonly ItemComposicaoJson[] = []): number =>
  parts.reduce((sum, { produtoId, itemId, quantidade, composicao }) => {
    const { custoMedio, precoCusto } = context.records(ProdutoSchema).find(produtoId || itemId || "") ?? {};
    const cost = composicao?.length ? costOf(context, composicao) : Number(custoMedio || precoCusto || 0);
    return sum + cost * Number(quantidade ?? 0);
  }, 0);

/** What chosen parts of kits and services cost beyond what their line brings. What they cost as the register has them is no news. */
const dearParts = (context: Context, order: PedidoJson): Cents =>
  order.liberacao?.userId
    ? 0
    : soldLines(order)
        .filter(({ composicao, comodato }) => composicao?.length && !comodato)
        .reduce((sum, line) => {
          const [cost, usual] = [line.composicao, usualParts(context, line)].map((parts) =>
            lineTotal(costOf(context, parts), line.quantidade),
          );
          const brings = toCents(line.valorTotal) - toCents(line.descontoRateado);
          return sum + Math.max(0, cost! - Math.max(usual!, brings));
        }, 0);

joinSales("givenAway", {
  of: ["ped", "os"],
  changed: (context, order, before) => {
    const isSold = order.situacao === "FECHADO" && before?.situacao === "PENDENTE" && !before.primeiroFechamento;
    if (!isSold || !context.caller.user) return;
    tellTakenBack(context, {
      what: `${documentLabel(order)}: componentes abaixo do custo`,
      amount: dearParts(context, order),
      actionUrl: documentPath(order),
    });
    if (!order.pagamentos?.some(isCash)) return;
    tellTakenBack(context, {
      what: `${documentLabel(order)}${order.pessoa?.nome ? ` de ${order.pessoa.nome}` : ""}: desconto`,
      amount: letOff(context, order) + cheaperTables(context, order) + typedCoupon(order) + cutPieces(context, order),
      actionUrl: documentPath(order),
      isUsual: true,
    });
  },
});
