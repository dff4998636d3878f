/** Production orders: planned, started, reported piece by piece, and finished. */
import { EstoqueSchema, type EstoqueJson } from "#schema/estoque/estoque_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import {
  ProductionOrderSchema,
  ProductionOrderService,
  type ListRequestJson,
  type ProductionOrderJson,
} from "#schema/productionorder/productionorder_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { exactQuantity } from "../../../src/modules/production/shared/allocation.ts";
import { CANCELLED, IN_PROGRESS, PENDING } from "../../../src/modules/production/shared/orderFields.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { followRecords, newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { livesOn } from "../../core/uses.ts";
import { lastMoment } from "../../core/zone.ts";
import { followRenamed } from "../stock/shared/batches.ts";
import { followLocationNames } from "../stock/shared/locations.ts";
import { readOrder } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { followMerge, followSeparation, followSale, moveSales, ordersForSale, withDemands } from "./demands.ts";
import { addEntry, finishOrder, undoEntry, withFigures } from "./entries.ts";
import { lateConditions } from "./late.ts";
import { toldByColleague } from "./madeBefore.ts";
import { batchKey, linkedOrderIds, saleKey, saleNumberKey } from "./links.ts";
import {
  changeProductionOrder,
  createProductionOrder,
  orderLabel,
  productFields,
  productionOrders,
  settledInputs,
  shownOrder,
  standardCosts,
  storeProductionOrder,
} from "./orders.ts";
import { estimate, inputsFor, madeProduct } from "./shared/recipe.ts";

const { method } = ProductionOrderService;

// --- The register

/** The filter of a list request; nothing if no order can match. */
function listFilter(context: Context, request: ListRequestJson): FilterJson | undefined {
  const {
    filter = {},
    ids = [],
    tags = [],
    number,
    saleOrderNumber,
    saleOrderId,
    saleOrderIds = [],
    consumedBatchNumber,
  } = request;
  // A copy, since the conditions pushed below must not end up in the caller's own filter.
  const conditions: FilterConditionJson[] = [...(filter.conditions ?? [])];
  const ask = (fieldName: string, value: string | undefined, operator: FilterConditionJson["operator"] = "EQUALS") => {
    // An empty value and "0" both count as not asked, so a request with number 0 is not restricted
    // by number.
    if (value && value !== "0") conditions.push({ fieldName, operator, value });
  };
  // Several states are possible.
  ask("status", request.status, "IN");
  ask("productId", request.productId);
  ask("productName", request.productName, "CONTAINS");
  ask("batchCode", request.batchCode, "CONTAINS");
  ask("number", number && String(number));
  ask("tags", tags.filter(Boolean).join(","), "IN");
  ask("expectedDate", request.expectedDateGte, "GTE");
  ask("expectedDate", request.expectedDateLte && lastMoment(request.expectedDateLte), "LTE");
  ask("createdAt", request.createdAtGte, "GTE");
  ask("createdAt", request.createdAtLte && lastMoment(request.createdAtLte), "LTE");
  if (request.withFulfilledDemands) ask("demands[*].fulfilledQuantity", "0.00001", "GTE");
  if (request.onlyLate) conditions.push(...lateConditions());
  // Each criterion that was asked for gives a list of order ids, and one that wasn't gives no list
  // at all. The difference matters below: an empty list means that it was asked and nothing was
  // found.
  const linked = [
    consumedBatchNumber && [batchKey(consumedBatchNumber)],
    Number(saleOrderNumber) > 0 && [saleNumberKey(saleOrderNumber)],
    (saleOrderId || saleOrderIds.length > 0) && [...(saleOrderId ? [saleOrderId] : []), ...saleOrderIds].map(saleKey),
  ].flatMap((keys) => (keys ? [linkedOrderIds(context, keys)] : []));
  // Keeps the ids that are in all lists: links to [a, b] and requested ids [b, c] leave [b]. Empty
  // ids in the request are dropped as not given, whereas an empty list of links stays and leaves
  // nothing. If there is no list, wanted remains undefined.
  const wanted = [...linked, ...[ids, filter.ids ?? []].filter((list) => list.length)].reduce<string[] | undefined>(
    (before, list) => (before ? before.filter((id) => list.includes(id)) : [...list]),
    undefined,
  );
  // The two kinds of nothing part here. An undefined wanted becomes an empty ids, which restricts
  // nothing; an empty wanted must not take that way, or a search without a match would list every
  // order.
  return wanted?.length === 0 ? undefined : { ...filter, conditions, ids: wanted ?? [] };
}

rule(method.list, (request, context) => {
  const filter = listFilter(context, request);
  if (!filter) return { productionOrderList: [], total: "0" };
  const records = productionOrders(context);
  return {
    productionOrderList: records.list(filter).map((order) => shownOrder(context, order)),
    total: String(records.count(filter)),
  };
});

rule(method.get, ({ id = "" }, context) => ({
  productionOrder: shownOrder(context, productionOrders(context).get(id)),
}));

const answered = (context: Context, order: ProductionOrderJson) => ({ productionOrder: shownOrder(context, order) });

/** The order without its history, for a copy. */
const fresh = ({ batchId: _1, startDate: _2, finishDate: _3, ...order }: ProductionOrderJson): ProductionOrderJson =>
  order;

rule(method.create, ({ productionOrder }, context) => {
  if (!productionOrder) throw invalid('A chamada não traz o registro em "productionOrder".', "productionOrder");
  return answered(context, createProductionOrder(context, fresh(productionOrder)));
});

// The form may be older than the record, for pieces can be reported while it is open. The new
// values are therefore put on the order as it is stored now, and the callback decides what of them
// may stand. With anyState it also gets finished and cancelled orders, for which it returns before
// the checks.
rule(method.update, ({ id, productionOrder, updateMask }, context) => {
  if (!productionOrder) throw invalid('A chamada não traz o registro em "productionOrder".', "productionOrder");
  const order = changeProductionOrder(
    context,
    id || productionOrder.id,
    (stored) => {
      const next = changed(ProductionOrderSchema, stored, productionOrder, updateMask);
      // Finished and cancelled orders can only change their notes.
      if (stored.finishDate || stored.status === CANCELLED) return { ...stored, notes: next.notes, tags: next.tags };
      const isOther = next.productId !== stored.productId;
      // Entries have booked pieces of the old product, and demands belong to sales of it, so
      // either one ties the order to its product.
      if (isOther && (stored.entries?.length || stored.demands?.length))
        throw invalid("Já há produção ou pedidos nesta ordem. Crie outra para outro produto.", "productId");
      // Rows that come with the order can take the place of a recipe. Without them the product
      // needs one, from which the inputs are estimated below.
      const product = madeProduct(context, next.productId, { withInputs: Boolean(next.inputs?.length) });
      // Written as a negation so that a missing quantity is refused too: Number(undefined) is NaN,
      // and NaN <= 0 would be false.
      if (!(Number(next.plannedQuantity) > 0))
        throw invalid(`Informe quanto será produzido de ${product.nome}.`, "plannedQuantity");
      const rows = next.inputs?.length
        ? next.inputs
        : inputsFor(product, estimate(context, product, { explode: next.explodeSubAssemblies }).inputs);
      // The stored inputs go along for the sake of what was consumed. If the fruit is replaced
      // after 4 kg of it were used, its row stays with a required quantity of 0 and a consumed
      // quantity of 4.
      const settled = {
        ...next,
        ...productFields(product),
        inputs: settledInputs(context, rows, product, stored.inputs),
      };
      // Keep the batch once there are entries, since earlier pieces are in it.
      return stored.entries?.length ? withFigures({ ...settled, batchCode: stored.batchCode }) : settled;
    },
    { anyState: true },
  );
  return answered(context, order);
});

/** A started order is cancelled when it is deleted: its sales are free for other orders, and pieces in stock stay. */
rule(method.delete, ({ id = "", hard }, context) =>
  context.transaction(() => {
    const records = productionOrders(context);
    const order = records.find(id);
    // An order that is already gone gives an empty answer instead of an error, so a repeated call
    // succeeds.
    if (!order) return {};
    if (order.status === IN_PROGRESS)
      return answered(
        context,
        changeProductionOrder(context, id, (stored) => ({ ...stored, status: CANCELLED })),
      );
    // Orders in progress have been answered above, so entries here belong to a finished or a
    // cancelled order. One without entries has produced nothing and can go.
    if (order.entries?.length)
      throw invalid(
        `Esta ordem já foi ${order.status === CANCELLED ? "cancelada" : "finalizada"} e fica no histórico, com o que produziu.`,
      );
    // Restore it without demands, which other orders may have covered since.
    changeProductionOrder(context, id, (stored) => ({ ...stored, demands: [] }), { anyState: true, version: false });
    records.delete(id, hard);
    return {};
  }),
);

/** An order for as many pieces, of which none are reported yet: who makes them at once may not know of it, and they would be made or booked twice. */
const plannedOrder = (context: Context, productId = "", plannedQuantity: number): ProductionOrderJson | undefined =>
  productionOrders(context)
    .list({ match: { productId, status: [PENDING, IN_PROGRESS] } })
    .find((order) => !order.entries?.length && order.plannedQuantity === plannedQuantity);

// --- Steps of an order

rule(method.start, ({ id }, context) =>
  context.transaction(() => {
    // Starting twice changes nothing, and a start date that is already there is kept.
    const order = changeProductionOrder(context, id, (stored) =>
      stored.status === IN_PROGRESS
        ? stored
        : { ...stored, status: IN_PROGRESS, startDate: stored.startDate ?? new Date().toISOString() },
    );
    // Needs the order as it was just stored, with its new status. In the same transaction, the
    // sales don't move along if the start fails, nor the other way round.
    moveSales(context, order);
    return answered(context, order);
  }),
);

rule(method.finish, ({ id, ...values }, context) => answered(context, finishOrder(context, id, values)));

rule(method.addEntry, ({ id, goodQuantity = 0, lostQuantity = 0, ...entry }, context) => {
  const made = addEntry(context, id, { ...entry, goodQuantity, lostQuantity });
  return { ...answered(context, made.order), entry: made.entry };
});

rule(method.undoEntry, ({ id, entryId }, context) => answered(context, undoEntry(context, id, entryId)));

// Looks for an open order of the same size, then for a colleague's report of the same pieces, and
// only then creates an order and finishes it at once. What sameGoods says decides about a match:
// undefined refuses with a question, true takes the match as this production, false skips both
// searches. All of it is one transaction, so an order that can't be finished is not left behind.
rule(
  method.quick,
  (
    {
      quantity = 0,
      lostQuantity = 0,
      batchCode,
      batchManufactureDate,
      batchExpirationDate,
      serial,
      usedUnits,
      countedBefore,
      materialSent,
      sameGoods,
      ...order
    },
    context,
  ) =>
    context.transaction(() => {
      // Lost pieces use up inputs as well: 8 good and 2 lost ones are an order for 10. This sum is
      // compared with planned orders, whereas the colleague's report is compared by good pieces
      // alone.
      const plannedQuantity = exactQuantity(quantity + lostQuantity);
      const ending = {
        ...{ producedQuantity: quantity, lostQuantity, batchCode, batchManufactureDate, batchExpirationDate },
        ...{ serial, usedUnits, countedBefore, materialSent, sameGoods, notes: order.notes },
      };
      const planned = sameGoods === false ? undefined : plannedOrder(context, order.productId, plannedQuantity);
      // Finishes the order that was planned, with the values of this call, so no second order
      // comes into being.
      if (planned && sameGoods) return answered(context, finishOrder(context, planned.id, ending));
      if (planned)
        throw new Refusal(
          409,
          "JA_MOVIDO",
          `A ${orderLabel(planned).toLowerCase()}, em aberto, também é de ${quantityText(plannedQuantity)} ${planned.productUnit || "un"} de ${planned.productName}. É esta produção? Então ela é finalizada.`,
        );
      const told = sameGoods === false ? undefined : toldByColleague(context, order.productId, quantity);
      // The colleague's order is returned as it stands. Nothing is booked, since the pieces are in
      // stock through that report.
      if (told && sameGoods) return answered(context, told);
      if (told)
        throw new Refusal(
          409,
          "JA_MOVIDO",
          `${told.entries!.at(-1)!.userName} já registrou hoje ${quantityText(quantity)} ${told.productUnit || "un"} de ${told.productName} (${orderLabel(told)}). É esta produção? Então ela não entra de novo.`,
        );
      // Rows without a quantity are dropped. If none is left, the product is treated like one
      // without inputs of its own and needs a recipe.
      const inputs = order.inputs?.filter(({ requiredQuantity = 0 }) => requiredQuantity > 0);
      const { inputStockName, outputStockName, ...rest } = order;
      // Empty location names are left out altogether, so that createProductionOrder doesn't get
      // them as a choice. The extra costs of the caller are added to the standard ones: ten jars
      // with a label at 0.25 each and 12.50 of other costs carry 15.00. Costs that come without an
      // id get a new one.
      const created = createProductionOrder(context, {
        ...rest,
        ...(inputStockName && { inputStockName }),
        ...(outputStockName && { outputStockName }),
        inputs,
        // Pieces that are made at once cost what they cost in an order.
        extraCosts: [
          ...standardCosts(
            context,
            madeProduct(context, order.productId, { withInputs: Boolean(inputs?.length) }),
            plannedQuantity,
          ),
          ...(order.extraCosts ?? []).map((cost) => ({ ...cost, id: cost.id || newId() })),
        ],
        plannedQuantity,
      });
      return answered(context, finishOrder(context, created.id, ending));
    }),
);

// Doesn't pass withInputs, so the product must have a recipe, unlike in a quick production where
// the caller can name the inputs.
rule(method.estimate, ({ productId, explodeSubAssemblies, inputStockName }, context) =>
  estimate(context, madeProduct(context, productId), { explode: explodeSubAssemblies, stockName: inputStockName }),
);

// --- Waiting sales

rule(method.generate, ({ orders = [] }, context) =>
  context.transaction(() => ({
    productionOrders: orders.map(
      ({ productId, extraQuantity = 0, expectedDate, inputStockName, outputStockName, demands = [] }) => {
        const product = madeProduct(context, productId);
        // Starts from the extra pieces and adds what the sales want: 3 extra and a demand of 7
        // plan an order for 10.
        const plannedQuantity = exactQuantity(
          demands.reduce((total, { quantity = 0 }) => total + quantity, extraQuantity),
        );
        // The order is created without its demands, because withDemands works on a stored order.
        // One transaction spans the whole list, so if one product or demand is refused, none of
        // the orders remains.
        const created = createProductionOrder(context, {
          productId,
          plannedQuantity,
          expectedDate,
          ...(inputStockName && { inputStockName }),
          ...(outputStockName && { outputStockName }),
          extraCosts: standardCosts(context, product, plannedQuantity),
        });
        return shownOrder(
          context,
          demands.length
            ? changeProductionOrder(context, created.id, (order) => withDemands(context, order, demands))
            : created,
        );
      },
    ),
  })),
);

rule(method.addDemands, ({ id, demands = [], increasePlannedQuantity }, context) =>
  context.transaction(() => {
    const order = changeProductionOrder(context, id, (stored) => {
      // Comes first, since it refuses a demand for more than the sale still waits for. The planned
      // quantity is then not raised either.
      const next = withDemands(context, stored, demands);
      // Counts what this call asks for, with negative quantities as 0. An order for 10 that takes
      // on 4 more is planned for 14.
      const added = demands.reduce((total, { quantity = 0 }) => total + Math.max(0, quantity), 0);
      return increasePlannedQuantity
        ? { ...next, plannedQuantity: exactQuantity(stored.plannedQuantity! + added) }
        : next;
    });
    // An order that is still pending leaves its sales where they are; they move when it is
    // started.
    if (order.status === IN_PROGRESS) moveSales(context, order);
    return answered(context, order);
  }),
);

rule(method.removeDemand, ({ id, demandId }, context) =>
  answered(
    context,
    changeProductionOrder(context, id, (order) => {
      const demand = order.demands?.find((one) => one.id === demandId);
      // A link that is already removed leaves the order as it is, so the call can be repeated.
      if (!demand) return order;
      const { fulfilledQuantity = 0, saleOrderNumber } = demand;
      // Pieces already made for the sale are booked to this demand, and without it nothing would
      // tell for whom they were.
      if (fulfilledQuantity > 0)
        throw invalid(`Já há produção entregue ao pedido ${saleOrderNumber}. O vínculo fica no histórico da ordem.`);
      return { ...order, demands: order.demands!.filter((one) => one !== demand) };
    }),
  ),
);

/** Users who may see the sale also see its progress, but not recipes and costs. */
rule(method.listBySaleOrder, ({ saleOrderId = "" }, context) => {
  const found = ordersForSale(context, saleOrderId);
  if (context.can("producao.ordem.consulta"))
    return { productionOrders: found.map((order) => shownOrder(context, order)) };
  // Called for its check and not for its result: users without the permission for production must
  // at least be allowed to read the sale. Without this line they would get an answer for any sale.
  readOrder(context, saleOrderId);
  // Names each field that may be seen, so a field added to the order later stays hidden until it
  // is listed here. Demands of other sales are filtered out, because one order can serve several
  // customers.
  return {
    productionOrders: found.map(
      ({ id, number, status, productId, productName, productUnit, expectedDate, demands }) => ({
        id,
        number,
        status,
        productId,
        productName,
        productUnit,
        expectedDate,
        demands: demands?.filter((demand) => demand.saleOrderId === saleOrderId),
      }),
    ),
  };
});

// A sale stored for the first time has no state before, and no order can be linked to it yet, so
// only later changes are followed.
joinSales("production", {
  stored: (context, sale, before) => {
    if (before) followSale(context, sale);
  },
  merged: followMerge,
  separated: followSeparation,
});
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName === PedidoSchema.typeName && action === "DELETE")
    followSale(new Context(store, { orgId: org }), { id, situacao: "CANCELADO" });
});

/**
 * Limits the ties to a location to orders that still have something to take from it or put there.
 * Finished and cancelled orders keep the name it had at the time.
 */
const ofOpenOrders = { fieldName: "status", operator: "IN", value: `${PENDING},${IN_PROGRESS}` } as const;
const places = ["inputStockName", "outputStockName"] as const;
// Orders refer to a location by its name and not by its id, so each of the two fields is tied to
// nome.
for (const at of places)
  livesOn({
    of: EstoqueSchema,
    by: ProductionOrderSchema,
    at,
    named: ({ nome }: EstoqueJson) => [nome],
    words: ["a ordem de produção", "ordens de produção"],
    only: [ofOpenOrders],
  });

followLocationNames((context, before, after) => {
  for (const place of places) {
    // Queried anew for each field. An order that uses the location for inputs and output is stored
    // twice, and the second round must start from the result of the first, or it would bring back
    // the old name.
    for (const order of productionOrders(context).list({ match: { [place]: before }, conditions: [ofOpenOrders] }))
      storeProductionOrder(context, { ...order, [place]: after }, { version: false });
  }
});

/** Update the batch number in orders that made or used the batch. */
followRenamed((context, { id, batchNumber = "" }, number) => {
  const records = productionOrders(context);
  // Batches of different products may share a number, so the number only narrows the search and
  // the id decides.
  const makers = records.list({ match: { batchCode: batchNumber } }).filter(({ batchId }) => batchId === id);
  for (const order of makers) storeProductionOrder(context, { ...order, batchCode: number }, { version: false });
  const ids = linkedOrderIds(context, [batchKey(batchNumber)]);
  // Read after the makers were stored, so an order that both made and used the batch keeps its new
  // batchCode. Without ids the query is left out, as an empty list would match all orders.
  for (const order of ids.length ? records.list({ ids }) : []) {
    // One order can have used several batches, even some with equal numbers. Comparing batchId
    // changes just the renamed one.
    const inputs = order.inputs?.map((input) => ({
      ...input,
      consumedBatches: input.consumedBatches?.map((used) =>
        used.batchId === id ? { ...used, batchNumber: number } : used,
      ),
    }));
    storeProductionOrder(context, { ...order, inputs }, { version: false });
  }
});
