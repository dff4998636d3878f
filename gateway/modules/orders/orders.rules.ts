/** Sales documents as a register: what lists show, and what of a document its header may change. */
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService, type ListPedidoRequestJson } from "#schema/pedido/service_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { DISCOUNT_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { amountMembers, headerMembers } from "../../../src/modules/orders/shared/header.ts";
import { resumoOtica } from "../../../src/modules/optics/shared/block.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { understood } from "../../core/catalogs.ts";
import { Context } from "../../core/context.ts";
import { forbidden, invalid } from "../../core/errors.ts";
import { guardRecords } from "../../core/guards.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { followRecords } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { boundMoment } from "../../core/zone.ts";
import { headerChanges, newDocument, PRESCRIBE, withWholeDay } from "./shared/documents.ts";
import { withOwnPlace } from "./shared/ownPlace.ts";
import { withCredit } from "./shared/saleTitles.ts";
import { joinSales, stepsOf } from "./shared/joining.ts";
import { demandNoNoteOfCustomer, notesAgainst, validNotes } from "./shared/cancel.ts";
import { withDiscounts } from "./shared/discounts.ts";
import { withAgreedTerms, withCustomersPrices, withTablesPrices } from "./shared/lines.ts";
import {
  changeOrder,
  demandOpen,
  orders,
  personOf,
  readOrder,
  settled,
  storeOrder,
  permittedTypes,
  tellPages,
  visibleTypes,
  withEvent,
} from "./shared/orders.ts";
import { demandUnlocked } from "./shared/sale.ts";
import {
  asksAtEntry,
  demandCancellation,
  demandNoPendingRelease,
  demandRelease,
  demandUsualSurcharge,
} from "./releases.ts";
import { withCharges } from "../billing/shared/charges.ts";
import { reopenQuotes } from "./quotes.rules.ts";
import { loadableFor, notTakenAlong } from "../logistics/shared/shipped.ts";
import { orderMeaning } from "./shared/lackingNotes.ts";
import { partsOf, reopenParts } from "./shared/separate.ts";
import { returnStock } from "./shared/stock.ts";
import { demandLeast, returnedOf } from "../stock/shared/whereabouts.ts";
import { namedSeller, ownSeller } from "./seller.ts";
import { inStage, storedStage } from "./shared/stages.ts";

// Answers, for code that asks whether a document is locked, with the mark on its stage. A document
// without a stage, or whose stage is no longer stored, counts as unlocked. The registration
// happens when this module is loaded.
joinSales("stages", {
  locks: (context, { acompanhamento }) => Boolean(storedStage(context, acompanhamento?.id)?.locked),
});

// --- Lists

/** Members that lists leave out: long logs, and data for the document's own page only. */
const HIDDEN = ["alteracoes", "events", "webhooks"];

/**
 * Makes the form of a document that lists send. It works on a shallow copy, so the deletions do
 * not reach the record passed in. `exclude` holds names of top-level members; a path into a nested
 * object would remove nothing.
 */
export function listed(order: PedidoJson, exclude: readonly string[] = []): PedidoJson {
  const copy: Record<string, unknown> = { ...order };
  for (const field of [...HIDDEN, ...exclude]) delete copy[field];
  // Builds a new `os` object, because the copy still shares the nested one with the original:
  // writing into it would blank the member there as well.
  if (order.os?.garantidorSenha) copy.os = { ...order.os, garantidorSenha: "" };
  // Lists show only a summary of prescriptions.
  if (copy.otica) copy.otica = resumoOtica(order.otica!);
  return copy;
}

type Bound = [request: keyof ListPedidoRequestJson, field: string, operator: "GTE" | "LTE"];
/**
 * Each row ties one member of the request to one end of a range. Both operators include the bound
 * itself, and either end may be sent alone.
 */
const bounds: Bound[] = [
  ["createdAtGte", "createdAt", "GTE"],
  ["createdAtLte", "createdAt", "LTE"],
  ["dueDateGte", "contract.dueDate", "GTE"],
  ["dueDateLte", "contract.dueDate", "LTE"],
  ["closeDateGte", "dataHoraFechamento", "GTE"],
  ["closeDateLte", "dataHoraFechamento", "LTE"],
  ["previsaoEntregaGte", "previsaoEntrega", "GTE"],
  ["previsaoEntregaLte", "previsaoEntrega", "LTE"],
  ["recurrenceDateGte", "contract.recurrenceDueDate", "GTE"],
  ["recurrenceDateLte", "contract.recurrenceDueDate", "LTE"],
  ["totalGte", "valorTotal", "GTE"],
  ["totalLte", "valorTotal", "LTE"],
];
/**
 * Members compared for equality. A path with [*] looks at the entries of a list, so `paymentId`
 * finds the document that holds that payment.
 */
const equals: [request: keyof ListPedidoRequestJson, field: string][] = [
  ["sellerId", "vendedor.id"],
  ["personId", "pessoa.id"],
  ["nfeId", "nfeId"],
  ["nfceId", "nfceId"],
  ["nfseId", "nfseId"],
  ["paymentId", "pagamentos[*].id"],
  ["recurrenceType", "contract.recurrenceType"],
  ["recurrenceIncrement", "contract.recurrenceIncrement"],
  ["contractType", "contract.type"],
  ["source", "origem"],
  ["sourceId", "origemId"],
  ["situacao", "situacao"],
];
/**
 * Members that hold several values, of which one has to match. They are joined with commas for the
 * operator IN: ["PENDENTE", "FECHADO"] becomes "PENDENTE,FECHADO".
 */
const lists: [request: keyof ListPedidoRequestJson, field: string][] = [
  ["status", "situacao"],
  ["productsId", "produtos[*].produtoId"],
  ["paymentMethodId", "pagamentos[*].formaPagamentoId"],
  ["currency", "tipoMoeda"],
];

/** The request's own members as conditions of the filter. */
function orderConditions(request: ListPedidoRequestJson, context: Context): FilterConditionJson[] {
  const conditions: FilterConditionJson[] = [];
  const add = (fieldName: string, value: unknown, operator: FilterConditionJson["operator"] = "EQUALS") => {
    // Empty values set no condition: undefined, "", false, 0 and also the text "0", which is how
    // 64-bit numbers arrive in the JSON form of Protocol Buffers. A lower bound of zero is
    // therefore the same as none.
    if (value && value !== "0") conditions.push({ fieldName, operator, value: String(value) });
  };
  for (const [member, field, operator] of bounds) {
    const bound = request[member];
    // Only bounds sent as text go through `boundMoment`; a number is taken as it is.
    add(field, typeof bound === "string" ? boundMoment(bound) : bound, operator);
  }
  for (const [member, field] of equals) add(field, request[member]);
  // An empty list joins to "", which `add` skips, so it does not limit the search.
  for (const [member, field] of lists) add(field, (request[member] as string[] | undefined)?.join(","), "IN");
  if (request.categoryId) {
    // The category is searched through its products: if 7 and 9 belong to it, the condition asks
    // for lines whose `produtoId` is in "7,9".
    const ofCategory = context.records(ProdutoSchema).parts(["id"], { match: { categoriaId: request.categoryId } });
    // Without a product, use a condition that matches nothing.
    add("produtos[*].produtoId", [...ofCategory].map(({ id }) => id).join(",") || "-", "IN");
  }
  add("pessoa.nome", request.nome, "CONTAINS");
  // One request member serves two fields. As soon as the types include "os", it searches the
  // serial number, even when other types are asked for as well.
  add(request.types?.includes("os") ? "os.numeroSerie" : "contract.number", request.contractNumber, "CONTAINS");
  if (request.merged) conditions.push({ fieldName: "mesclagemId", operator: "NOT_NULL" });
  if (request.generatedNfe) conditions.push({ fieldName: "nfeId", operator: "NOT_NULL" });
  if (request.generatedNfce) conditions.push({ fieldName: "nfceId", operator: "NOT_NULL" });
  if (request.excludeDataEntrega) conditions.push({ fieldName: "dataHoraEntrega", operator: "NULL" });
  if (request.onlyPrevisaoEntrega) conditions.push({ fieldName: "previsaoEntrega", operator: "NOT_NULL" });
  // Compares the user of the document, not its seller, with the user who asks.
  if (request.sellerOnly) conditions.push({ fieldName: "userId", operator: "EQUALS", value: context.user.id });
  if (request.forShipmentId) conditions.push(...loadableFor(context, request.forShipmentId));
  return conditions;
}

/** A typed number is searched as a document number. */
const isNumber = (typed = "") => /^\d{1,9}$/.test(typed.trim());

/** Pseudo field of the filter: "all" shows every cycle of the contracts. */
const VIEW = "recurrenceView";

/** Filters on these fields may be meant for an older cycle, so all are searched. */
const ofOneCycle = new Set(["numero", "situacao", "dataHoraFechamento"]);

/** Limits contracts to the latest cycle and open ones, unless the filter asks for others. */
function cyclesShown(
  filter: FilterJson,
  asked: readonly FilterConditionJson[],
): Pick<FilterJson, "conditions" | "orConditions"> {
  const { conditions = [], orConditions = [] } = filter;
  // Both results below use this list without the pseudo field, which only steers this function and
  // must not reach the search.
  const others = conditions.filter(({ fieldName }) => fieldName !== VIEW);
  // Conditions from the request count as well as those of the filter. A request for closed
  // contracts by `status`, for example, therefore searches the older cycles too.
  if (
    conditions.some(({ fieldName, value }) => fieldName === VIEW && value === "all") ||
    [...asked, ...conditions, ...orConditions].some(({ fieldName = "" }) => ofOneCycle.has(fieldName)) ||
    isNumber(filter.main)
  )
    return { conditions: others, orConditions };
  // A cycle stays if no following cycle was created from it or if it is still pending. When a
  // closed cycle 1 has produced cycle 2, only cycle 2 is listed; were cycle 1 still pending, both
  // would be. The conditions of the filter itself are kept in front.
  return {
    conditions: [...others, { fieldName: "contract.takenBack", value: "true", not: true }],
    orConditions: [
      ...orConditions,
      { fieldName: "contract.recurrenceCreatedId", operator: "NULL", filterOperator: "AND_GROUP" },
      { fieldName: "situacao", value: "PENDENTE" },
    ],
  };
}

/** Fields whose days may also be sent in UTC, like other bounds. */
const rentedDays = new Set(["rentCar.startDate", "rentCar.endDate"]);
const withMoment = (condition: FilterConditionJson): FilterConditionJson =>
  rentedDays.has(condition.fieldName ?? "") && condition.value
    ? { ...condition, value: boundMoment(condition.value) }
    : condition;

/**
 * Turns a list request into one filter, from three sources: the types this user may see, the
 * request's own members and the filter sent along. The type condition is added in all cases, so
 * neither ids nor a typed text lead around it.
 */
export function orderFilter(request: ListPedidoRequestJson, context: Context): FilterJson {
  const { ids = [], types = [], tipo } = request;
  // Cycles are limited only when contracts are the sole type and no ids are given. Who asks for a
  // certain id must get it even if it is an older cycle.
  const isOfContracts =
    types.length === 1 && types[0] === "TIPO_CONTRACT" && !ids.length && !request.filter?.ids?.length;
  const asked = orderConditions(request, context);
  const typed = understood(request.filter ?? {}, orderMeaning);
  // The spread makes a new object, so the assignment below does not alter `typed`. For other
  // documents the second part is `false`, and spreading that adds nothing. `cyclesShown` gets the
  // filter after `understood`, not as it was sent.
  const filter = { ...typed, ...(isOfContracts && cyclesShown(typed, asked)) };
  // Who searches for what was taken along finds it.
  if (request.forShipmentId && !filter.main?.trim())
    filter.orConditions = [...(filter.orConditions ?? []), ...notTakenAlong];
  // The single `tipo` joins the list of types unless it is there already, so both forms of the
  // request end in the same check.
  const wanted = visibleTypes(context, [...types, ...(tipo && !types.includes(tipo) ? [tipo] : [])]);
  return {
    ...filter,
    ids: [...(filter.ids ?? []), ...ids],
    conditions: [
      { fieldName: "tipo", operator: "IN", value: wanted.join(",") },
      ...asked,
      ...(filter.conditions ?? []).map(withMoment),
    ],
    orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "createdAt", direction: "DESC" }],
  };
}

/** Adds the returned quantities, so that returned goods are not loaded onto a truck again. */
function withReturned(context: Context, order: PedidoJson): PedidoJson {
  // Only closed documents are asked for returns; for others a function that answers zero takes its
  // place. A zero then becomes undefined below, so the member is absent from lines without
  // returns.
  const returned = order.situacao === "FECHADO" ? returnedOf(context, order) : () => 0;
  return {
    ...order,
    produtos: order.produtos?.map((line) => ({ ...line, quantidadeDevolvida: returned(line.id!) || undefined })),
  };
}

rule(PedidoService.method.list, (request, context) => {
  const filter = orderFilter(request, context);
  const exclude = request.filter?.excludeFields ?? [];
  let found = orders(context).list(filter);
  const typed = filter.main?.trim() ?? "";
  // A typed number first looks for the document with exactly that number, since the text search
  // may place it far down. This is done on the first page only; a page of 0 or none counts as the
  // first.
  if (isNumber(typed) && (filter.page ?? 1) <= 1) {
    // The typed text is removed for the exact search, which goes by number alone. All other
    // conditions stay, so a document of a type the user may not see is not found this way either.
    const { main: _1, ...others } = filter;
    const exact = orders(context).list({ ...others, match: { numero: Number(typed) } });
    const ids = new Set(exact.map(({ id }) => id));
    // Exact matches go in front and are taken out of the rest, so none appears twice. With a limit
    // of 20, one exact match and 20 others give 21, and the last is cut. A limit of 0 becomes
    // undefined, which keeps the whole list instead of cutting it to nothing.
    found = [...exact, ...found.filter(({ id }) => !ids.has(id))].slice(0, filter.limit || undefined);
  }
  const shown = request.forShipmentId ? found.map((order) => withReturned(context, order)) : found;
  // The credit is added before `listed` removes members, so the calculation still has the complete
  // documents.
  return { pedidoList: withCredit(context, shown).map((order) => listed(order, exclude)) };
});

// Gives generic access to these records the same limits by type. With no permitted type it refuses
// at once, rather than building a condition with an empty list.
guardRecords(PedidoSchema, (context, right) => {
  const types = permittedTypes(context, right);
  if (!types.length) throw forbidden();
  return [{ fieldName: "tipo", operator: "IN", value: types.join(",") }];
});

// --- One document

rule(PedidoService.method.get, ({ id = "" }, context) => ({
  pedido: withCredit(context, [withCharges(context, readOrder(context, id))])[0],
}));

/** The members that the update may change. Without the permission for prescriptions, a whole document that is sent leaves them unchanged. */
function permittedPaths(context: Context, paths: readonly string[]): readonly string[] {
  if (context.can(PRESCRIBE)) return paths;
  // Compares the first part of the path, so a path to a member inside the prescription asks for
  // the permission too.
  if (paths.some((path) => path.split(".")[0] === "otica")) context.demand(PRESCRIBE);
  // An empty mask stands for the whole header. It is written out here without "otica", so that a
  // document sent back by someone who cannot see or edit prescriptions does not touch the stored
  // one.
  return paths.length ? paths : [...headerMembers, ...amountMembers].filter((name) => name !== "otica");
}

/**
 * Compares as JSON text, which also covers nested objects. Absent, null, "" and 0 all count as the
 * same, so a form that sends a discount of 0 where none was stored has changed nothing. The order
 * of members inside nested objects does matter.
 */
const differs = (a: PedidoJson, b: PedidoJson, fields: readonly (keyof PedidoJson)[]) =>
  fields.some((field) => JSON.stringify(a[field] || null) !== JSON.stringify(b[field] || null));

/** Members that cannot change once a sale is closed: commissions, reports and titles depend on them. */
const closedMembers = ["tipoMoeda", "tipoMoedaCotacao"] as const;
/** Members of a closed sale that ask for a right of their own: they move goods, or promise something for nothing. */
const closedRights = [
  {
    members: ["estoqueId"],
    permission: "estoque.correcao.efetiva",
    what: "o local de estoque",
    who: "corrige estoques",
  },
  {
    members: ["diasGarantia", "dataFimGarantia"],
    permission: DISCOUNT_RIGHT,
    what: "a garantia",
    who: "libera descontos",
  },
] as const;

/**
 * Lets a closed document change such members only for users with the right that belongs to them.
 * It compares old and new values, so sending an unchanged one back is fine without the right.
 */
function demandClosedRights(context: Context, stored: PedidoJson, next: PedidoJson): void {
  if (stored.situacao !== "FECHADO") return;
  for (const { members, permission, what, who } of closedRights)
    if (differs(stored, next, members) && !context.can(permission))
      throw forbidden(`${documentLabel(stored)} já está fechado. Para mudar ${what}, peça a quem ${who}.`, permission);
}

/**
 * The name counts besides the id, because a seller may be stored by name alone. A missing seller
 * equals one with both empty.
 */
const isSameSeller = (a: PedidoJson, b: PedidoJson) =>
  (a.vendedor?.id ?? "") === (b.vendedor?.id ?? "") && (a.vendedor?.nome ?? "") === (b.vendedor?.nome ?? "");

/** Refuses a customer who is not in the register, unless the document has him already. */
function demandCustomer(context: Context, { pessoa }: PedidoJson, stored: PedidoJson): void {
  // A customer without an id passes: he is only written on the document and needs no entry in the
  // register.
  if (!pessoa?.id || pessoa.id === stored.pessoa?.id || personOf(context, pessoa.id)) return;
  throw invalid("Este cliente não está mais no cadastro. Escolha outro.", "pedido.pessoa");
}

/** Members on which discount rules depend. */
const discountMembers = ["pessoa", "tabelaPreco", "cupomCodigo"] as const;

// Derives the new document from the stored one in a fixed order. First come the members that the
// state forbids, then new prices, agreed terms and discounts, and only then the checks on amounts.
// Moving those checks up would let them judge a total that later steps still change.
rule(PedidoService.method.update, ({ id = "", pedido = {}, updateMask }, context) => ({
  pedido: changeOrder(
    context,
    id || pedido.id || "",
    (stored) => {
      const sent = headerChanges(stored, pedido, permittedPaths(context, updateMask?.paths ?? []));
      let next = withWholeDay(withOwnPlace(sent, stored));
      // In these two states no change at all is accepted, not even of a remark. For other states
      // the checks below depend on which member differs.
      if (stored.situacao === "CANCELADO" || stored.situacao === "USADO EM MESCLAGEM") demandOpen(stored);
      if (!isSameSeller(stored, next) || differs(stored, next, closedMembers)) demandOpen(stored);
      demandClosedRights(context, stored, next);
      demandCustomer(context, next, stored);
      const hasOtherCustomer = (next.pessoa?.id ?? "") !== (stored.pessoa?.id ?? "");
      if (hasOtherCustomer && !isSameSeller(stored, next)) next = { ...next, vendedor: namedSeller(context, next) };
      if (stored.situacao === "PENDENTE" && hasOtherCustomer) {
        const priced = withCustomersPrices(context, next, stored);
        // Compares in whole cents, as decimal fractions are not exact. With a payment in effect
        // and a subtotal of 100.00, prices that give 90.00 are not taken, while 110.00 are.
        // Without such a payment the new prices apply in both cases.
        const subtotal = (order: PedidoJson) => toCents(settled(context, order).valorSubtotal);
        // Use the new customer's prices, unless they are lower and a part was already paid.
        if (!stored.pagamentos?.some(isEffective) || subtotal(priced) >= subtotal(next)) next = priced;
      }
      // A pending document gets the prices of the new table. Otherwise the stored table is put
      // back without an error, so the rest of the update still goes through.
      if (differs(stored, next, ["tabelaPreco"]))
        next =
          stored.situacao === "PENDENTE"
            ? withTablesPrices(context, next, stored)
            : { ...next, tabelaPreco: stored.tabelaPreco };
      const agreed = withAgreedTerms(context, next, stored);
      if (differs(next, agreed, ["servicos"])) {
        // On a document that is no longer open, agreed terms may alter the services only while the
        // total stays the same to the cent.
        if (toCents(settled(context, agreed).valorTotal) !== toCents(stored.valorTotal)) demandOpen(stored);
        next = agreed;
      }
      // Discounts are worked out again only when something they depend on has changed, and after
      // the new prices are in place.
      if (stored.situacao === "PENDENTE" && differs(stored, next, discountMembers))
        next = withDiscounts(context, next, stored);
      // Settled once after the last change to prices and discounts; the checks below rely on these
      // sums.
      const whole = settled(context, next);
      // The total may also change by a coupon, a price table or another customer.
      if (differs(stored, next, amountMembers) || differs(settled(context, stored), whole, ["valorTotal"]))
        demandUnlocked(context, stored);
      if (differs(stored, next, amountMembers)) {
        demandOpen(stored);
        demandNoPendingRelease(context, stored);
        const { valorSubtotal = 0 } = whole;
        // A discount may equal the items' subtotal but not exceed it: with 80.00 in items, 80.00
        // passes and 80.01 is refused.
        if (Number(next.descontoValor ?? 0) > Number(valorSubtotal))
          throw invalid("O desconto passa do valor dos itens.", "pedido.descontoValor");
        demandUsualSurcharge(context, whole, stored);
      }
      if (!isSameSeller(stored, next)) demandNoPendingRelease(context, stored);
      // A change of seller counts here like a change of amounts, so neither gets past the release
      // when it is asked for at entry.
      if (asksAtEntry(context) && (differs(stored, next, amountMembers) || !isSameSeller(stored, next)))
        demandRelease(context, whole, stored);
      // Compares all the customer's data, so a corrected name or document number is checked
      // against the notes as well, not only another person.
      if (differs(stored, next, ["pessoa"])) demandNoNoteOfCustomer(stored, notesAgainst(context, stored, next.pessoa));
      // The event is recorded when a delivery date is first set. Correcting a date that is already
      // there adds no second event.
      return next.dataHoraEntrega && !stored.dataHoraEntrega
        ? withEvent(context, next, "PEDIDO_EVENT_TYPE_DELIVERED", "Entrega informada")
        : next;
    },
    { action: "UPDATE" },
  ),
}));

// A named seller counts only if he has an id; otherwise the seller comes from `ownSeller`. The
// result is placed after the spread, so it replaces whatever seller was sent.
rule(PedidoService.method.create, ({ pedido = {} }, context) => {
  const named = namedSeller(context, pedido);
  const vendedor = named?.id ? named : ownSeller(context);
  return { pedido: newDocument(context, { ...pedido, vendedor }) };
});

// Refuses first, and changes data only inside the transaction. Closed documents, payments in
// effect, a live merge and issued notes each block the deletion and point to cancelling instead.
rule(PedidoService.method.delete, ({ id = "", hard }, context) => {
  const order = readOrder(context, id, "exclui");
  const label = documentLabel(order);
  if (order.situacao === "FECHADO") throw invalid(`${label} está fechado. Cancele em vez de excluir.`);
  // Only payments in effect block; a reversed or pending one does not.
  if (order.pagamentos?.some(({ situacao }) => situacao === "EFETIVADO"))
    throw invalid(`${label} tem pagamentos. Cancele em vez de excluir.`);
  // Its payments and files are there, and come back once that document ends.
  const merged = order.mesclagemId ? orders(context).find(order.mesclagemId) : undefined;
  // The id of the merge alone does not block. The resulting document must still exist and still
  // count this one among its parts.
  if (merged && partsOf(context, merged).some(({ part }) => part.id === id))
    throw invalid(`${label} foi usado em uma mesclagem. Cancele antes ${documentLabel(merged)}, que resultou dela.`);
  const [note] = validNotes(order);
  if (note) throw invalid(`${label} tem a ${note} emitida. Cancele em vez de excluir.`);
  demandCancellation(context, order);
  // Stock, linked documents and the deletion belong together, so they run in one transaction.
  context.transaction(() => {
    demandLeast(context, undefined, order);
    for (const end of stepsOf("remove", order)) end(context, order);
    // Read again, because the steps just run may have stored changes; working on `order` would
    // overwrite them.
    const last = orders(context).get(id);
    const ended: PedidoJson = { ...last, situacao: "CANCELADO" };
    // These steps work in two halves. They look at the document before the goods go back and may
    // return a function, which is called once the stock has been returned.
    const following = stepsOf("goods", last).map((look) => look(context, ended, last));
    // Return the goods to stock before deleting; restoring the document takes them again.
    context.store.put(PedidoSchema.typeName, context.orgId, { id, data: returnStock(context, last) as JsonObject });
    for (const follow of following) follow?.();
    orders(context).delete(id, hard);
    reopenParts(context, order, "excluíd");
    reopenQuotes(context, order, "excluíd");
  });
  return {};
});

// Reacts to a deleted document being restored and leaves other records and actions alone. The
// context is built from the organization only, without a user.
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== PedidoSchema.typeName || action !== "RESTORE") return;
  const context = new Context(store, { orgId: org });
  const order = orders(context).get(id);
  // Stores the document against itself, so that the effects of storing take place again although
  // no member differs. The pages are told afterwards.
  const stored = storeOrder(context, order, order);
  context.afterwards(() => tellPages(context, stored));
});

// Moves a document to a stage given by id or by code. The answer holds just the stage, the
// delivery date and the state, not the whole document.
rule(PedidoService.method.setAcompanhamento, ({ id = "", acompanhamentoId, code }, context) => {
  const { acompanhamento, dataHoraEntrega, situacao } = changeOrder(context, id, (order) =>
    inStage(context, order, { id: acompanhamentoId, code }),
  );
  return { acompanhamento, dataHoraEntrega, situacao };
});
