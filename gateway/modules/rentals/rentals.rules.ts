/** Car rentals: sales documents with a car, a period, extras and charges. */
import type { PedidoServicoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RentCarJson } from "#schema/pedido/rent_car_pb.js";
import { VehicleSchema, type VehicleJson } from "#schema/produto/produto_pb.js";
import { RentCarService } from "#schema/rentcar/rentcar_pb.js";
import type { ChargeJson } from "#schema/rentcarmodel/rentcarmodel_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText } from "../../../src/core/format/numbers.ts";
import { fromCents, lineTotal, toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { PRICE_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import {
  chargedDaysOf,
  isChargedAtReturn,
  daysIn,
  isRateLine,
  LATE,
  PATIENCE,
  rateCents,
  ratesFor,
  rentedDays,
  uncharged,
} from "../../../src/modules/rentals/shared/rates.ts";
import { carOf } from "../../../src/modules/rentals/shared/vehicle.ts";
import { Context } from "../../core/context.ts";
import { pick } from "../../core/pick.ts";
import { forbidden, invalid, Refusal } from "../../core/errors.ts";
import { followRecords, newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { cancelOrder, sentNotes } from "../orders/shared/cancel.ts";
import { withoutShare } from "../orders/shared/discounts.ts";
import { copyOf, newDocument } from "../orders/shared/documents.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { numbered, serviceLine } from "../orders/shared/lines.ts";
import {
  changeOrder,
  demandOpen,
  ENTERED,
  hasEntered,
  readOrder,
  withAlteration,
  withEvent,
} from "../orders/shared/orders.ts";
import { changeSale } from "../orders/shared/sale.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { ensureDefaults } from "./defaultServices.ts";
import { chargeOf, extraOf, followLines, lineOfAdded, rateLines, withoutOwnLines } from "./lines.ts";
import { followMileage } from "./mileage.ts";
import { conflictsOf, OUT_OF_USE, reservations, reserve, untilOf } from "./reservations.ts";

/**
 * The hooks make, complete and cancel hand back orders of another type unchanged.
 */
const TYPE = "TIPO_RENT_CAR";
const method = RentCarService.method;

// --- Members that a page can set

const typed = [
  "reference",
  "startDate",
  "endDate",
  "pickupLocation",
  "returnLocation",
  "customerLicenseNum",
  "customerLicenseExp",
  "customerDateOfBirth",
  "vehicleId",
  "vehicleMake",
  "vehicleModel",
  "vehicleYear",
  "vehicleType",
  "vehicleLicensePlate",
  "vehicleVin",
  "vehicleOdometer",
  "vehicleFuelLevel",
  "formerOdometer",
  "formerFuelLevel",
] as const satisfies (keyof RentCarJson)[];
/**
 * The prefix leaves out formerOdometer and formerFuelLevel, which belong to the car that is handed
 * back in an exchange.
 */
const ofCar = typed.filter((name) => name.startsWith("vehicle"));
/**
 * These two change with the use of a car, so chosenCar treats them apart from the members that
 * identify it.
 */
const ofState: (keyof RentCarJson)[] = ["vehicleOdometer", "vehicleFuelLevel"];

/**
 * Undefined, an empty string and 0 count as the same, so a form that sends "" for a member without
 * a stored value does not look like a change.
 */
const isSame = (a: RentCarJson, b: RentCarJson, members: readonly (keyof RentCarJson)[]) =>
  members.every((name) => (a[name] || "") === (b[name] || ""));

/** Data of the chosen car from the fleet. A rental keeps a car that has left the fleet since. */
function chosenCar(context: Context, block: RentCarJson, before: RentCarJson): RentCarJson {
  // The empty result leaves the block as it is. Without this exit each save would read the mileage
  // anew: a car that left with 40000 km and came back with 41200 km would seem to have left with
  // 41200 km.
  if (!block.vehicleId || isSame(block, before, ofCar)) return {};
  const vehicle = context.records(VehicleSchema).find(block.vehicleId);
  if (vehicle) {
    const now = carOf(vehicle);
    // Only mileage and fuel of a car that was chosen before follow the fleet.
    const isChosen = isSame(
      block,
      before,
      ofCar.filter((name) => !ofState.includes(name)),
    );
    // A car that was chosen before keeps its stored make, plate and so on, even if its fleet
    // record was edited since. For a newly chosen one, what carOf reads from the fleet takes
    // precedence over what the page sent.
    return isChosen ? { ...pick(before, ofCar), ...pick(now, ofState) } : now;
  }
  // Stored values take precedence over sent ones here too, as there is no fleet record left to
  // compare them with.
  if (block.vehicleId === before.vehicleId) return pick(before, ofCar);
  throw invalid("Este veículo não está mais na frota. Escolha outro.", "rentCar.vehicleId");
}

const time = (date?: string) => (date ? formatDatetime(date, "HH:mm") : "");

/**
 * A missing mileage reads as "0 km", and 41200 as "41.200 km".
 */
const km = (value: unknown) => `${Number(value ?? 0).toLocaleString("pt-BR")} km`;

/**
 * Empty parts are dropped before joining, so a car without a model leaves no double space.
 */
const carName = ({ vehicleMake, vehicleModel, vehicleLicensePlate }: RentCarJson) =>
  [vehicleMake, vehicleModel, vehicleLicensePlate].filter(Boolean).join(" ");

const tooFewKm = (least: number) =>
  new Refusal(400, "QUILOMETRAGEM_MENOR", `O carro já tinha ${km(least)}. Confira a quilometragem da devolução.`);

/** The renter has brought a car back for another one: whoever gets it next leaves with its mileage and fuel. */
function takeBackCar(context: Context, id: string, car: RentCarJson, odometer: number, fuelLevel = ""): void {
  const fleet = context.records(VehicleSchema);
  const vehicle = fleet.find(car.vehicleId!);
  // The reading may be below neither the mileage at departure nor that of the fleet. With 40000 km
  // at departure and 40500 km in the fleet, 40300 km is refused.
  const least = Math.max(Number(car.vehicleOdometer ?? 0), Number(vehicle?.odometer ?? 0));
  if (odometer < least) throw tooFewKm(least);
  // A car that was deleted from the fleet is still checked against its departure, but has no
  // record to update.
  if (!vehicle) return;
  const updatedAt = new Date().toISOString();
  const next = { ...vehicle, odometer, fuelLevel: fuelLevel || vehicle.fuelLevel, updatedAt };
  fleet.update(vehicle.id!, next, { version: false });
  // The stored start date limits this to rentals that begin later. The id keeps the current order,
  // which is just being completed, from being changed a second time.
  followMileage(context, vehicle.id!, car.startDate, id);
}

/**
 * A pickup is not recorded as such: the car counts as picked up once its start has passed, unless
 * notPickedUp is set. Without a car or a start the answer is false. A return does not alter the
 * answer, so callers look at returnedAt themselves.
 */
const isPickedUp = ({ vehicleId, startDate, notPickedUp }: RentCarJson): boolean =>
  Boolean(vehicleId && startDate) && Date.parse(startDate!) <= Date.now() && !notPickedUp;

/** Refuses to delete or cancel a rental whose car is out or was used. */
function demandUnused(order: PedidoJson): void {
  const { startDate, returnedAt } = order.rentCar ?? {};
  const isOut = isPickedUp(order.rentCar ?? {});
  // A rental that starts tomorrow passes, and so does a cancelled one. One that started an hour
  // ago is refused, unless its car was marked as not picked up.
  if (order.situacao === "CANCELADO" || !(returnedAt || isOut)) return;
  // This is tested first because a returned car still counts as picked up, and the two cases need
  // different advice.
  if (returnedAt)
    throw new Refusal(
      409,
      "LOCACAO_USADA",
      `${carName(order.rentCar!)} já foi usado, e voltou em ${formatDatetime(returnedAt, "DD/MM HH:mm")}. Para devolver os dias que sobraram, cancele o pagamento, mude a data da devolução, lance as diárias de novo e receba o que foi usado.`,
    );
  throw new Refusal(
    409,
    "CARRO_COM_CLIENTE",
    `${carName(order.rentCar!)} saiu em ${formatDatetime(startDate, "DD/MM HH:mm")} e ainda não voltou. Registre antes a devolução, e cobre os dias usados. Se o cliente nem retirou o carro, diga isso em "Opções", "Carro não foi retirado".`,
  );
}

// A restored rental is stored again, which requires its car to be free.
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== PedidoSchema.typeName || (action !== "DELETE" && action !== "REMOVE")) return;
  const records = reservations(new Context(store, { orgId: org }));
  // Only a DELETE is checked against the use of the car, so only then is the order read. A REMOVE
  // just frees the car.
  const order = action === "DELETE" ? (store.get(typeName, org, id)?.data as PedidoJson | undefined) : undefined;
  if (order?.tipo === TYPE) demandUnused(order);
  // The reservation bears the id of its order. It goes after the check, so that a refused deletion
  // leaves the car reserved.
  if (records.find(id)) records.remove(id);
});

// The rental member starts from the stored block and lays only picked members over it. What a page
// sends for returnedAt, finalOdometer or chargedDays is therefore ignored; those change through
// the rules further down.
joinSales("rentals", {
  of: [TYPE],
  /** Extras and charges of an existing rental are changed by separate calls; a new one includes them. */
  rental: (next = {}, { id, rentCar }) => ({
    ...rentCar,
    ...pick(next, [...typed, ...(id ? [] : (["extras", "charges"] as const))]),
  }),
  make: (context, sent) => {
    const { extras = [], charges = [] } = sent.rentCar ?? {};
    if (sent.tipo !== TYPE || !(extras.length || charges.length)) return sent;
    const madeExtras = extras.map((extra) => extraOf(context, extra));
    const madeCharges = charges.map((charge) => chargeOf(context, charge));
    const lines = [...madeExtras, ...madeCharges].map(({ line }) => line);
    // A sent line with the id of an extra or charge gives way to the line made here, so that
    // nothing is billed twice. Lines without an id cannot clash and are kept.
    const own = new Set(lines.map(({ id }) => id));
    return {
      ...sent,
      servicos: [...(sent.servicos ?? []).filter(({ id }) => !id || !own.has(id)), ...lines],
      rentCar: {
        ...sent.rentCar,
        extras: madeExtras.map(({ extra }) => extra),
        charges: madeCharges.map(({ charge }) => charge),
      },
    };
  },
  complete: (context, order, before) => {
    if (order.tipo !== TYPE) return order;
    // A new rental is compared with an empty block, so its car and its period count as changed and
    // are checked in full.
    const stored = before?.rentCar ?? {};
    // The two former members are only input for an exchange. Taking them out here keeps them from
    // being stored with the rental.
    const { formerOdometer, formerFuelLevel, ...block } = order.rentCar ?? {};
    const { startDate, endDate } = block;
    // Refuse to remove the car: it could be reserved by others while it is out.
    if (stored.vehicleId && !block.vehicleId && order.situacao !== "CANCELADO")
      demandUnused({ ...order, rentCar: stored });
    // The dates are compared only if one of them has changed, so that a rental stored earlier can
    // still be saved for other reasons. Equal times are refused as well.
    const hasNewPeriod = !isSame(block, stored, ["startDate", "endDate"]);
    if (hasNewPeriod && startDate && endDate && Date.parse(endDate) <= Date.parse(startDate))
      throw invalid("A devolução precisa ser depois da retirada.", "rentCar.endDate");
    // A new order has no car to replace, hence the test of before.
    const isOther = Boolean(before) && (stored.vehicleId ?? "") !== (block.vehicleId ?? "");
    // It is an exchange only while the stored car is out. Choosing another car before the pickup
    // or after the return just changes the rental, without mileage to take back or an event.
    const isExchange = isOther && Boolean(block.vehicleId) && isPickedUp(stored) && !stored.returnedAt;
    // Later members win: data of the car replace those of the sent block, and the computed members
    // replace both. Another car without an exchange sets chargedDays to 0, so that withRates then
    // charges all days at the rates of the new car. The plates of several exchanges add up in
    // formerPlates.
    const rentCar: RentCarJson = {
      ...followLines({ ...order, rentCar: block }),
      ...chosenCar(context, block, stored),
      // Days that were agreed on with a car that is out keep their price.
      chargedDays: isOther && !isExchange ? 0 : block.chargedDays,
      formerPlates: isExchange
        ? [stored.formerPlates, stored.vehicleLicensePlate].filter(Boolean).join(" ")
        : block.formerPlates,
      pickupTime: time(startDate),
      returnTime: time(endDate),
      reservationNumber: block.hqRentalId ? block.reservationNumber : String(order.numero ?? ""),
    };
    const next = { ...order, rentCar };
    // This needs the finished block with its final car and dates. isOut is true when a stored
    // return is gone from the new state, which is what undoReturn brings about.
    reserve(context, next, { isOut: Boolean(stored.returnedAt) && !rentCar.returnedAt });
    // Without a mileage, or with 0, the exchange goes through and the fleet record of the former
    // car stays as it was.
    if (isExchange && formerOdometer) takeBackCar(context, order.id!, stored, formerOdometer, formerFuelLevel);
    // The event keeps the mileage of the former car, because rentCar holds only that of the new
    // one from now on.
    if (isExchange)
      return withEvent(
        context,
        next,
        "PEDIDO_EVENT_TYPE_RENTAL_CHANGED",
        `Carro trocado: ${carName(stored)}, que saiu com ${km(stored.vehicleOdometer)}${formerOdometer ? ` e voltou com ${km(formerOdometer)}` : ""}, por ${carName(rentCar)}, com ${km(rentCar.vehicleOdometer)}`,
      );
    return next;
  },
  cancel: (_context, order) => {
    if (order.tipo === TYPE) demandUnused(order);
    return order;
  },
  /** A copy keeps renter and car, without dates and history. */
  clone: (context, order, useCurrentPrices) => {
    const { extras = [], ...block } = order.rentCar ?? {};
    // Picking the typed members leaves out the return, the charges, the charged days and the
    // former plates. Extras get new ids, as an id ties an extra to its line and the copy must not
    // share it with the original.
    const rentCar: RentCarJson = {
      ...pick(block, typed),
      startDate: undefined,
      endDate: undefined,
      extras: extras.map((extra) => ({ ...extra, id: newId() })),
    };
    // Agreed prices are carried over only for a user with PRICE_RIGHT; for others the copy takes
    // current prices, whatever was asked for.
    return newDocument(
      context,
      copyOf(
        context,
        { ...order, servicos: withoutOwnLines(order), rentCar },
        useCurrentPrices || !context.can(PRICE_RIGHT),
      ),
      undefined,
      { typed: false },
    );
  },
});

// --- Extras and charges

function rentalOf(context: Context, id: string): PedidoJson {
  // The rules that change a rental pass through here first, so the id of another kind of order is
  // refused before anything is written.
  const order = readOrder(context, id, "altera");
  if (order.tipo !== TYPE) throw invalid(`${documentLabel(order)} não é uma locação.`);
  return order;
}

/** Refuses changes of lines once there is a fiscal note. Whether one can be taken out follows from what its own note and the payments say. */
function demandUnbilled(before: PedidoJson, after: PedidoJson): void {
  const [note] = sentNotes(before);
  if (!note) return;
  const lines = new Map(after.servicos?.map((line) => [line.id, line]));
  // Only lines that existed before are compared, by quantity and unit price. Added lines pass, so
  // a difference can still be billed beside the note. A line that was taken out is compared with
  // itself and passes here too.
  const isOther = (line: PedidoServicoJson) => {
    const now = lines.get(line.id) ?? line;
    return now.quantidade !== line.quantidade || now.valorUnitario !== line.valorUnitario;
  };
  if (before.servicos?.some(isOther))
    throw new Refusal(
      409,
      "NOTA_VALIDA",
      `${documentLabel(before)} tem a ${note} emitida. Lance a diferença em "Cobranças extras".`,
    );
}

/** Changes a rental. A paid one is reopened if the renter owes more, such as for additional days. */
function changeRental(context: Context, id: string, change: (order: PedidoJson) => PedidoJson): PedidoJson {
  // The transaction holds the look at situacao and the change together, so that the branch chosen
  // still fits the order when it is written.
  return context.transaction(() => {
    if (rentalOf(context, id).situacao !== "FECHADO") return changeSale(context, id, change);
    return changeOrder(context, id, (order) => {
      const next = change(order);
      // A change that hands back the same object did nothing, for instance because the line was
      // deleted already, so an issued note is no obstacle to it.
      if (next !== order) demandUnbilled(order, next);
      return next;
    });
  });
}

function withLine(context: Context, order: PedidoJson, sent: PedidoServicoJson): PedidoJson {
  const { servicos = [] } = order;
  const stored = servicos.find(({ id }) => id === sent.id);
  // Sent members are laid over the stored line, so those that were not sent keep their value.
  const line = serviceLine(context, order, withoutShare({ ...stored, ...sent }), stored);
  // A changed line keeps its place and number; only an added one has the list numbered anew.
  const changed = {
    ...order,
    servicos: stored ? servicos.map((other) => (other === stored ? line : other)) : numbered([...servicos, line]),
  };
  // An added line is entered under its own id. isGone relies on this: an id that was entered but
  // has no line any more was deleted. A change gets a fresh id, as the line's own is already in
  // use.
  return withAlteration(
    context,
    changed,
    stored ? newId() : line.id!,
    stored ? "Alteração" : ENTERED,
    line.servicoNome,
    Number(line.quantidade),
  );
}

function withoutLine(context: Context, order: PedidoJson, id: string): PedidoJson {
  // Only the service line is looked up and taken out here; the entries in rentCar.extras and
  // rentCar.charges are not touched.
  const line = order.servicos?.find((other) => other.id === id);
  // A colleague has deleted it already.
  if (!line) return order;
  return withAlteration(
    context,
    { ...order, servicos: numbered(order.servicos!.filter((other) => other !== line)) },
    newId(),
    "Exclusão",
    line.servicoNome,
    Number(line.quantidade),
  );
}

/** Adds or replaces an entry by its id, so that a retry adds nothing twice. */
const placed = <Entry extends { id?: string }>(entries: readonly Entry[] = [], entry: Entry): Entry[] =>
  entries.some(({ id }) => id === entry.id)
    ? entries.map((other) => (other.id === entry.id ? entry : other))
    : [...entries, entry];

/** Whether an entry was deleted since, so that a late retry does not restore it. */
const isGone = (order: PedidoJson, id = "") =>
  Boolean(id) && hasEntered(order, id) && !order.servicos?.some((line) => line.id === id);

rule(method.addExtra, ({ reservationId = "", extra: sent = {} }, context) => ({
  reservation: changeRental(context, reservationId, (order) => {
    if (isGone(order, sent.id)) return order;
    // One call yields both the entry for rentCar and the line that bills it. Both are placed by
    // id, so sending the same extra again replaces the two together.
    const { extra, line } = extraOf(context, sent);
    return {
      ...withLine(context, order, line),
      rentCar: { ...order.rentCar, extras: placed(order.rentCar?.extras, extra) },
    };
  }),
}));

function withCharge(context: Context, order: PedidoJson, sent: ChargeJson): PedidoJson {
  // The stored charge is passed along as the former state. The test for an id is needed because
  // two charges without one would otherwise count as the same.
  const { charge, line } = chargeOf(
    context,
    sent,
    order.rentCar?.charges?.find(({ id }) => id && id === sent.id),
  );
  return {
    ...withLine(context, order, line),
    rentCar: { ...order.rentCar, charges: placed(order.rentCar?.charges, charge) },
  };
}

rule(method.addCharge, ({ reservationId = "", charge = {} }, context) => ({
  reservation: changeRental(context, reservationId, (order) =>
    isGone(order, charge.id) ? order : withCharge(context, order, charge),
  ),
}));

// An extra and its line share one id, so the id of the extra is enough to find the line. Charges
// work the same way.
rule(method.removeExtra, ({ reservationId = "", extraId = "" }, context) => ({
  reservation: changeRental(context, reservationId, (order) => withoutLine(context, order, extraId)),
}));
rule(method.removeCharge, ({ reservationId = "", chargeId = "" }, context) => ({
  reservation: changeRental(context, reservationId, (order) => withoutLine(context, order, chargeId)),
}));

/**
 * Charges the rented days. Those that were charged before keep their price, and a longer rental costs besides what it would cost more today; the
 * lines are made anew only where that is the same.
 */
function withRates(context: Context, order: PedidoJson): PedidoJson {
  const { rentCar = {}, servicos = [] } = order;
  const vehicle = rentCar.vehicleId ? context.records(VehicleSchema).find(rentCar.vehicleId) : undefined;
  const standing = servicos.filter(({ id }) => isRateLine(id));
  // chargedDays counts only while there are rate lines. If they were all deleted, the whole period
  // is charged from the start.
  const before = standing.length ? Number(rentCar.chargedDays ?? 0) : 0;
  const days = rentedDays(rentCar.startDate, rentCar.endDate);
  // Calling this again for an unchanged number of days leaves the agreed prices alone, even if the
  // rates of the fleet have risen.
  if (before && before === days) return order;
  if (isChargedAtReturn(order))
    throw invalid("As diárias que faltavam já foram cobradas na devolução. Exclua antes essa cobrança.");
  const charged = { ...order, rentCar: { ...rentCar, chargedDays: days } };
  // What the days charged before would cost at today's rates; an empty vehicle stands in for one
  // that is gone from the fleet.
  const then = ratesFor(vehicle ?? {}, before);
  // The lines match only if kind, quantity and price in cents agree. Comparing the lengths as well
  // rules out a stored line that today's rates would not produce.
  const isAsToday =
    then.length === standing.length &&
    then.every(({ id, quantity, cents }) =>
      standing.some(
        (line) => line.id === id && Number(line.quantidade) === quantity && toCents(line.valorUnitario) === cents,
      ),
    );
  // Say 3 days were charged at 100, the daily rate is now 120, and the rental grows to 5 days. The
  // old lines stay, and one line for 2 days is added at 5 × 120 − 3 × 120 = 240. An issued note
  // leads here too, because its lines may not change.
  if (vehicle && before && days > before && (!isAsToday || sentNotes(order).length)) {
    const cents = rateCents(ratesFor(vehicle, days)) - rateCents(then);
    const car = [vehicle.make, vehicle.model].filter(Boolean).join(" ");
    // If both periods cost the same, no line is added, yet chargedDays still moves on, so that the
    // next call finds nothing to do.
    return cents
      ? withLine(context, charged, lineOfAdded(context, { days: days - before, until: days, cents, car }))
      : charged;
  }
  // Reached for a first charge, a shorter period, unchanged rates or a car that is gone. Prices in
  // the stored lines go before those of the fleet, so a shortened rental keeps what was agreed for
  // a day, a week or a month.
  const agreed = (id: string) => (before ? standing.find((line) => line.id === id)?.valorUnitario : undefined);
  const lines = rateLines(
    context,
    order,
    vehicle && {
      ...vehicle,
      dailyRate: agreed("diaria") ?? vehicle.dailyRate,
      weeklyRate: agreed("semanal") ?? vehicle.weeklyRate,
      monthlyRate: agreed("mensal") ?? vehicle.monthlyRate,
    },
  );
  // Rate lines of a kind that is no longer needed go, such as the weekly one when a rental shrinks
  // to 3 days. The others must stay in the list, so that withLine finds them and changes them in
  // place.
  const kept = new Set(lines.map((line) => line.id));
  const rest = servicos.filter((line) => !isRateLine(line.id) || kept.has(line.id));
  // Each line is applied to the result of the one before, so that all lines and their alterations
  // add up in one order.
  return lines.reduce<PedidoJson>((result, line) => withLine(context, result, line), { ...charged, servicos: rest });
}

rule(method.applyRates, ({ id = "" }, context) => ({
  reservation: changeRental(context, id, (order) => withRates(context, order)),
}));

rule(method.syncDefaultServices, ({ orgId = "" }, context) => {
  // The orgId is only compared: the services are created in the organisation of the context, also
  // when none is sent.
  if (orgId && orgId !== context.orgId) throw forbidden("Entre na empresa cujos serviços devem ser criados.");
  const { created, existing } = context.transaction(() => ensureDefaults(context));
  return {
    orgId: context.orgId,
    totalDefaultServices: created.length + existing.length,
    createdCount: created.length,
    existingCount: existing.length,
    createdCodes: created,
    existingCodes: existing,
  };
});

// --- Cancellation and return of the car

rule(method.cancelReservation, ({ id = "", reason = "" }, context) => {
  rentalOf(context, id);
  return { reservation: cancelOrder(context, id, reason) };
});

/** Number of days ahead for which other reservations of the car are checked. */
const PROMISED_DAYS = 30;

/**
 * The fixed id allows one such charge per rental and lets undoReturn find its line again. The name
 * says "a mais" only if other days were charged before.
 */
const lateCharge = (order: PedidoJson, { days, cents }: { days: number; cents: number }): ChargeJson => ({
  id: LATE,
  type: "LATE_RETURN",
  name: chargedDaysOf(order)
    ? countText(days, "diária a mais", "diárias a mais")
    : countText(days, "diária", "diárias"),
  amount: fromCents(cents),
});

/** Days that the renter has had and was not charged may have been paid to whoever takes the car back. */
function tellUncharged(context: Context, order: PedidoJson, vehicle?: VehicleJson): void {
  // PATIENCE is taken off the present time, so a renter who is late by less than that is treated
  // as on time.
  const { days, cents } = uncharged(order, vehicle, new Date(Date.now() - PATIENCE).toISOString());
  tellTakenBack(context, {
    what: `${documentLabel(order)}: ${countText(days, "diária não cobrada", "diárias não cobradas")}`,
    amount: cents,
    actionUrl: documentPath(order),
    isUsual: true,
  });
}

/** Rates rise by so much between a reservation and its return. */
const USUAL_SHARE = 0.8;

/** Days can be charged in hundredths, or at the rates of a cheaper car. */
function tellCheapDays(context: Context, order: PedidoJson, vehicle: VehicleJson = {}): void {
  const { rentCar = {}, servicos = [] } = order;
  // Extras and charges say nothing about the price of the days and are left out. All other lines
  // count, including those that were not made from rates.
  const beside = new Set([...(rentCar.extras ?? []), ...(rentCar.charges ?? [])].map(({ id }) => id));
  const asked = servicos
    .filter(({ id }) => !beside.has(id))
    .reduce((sum, line) => sum + lineTotal(line.valorUnitarioOriginal || line.valorUnitario, line.quantidade), 0);
  const days = chargedDaysOf(order);
  // With 100000 cents due, 80000 are enough if the rate lines cover all charged days or there are
  // none. If they cover fewer days, the full 100000 are needed.
  const due = rateCents(ratesFor(vehicle, days));
  const lines = servicos.filter(({ id }) => isRateLine(id));
  const covered = lines.reduce((sum, { id, quantidade }) => sum + Number(quantidade) * daysIn(id), 0);
  // Prices may have risen since, and days have not.
  if (asked >= (lines.length && covered < days ? 1 : USUAL_SHARE) * due) return;
  tellTakenBack(context, {
    what: `${documentLabel(order)}: diárias abaixo das de ${carName(rentCar)}`,
    amount: due - asked,
    actionUrl: documentPath(order),
    isUsual: true,
  });
}

/** Records the return of the car: it becomes free, and the fleet gets its mileage. Debts stay. */
rule(method.completeReservation, (request, context) => {
  const { id = "", finalOdometer = 0, finalFuelLevel = "", notes = "", chargesLateDays } = request;
  rentalOf(context, id);
  const reservation = changeOrder(context, id, (order) => {
    const { rentCar = {} } = order;
    // A closed rental can still take its car back; in any other state the order has to be open.
    if (order.situacao !== "FECHADO") demandOpen(order);
    // The same values sent again are a retry and add no second event. Other values correct the
    // return that was recorded.
    const isRepeated =
      rentCar.returnedAt &&
      rentCar.finalOdometer === finalOdometer &&
      (rentCar.finalFuelLevel ?? "") === finalFuelLevel &&
      (rentCar.returnNotes ?? "") === notes.trim();
    if (isRepeated) return order;
    const fleet = context.records(VehicleSchema);
    const vehicle: VehicleJson | undefined = rentCar.vehicleId ? fleet.find(rentCar.vehicleId) : undefined;
    // Whether the fleet's mileage comes from this rental, so that it may be corrected.
    const wroteLast = Boolean(rentCar.returnedAt) && vehicle?.odometer === rentCar.finalOdometer;
    // Suppose a car left with 40000 km and its return was entered as 45000 by mistake. While the
    // fleet still shows 45000, a correction to 41500 is measured against 40000 only. Once the
    // fleet shows 46000, that is the least again.
    const least = Math.max(Number(rentCar.vehicleOdometer ?? 0), wroteLast ? 0 : Number(vehicle?.odometer ?? 0));
    if (finalOdometer < least) throw tooFewKm(least);
    if (vehicle) {
      // An empty fuel level keeps the one known to the fleet. Status 2 becomes 1, and other values
      // stay as they are.
      const next = {
        ...vehicle,
        odometer: finalOdometer,
        fuelLevel: finalFuelLevel || vehicle.fuelLevel,
        status: vehicle.status === 2 ? 1 : vehicle.status,
        updatedAt: new Date().toISOString(),
      };
      fleet.update(vehicle.id!, next, { version: false });
      // This also runs for a correction, so that later rentals do not keep the wrong reading.
      followMileage(context, vehicle.id!, rentCar.startDate, id);
    }
    // Late days are charged at the first recording of a return only, not when it is corrected.
    const late = chargesLateDays && !rentCar.returnedAt ? uncharged(order, vehicle) : undefined;
    const charged = late?.cents ? withCharge(context, order, lateCharge(order, late)) : order;
    // With more kilometres than it came back with, it was still out.
    const wasOut = !rentCar.returnedAt || finalOdometer > Number(rentCar.finalOdometer ?? 0);
    // Nothing is told if late days were worked out for charging, or if a correction does not raise
    // the mileage.
    if (!late && wasOut) tellUncharged(context, order, vehicle);
    if (!rentCar.returnedAt) tellCheapDays(context, order, vehicle);
    // This starts from charged and not from the old rentCar, or the late charge just added would
    // be lost. A correction keeps the time of the first return.
    const returned = {
      ...charged.rentCar,
      notPickedUp: false,
      returnedAt: rentCar.returnedAt ?? new Date().toISOString(),
      finalOdometer,
      finalFuelLevel,
      returnNotes: notes.trim(),
    };
    return withEvent(
      context,
      { ...charged, rentCar: returned },
      "PEDIDO_EVENT_TYPE_RENTAL_CHANGED",
      `Carro devolvido com ${km(finalOdometer)}`,
    );
  });
  return { reservation };
});

/** Undoes a wrong return: the car is out again. Names renters who have reserved it since. */
rule(method.undoReturn, ({ id = "" }, context) => {
  rentalOf(context, id);
  const reservation = changeOrder(context, id, (order) => {
    // Splitting off the members of the return leaves a block as it was while the car was out. The
    // two underscored names exist only to drop their values.
    const { returnedAt, finalOdometer, finalFuelLevel: _1, returnNotes: _2, ...rentCar } = order.rentCar ?? {};
    if (!returnedAt) return order;
    const fleet = context.records(VehicleSchema);
    const vehicle = rentCar.vehicleId ? fleet.find(rentCar.vehicleId) : undefined;
    // The fleet goes back to the state at departure only while it still shows the mileage of this
    // return. If it has changed since, the newer reading stays.
    if (vehicle && vehicle.odometer === finalOdometer) {
      fleet.update(
        vehicle.id!,
        {
          ...vehicle,
          odometer: rentCar.vehicleOdometer,
          fuelLevel: rentCar.vehicleFuelLevel,
          updatedAt: new Date().toISOString(),
        },
        { version: false },
      );
      followMileage(context, vehicle.id!, rentCar.startDate, id);
    }
    // The late charge came with the return and goes with it. Without such a line the order passes
    // through unchanged.
    const next = withoutLine(context, { ...order, rentCar }, LATE);
    return withEvent(context, next, "PEDIDO_EVENT_TYPE_RENTAL_CHANGED", "Devolução do carro desfeita");
  });
  const { vehicleId = "", startDate } = reservation.rentCar ?? {};
  // The search runs from the start of this rental to 30 days from now, leaves out the rental
  // itself, and uses only the first conflict. It merely informs: the return has been undone by
  // then.
  const [next] = conflictsOf(context, {
    id: vehicleId,
    startDate,
    endDate: new Date(Date.now() + PROMISED_DAYS * 86_400_000).toISOString(),
    except: [id],
  });
  const promised =
    next &&
    `${carName(reservation.rentCar!)} está reservado de ${formatDatetime(next.startDate, "DD/MM HH:mm")} a ${formatDatetime(next.endDate, "DD/MM HH:mm")}${next.sourceNumber ? ` na Locação Nº ${next.sourceNumber}` : ""}.`;
  return { reservation, promised };
});

rule(method.setNotPickedUp, ({ id = "", notPickedUp = false }, context) => {
  rentalOf(context, id);
  const reservation = changeOrder(context, id, (order) => {
    // A missing value counts as false, so repeating the call adds no event. The value feeds
    // isPickedUp, and thereby decides whether the rental can be cancelled.
    if (Boolean(order.rentCar?.notPickedUp) === notPickedUp) return order;
    if (order.rentCar?.returnedAt) throw invalid("O carro desta locação já foi devolvido.");
    return withEvent(
      context,
      { ...order, rentCar: { ...order.rentCar, notPickedUp } },
      "PEDIDO_EVENT_TYPE_RENTAL_CHANGED",
      notPickedUp ? "O cliente não retirou o carro" : "O cliente retirou o carro",
    );
  });
  return { reservation };
});

// --- Available cars

rule(method.listVehicles, ({ startDate, endDate, reservationId = "" }, context) => {
  const fleet = context
    .records(VehicleSchema)
    .list()
    .filter(({ status }) => status !== OUT_OF_USE);
  const vehicles = fleet.map((vehicle) => {
    // Without both dates no car counts as taken. The rental being edited is left out, or its own
    // car would appear as unavailable to it.
    const taken =
      startDate && endDate
        ? conflictsOf(context, { id: vehicle.id!, startDate, endDate, except: [reservationId] })
        : [];
    return { vehicle, available: !taken.length, takenUntil: taken.length ? untilOf(taken.at(-1)!) : undefined };
  });
  // Available cars come first, and within each group the cheaper daily rate leads. A car without a
  // rate counts as 0 and so stands at the front of its group.
  const order = (one: (typeof vehicles)[number]) => (one.available ? 0 : 1);
  return {
    vehicles: vehicles.toSorted(
      (a, b) => order(a) - order(b) || Number(a.vehicle.dailyRate ?? 0) - Number(b.vehicle.dailyRate ?? 0),
    ),
  };
});
