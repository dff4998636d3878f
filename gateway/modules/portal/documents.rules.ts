/** The signed-in customer's documents and titles. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PortalService, type ListDocumentsRequestJson, type PortalDueJson } from "#schema/portal/portal_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { fromCents, sum } from "../../../src/core/money/money.ts";
import { CARD } from "../../../src/modules/membershipcards/shared/cards.ts";
import { documentType, knownNumber } from "../../../src/modules/orders/shared/documentTypes.ts";
import { cardTypes } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { publicAddress } from "../../core/pages.ts";
import { rule } from "../../core/rules.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { withReceipt } from "../orders/shared/receipt.ts";
import { isPast, owedToday } from "../titles/shared/debt.ts";
import { withCheckout } from "../titles/shared/payPage.ts";
import { lettersBought } from "../titles/shared/soldLetters.ts";
import { ownDebt, titles } from "../titles/shared/titles.ts";
import { sellerOf } from "./sellers.ts";
import { hasArea, hasHistory, ownDocument, ownDocuments, personId } from "./shared/own.ts";
import { contractView, orderView, payAddress, receiptView, titleView } from "./shared/views.ts";

/**
 * Upper bound for one page, whatever size the request names: 200 gives 50, and 0 or a negative
 * number gives 20.
 */
const MOST = 50;
/** Without a size in the request it is 0: use the default. */
const sizeOf = (pageSize = 0): number => Math.min(pageSize > 0 ? pageSize : 20, MOST);

/** A page of documents, newest first. If the company hides finished ones, only the newest of them is shown. */
function documentsOf(
  context: Context,
  area: string,
  tipo: string,
  { page = 1, pageSize, status = "" }: ListDocumentsRequestJson,
): { list: PedidoJson[]; hasMore: boolean } {
  // The query that ownDocuments builds carries the customer and the statuses he may see; all the
  // rest narrows it.
  const own = ownDocuments(context, tipo);
  // A wanted status is kept if the own query lists it already, so the request can narrow the view
  // and not widen it.
  const query = status
    ? { ...own, match: { ...own.match, situacao: [status].filter((wanted) => own.match.situacao.includes(wanted)) } }
    : own;
  // A status outside the customer's view leaves an empty filter. The answer is then an empty page,
  // without asking the store.
  if (status && !query.match.situacao.length) return { list: [], hasMore: false };
  // Pending documents are paged in full even where the history is hidden. Without a status, or
  // with another one, the newest document stands alone.
  const isNewestOnly = status !== "PENDENTE" && !hasHistory(context, area);
  const limit = isNewestOnly ? 1 : sizeOf(pageSize);
  const at = isNewestOnly ? 1 : Math.max(1, page);
  // The page is pinned to 1 here, so a request for page 2 would get the same document again.
  if (isNewestOnly && page > 1) return { list: [], hasMore: false };
  const list = orders(context).list({
    ...query,
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit,
    page: at,
  });
  // The count is spared unless the page is full. With 20 a page, a full page 2 has more behind it
  // at 41 documents and none at 40.
  return { list, hasMore: !isNewestOnly && list.length === limit && orders(context).count(query) > at * limit };
}

/**
 * The three kinds share one view and one answer field, so a single loop registers them. Contracts
 * have a view of their own and follow apart.
 */
const kinds = [
  { area: "orders", tipo: "ped", list: PortalService.method.listOrders, get: PortalService.method.getOrder },
  {
    area: "serviceOrders",
    tipo: "os",
    list: PortalService.method.listServiceOrders,
    get: PortalService.method.getServiceOrder,
  },
  {
    area: "authorizations",
    tipo: "TIPO_AUTHORIZATION",
    list: PortalService.method.listAuthorizations,
    get: PortalService.method.getAuthorization,
  },
] as const;

for (const { area, tipo, list, get } of kinds) {
  rule(list, (request, context) => {
    const { list: found, hasMore } = documentsOf(context, area, tipo, request);
    return { orders: found.map((order) => orderView(context, order)), hasMore };
  });
  rule(get, ({ id }, context) => ({ order: orderView(context, ownDocument(context, id, tipo)) }));
}

rule(PortalService.method.listContracts, (request, context) => {
  const { list, hasMore } = documentsOf(context, "contracts", "TIPO_CONTRACT", request);
  return { contracts: list.map((order) => contractView(context, order)), hasMore };
});

rule(PortalService.method.getContract, ({ id }, context) => ({
  contract: contractView(context, ownDocument(context, id, "TIPO_CONTRACT")),
}));

rule(PortalService.method.confirmReceipt, ({ id }, context) => {
  // The order is looked up as the customer's own first, because changeOrder below gets just the id
  // and is passed no right to check.
  const { situacao } = ownDocument(context, id, "ped");
  if (situacao === "CANCELADO") throw invalid("Este pedido foi cancelado.");
  const { name: userName } = context.customer;
  let jaConfirmado = true;
  const { numero, tipo, confirmationReceipt } = changeOrder(
    context,
    id!,
    (stored) => {
      // Read from the stored order before withReceipt touches it. Later, a first confirmation and
      // a repeated one would look the same.
      jaConfirmado = Boolean(stored.confirmationReceipt?.dateTime);
      return withReceipt(context, stored, { userName, url: publicAddress("/portal/pedidos") }, ", pelo portal");
    },
    { right: null },
  );
  return {
    numero,
    tipo,
    jaConfirmado,
    dataConfirmacao: confirmationReceipt?.dateTime,
    confirmadoPor: confirmationReceipt?.userName,
  };
});

// --- Titles

const ownTitles = (context: Context) => ({ tipo: "rec", pessoaId: personId(context), pessoaDigitada: false });
/**
 * Whoever spreads this and sets conditions of his own replaces the list, and has to name ownDebt
 * again, as the start page does.
 */
const openTitles = (context: Context) => ({
  match: { ...ownTitles(context), situacao: "PENDENTE" },
  conditions: [ownDebt],
});
const overdue = () =>
  ({ fieldName: "vencimento", operator: "LT", fieldType: "DATE", value: startOf(today()) }) as const;

/**
 * Adds in cents and converts once at the end. A late title counts in both sums: 100.00 overdue and
 * 50.00 still to come give 150.00 open and 100.00 late.
 */
function sums(context: Context) {
  const cents = { open: 0, late: 0 };
  for (const title of titles(context).iterate(openTitles(context))) {
    const owed = owedToday(title);
    cents.open += owed;
    if (isPast(title.vencimento!)) cents.late += owed;
  }
  return { totalAberto: fromCents(cents.open), totalVencido: fromCents(cents.late) };
}

const MOST_TITLES = 300;

rule(PortalService.method.listReceivables, (_request, context) => {
  // One title more than is shown is read: 301 rows mean that there are more, with no second query.
  // The sums below cover all open titles, also those past the 300.
  const list = titles(context).list({
    ...openTitles(context),
    orderBy: [{ fieldName: "vencimento" }],
    limit: MOST_TITLES + 1,
  });
  return {
    receivables: list.slice(0, MOST_TITLES).map(titleView),
    hasMore: list.length > MOST_TITLES,
    ...sums(context),
  };
});

rule(PortalService.method.payReceivable, ({ id }, context) => {
  // An unknown id, another person's title and one with a card payment type get the same answer.
  // The status is looked at afterwards, so it is told of the customer's own titles alone.
  const title = id ? titles(context).find(id) : undefined;
  if (
    !title ||
    title.tipo !== "rec" ||
    title.pessoaId !== personId(context) ||
    title.pessoaDigitada ||
    (cardTypes as readonly string[]).includes(title.tipoPagamento ?? "")
  )
    throw notFound("Conta não encontrada.");
  if (title.situacao !== "PENDENTE") throw invalid("Esta conta não está mais em aberto.");
  return { checkoutUrl: withCheckout(context, title).checkoutUrl };
});

/** Referral link for a customer who is a seller too; purchases by it name him. */
function sellerLink(context: Context): string {
  // Any missing piece, be it the seller, the company's identification or its portal slug, gives an
  // empty text instead of a broken address.
  const { id } = sellerOf(context, personId(context));
  const { identification, portalSlug } = context.orgs.get(context.orgId);
  return id && identification && portalSlug ? publicAddress(`/p/${identification}/${portalSlug}?vendedor=${id}`) : "";
}

/** What was paid for these titles. */
function paidFor(paid: readonly ContasJson[]): number {
  // A payment made with a credit letter that one of these titles bought is left out, or its money
  // would count twice: a letter bought for 100 and then spent gives 100, not 200. The caller
  // therefore passes all paid titles and not one page.
  const bought = lettersBought(paid);
  return sum(
    paid.map((title) => {
      const pagamentos = title.pagamentos?.filter(({ cartaCreditoId }) => !bought.has(cartaCreditoId));
      return receiptView({ ...title, pagamentos }).valorRecebido;
    }),
  );
}

rule(PortalService.method.listReceipts, ({ page = 1, pageSize }, context) => {
  const [limit, at] = [sizeOf(pageSize), Math.max(1, page)];
  // No status is asked for, so a title paid in part appears here while its rest still counts as
  // open.
  const paid = {
    match: ownTitles(context),
    conditions: [ownDebt, { fieldName: "totalPago", operator: "GT", fieldType: "FLOAT", value: "0" } as const],
  };
  // One row beyond the page tells whether more follow. Page 3 of 20 skips 40 and reads 21.
  const list = titles(context).list({
    ...paid,
    orderBy: [{ fieldName: "ultimoPagamentoEm", direction: "DESC" }],
    limit: limit + 1,
    skip: limit * (at - 1),
  });
  const { totalAberto, totalVencido } = sums(context);
  return {
    receipts: list.slice(0, limit).map(receiptView),
    hasMore: list.length > limit,
    totalAReceber: totalAberto,
    totalVencido,
    totalRecebido: paidFor(titles(context).list(paid)),
    sellerLink: sellerLink(context),
  };
});

// --- Start page

const payable: [area: string, tipo: string][] = [
  ["orders", "ped"],
  ["serviceOrders", "os"],
  ["contracts", "TIPO_CONTRACT"],
  ["carteirinha", CARD],
  ["authorizations", "TIPO_AUTHORIZATION"],
];
const MOST_DUE = 5;

/** What the customer can pay now. What was due first comes first, so that he does not pay a coming month before a late one. */
function dueOf(context: Context): PortalDueJson[] {
  // Areas that are switched off add no type. If none is left, the store is not asked at all.
  const tipo = payable.flatMap(([area, type]) => (hasArea(context, area) ? type : []));
  // Up to 20 are read for 5 places, because those without a payment address drop out below.
  const pending = tipo.length
    ? orders(context).list({
        ...ownDocuments(context, tipo, ["PENDENTE"]),
        orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
        limit: 4 * MOST_DUE,
      })
    : [];
  // A document without a due date is ranked by its creation. The two are compared as texts, so
  // both must have the same ISO form.
  const dayOfDebt = ({ contract, createdAt = "" }: PedidoJson) => contract?.dueDate ?? createdAt;
  const due = pending
    .toSorted((a, b) => dayOfDebt(a).localeCompare(dayOfDebt(b)))
    .map((order) => ({
      id: order.id,
      titulo: `${documentType(order.tipo).nome} Nº ${knownNumber(order)}`,
      descricao: order.servicos?.map(({ servicoNome }) => servicoNome).join(", "),
      divida: order.divida,
      checkoutUrl: payAddress(context, order),
      vencimento: order.contract?.dueDate,
    }));
  // The filter comes before the cut; the other way round, documents that cannot be paid would take
  // up places.
  return due.filter(({ checkoutUrl }) => checkoutUrl).slice(0, MOST_DUE);
}

rule(PortalService.method.getDashboard, (_request, context) => {
  // An area that is switched off counts as 0. Without a status, the statuses of the own query stay
  // in force.
  const count = (area: string, tipo: string, status?: string) => {
    if (!hasArea(context, area)) return 0;
    const own = ownDocuments(context, tipo);
    return orders(context).count({ ...own, match: { ...own.match, ...(status && { situacao: [status] }) } });
  };
  const hasFinance = hasArea(context, "finance");
  const { totalAberto, totalVencido } = hasFinance ? sums(context) : { totalAberto: 0, totalVencido: 0 };
  // These conditions replace those of openTitles, hence ownDebt once more. The rows found still
  // have to pass isPast below before they are shown.
  const late = hasFinance
    ? titles(context).list({
        ...openTitles(context),
        conditions: [ownDebt, overdue()],
        orderBy: [{ fieldName: "vencimento" }],
        limit: 3,
      })
    : [];
  // Going through documentsOf keeps the rule on hidden history: such a company's customer sees one
  // order here instead of three.
  const recent = hasArea(context, "orders") ? documentsOf(context, "orders", "ped", { pageSize: 3 }).list : [];
  return {
    totalPedidos: count("orders", "ped"),
    totalPedidosAbertos: count("orders", "ped", "PENDENTE"),
    totalOs: count("serviceOrders", "os"),
    totalOsAbertas: count("serviceOrders", "os", "PENDENTE"),
    totalContratos: count("contracts", "TIPO_CONTRACT"),
    totalContratosAtivos: count("contracts", "TIPO_CONTRACT", "PENDENTE"),
    totalFinanceiroAberto: totalAberto,
    totalFinanceiroVencido: totalVencido,
    pedidosRecentes: recent.map((order) => orderView(context, order)),
    contasVencidas: late.filter(({ vencimento }) => isPast(vencimento!)).map(titleView),
    aPagar: dueOf(context),
  };
});
