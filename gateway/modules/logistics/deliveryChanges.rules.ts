/**
 * Whoever has paid for goods hears when they go to another address: anybody who may change sales or people can write his own. If
 * nobody can tell the customer, whoever releases refunds reads it.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { asUser, type Context } from "../../core/context.ts";
import { countOfDay, someOf } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { isFromMarketplace } from "../nfe/shared/presence.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { typedInStore } from "../orders/shared/newsOf.ts";
import { firstBuyer, isJustNow, orders, withEvent } from "../orders/shared/orders.ts";
import { firstStage } from "../orders/shared/stages.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { trucksOf, usesTrucks } from "../stock/shared/whereabouts.ts";
import { notTakenAlong } from "./shared/shipped.ts";
import { factsNow, factsOf, isFetched, soldUnnamed } from "./shipments.ts";

const RIGHT = "vendas.pedido.estorno";

const unheard = defineEvent({
  key: "vendas.entrega.endereco",
  name: "Entregas pagas com outro endereço",
  description: "Quem mudou o endereço de entregas já pagas de clientes sem e-mail nem telefone para saber disso",
  group: "vendas",
  permission: RIGHT,
});

const placeIn = ({ address, city }: ReturnType<typeof factsOf>): string => [address, city].filter(Boolean).join(", ");

function tellMoved(
  context: Context,
  order: PedidoJson,
  personId: string | undefined,
  place: string,
  { isUsual = true, isFirst = false, what = documentLabel(order), instructions = "" } = {},
): void {
  const change = place ? "agora vai para outro endereço" : "agora não vai mais para o seu endereço";
  // What somebody has typed as an address could be any sentence, in the company's name.
  const news = (company: string) => ({
    subject: `Outra entrega para a sua compra em ${company}`,
    text: `${what} ${instructions ? "tem outras instruções para a entrega" : change}.`,
  });
  const isTold = tellCustomer(context, personId, news, { guestMail: typedInStore(context, order).email });
  if (isTold || context.can(RIGHT)) return;
  const titleOf = (count: number) =>
    `${context.user.name} mudou ${countText(count, "vez", "vezes")} o endereço de entregas pagas hoje`;
  // Many pay before they give their address. Marketplaces tell none at all, and who gets nothing complains there.
  const isNeeded = isFirst || isFromMarketplace(order);
  countOfDay(context, unheard, {
    about: "",
    names: [`${what} ${instructions || (place ? `vai para ${place}` : "não vai mais para o endereço do cliente")}`],
    titleOf,
    callsFrom: isNeeded ? Infinity : isUsual ? 3 : 0,
    leastOfWeek: 1,
  });
}

const isBrought = ({ delivery, previsaoEntrega }: PedidoJson): boolean =>
  Boolean(delivery?.address?.address || previsaoEntrega);

/** Whether this user has received all of it just now, and may still be writing where it goes. */
const isBeingSold = ({ caller }: Context, { pagamentos = [] }: PedidoJson): boolean =>
  pagamentos.every(({ userId, createdAt }) => userId === caller.user?.id && isJustNow(createdAt));

const isForCounter = ({ delivery = {} }: PedidoJson): boolean =>
  Boolean(delivery.pickupLocationName) || delivery.deliveryMethod === "DELIVERY_METHOD_PICKUP";

/** Whether the customer's own address says nothing, because he comes for the goods. Trucks could be loaded with them all the same. */
const staysHere = (context: Context, order: PedidoJson): boolean =>
  !order.delivery?.address?.address && isFetched(order) && !usesTrucks(context);

/**
 * Whether goods that a customer has taken along are to be brought after all. Whoever writes that into somebody's purchase gets them
 * a second time.
 */
function isBroughtAfterwards(context: Context, order: PedidoJson, before: PedidoJson): boolean {
  const isNewlyBrought = isBrought(order) && !isBrought(before);
  const [now, was] = [order, before].map(({ pessoa }) => pessoa);
  const hasTypedAddress = Boolean(now?.endEndereco && !was?.endEndereco && now.id === was?.id);
  return (
    before.situacao === "FECHADO" &&
    (isNewlyBrought || hasTypedAddress) &&
    !staysHere(context, order) &&
    !trucksOf(context, [order.id!]).length
  );
}

/** Whether a sale at the counter gets its customer only now. */
const isNamedAfterwards = (order: PedidoJson, before: PedidoJson): boolean =>
  before.situacao === "FECHADO" && !before.pessoa?.nome && Boolean(order.pessoa?.nome) && !isBrought(order);

/** What the driver reads below the address, if that is new. */
function newInstructions({ delivery }: PedidoJson, before: PedidoJson): string {
  const text = delivery?.deliveryInstructions ?? "";
  return text === before.delivery?.deliveryInstructions ? "" : text;
}

const addressee = ({ delivery, pessoa }: PedidoJson): string => JSON.stringify([delivery?.address, pessoa]);

/** Tells where the goods of a paid order go now, if that is another place. */
function followAddress(context: Context, order: PedidoJson, before: PedidoJson): PedidoJson {
  if (isBroughtAfterwards(context, order, before)) {
    const place = placeIn(factsNow(context, order));
    // Many say only after they have paid that they want it brought: that stands in the word of the week.
    const isUsual = isBeingSold(context, before);
    tellMoved(context, order, firstBuyer(context, order.id) || order.pessoa?.id, place, { isUsual });
    return withEvent(context, order, "PEDIDO_EVENT_TYPE_STAGE_CHANGED", `Entrega pedida depois da venda: ${place}`);
  }
  if (addressee(order) === addressee(before)) return order;
  if (isNamedAfterwards(order, before)) {
    // Who was nobody's name took his goods along, so no truck brings them to the friend whose name stands there now. In a
    // further stage somebody has put them aside.
    const stage = order.acompanhamento?.id;
    return !stage || (order.tipo === "ped" && stage === firstStage(context, order.tipo)?.id)
      ? { ...order, dataHoraEntrega: order.dataHoraEntrega ?? order.dataHoraFechamento }
      : withEvent(context, order, "PEDIDO_EVENT_TYPE_UNSPECIFIED", "Cliente informado depois da venda", soldUnnamed);
  }
  // Nor does another customer's name send it anywhere. A typed time of delivery proves nothing.
  if (order.pessoa?.id !== before.pessoa?.id && !isBrought(order) && !isBrought(before)) return order;
  if (staysHere(context, order) && staysHere(context, before)) return order;
  // The address stands beside the customer as well, and whoever comes for the goods gets them at the counter.
  const hasLeft = Boolean(before.delivery?.address?.address) && !order.delivery?.address?.address;
  const was = isForCounter(before) ? "" : placeIn(factsNow(context, before));
  const place = isForCounter(order) || hasLeft ? "" : placeIn(factsNow(context, order));
  const isFirst = !was && !isForCounter(before);
  if (place === was || (isFirst && isBeingSold(context, before))) return order;
  // Whoever has paid a part hears of the other name, and a name that was typed by mistake is nobody's purchase.
  const isRenamed = before.situacao === "PENDENTE" && before.pessoa?.id && order.pessoa?.id !== before.pessoa.id;
  if (!isRenamed) tellMoved(context, order, before.pessoa?.id || order.pessoa?.id, place, { isFirst });
  const change = `Entrega mudou de ${was || "nenhum endereço"} para ${place || "nenhum endereço"}`;
  return withEvent(context, order, "PEDIDO_EVENT_TYPE_STAGE_CHANGED", change);
}

joinSales("deliveryChanges", {
  of: ["ped", "os"],
  complete: (context, order, before) => {
    if (!context.caller.user || !before?.pagamentos?.some(isEffective)) return order;
    const next = followAddress(context, order, before);
    const instructions = newInstructions(order, before);
    // Who hears of another address need not hear of what the driver reads below it.
    const isExpected = isBrought(order) || !staysHere(context, order);
    if (next === order && instructions && isExpected && !isBeingSold(context, before))
      tellMoved(context, order, before.pessoa?.id, "", { instructions: `tem outras instruções: ${instructions}` });
    return next;
  },
});

const MOST_WAITING = 100;

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !author.id || !before) return;
  const { address = [] } = store.get(typeName, org, id)!.data as PersonJson;
  if (JSON.stringify(address) === JSON.stringify((before as PersonJson).address ?? [])) return;
  const context = asUser(store, org, author.id);
  if (!context) return;
  // A truck is loaded with whatever nobody has marked as brought or taken along, also with what was sold without a day for it.
  const waiting = orders(context).list({
    match: { "pessoa.id": id, tipo: ["ped", "os"], situacao: ["PENDENTE", "FECHADO"] },
    conditions: [{ fieldName: "dataHoraEntrega", operator: "NULL" }],
    orConditions: notTakenAlong,
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: MOST_WAITING,
  });
  const isLoadedLater = usesTrucks(context);
  const moved = waiting.flatMap((order) => {
    const [was, place] = [factsOf(order), factsNow(context, order)].map(placeIn);
    const isExpected = order.previsaoEntrega || (was && (isLoadedLater || order.delivery?.deliveryMethod));
    const isMoved = place !== was && !order.delivery?.address?.address && order.pagamentos?.some(isEffective);
    return isExpected && isMoved && !staysHere(context, order) ? [{ order, place: place! }] : [];
  });
  for (const [place, own] of Map.groupBy(moved, (one) => one.place)) {
    const what = `O que ainda não foi entregue de ${someOf(own.map(({ order }) => documentLabel(order)))}`;
    tellMoved(context, own[0]!.order, id, place, { what });
  }
});
