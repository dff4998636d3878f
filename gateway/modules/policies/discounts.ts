/** Applies discount rules and coupons to sales documents: one function for orders, quotes, carts and price queries. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { DescontoSchema, type DescontoJson } from "#schema/desconto/desconto_pb.js";
import type { DescontoItemAplicadoJson, PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson, PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addCents, fromCents, lineTotal, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isFromStore } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { lastMoment } from "../../core/zone.ts";
import { ownPricesOf, priceTablesOf } from "../orders/shared/lines.ts";
import { ENTERED, orders } from "../orders/shared/orders.ts";
import { categoryPaths } from "../products/shared/categoryPaths.ts";
import {
  askForCustomer,
  couponByCode,
  demandCoupon,
  earlierDocuments,
  normalCode,
  promisedCarts,
  usedUp,
} from "./coupons.ts";
import {
  bestOf,
  concerns,
  discountOf,
  holds,
  isActive,
  isCoupon,
  isInTime,
  isLargeEnough,
  type Found,
  type Piece,
  type Rule,
  type Sale,
} from "./discountRules.ts";

export const activeRules = (context: Context): DescontoJson[] =>
  context
    .records(DescontoSchema)
    .list()
    .filter((rule) => isActive(rule) && !isCoupon(rule));

const namesCategories = (rules: readonly DescontoJson[]) =>
  rules.some(({ itens = [] }) => itens.some(({ itemId, categoriaId }) => !itemId && categoriaId));

/** Finds a product's category with its parents; results are cached. */
export function categoryFinder(
  context: Context,
  rules: readonly DescontoJson[],
): (id: string, service: boolean, known?: string) => string[] {
  if (!namesCategories(rules)) return () => [];
  const above = categoryPaths(context.records(CategoriaSchema).list());
  const found = new Map<string, string[]>();
  return (id, service, known) => {
    const key = known ?? id;
    let path = found.get(key);
    if (!path)
      found.set(
        key,
        (path = above(
          known ??
            (service
              ? context.records(ServicoSchema).find(id)?.categoriaId
              : context.records(ProdutoSchema).find(id)?.categoriaId),
        )),
      );
    return path;
  };
}

/** Whether a line gets no discount: unregistered and lent items, and fuel from a pump. */
const takesNone = ({ produtoId, comodato, postoNumBico, postoAbastecimentoIds }: PedidoProdutoJson) =>
  !produtoId || comodato || Boolean(postoNumBico) || Boolean(postoAbastecimentoIds?.length);

/** When each line was ordered. Carts have none: they get today's discounts until they are paid. */
const enteredTimes = ({ tipo, alteracoes = [] }: PedidoJson): ReadonlyMap<string | undefined, Date> =>
  new Map(
    alteracoes
      .filter((one) => tipo !== "cart" && one.tipo === ENTERED && one.createdAt)
      .map(({ id, createdAt }) => [id, new Date(createdAt!)]),
  );

const ended = (rule: DescontoJson, updatedAt: string | undefined): DescontoJson => ({
  ...rule,
  situacao: "SITUACAO_DESCONTO_INATIVO",
  updatedAt,
});

/** Compares the terms of two rules, ignoring names and dates. */
const termsOf = ({ nome: _1, userId: _2, userName: _3, createdAt: _4, updatedAt: _5, ...rule }: DescontoJson): string =>
  JSON.stringify(
    Object.entries(rule)
      .filter(([name]) => !/^autorizado|^percentualEfetivo/.test(name))
      .toSorted(),
  );

/**
 * The versions of a rule for lines ordered since `first`: older lines keep the former terms. Fixed amounts for the whole sale always follow the
 * current version.
 */
function asOrdered(context: Context, rule: DescontoJson, first: Date | undefined): Rule[] {
  const moment = first?.toISOString() ?? "";
  if (!moment || (rule.updatedAt ?? "") <= moment) return [rule];
  const versions = context.records(DescontoSchema).versions(rule.id!);
  const index = versions.findIndex(({ at }) => at <= moment);
  const former = versions[index]?.data as DescontoJson | undefined;
  if (!index || !former || !isActive(former) || isCoupon(former) || former.descontoValor || rule.descontoValor)
    return [rule];
  if (termsOf(former) === termsOf(versions[0]!.data as DescontoJson)) return [rule];
  const { at: since } = versions[index - 1]!;
  return [ended(former, since), { ...rule, since }];
}

/** Whether an offer for the line's product has started, ended or changed since the line was ordered. */
export function costsOtherwise(context: Context, order: PedidoJson, line: PedidoProdutoJson): boolean {
  const entered = enteredTimes(order).get(line.id);
  const rules = entered
    ? [
        ...activeRules(context).flatMap((rule) => asOrdered(context, rule, entered)),
        ...endedRules(context, order, order),
      ]
    : [];
  const now = new Date();
  const changed = rules.filter((rule) => isInTime(rule, entered!) !== isInTime(rule, now));
  if (!changed.length) return false;
  const { pieces } = saleOf(context, { ...order, produtos: [line], servicos: [] }, changed, now);
  return pieces.some((piece) => changed.some((rule) => concerns(rule, piece)));
}

function piecesOf(context: Context, order: PedidoJson, rules: readonly DescontoJson[], now: Date): Piece[] {
  const { produtos = [], servicos = [] } = order;
  const categories = categoryFinder(context, rules);
  const entered = enteredTimes(order);
  const common = ({
    id,
    valorUnitario,
    valorPartes,
    quantidade,
    descontoValor,
  }: PedidoProdutoJson | PedidoServicoJson) => ({
    at: entered.get(id) ?? now,
    id: id!,
    quantity: Number(quantidade ?? 0),
    gross: lineTotal(valorUnitario, quantidade),
    parts: Math.min(lineTotal(valorPartes, quantidade), lineTotal(valorUnitario, quantidade)),
    own: toCents(descontoValor),
    selfServed: isFromStore(order),
  });
  return [
    ...produtos
      .filter((line) => !takesNone(line))
      .map((line): Piece => ({
        ...common(line),
        service: false,
        itemIds: [line.produtoId!, line.variationProductId ?? ""].filter(Boolean),
        categoryIds: categories(line.produtoId!, false),
      })),
    ...servicos
      .filter(({ servicoId }) => servicoId)
      .map((line): Piece => ({
        ...common(line),
        service: true,
        itemIds: [line.servicoId!],
        categoryIds: categories(line.servicoId!, true),
      })),
  ];
}

const valueOf = ({ produtos = [], servicos = [] }: PedidoJson): Cents =>
  [...produtos.filter(({ comodato }) => !comodato), ...servicos].reduce(
    (sum, line) =>
      sum +
      Math.max(
        0,
        lineTotal(line.valorUnitario, line.quantidade) - toCents(line.descontoValor) + toCents(line.acrescimoValor),
      ),
    0,
  );

const isForFirst = (context: Context, { descontoAplicado, cupomAplicado }: PedidoJson): boolean =>
  [descontoAplicado?.id, cupomAplicado?.cupomId].some(
    (id) => id && context.records(DescontoSchema).find(id)?.somentePrimeiraCompra,
  );

/** Who buys: somebody in the register, or a visitor of the store with his CPF. */
export type Customer = Pick<PedidoPessoaJson, "id" | "cpfCnpj">;

/**
 * Whether it is the customer's first purchase; "unknown" without a record and a CPF. Unpaid sales with a discount for first purchases
 * count too; otherwise he could get it several times. Whoever has it keeps it, also if he pays for something else meanwhile.
 */
export function firstPurchase(context: Context, customer: Customer = {}, orderId = ""): boolean | "unknown" {
  const known = customer.id ? context.records(PersonSchema).find(customer.id) : undefined;
  const cpfCnpj = onlyCpfCnpj(known?.cpfCnpj || customer.cpfCnpj);
  const isKnownBy = [
    ...(known ? [{ "pessoa.id": known.id }] : []),
    ...(cpfCnpj ? [{ "pessoa.cpfCnpj": cpfCnpj }] : []),
  ];
  if (!isKnownBy.length) return "unknown";
  const isHis = ({ pessoa }: PedidoJson) =>
    Boolean((known && pessoa?.id === known.id) || (cpfCnpj && onlyCpfCnpj(pessoa?.cpfCnpj) === cpfCnpj));
  const own = orderId ? orders(context).find(orderId) : undefined;
  // A cart gets today's discounts: several of one visitor are no promise.
  const hasIt = own && own.tipo !== "cart" && isHis(own) && isForFirst(context, own);
  const isOther = ({ id }: PedidoJson) => id !== orderId;
  const usedIt = (order: PedidoJson) => isOther(order) && isForFirst(context, order);
  const bought = (situacao: string, limit?: number) =>
    isKnownBy.flatMap((own) => orders(context).list({ match: { ...own, tipo: ["ped", "os"], situacao }, limit }));
  // Each of several quotes has it, until one of them is ordered.
  if (hasIt ? bought("FECHADO").some(usedIt) : bought("FECHADO", 2).some(isOther)) return false;
  return ![...bought("PENDENTE"), ...promisedCarts(context).filter(isHis)].some(usedIt);
}

const grossOf = ({ produtos = [], servicos = [] }: PedidoJson): Cents =>
  addCents([...produtos, ...servicos].map(({ valorUnitario, quantidade }) => lineTotal(valorUnitario, quantidade)));

/**
 * The time at which the sale's first purchase was over. Whoever takes something else after the day of his first payment, or a little more, has
 * changed his mind; once the sale is worth more than twice as much, it is one purchase after the other.
 */
function firstUntil(context: Context, order: PedidoJson): string | undefined {
  const [paidAt] = (order.pagamentos ?? [])
    .filter(isEffective)
    .flatMap(({ createdAt }) => createdAt ?? [])
    .toSorted();
  const until = paidAt && lastMoment(startOf(dayOf(paidAt)));
  if (!until || new Date().toISOString() <= until) return undefined;
  const then = orders(context)
    .versions(order.id!)
    .find(({ at }) => at <= until);
  return then && grossOf(order) > 2 * grossOf(then.data as PedidoJson) ? until : undefined;
}

/** The rules as they hold for the sale: those for first purchases not for what follows them. */
function asFirst(context: Context, rules: readonly Rule[], order: PedidoJson): Rule[] {
  const until = rules.some(({ somentePrimeiraCompra }) => somentePrimeiraCompra) && firstUntil(context, order);
  return rules.map((rule) =>
    until && rule.somentePrimeiraCompra && (isActive(rule) || until < (rule.updatedAt ?? ""))
      ? ended(rule, until)
      : rule,
  );
}

/** The rules for this customer. His purchases are only queried if a rule depends on them. */
export function forCustomer(
  context: Context,
  rules: readonly DescontoJson[],
  customer: Customer | undefined,
  orderId?: string,
): DescontoJson[] {
  let isFirst: boolean | "unknown" | undefined;
  return rules.filter(
    ({ somentePrimeiraCompra }) =>
      !somentePrimeiraCompra || (isFirst ??= firstPurchase(context, customer, orderId)) === true,
  );
}

const sharesOf = ({ shares }: Found, services: ReadonlySet<string>): DescontoItemAplicadoJson[] =>
  [...shares]
    .filter(([, cents]) => cents > 0)
    .map(([itemId, cents]) => ({ itemId, servico: services.has(itemId), valor: fromCents(cents) }));

/** Why the coupon does not apply to the sale; empty if it does. */
export function couponProblem(
  context: Context,
  rule: DescontoJson,
  sale: Sale,
  customer: Customer | undefined,
  orderId?: string,
): string {
  const code = rule.coupon?.code;
  const least = toCents(rule.valorVendaMaiorQue);
  if (!isLargeEnough(rule, sale))
    return `O cupom ${code} vale em compras a partir de ${formataDinheiro(fromCents(least))}.`;
  if (!holds(rule, sale)) return `O cupom ${code} não vale para esta venda.`;
  if (!rule.somentePrimeiraCompra) return "";
  const isFirst = firstPurchase(context, customer, orderId);
  if (isFirst === "unknown") return `O cupom ${code} vale só na primeira compra. ${askForCustomer(context)}.`;
  return isFirst ? "" : `O cupom ${code} vale só na primeira compra.`;
}

interface Applied {
  rule?: Found;
  coupon?: Found;
}

/** Adds a coupon to the discount by rules. One that cannot be combined replaces the rules if it gives more. */
export function combine(
  best: Found | undefined,
  coupon: DescontoJson,
  pieces: readonly Piece[],
): Applied & { reason?: string } {
  const { code } = coupon.coupon ?? {};
  const found = discountOf(coupon, pieces, coupon.cumulativo ? best?.shares : undefined);
  if (found.cents <= 0) return { rule: best, reason: `O cupom ${code} não vale para os itens desta venda.` };
  if (coupon.cumulativo) return { rule: best, coupon: found };
  if (best && best.cents >= found.cents) {
    return {
      rule: best,
      reason: `A venda já tem o desconto "${best.rule.nome}", de ${formataDinheiro(fromCents(best.cents))}. O cupom ${code} daria ${formataDinheiro(fromCents(found.cents))}.`,
    };
  }
  return { coupon: found };
}

/** The sale with the price tables that it and its lines follow, and what the customer's own ones take off the usual prices. */
export function withTables(context: Context, order: PedidoJson, rules: readonly DescontoJson[], sale: Sale): Sale {
  if (!rules.length) return sale;
  const ownPrice = ownPricesOf(context, order);
  const pieces = sale.pieces.map((piece) => {
    const { table, usual = 0, less = 0 } = ownPrice(piece.itemIds.at(-1)) ?? {};
    // A price that was typed, or is older than his table, may lie above it.
    const below = lineTotal(usual, piece.quantity) - piece.gross + (piece.parts ?? 0);
    return { ...piece, table, agreed: Math.max(0, Math.min(below, lineTotal(less, piece.quantity))) };
  });
  return { ...sale, pieces, priceTables: priceTablesOf(context, order) };
}

export function saleOf(context: Context, order: PedidoJson, rules: readonly DescontoJson[], at = new Date()): Sale {
  // In the store anybody can type a CPF, so discounts for groups need a customer who has signed in.
  const isKnown = order.pessoa?.identificado || !isFromStore(order);
  const person =
    isKnown && order.pessoa?.id && rules.some(({ tipoGrupo }) => tipoGrupo === "TIPO_GRUPO_PESSOAS")
      ? context.records(PersonSchema).find(order.pessoa.id)
      : undefined;
  return withTables(context, order, rules, {
    pieces: piecesOf(context, order, rules, at),
    value: valueOf(order),
    groupId: person?.grupoId,
    channel: isFromStore(order) ? "CANAL_VENDA_LOJA_VIRTUAL" : "CANAL_VENDA_LOJA_FISICA",
    at,
  });
}

/** Types of documents with discounts; contracts, rentals and sales by agreement have prices of their own. */
const discounted = new Set(["ped", "os", "orc", "cart"]);

function couponSince({ tipo }: PedidoJson, before: PedidoJson | undefined, { id }: DescontoJson): Date {
  const { cupomId, aplicadoEm } = before?.cupomAplicado ?? {};
  return tipo !== "cart" && cupomId === id && aplicadoEm ? new Date(aplicadoEm) : new Date();
}

/** The coupon with the terms from when it was entered, but its current limits of use. */
function asAccepted(context: Context, coupon: DescontoJson, order: PedidoJson, before?: PedidoJson): DescontoJson {
  const moment = couponSince(order, before, coupon).toISOString();
  if ((coupon.updatedAt ?? "") <= moment) return coupon;
  const then = context
    .records(DescontoSchema)
    .versions(coupon.id!)
    .find(({ at }) => at <= moment)?.data as DescontoJson | undefined;
  const { situacao, updatedAt } = coupon;
  return then && isCoupon(then) ? { ...then, coupon: coupon.coupon, situacao, updatedAt } : coupon;
}

/** Rules that were switched off or deleted after the document got its discount, which it keeps. */
function endedRules(context: Context, order: PedidoJson, before: PedidoJson | undefined): DescontoJson[] {
  const { id, regras = [] } = before?.descontoAplicado ?? {};
  const ids = [...regras, id, before?.cupomAplicado?.cupomId].filter((known) => known !== undefined);
  if (!ids.length || order.tipo === "cart") return [];
  const rules = context.records(DescontoSchema);
  const deleted = rules.hidden({ ids }).map(({ data, deletedAt }) => ended(data, deletedAt));
  return [...rules.list({ ids }).filter((rule) => !isActive(rule)), ...deleted];
}

function findApplied(context: Context, order: PedidoJson, before: PedidoJson | undefined): Applied {
  if (!discounted.has(order.tipo || "ped")) return {};
  const over = endedRules(context, order, before);
  const [first] = [...enteredTimes(order).values()].toSorted((a, b) => +a - +b);
  const usual = [
    ...activeRules(context).flatMap((rule) => asOrdered(context, rule, first)),
    ...over.filter((rule) => !isCoupon(rule)),
  ];
  const isNewCode = normalCode(order.cupomCodigo) !== normalCode(before?.cupomCodigo);
  const named = order.cupomCodigo
    ? isNewCode
      ? demandCoupon(context, order.cupomCodigo)
      : (couponByCode(context, order.cupomCodigo) ?? over.find(isCoupon))
    : undefined;
  const accepted = named && asAccepted(context, named, order, before);
  const rules = asFirst(context, usual, order);
  const [coupon] = asFirst(context, accepted ? [accepted] : [], order);
  if (!rules.length && !coupon) return {};
  const sale = saleOf(context, order, coupon ? [...rules, coupon] : rules);
  const best = bestOf(
    forCustomer(
      context,
      rules.filter((rule) => holds(rule, sale)),
      order.pessoa,
      order.id,
    ),
    sale,
  );
  if (!coupon) return { rule: best };
  // Without items there is nothing to check: keep the code.
  if (!sale.pieces.length) return {};
  const buyer = {
    orderId: order.id!,
    clientId: order.pessoa?.id,
    clientCpfCnpj: order.pessoa?.cpfCnpj,
    earlier: earlierDocuments(order, (id) => orders(context).find(id)),
  };
  // A coupon also applies to lines ordered before it was entered.
  const since = couponSince(order, before, coupon);
  const pieces = sale.pieces.map((piece) => ({ ...piece, at: piece.at! > since ? piece.at : since }));
  const problem =
    couponProblem(context, coupon, { ...sale, pieces }, order.pessoa, order.id) || usedUp(context, coupon, buyer);
  const { reason, ...applied } = problem ? { reason: problem, rule: best } : combine(best, coupon, pieces);
  // Refuse only a newly typed code; after later changes the discount just disappears.
  if (reason && isNewCode) throw invalid(reason, "pedido.cupomCodigo");
  return applied;
}

/** Adds the discounts by rules to a document that has only its own. */
export function applyDiscounts(context: Context, order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const { rule, coupon } = findApplied(context, order, before);
  const {
    descontoAplicado: _1,
    cupomAplicado: _2,
    descontoAplicadosCaption: _3,
    descontosAplicadosCaption: _4,
    ...plain
  } = order;
  if (!rule && !coupon) return plain;
  const services = new Set(order.servicos?.map(({ id }) => id!));
  const reduced = <L extends PedidoProdutoJson | PedidoServicoJson>(line: L): L => {
    const cents = (rule?.shares.get(line.id!) ?? 0) + (coupon?.shares.get(line.id!) ?? 0);
    return cents
      ? { ...line, descontoRegras: fromCents(cents), descontoValor: fromCents(toCents(line.descontoValor) + cents) }
      : line;
  };
  const { id, aplicadoEm: since } = before?.descontoAplicado ?? {};
  const aplicadoEm = (id === rule?.rule.id && since) || new Date().toISOString();
  const caption = [
    rule && `${rule.rule.nome}: ${formataDinheiro(fromCents(rule.cents))}`,
    coupon && `Cupom ${coupon.rule.coupon?.code}: ${formataDinheiro(fromCents(coupon.cents))}`,
  ]
    .filter(Boolean)
    .join(" · ");
  return {
    ...plain,
    produtos: order.produtos?.map(reduced),
    servicos: order.servicos?.map(reduced),
    descontoAplicadosCaption: caption,
    descontosAplicadosCaption: caption,
    ...(rule && {
      descontoAplicado: {
        id: rule.rule.id,
        nome: rule.rule.nome,
        valor: fromCents(rule.cents),
        aplicadoEm,
        itens: sharesOf(rule, services),
        ...(rule.ruleIds && { regras: rule.ruleIds }),
      },
    }),
    ...(coupon && {
      cupomAplicado: {
        cupomId: coupon.rule.id,
        codigo: coupon.rule.coupon?.code,
        valor: fromCents(coupon.cents),
        cumulativo: coupon.rule.cumulativo,
        aplicadoEm: couponSince(order, before, coupon.rule).toISOString(),
        itens: sharesOf(coupon, services),
      },
    }),
  };
}
