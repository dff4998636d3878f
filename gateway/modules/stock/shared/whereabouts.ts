/** Finds where the goods of a sale are: on trucks, returned, or covered by notes. Reads only stored records, so that all areas can use it. */
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { ShipmentLinkSchema, ShipmentSchema, type ShipmentJson } from "#schema/shipment/shipment_pb.js";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import { round } from "../../../../src/core/money/money.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import {
  hasLeft,
  rounded,
  saleOnTruck,
  whereaboutsOf,
  type Whereabouts,
} from "../../../../src/modules/stock/shared/whereabouts.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";

/** Whether the company delivers by truck, and says so of each delivery. */
export const usesTrucks = (context: Context): boolean => context.records(ShipmentSchema).exists({});

/** Shipments with goods of the orders, including cancelled ones. */
export function trucksOf(context: Context, ordersIds: readonly string[]): ShipmentJson[] {
  if (!ordersIds.length) return [];
  const links = context.records(ShipmentLinkSchema).list({ match: { orderId: [...ordersIds] } });
  const ids = [...new Set(links.map(({ shipmentId = "" }) => shipmentId))];
  return ids.length ? context.records(ShipmentSchema).list({ ids }) : [];
}

const gone = new Set(["CANCELADA", "INUTILIZADA", "DENEGADA"]);

const withKey = (
  context: Context,
  keys: readonly string[],
  match: { reimpressao?: true; finalidadeEmissao?: string },
) =>
  keys.length
    ? context
        .records(NfeSchema)
        .list({
          match: { tipo: "nfe", ...match },
          conditions: [{ fieldName: "referencias[*].chave", operator: "IN", value: keys.join(",") }],
        })
        .filter(({ situacao = "" }) => !gone.has(situacao))
    : [];

/** Full notes that replace these consumer notes. */
export const replacementsOf = (context: Context, notes: readonly NfeJson[]): NfeJson[] =>
  withKey(
    context,
    notes.flatMap(({ tipo, chave }) => (tipo === "nfce" && chave ? chave : [])),
    { reimpressao: true },
  );

/** Notes that return goods of these notes, including pending ones. */
export const returnNotesOf = (context: Context, notes: readonly NfeJson[]): NfeJson[] =>
  withKey(
    context,
    notes.flatMap(({ chave }) => chave || []),
    { finalidadeEmissao: "dev" },
  );

/** Returned quantity of each line. */
export function returnedOf(context: Context, order: PedidoJson): (lineId: string) => number {
  // Open sales have no return.
  const returns = order.devolucaoId
    ? context.records(DevolucaoSchema).list({ match: { vendaId: order.id, situacao: "FINALIZADA" } })
    : [];
  const back = new Map<string, number>();
  for (const { vendaItemId = "", quantidade } of returns.flatMap(({ produtos = [] }) => produtos))
    back.set(vendaItemId, round((back.get(vendaItemId) ?? 0) + Number(quantidade ?? 0), 6));
  return (lineId) => back.get(lineId) ?? 0;
}

export interface Asked {
  /** Id of the shipment to ignore, which is being loaded. */
  exceptTruck?: string;
  /** Production orders for the sale: only finished pieces can leave. */
  production?: readonly ProductionOrderJson[];
  /** Shipments, if the caller has loaded them already. */
  trucks?: readonly ShipmentJson[];
}

export function whereabouts(
  context: Context,
  order: PedidoJson,
  { exceptTruck, production, trucks = trucksOf(context, [order.id!]) }: Asked = {},
): (lineId?: string) => Whereabouts {
  return whereaboutsOf(order, { trucks, production, returned: returnedOf(context, order) }, exceptTruck);
}

/** Quantities on trucks by line, without checking for returns. */
export const onTrucks = (
  context: Context,
  order: PedidoJson,
  trucks = trucksOf(context, [order.id!]),
): ((lineId?: string) => Pick<Whereabouts, "loaded" | "onRoad" | "delivered" | "least">) =>
  whereaboutsOf(order, { trucks, returned: () => 0 });

/** Whether goods of the order are on trucks, or were brought by them. */
export function isByTruck(context: Context, order: PedidoJson): boolean {
  const of = onTrucks(context, order);
  return (order.produtos ?? []).some(({ id }) => of(id).loaded > 0 || of(id).least > 0);
}

/** Whether trucks have delivered everything that the customer has not returned. */
export function isBrought(context: Context, order: PedidoJson): boolean {
  const trucks = trucksOf(context, [order.id!]);
  if (!trucks.length) return false;
  const of = whereabouts(context, order, { trucks });
  const lines = (order.produtos ?? []).map(({ id }) => of(id));
  return (
    lines.some(({ delivered }) => delivered > 0) &&
    lines.every(({ ordered, returned, delivered }) => rounded(delivered) >= rounded(ordered - returned))
  );
}

const isCancelled = (order: PedidoJson | undefined): boolean => !order || order.situacao === "CANCELADO";

/**
 * Refuses to reduce a document below the quantities that have left with trucks. `order` is the document to be stored; nothing if it is being
 * deleted. After a merge the goods belong to the new one.
 */
export function demandLeast(context: Context, order: PedidoJson | undefined, before: PedidoJson | undefined): void {
  if (!before || isCancelled(before) || order?.situacao === "USADO EM MESCLAGEM") return;
  const lines = new Map(isCancelled(order) ? [] : order!.produtos?.map((line) => [line.id, line]));
  const left = (before.produtos ?? []).flatMap((line) => {
    const now = lines.get(line.id);
    const quantity = now && productIdOf(now) === productIdOf(line) ? Number(now.quantidade ?? 0) : 0;
    return quantity < Number(line.quantidade ?? 0) ? { line, quantity } : [];
  });
  const trucks = left.length ? trucksOf(context, [before.id!]).filter((truck) => hasLeft(truck)) : [];
  if (!trucks.length) return;
  const of = onTrucks(context, before, trucks);
  const fault = left.find(({ line, quantity }) => rounded(quantity) < of(line.id).least);
  if (!fault) return;
  const { id, nome, un = "" } = fault.line;
  const { least, delivered } = of(id);
  const numbers = trucks
    .filter(({ status, orders = [] }) =>
      orders.some(
        (one) =>
          status !== "CANCELLED" &&
          saleOnTruck(one) === before.id &&
          one.deliveryStatus !== "RETURNED" &&
          one.items?.some(({ orderItemId }) => orderItemId === id),
      ),
    )
    .map(({ number }) => number);
  const wayOut = delivered
    ? "Registre no carregamento que a mercadoria voltou"
    : "Conclua o carregamento, ou registre que a mercadoria voltou";
  const next = !order ? "exclua" : isCancelled(order) ? "cancele" : "altere";
  throw new Refusal(
    409,
    "GOODS_AWAY",
    `${documentLabel(before)}: ${quantityText(least)} ${un} de ${nome} ${least === 1 ? "saiu" : "saíram"} no carregamento nº ${numbers.join(", ")}. ${wayOut}, e ${next} depois.`.replace(
      /  +/g,
      " ",
    ),
  );
}
