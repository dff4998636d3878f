/**
 * Discounts within the limit, coupons and cheaper price tables ask for no release, and items leave an open sale all day. But whoever
 * receives the full price in cash and takes it off afterwards keeps the difference, and no drawer misses it: what a sale ends for
 * less stands in the word of the day.
 */
import { DescontoSchema, type DescontoJson } from "#schema/desconto/desconto_pb.js";
import type { ItemComposicaoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { fromCents, lineTotal, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { releasedLines, soldLines, termsOf } from "../../../src/modules/orders/shared/limits.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import { isCash } from "../../../src/modules/orders/shared/totals.ts";
import { isCounted } from "../../../src/modules/products/shared/counted.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { joinSales } from "./shared/joining.ts";
import { listPrice, usualParts } from "./shared/lines.ts";
import { askedBy, mostSeen } from "./shared/seenTotals.ts";
import { tellTakenBack } from "./shared/takenBack.ts";

/** What the user himself has let off, without what somebody has released. */
function letOff(context: Context, order: PedidoJson): Cents {
  if (order.limites?.userId !== context.user.id) return 0;
  const { linhas = [], geralValor } = termsOf(order);
  const released = order.liberacao?.userId ? releasedLines(order) : new Set();
  return linhas
    .filter(({ id }) => !released.has(id))
    .reduce(
      (sum, { quantidade, valorUnitario, valorUnitarioOriginal, descontoValor }) =>
        sum +
        toCents(descontoValor) +
        Math.max(0, lineTotal(valorUnitarioOriginal, quantidade) - lineTotal(valorUnitario, quantidade)),
      Math.max(0, toCents(geralValor) - toCents(order.liberacao?.geralValor)),
    );
}

/**
 * How much less price tables ask for than anybody pays who is not known. A customer's own table counts as well, since anybody can
 * write a name on a sale.
 */
function cheaperTables(context: Context, order: PedidoJson, withCustomers: boolean): Cents {
  const { pessoa, tabelaPreco, produtos = [] } = order;
  const usual = { ...order, tabelaPreco: "", pessoa: undefined };
  return produtos
    .filter(
      (line) => ((withCustomers && pessoa?.id) || tabelaPreco || line.tabelaPreco) && !line.comodato && !isPumped(line),
    )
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

/** What discount rules give for the sake of the name on the sale. */
function byName(context: Context, { descontoAplicado }: PedidoJson): Cents {
  const { id = "", regras = [], valor } = descontoAplicado ?? {};
  const rules = id ? context.records(DescontoSchema).list({ ids: [id, ...regras] }) : [];
  const isByName = ({ tipoGrupo, somentePrimeiraCompra }: DescontoJson) =>
    tipoGrupo === "TIPO_GRUPO_PESSOAS" || somentePrimeiraCompra;
  return rules.some(isByName) ? toCents(valor) : 0;
}

const costOf = (context: Context, parts: readonly ItemComposicaoJson[] = []): number =>
  parts.reduce((sum, { produtoId, itemId, quantidade, composicao }) => {
    const { custoMedio, precoCusto } = context.records(ProdutoSchema).find(produtoId || itemId || "") ?? {};
    const cost = composicao?.length ? costOf(context, composicao) : Number(custoMedio || precoCusto || 0);
    return sum + cost * Number(quantidade ?? 0);
  }, 0);

/** What chosen parts of kits and services cost beyond what their line brings. What they cost as the register has them is no news. */
const dearParts = (context: Context, order: PedidoJson): Cents =>
  soldLines(order)
    .filter(({ composicao, comodato }) => composicao?.length && !comodato)
    .reduce((sum, line) => {
      const [cost, usual] = [line.composicao, usualParts(context, line)].map((parts) =>
        lineTotal(costOf(context, parts), line.quantidade),
      );
      const brings = toCents(line.valorTotal) - toCents(line.descontoRateado);
      return sum + Math.max(0, cost! - Math.max(usual!, brings));
    }, 0);

/** What went off the prices of a sale. With other payments than cash nobody keeps a small discount, but friends get any table. */
function offPrices(context: Context, order: PedidoJson): Cents {
  const isInCash = Boolean(order.pagamentos?.some(isCash));
  const offered = cheaperTables(context, order, isInCash) + typedCoupon(order) + cutPieces(context, order);
  return offered + dearParts(context, order) + (isInCash ? letOff(context, order) + byName(context, order) : 0);
}

joinSales("givenAway", {
  of: ["ped", "os"],
  after: ["releases", "takenItems"],
  complete: (context, order, before) => {
    const user = context.caller.user?.id ?? "";
    const changed = { userId: user, em: new Date().toISOString() };
    if (!before) return { ...order, totalVisto: { ...order.totalVisto, ...changed } };
    const known = order.totalVisto;
    const seen = Math.max(mostSeen(before, user), toCents(known?.pediu));
    const isSame = askedBy(order) === askedBy(before);
    const totalVisto = isSame ? known : { ...known, ...changed, pediu: fromCents(seen) };
    const isSold = order.situacao === "FECHADO";
    const isEnded = before.situacao === "PENDENTE" && (isSold || order.situacao === "CANCELADO");
    if (!isEnded || !user) return { ...order, totalVisto };
    const left = Math.max(0, seen - (isSold ? askedBy(order) : toCents(before.valorTotalPago)));
    const given = Math.max(left, isSold ? offPrices(context, order) : 0);
    // With what has left a table's bill or a delivered order, which was told at once.
    const told = toCents(known?.contado);
    tellTakenBack(context, {
      what: `${documentLabel(order)}${order.pessoa?.nome ? ` de ${order.pessoa.nome}` : ""}: ${isSold ? "vendido por menos" : "cancelado"}`,
      amount: given - told,
      actionUrl: documentPath(order),
      isUsual: true,
    });
    return { ...order, totalVisto: { ...totalVisto, contado: fromCents(Math.max(given, told)) } };
  },
});
