/** Finds sales that wait for a shipment. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { saleOnTruck } from "../../../../src/modules/stock/shared/whereabouts.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";
import { productionFor } from "../../production/shared/madeFor.ts";
import { trucksOf, whereabouts } from "../../stock/shared/whereabouts.ts";
import { shipments } from "../shipments.ts";

const waiting: FilterConditionJson[] = [
  { fieldName: "situacao", operator: "IN", value: "PENDENTE,FECHADO" },
  { fieldName: "dataHoraEntrega", operator: "NULL" },
];

/** Alternatives: what was handed over at the till waits for no truck, unless its delivery was promised. */
export const notTakenAlong: FilterConditionJson[] = [
  { fieldName: "deviceInfo.appType", value: "APP_TYPE_PDV", not: true, filterOperator: "AND_GROUP" },
  { fieldName: "situacao", value: "PENDENTE" },
  { fieldName: "previsaoEntrega", operator: "NOT_NULL" },
  { fieldName: "delivery.address.address", operator: "NOT_NULL" },
];

/** Conditions for orders that can be loaded: they wait, and other shipments have left some of their goods. */
export function loadableFor(context: Context, shipmentId: string): FilterConditionJson[] {
  const underWay = shipments(context).list({
    conditions: [{ fieldName: "dispatchStatus", operator: "IN", value: "COMPLETED,CANCELLED", not: true }],
  });
  const ids = [
    ...new Set(
      underWay.filter(({ id }) => id !== shipmentId).flatMap(({ orders: loaded = [] }) => loaded.map(saleOnTruck)),
    ),
  ];
  if (!ids.length) return waiting;
  const [trucks, production] = [trucksOf(context, ids), productionFor(context, ids)];
  const taken = orders(context)
    .list({ ids, conditions: waiting })
    .filter((order) => {
      const of = whereabouts(context, order, { exceptTruck: shipmentId, production, trucks });
      return !order.produtos?.some(({ id }) => of(id).toLoad > 0);
    })
    .map(({ id = "" }) => id);
  return taken.length ? [...waiting, { fieldName: "id", operator: "IN", value: taken.join(","), not: true }] : waiting;
}
