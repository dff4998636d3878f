/** Recording of deliveries by drivers and the office, and the customer's tracking page. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import {
  DeliveryProofSchema,
  ShipmentConfigSchema,
  ShipmentService,
  type OrderDeliveryStatusJson,
  type ShipmentConfigJson,
  type ShipmentJson,
  type ShipmentOrderJson,
  type UpdateOrderDeliveryStatusRequestJson,
} from "#schema/shipment/shipment_pb.js";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { rounded, saleOnTruck } from "../../../src/modules/stock/shared/whereabouts.ts";
import { demandPatience, noteFailure } from "../../core/access/attempts.ts";
import { openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { forbidden, invalid, Refusal, unlessRefused } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { signedAddress, storeFile } from "../files/shared/contents.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { inStage, isOver } from "../orders/shared/stages.ts";
import { isBrought, trucksOf, whereabouts } from "../stock/shared/whereabouts.ts";
import { tellCustomer, deliveryTrackingLink, wordsFor, type Words } from "./notices.ts";
import {
  askedBy,
  asDelivered,
  backFromRoad,
  beingRecorded,
  CONFIG,
  shipments,
  storeShipment,
  trackingEvent,
  tripsOf,
  withDeliveryStep,
} from "./shipments.ts";
import { takeBackFailed, tellBilled, tellFailed, withPresentFacts } from "./shipments.rules.ts";

const method = ShipmentService.method;

// --- Drivers

const personIds = (context: Context): string[] => {
  // A user may be linked to several person records, so all their ids come back. Without a user the
  // list is empty: isOwn then matches no shipment and myShipments answers with nothing.
  const usuarioId = context.caller.user?.id;
  return usuarioId
    ? context
        .records(PersonSchema)
        .list({ match: { usuarioId } })
        .map(({ id = "" }) => id)
    : [];
};
const isOwn = (context: Context, { driverPersonId, carrierPersonId }: ShipmentJson): boolean =>
  personIds(context).some((id) => id === driverPersonId || id === carrierPersonId);

/** The shipment as the driver sees it, without the customer's confirmation codes. */
function forDriver(context: Context, shipment: ShipmentJson): ShipmentJson {
  const asked = askedBy(context, shipment);
  // Taking the two fields out by name leaves them out of the copy, while other fields pass
  // through. A new field that drivers must not see has to be named here too.
  const loaded = shipment.orders?.map(({ trackingCode: _code, noticeFailure: _failure, ...order }) => ({
    ...order,
    toCollect: asked(order),
  }));
  return { ...shipment, orders: loaded };
}

rule(method.myShipments, ({ dispatchStatuses = [], pageSize = 0, pageToken = "" }, context) => {
  const ids = personIds(context);
  // An empty status filter means no filter. One that leaves out IN_TRANSIT can match nothing,
  // since the lists below ask just for shipments on the road.
  if (!ids.length || (dispatchStatuses.length && !dispatchStatuses.includes("IN_TRANSIT"))) return { shipmentList: [] };
  const onRoad = { dispatchStatus: "IN_TRANSIT" as const };
  // Somebody who is both driver and carrier of a shipment gets it from both lists; keying by id
  // keeps it once.
  const found = new Map(
    [
      ...shipments(context).list({ match: { ...onRoad, driverPersonId: ids } }),
      ...shipments(context).list({ match: { ...onRoad, carrierPersonId: ids } }),
    ].map((one) => [one.id, one]),
  );
  // Newest departure first. A shipment without a departure time counts as an empty text and goes
  // to the end.
  const all = [...found.values()].toSorted((a, b) => (b.dispatchedAt ?? "").localeCompare(a.dispatchedAt ?? ""));
  // The page token is simply an offset written as text, and an unreadable or negative one starts
  // at 0. With 120 shipments and 50 a page, the answers carry "50", then "100", then an empty
  // token because 120 is not above 150.
  const from = Math.max(0, Number(pageToken) || 0);
  const size = Math.min(pageSize || 50, 200);
  return {
    shipmentList: all.slice(from, from + size).map((one) => forDriver(context, withPresentFacts(context, one))),
    nextPageToken: all.length > from + size ? String(from + size) : "",
  };
});

// --- Recording

const MAX_PICTURE = 8_000_000;
function pictureOf(text: string, field: string): { contentType: string; base64Content: string } {
  // Takes a data address or bare base64, which then counts as JPEG. Text that does not match
  // leaves the content empty, so it is refused below together with pictures that are too large.
  const [, contentType = "image/jpeg", base64Content = ""] =
    /^(?:data:(image\/(?:png|jpeg|webp));base64,)?([\w+/=]+)$/.exec(text) ?? [];
  // The limit counts characters of the encoded text, prefix included. Base64 needs four characters
  // for three bytes, so 8,000,000 of them hold a picture of about 6,000,000 bytes.
  if (!base64Content || text.length > MAX_PICTURE)
    throw invalid("A imagem não pode ser lida. Tire a foto de novo.", field);
  return { contentType, base64Content };
}

/** Checks the proof of delivery, by the rules at the time of the delivery: if it was recorded offline, it cannot be made up for. */
function demandProof(
  context: Context,
  { recipientName = "", recipientDocument = "", photo, signature, location }: UpdateOrderDeliveryStatusRequestJson,
  moment: string,
): void {
  // Takes the first listed version that is not later than the delivery, which relies on versions
  // being listed newest first. With versions of 12:00 and 08:00, a delivery at 10:00 is judged by
  // the one of 08:00, even if it is sent at 13:00.
  const then = context
    .records(ShipmentConfigSchema)
    .versions(CONFIG)
    .find(({ at }) => at <= moment);
  // If no version is that old, the settings are empty and no proof is demanded.
  const config = (then?.data ?? {}) as ShipmentConfigJson;
  if (config.requireRecipientName && !recipientName.trim()) throw invalid("Informe quem recebeu.", "recipientName");
  if (config.requireRecipientDocument && !recipientDocument.trim())
    throw invalid("Informe o documento de quem recebeu.", "recipientDocument");
  if (config.requireProofPhoto && !photo) throw invalid("Tire uma foto da entrega.", "photo");
  if (config.requireSignature && !signature) throw invalid("Peça a assinatura de quem recebeu.", "signature");
  if (config.requireGeolocation && !location) throw invalid("Registre a posição da entrega.", "location");
}

/**
 * Saving and reading a proof must build the same key. As the shipment is part of it, an order that
 * travels twice has a separate proof for each trip.
 */
const proofId = (shipmentId: string, orderId: string) => `${shipmentId}-${orderId}`;
function keepProof(
  context: Context,
  { id = "", orderId = "", recipientDocument, photo, signature, location }: UpdateOrderDeliveryStatusRequestJson,
): void {
  // With none of these four given, no proof is written and one kept earlier stays as it is. The
  // recipient's name does not count here, because recordDelivery stores it in the shipment.
  if (!recipientDocument && !photo && !signature && !location) return;
  const file = (text: string | undefined, name: string) =>
    text
      ? storeFile(context, {
          ...pictureOf(text, name),
          name,
          fileName: `${name}.${text.startsWith("data:image/png") ? "png" : "jpg"}`,
          restricted: true,
          ownerId: id,
          ownerResource: "shipments",
          pathTable: "entrega",
        }).id
      : undefined;
  const proofs = context.records(DeliveryProofSchema);
  const proof = {
    recipientDocument,
    photoFileId: file(photo, "foto"),
    signatureFileId: file(signature, "assinatura"),
    location,
  };
  const key = proofId(id, orderId);
  if (proofs.find(key)) proofs.update(key, proof, { version: false });
  else proofs.create(proof, key);
}

rule(method.getDeliveryProof, ({ id = "", orderId = "" }, context) => {
  // The result is not used, but an id that this call refuses ends here, before any proof is looked
  // up.
  shipments(context).get(id);
  const { recipientDocument, photoFileId, signatureFileId, location } =
    context.records(DeliveryProofSchema).find(proofId(id, orderId)) ?? {};
  const address = (file?: string) => (file ? signedAddress(context, file) : undefined);
  return { recipientDocument, photoUrl: address(photoFileId), signatureUrl: address(signatureFileId), location };
});

rule(method.getTrackingLink, ({ id = "", orderId = "" }, context) => {
  const { trackingCode } =
    shipments(context)
      .get(id)
      .orders?.find((one) => one.orderId === orderId) ?? {};
  if (!trackingCode) throw invalid("Este pedido não está mais neste carregamento.", "orderId");
  return { link: deliveryTrackingLink(context, trackingCode) };
});

/** Moves the order back to a former stage; nothing if that is unknown or was deleted. */
const earlierStage = (context: Context, order: PedidoJson, id = ""): PedidoJson | undefined =>
  id ? unlessRefused(() => inStage(context, order, { id })) : undefined;

/** Updates the order's stage; a company without such a stage stores only the time. */
function markOrder(
  context: Context,
  shipment: ShipmentJson,
  own: ShipmentOrderJson,
  status: OrderDeliveryStatusJson,
  at: string,
): string {
  // The sale is found through saleOnTruck, not through orderId, since the two can differ;
  // trackByCode compares both for the same reason.
  const order = orders(context).find(saleOnTruck(own));
  // The order is left alone if it is gone or over, yet the delivery itself still stands in the
  // shipment, which recordDelivery has stored before.
  if (!order || isOver(order)) return "";
  const isDelivered = status === "DELIVERED";
  const reached = isDelivered && isBrought(context, order);
  // The entry passed in is the one from before this recording, so its status shows whether a
  // failure now undoes a delivery.
  const wasReached = !isDelivered && own.deliveryStatus === "DELIVERED";
  const isAtEnd = order.acompanhamento?.code === "ENTREGUE";
  // With several shipments, the former stage is noted in the one that changed it.
  const stageBefore =
    own.stageBefore || (isAtEnd ? tripsOf(context, order.id!).find((one) => one.stageBefore)?.stageBefore : "");
  // Works on the order that changeOrder hands over, not on the one read above. The delivery step
  // is noted in each case; then the order is finished, left in its stage, or set back.
  const move = (stored: PedidoJson): PedidoJson => {
    const next = withDeliveryStep(stored, shipment, status, at);
    if (reached) return asDelivered(context, next, at);
    if (!wasReached) return next;
    // This copy without the delivery time is used just when the former stage is unknown or
    // refused: the order then keeps its present stage.
    const { dataHoraEntrega: _time, ...undone } = next;
    const onRoad = earlierStage(context, next, stageBefore) ?? undone;
    // After the end of the trip, undelivered goods are back in the company.
    return shipment.dispatchStatus === "COMPLETED"
      ? backFromRoad(context, onRoad, shipment, own.stageBeforeDeparture)
      : onRoad;
  };
  // The id may stand in this shared set just while changeOrder runs. It is taken out even if that
  // throws, or later changes of the order would still count as part of a recording.
  beingRecorded.add(order.id!);
  try {
    changeOrder(context, order.id!, move, { right: null });
  } finally {
    beingRecorded.delete(order.id!);
  }
  // This is the stage from before the change, since the order was read earlier. It is stored as
  // stageBefore, from where a later correction sets the order back; other outcomes return an empty
  // text.
  return reached ? (order.acompanhamento?.id ?? "") : "";
}

/**
 * Refuses to record a delivery that is not on its way. The driver can record it during the trip, the office also later,
 * unless the goods are in another shipment.
 */
function demandRecordable(context: Context, shipment: ShipmentJson, own: ShipmentOrderJson, isOffice: boolean): void {
  if (shipment.status === "CANCELLED") throw invalid(`O carregamento nº ${shipment.number} foi cancelado.`);
  if (shipment.dispatchStatus === "IN_TRANSIT") return;
  if (shipment.dispatchStatus !== "COMPLETED" || !isOffice)
    throw invalid("Só se registra a entrega de um carregamento que está em trânsito.");
  const order = orders(context).get(saleOnTruck(own));
  if (order.situacao === "CANCELADO")
    throw new Refusal(
      409,
      "ORDER_CANCELLED",
      `${documentLabel(order)} foi cancelado depois que a mercadoria voltou, e ela já pode estar vendida. Se o cliente ficou com ela, registre uma nova venda.`,
    );
  // This shipment is left out of the count, or its own goods would count as loaded elsewhere and
  // block the recording.
  const of = whereabouts(context, order, { exceptTruck: shipment.id });
  // Compares what was on this truck with what is still free. Of 10 ordered with 4 on another truck
  // and a least of 0, 6 are free: a quantity of 6 passes, 7 is refused.
  const isGone = own.items?.some(({ orderItemId, quantity = 0 }) => {
    const { ordered, loaded, least } = of(orderItemId);
    return Number(quantity) > rounded(ordered - loaded - least);
  });
  if (isGone)
    throw new Refusal(
      409,
      "SHIPPED_AGAIN",
      `O pedido nº ${own.orderNumber} já está em outro carregamento, ou tem menos itens desde que a mercadoria voltou.`,
    );
}

/** The time of a delivery that was recorded offline: not before the departure, and not in the future. */
function momentOf(
  { happenedAt = "" }: UpdateOrderDeliveryStatusRequestJson,
  { dispatchedAt = "" }: ShipmentJson,
): string {
  // A missing or unreadable time becomes NaN, fails both comparisons and gives the present. With a
  // departure at 08:00 and now 12:00, 10:00 is kept, while 07:30 and 13:00 both become 12:00.
  const [then, now] = [Date.parse(happenedAt), Date.now()];
  return then <= now && then >= Date.parse(dispatchedAt) ? new Date(then).toISOString() : new Date(now).toISOString();
}

/** Refuses if others have recorded something since the page was loaded, before the customer gets contradicting messages. */
function demandCurrent(
  { seenAttempts }: UpdateOrderDeliveryStatusRequestJson,
  { orderNumber, attempts = [], deliveryStatus }: ShipmentOrderJson,
): void {
  const last = attempts.at(-1);
  // The page sends how many attempts it showed. If it saw 1 and 2 are stored, the request is
  // refused; with 1 stored it goes on. A request without the number is not checked.
  if (seenAttempts === undefined || !last || attempts.length <= seenAttempts) return;
  const what = deliveryStatus === "DELIVERED" ? "entregue" : `não entregue (${last.failureReason})`;
  throw new Refusal(
    409,
    "RECORDED_MEANWHILE",
    `Enquanto isso, outra pessoa registrou o pedido nº ${orderNumber} como ${what}. Nada foi alterado: confira e registre de novo se for preciso.`,
  );
}

/** Records a delivery or a failed attempt. The customer is notified if `words` are given. */
export function recordDelivery(
  context: Context,
  request: UpdateOrderDeliveryStatusRequestJson,
  words: readonly Words[],
): { shipment: ShipmentJson } {
  const { id = "", orderId = "", newStatus, recipientName = "", failureReason = "" } = request;
  const isOffice = context.can("logistica.carregamento.altera");
  if (newStatus !== "DELIVERED" && newStatus !== "DELIVERY_FAILED")
    throw invalid("Registre a entrega ou a falha.", "newStatus");
  const isDelivered = newStatus === "DELIVERED";
  // Checks and writes share one transaction, so a refusal by a later step also undoes the shipment
  // stored before it.
  return context.transaction(() => {
    const shipment = shipments(context).get(id);
    if (!isOffice && !isOwn(context, shipment)) throw forbidden("Este carregamento não é seu.");
    const own = shipment.orders?.find((one) => one.orderId === orderId);
    if (!own) throw invalid("Este pedido não está mais no carregamento.", "orderId");
    const answer = (stored: ShipmentJson) => ({ shipment: isOffice ? stored : forDriver(context, stored) });
    // Recorded already, perhaps by somebody else: change nothing.
    if (isDelivered && own.deliveryStatus === "DELIVERED") return answer(shipment);
    demandRecordable(context, shipment, own, isOffice);
    demandCurrent(request, own);
    const attemptedAt = momentOf(request, shipment);
    // Only drivers must bring proof. What the office sends along is still kept by keepProof.
    if (isDelivered && !isOffice) demandProof(context, request, attemptedAt);
    if (!isDelivered && !failureReason.trim()) throw invalid("Informe o motivo da falha.", "failureReason");
    if (!isOffice && own.deliveryStatus === "DELIVERED")
      throw invalid("Esta entrega já foi registrada. Só o escritório pode corrigi-la.");
    if (isDelivered) keepProof(context, request);
    const isOver = shipment.dispatchStatus === "COMPLETED";
    // A failure clears recipient and time, and after the trip it means that the goods are back,
    // hence RETURNED. Attempts are only appended, because demandCurrent relies on their growing
    // number.
    const next: ShipmentOrderJson = {
      ...own,
      deliveryStatus: isDelivered ? "DELIVERED" : isOver ? "RETURNED" : "DELIVERY_FAILED",
      recipientName: isDelivered ? recipientName.trim() : "",
      deliveredAt: isDelivered ? attemptedAt : undefined,
      attempts: [...(own.attempts ?? []), { attemptedAt, failureReason: isDelivered ? "" : failureReason.trim() }],
      events: [...(own.events ?? []), trackingEvent(newStatus, attemptedAt)],
    };
    const put = (entry: ShipmentOrderJson, version: boolean) => {
      // Read the shipment again, since the change of the order may have updated it.
      const fresh = shipments(context).get(id);
      const loaded = fresh.orders!.map((one) =>
        one.orderId === orderId ? { ...entry, orderStatus: one.orderStatus } : one,
      );
      // The first call stores without a version and the last one with it, so one recording asks
      // for a single version.
      return storeShipment(context, { ...fresh, orders: loaded }, { version });
    };
    // Store the shipment before the order, whose stock and stage depend on it.
    put(next, false);
    // Gets the shipment and entry as read at the start, since it needs the former delivery status.
    const stageBefore = markOrder(context, shipment, own, newStatus, attemptedAt);
    if (isDelivered) takeBackFailed(context, shipment, own);
    else tellFailed(context, shipment, own, failureReason.trim());
    // What had come back by the end of the trip was told then.
    if (!isDelivered && isOver && own.deliveryStatus === "DELIVERED")
      tellBilled(context, shipment, orders(context).find(saleOnTruck(own)));
    return answer(put({ ...next, stageBefore, noticeFailure: tellCustomer(context, next, words) }, true));
  });
}
// The words are awaited beforehand because the transaction in recordDelivery runs without waiting.
rule(method.updateOrderDeliveryStatus, async (request, context) =>
  recordDelivery(context, request, await wordsFor(context, request.newStatus === "DELIVERED" ? "DELIVERED" : "FAILED")),
);

// --- Customers

rule(method.trackByCode, ({ code = "" }, { store, caller }) => {
  const guesser = `tracking ${caller.ip ?? ""}`;
  demandPatience(guesser);
  try {
    const { context, data } = openLink<{ orderId: string }>(store, "tracking", code);
    const order = orders(context).find(data.orderId);
    // If the order was merged, show the one that it was merged into.
    const goesOn = order?.situacao === "USADO EM MESCLAGEM" ? orders(context).find(order.mesclagemId!) : undefined;
    const ids = [data.orderId, goesOn?.id];
    const trips = trucksOf(
      context,
      ids.flatMap((id) => id ?? []),
    )
      .toSorted((a, b) => Number(a.number) - Number(b.number))
      .flatMap(({ status, orders: loaded = [] }) =>
        loaded
          .filter((one) => ids.includes(one.orderId) || ids.includes(saleOnTruck(one)))
          .map((one) => ({ ...one, isCancelled: status === "CANCELLED" })),
      );
    // The latest trip counts, unless it was cancelled. With shipments 7, 9 and 12, of which 12 is
    // cancelled, the customer sees 9; if all are cancelled, 12.
    const last = trips.findLast(({ isCancelled }) => !isCancelled) ?? trips.at(-1);
    if (!order || !last) throw new Refusal(404, "NOT_FOUND", "Esta entrega não existe mais. Fale com a loja.");
    const isOnRoad = last.deliveryStatus === "OUT_FOR_DELIVERY";
    // A merged order has the state of the merge, so a cancellation is read from the sale it went
    // into.
    const { situacao, dataHoraCancelamento: eventAt } = goesOn ?? order;
    const end =
      situacao === "CANCELADO" ? [{ eventAt, status: "CANCELLED", description: "O pedido foi cancelado." }] : [];
    return {
      code,
      orderNumber: order.numero,
      currentStatus: last.deliveryStatus ?? "PENDING",
      expectedDelivery: isOnRoad ? last.expectedDelivery : undefined,
      events: [
        ...end,
        ...trips
          .flatMap(({ events = [] }) => events)
          .toSorted((a, b) => (b.eventAt ?? "").localeCompare(a.eventAt ?? "")),
      ],
    };
  } catch (error) {
    // Only codes that end in "not found" count against the caller's IP address, which
    // demandPatience checks first; other errors are passed on uncounted.
    if (error instanceof Refusal && error.status === 404) noteFailure(guesser);
    throw error;
  }
});
