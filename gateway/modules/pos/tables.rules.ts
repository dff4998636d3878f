/** Tables and consumption cards. Each has at most one open order, whoever opens it. */
import { ReservationSchema, MesasService, type ReservationJson, type StatusItemJson } from "#schema/mesas/mesas_pb.js";
import { PedidoSchema, type PedidoConsumptionControlJson, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { asPercent, fromCents, percentOf, toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { MAIN_SECTOR, missingUnit, placeOf, sectorsOf, unitName } from "../../../src/modules/pos/shared/tables.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { isServiceProduct } from "../nfe/shared/services.ts";
import { joinedDiscounts, withDiscounts } from "../orders/shared/discounts.ts";
import { changeOrder, MOVED, orders, readOrder, withEvent, withOwnSellers } from "../orders/shared/orders.ts";
import { salesSettings } from "../orders/shared/settings.ts";
import { joinSales, stepsOf } from "../orders/shared/joining.ts";
import { withCustomersPrices } from "../orders/shared/lines.ts";
import { seenTogether } from "../orders/shared/seenTotals.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { joinLines } from "../orders/shared/ownLines.ts";
import { tellIfAsked } from "./askedBills.ts";

const PERMISSION = "vendas.mesa";
/**
 * Can be undefined, so the readers below use `?.` or a default.
 */
const settings = (context: Context) => salesSettings(context).consumo;
/**
 * Blank names stand for the main sector, and case and outer spaces do not count: " bar " becomes
 * "BAR".
 */
const code = (sector = "") => sector.trim().toUpperCase() || MAIN_SECTOR.code;

/**
 * Resolves a sector name to the code and name in the settings. Compare sectors by the code
 * returned here, not by the stored text, so that both sides go through the same settings.
 */
function place(context: Context, number = 0, sector = ""): { number: number; sector: string; sectorName: string } {
  const { code, name } = placeOf(number, sector, settings(context));
  return { number, sector: code, sectorName: name };
}

/**
 * Checks only that the settings have this number, not whether it is taken. Those who must still
 * reach orders at removed tables look for the order first.
 */
function demandUnit(context: Context, number: number): void {
  const problem = missingUnit(number, settings(context));
  if (problem) throw invalid(problem, "number");
}

/**
 * The number stays on the order after its release, so the number alone does not show who sits
 * there. The situation is not looked at here: callers have to check for PENDENTE themselves.
 */
const holds = ({ consumptionControl: control }: PedidoJson) => Boolean(control?.number) && !control!.released;

/**
 * The query narrows by number only. The sector is compared afterwards, since the stored one must
 * first be resolved by `place`.
 */
const openOrdersAt = (context: Context, number: number, sector: string): PedidoJson[] =>
  orders(context)
    .list({ match: { situacao: "PENDENTE", "consumptionControl.number": number } })
    .filter((order) => holds(order) && place(context, number, order.consumptionControl!.sector).sector === sector);

/**
 * One hit is enough here, as the complete step below refuses a second order. The restoring step
 * needs the whole list, because the first hit may be the restored order itself.
 */
const openAt = (context: Context, number: number, sector: string): PedidoJson | undefined =>
  openOrdersAt(context, number, sector)[0];

/** Reservations whose time has not passed, the next one first. */
const reservationsOf = (context: Context): ReservationJson[] => {
  // Times are compared as text, which follows their order as long as they are ISO strings in the
  // same form. A reservation without an end stays in the list until it is removed.
  const now = new Date().toISOString();
  return context
    .records(ReservationSchema)
    .list()
    .filter(({ reservedUntil }) => !reservedUntil || reservedUntil > now)
    .toSorted((a, b) => (a.reservedFrom ?? "").localeCompare(b.reservedFrom ?? ""));
};
/** Whether the table is already kept free for the guests, who may come later. */
const isKept = ({ reservedFrom = "" }: ReservationJson) => reservedFrom <= new Date().toISOString();
/**
 * Keeps the order of `reservationsOf`, so a `find` on the result gives the earliest one that fits.
 */
const reservationsAt = (context: Context, number: number, sector: string): ReservationJson[] =>
  reservationsOf(context).filter(
    (entry) => entry.number === number && place(context, number, entry.sector).sector === sector,
  );
/**
 * Ignores reservations that begin later: with one from 20:00, the table is still open to others at
 * 19:30.
 */
const reservedAt = (context: Context, number: number, sector: string): ReservationJson | undefined =>
  reservationsAt(context, number, sector).find(isKept);

/**
 * Without a reservation each member is undefined, so the result can be spread into any status
 * item.
 */
const toldOf = ({ id, reservedBy, reservedFrom, reservedUntil, notes }: ReservationJson = {}): StatusItemJson => ({
  reservationId: id,
  reservedBy,
  reservedFrom,
  reservedUntil,
  notes,
});

/**
 * Builds the refusal but leaves the throw to the caller. The id of the order that holds the table
 * goes along, so the answer tells which one it is.
 */
function occupied(context: Context, order: PedidoJson): Refusal {
  const { displayName, type, number = 0 } = order.consumptionControl!;
  const text = `${displayName || unitName(type || settings(context)?.type, number)} já tem um pedido aberto (Nº ${order.numero}).`;
  return new Refusal(409, "MESA_OCUPADA", text, [], { orderId: order.id! });
}

/** Nobody looks for a bill that is at no table, also if its guests have paid. */
function tellReleased(context: Context, order: PedidoJson, before?: PedidoJson): void {
  // Reports only the step from held to released of an order that is still open. Saving a released
  // order again is silent, since `before` no longer holds the table, and so is a new order, which
  // has no `before`.
  const control = order.consumptionControl;
  if (!control?.released || order.situacao !== "PENDENTE" || !before || !holds(before)) return;
  tellTakenBack(context, {
    what: `${documentLabel(order)}: ${control.displayName || "mesa"} liberada sem pagamento`,
    amount: toCents(order.divida),
    actionUrl: documentPath(order),
    isUsual: true,
  });
}

/** A table is called by its number, whatever a page sends: this heads the tickets of the kitchen. */
function withUnitName(context: Context, order: PedidoJson): PedidoJson {
  // The type stored on the order goes before the one in the settings. An order without a number
  // loses any name it had, and if the name already fits, the same object is returned.
  const { number, type, ...control } = order.consumptionControl ?? {};
  const displayName = number ? unitName(type || settings(context)?.type, number) : "";
  return (control.displayName ?? "") === displayName
    ? order
    : { ...order, consumptionControl: { ...order.consumptionControl, displayName } };
}

joinSales("tables", {
  // Refuses a second open order for a table, even if two waiters open it in the same second.
  complete: (context, sent, before) => {
    // The name is set first because the message about a release shows it. That message must also
    // come before the next return, where released orders leave.
    const order = withUnitName(context, sent);
    const control = order.consumptionControl;
    tellReleased(context, order, before);
    if (!control?.number || control.released || order.situacao !== "PENDENTE") return order;
    // `isThere` means that the order held this same table before the change. One that was released
    // does not count, even with the same number, so taking its table again goes through the check
    // for other orders below.
    const known = before?.consumptionControl;
    const { sector, sectorName } = place(context, control.number, control.sector);
    const isThere =
      known &&
      !known.released &&
      known.number === control.number &&
      place(context, known.number, known.sector).sector === sector;
    // If a paid bill is reopened after a refund while other guests are at the table, it leaves the table.
    if (isThere)
      return before.situacao !== "PENDENTE" && openAt(context, control.number, sector)
        ? { ...order, consumptionControl: { ...control, released: true } }
        : order;
    // An existing order stays valid, even if its table was removed from the settings.
    if (known?.number !== control.number) demandUnit(context, control.number);
    // Only an order that leaves a table it still held counts as moved. A change of sector under
    // the same number gets here too.
    if (before && known?.number && !known.released)
      tellIfAsked(context, before, "foi para outra mesa", toCents(order.divida));
    // Finding the order itself is no conflict, so the ids are compared before refusing.
    const other = openAt(context, control.number, sector);
    if (other && other.id !== order.id) throw occupied(context, other);
    // One with an end comes back if others have sat there before.
    const reservation = reservedAt(context, control.number, sector);
    // Without an end it would never drop out of `reservationsOf` and would keep the table again
    // once this bill is closed.
    if (reservation && !reservation.reservedUntil) context.records(ReservationSchema).remove(reservation.id!);
    // An opening time that is already set is kept, so moving to another table does not restart it.
    return {
      ...order,
      consumptionControl: {
        ...control,
        sector,
        sectorName,
        status: "CONSUMPTION_STATUS_OCCUPIED",
        openedAt: control.openedAt ?? new Date().toISOString(),
      },
    };
  },
});

/** Clears the table of a restored bill if it is taken. */
beforeRestoring(PedidoSchema, (context, order) => {
  // Bills that are no longer pending, or hold no table, claim nothing and are left as they are.
  const { number = 0, sector } = order.consumptionControl ?? {};
  if (order.situacao !== "PENDENTE" || !holds(order)) return;
  const isTaken = openOrdersAt(context, number, place(context, number, sector).sector).some(
    ({ id }) => id !== order.id,
  );
  // The bill stays open and keeps its number; only its claim on the table is dropped. The others
  // at the table are not touched.
  if (isTaken)
    changeOrder(
      context,
      order.id!,
      (stored) => ({ ...stored, consumptionControl: { ...stored.consumptionControl, released: true } }),
      { right: null },
    );
});

/**
 * The sector is passed in, because an order of a removed table is listed under a sector that may
 * not be its own. The status follows `closingRequested`, not the stored status, and `itemsCount`
 * counts lines, not quantities.
 */
function itemOf(order: PedidoJson, sector: string): StatusItemJson {
  const control = order.consumptionControl!;
  return {
    id: order.id,
    numero: order.numero,
    number: control.number,
    sector,
    status: control.closingRequested ? "CONSUMPTION_STATUS_CLOSING" : "CONSUMPTION_STATUS_OCCUPIED",
    orderTotal: order.valorTotal,
    itemsCount: (order.produtos?.length ?? 0) + (order.servicos?.length ?? 0),
    guestsCount: control.guestsCount,
    displayName: control.displayName,
    openedAt: control.openedAt ?? order.createdAt,
    customerName: order.pessoa?.nome,
    sellerName: order.vendedor?.nome,
    closingRequested: control.closingRequested,
  };
}

rule(MesasService.method.getStatus, ({ sector: wanted = "" }, context) => {
  context.demand(`${PERMISSION}.consulta`);
  const sectors = sectorsOf(settings(context));
  // An unknown sector falls back to the first one, so the settings must yield at least one.
  const sector = sectors.find((entry) => entry.code === code(wanted)) ?? sectors[0]!;
  // Show open orders of removed tables in the first sector, so that they can be paid.
  const isStray = (number: number) => sector === sectors[0] && Boolean(missingUnit(number, settings(context)));
  const isWithin = (number = 0) => number >= sector.start && number <= sector.end;
  // The number must lie in the sector's range and the stored name must resolve to its code.
  const isHere = (number = 0, name = "") => isWithin(number) && place(context, number, name).sector === sector.code;
  // The condition leaves out orders that have no table number. Released ones still have theirs, so
  // `holds` has to drop them afterwards.
  const taken = orders(context)
    .list({
      match: { situacao: "PENDENTE" },
      conditions: [{ fieldName: "consumptionControl.number", operator: "GTE", value: "1" }],
    })
    .filter((order) => {
      const { number = 0, sector: name } = order.consumptionControl ?? {};
      return holds(order) && (isHere(number, name) || isStray(number));
    })
    .map((order) => itemOf(order, sector.code));
  const busy = new Set(taken.map(({ number }) => number));
  const next = new Map<number | undefined, ReservationJson>();
  // The list is sorted by start, so the first entry met for a number is its next reservation;
  // later ones are not shown.
  for (const entry of reservationsOf(context))
    if (isHere(entry.number, entry.sector) && !next.has(entry.number)) next.set(entry.number, entry);
  // A table with an open order is left out here, since its reservation is already told on the
  // order's own item. Otherwise it would be listed twice.
  const waiting = [...next.values()].filter(({ number }) => !busy.has(number));
  const reserved = waiting.filter(isKept);
  // Say the first sector has tables 1 to 20, with orders at 3, 5 and the removed table 42, and 7
  // is kept for guests. Then 20 - 2 - 1 = 17 are free and 3 occupied: 42 counts as occupied but
  // takes no place from the range. A reservation that begins later is listed, but its table still
  // counts as free.
  return {
    items: [
      ...taken.map((item) => ({ ...item, ...toldOf(next.get(item.number)) })),
      ...waiting.map((entry): StatusItemJson => ({
        number: entry.number,
        sector: sector.code,
        status: isKept(entry) ? "CONSUMPTION_STATUS_RESERVED" : "CONSUMPTION_STATUS_FREE",
        ...toldOf(entry),
      })),
    ],
    totalFree: sector.end - sector.start + 1 - [...busy].filter(isWithin).length - reserved.length,
    totalOccupied: busy.size,
    totalReserved: reserved.length,
  };
});

rule(MesasService.method.getByNumber, ({ number = 0, sector = "" }, context) => {
  context.demand(`${PERMISSION}.consulta`);
  const at = place(context, number, sector).sector;
  // The order is looked for before the number is checked, so a bill at a table that was removed
  // from the settings can still be found.
  const order = openAt(context, number, at);
  if (order) return { hasOpenOrder: true, order: { id: order.id, numero: order.numero } };
  demandUnit(context, number);
  const { reservedBy, reservedUntil } = reservedAt(context, number, at) ?? {};
  return { hasOpenOrder: false, reservedBy, reservedUntil };
});

/**
 * Keeps the rest of the control, such as guests and opening time. `released` is reset because the
 * order sits at a table again, and the spread of `place` must come after `control` to replace the
 * old number and sector.
 */
const moved = (context: Context, order: PedidoJson, number: number, sector: string): PedidoConsumptionControlJson => {
  const control = order.consumptionControl ?? {};
  return {
    ...control,
    ...place(context, number, sector),
    displayName: unitName(control.type || settings(context)?.type, number),
    released: false,
  };
};

rule(MesasService.method.transfer, ({ orderId = "", toNumber = 0, toSector = "", reason = "" }, context) => {
  context.demand(`${PERMISSION}.altera`);
  // Whether the new table is taken is not checked here; that refusal belongs to the complete step
  // of `joinSales`.
  const order = changeOrder(context, orderId, (stored) => {
    const from = stored.consumptionControl;
    if (!from?.number || stored.situacao !== "PENDENTE") throw invalid("Este pedido não está mais em uma mesa.");
    const to = moved(context, stored, toNumber, toSector);
    // Both sectors are resolved first, so the same number in another sector is a real move, while
    // another spelling of the same sector is not.
    if (to.number === from.number && to.sector === place(context, from.number, from.sector).sector)
      throw invalid("O pedido já está nesse número.");
    const text = `${MOVED} ${from.displayName || from.number} para ${to.displayName}${reason ? `: ${reason}` : ""}`;
    return withEvent(context, { ...stored, consumptionControl: to }, "PEDIDO_EVENT_TYPE_STAGE_CHANGED", text);
  });
  return { success: true, message: `Pedido transferido para ${order.consumptionControl!.displayName}.` };
});

/**
 * A missing end becomes "9", which sorts after today's ISO dates, and a missing start sorts before
 * them. Touching times do not clash: 18:00 to 20:00 and 20:00 to 22:00 fit, but one from 19:30
 * without an end overlaps the first.
 */
const overlaps = (a: ReservationJson, b: ReservationJson) =>
  (a.reservedFrom ?? "") < (b.reservedUntil || "9") && (b.reservedFrom ?? "") < (a.reservedUntil || "9");

rule(MesasService.method.reserve, ({ number = 0, sector = "", ...wanted }, context) => {
  context.demand(`${PERMISSION}.altera`);
  const { reservedBy = "", reservedFrom, reservedUntil, notes } = wanted;
  if (reservedFrom && reservedUntil && reservedUntil <= reservedFrom)
    throw invalid("A reserva precisa terminar depois de começar.", "reservedUntil");
  demandUnit(context, number);
  const at = place(context, number, sector);
  const name = unitName(settings(context)?.type, number);
  // The checks and the new record share one transaction, so that they belong to the same state. A
  // clash is answered with `success: false`, not thrown.
  return context.transaction(() => {
    // Guests at the table only matter if the reservation begins now or has no start. A later one
    // is accepted while they are still sitting there.
    if (isKept(wanted) && openAt(context, number, at.sector))
      return { success: false, message: `${name} está ocupada.` };
    if (reservationsAt(context, number, at.sector).some((other) => overlaps(other, wanted)))
      return { success: false, message: `${name} já está reservada.` };
    context
      .records(ReservationSchema)
      .create({ number, sector: at.sector, reservedBy: reservedBy.trim(), reservedFrom, reservedUntil, notes });
    return { success: true, message: `${name} reservada para ${reservedBy.trim()}.` };
  });
});

rule(MesasService.method.cancelReservation, ({ number = 0, sector = "", reservationId }, context) => {
  context.demand(`${PERMISSION}.altera`);
  // Without an id the earliest reservation that has not passed is cancelled. With an id only that
  // one is, and if it is gone the answer is still a success.
  const found = reservationsAt(context, number, place(context, number, sector).sector);
  // If a colleague was quicker, the next guests keep theirs.
  const reservation = found.find(({ id }) => !reservationId || id === reservationId);
  if (reservation) context.records(ReservationSchema).remove(reservation.id!);
  return { success: true, message: "Reserva cancelada." };
});

/** Service fee of joined tables: each pays its own, so that nobody pays for guests who have refused it. Later items use the common percentage. */
function joinedFee(context: Context, found: readonly PedidoJson[]): PedidoJson {
  const { autoApplyServiceFee, defaultServiceFeePercent = 0 } = settings(context) ?? {};
  // A table has its say if it has a fee or has refused one. A refusal then counts with 0 cents
  // below, not with the default.
  const isSaid = ({ acrescimoValor, consumptionControl }: PedidoJson) =>
    toCents(acrescimoValor) > 0 || Boolean(consumptionControl?.semTaxa);
  // Before the bill is requested there is no fee yet.
  if (!found.some(isSaid)) return {};
  const fees = found.map((order) => {
    const subtotal = toCents(order.valorSubtotal);
    if (isSaid(order))
      return { subtotal, percent: order.acrescimoPercentual ?? 0, cents: toCents(order.acrescimoValor) };
    // Tables that have not asked for the bill get the fee they would have had, since the joined
    // order now carries an amount.
    const percent = autoApplyServiceFee ? defaultServiceFeePercent : 0;
    return { subtotal, percent, cents: percentOf(subtotal, percent) };
  });
  const sum = (member: "subtotal" | "cents") => fees.reduce((total, fee) => total + fee[member], 0);
  const isSame = fees.every(({ percent }) => percent === fees[0]!.percent);
  // With different percentages the common one comes from the sums: 100.00 at 10 percent and 50.00
  // that refused give 10.00 on 150.00, about 6.667 percent.
  const acrescimoPercentual = isSame ? fees[0]!.percent : asPercent(sum("cents"), sum("subtotal"), 3);
  // A meal that is put on a room leaves the price of its nights as it was, also on their note.
  const hasServices = found.some(
    ({ servicos, produtos = [] }) => servicos?.length || produtos.some((line) => isServiceProduct(context, line)),
  );
  return { acrescimoValor: fromCents(sum("cents")), acrescimoPercentual, acrescimoFixo: !isSame && hasServices };
}

/** Moves the lines of several tables into one order. The emptied orders are closed as merged. */
rule(MesasService.method.merge, ({ sources = [], targetNumber = 0, targetSector = "", reason = "" }, context) => {
  context.demand(`${PERMISSION}.altera`);
  // Drops missing ids and duplicates; an order listed twice would otherwise be joined with itself.
  const ids = [...new Set(sources.flatMap(({ orderId }) => orderId || []))];
  return context.transaction(() => {
    const at = place(context, targetNumber, targetSector);
    const there = openAt(context, targetNumber, at.sector);
    // The order already at the target table takes part even if nobody chose it. One chosen order
    // and an occupied target are therefore enough for a merge.
    if (there && !ids.includes(there.id!)) ids.push(there.id!);
    const found = ids.map((id) => readOrder(context, id, "altera"));
    if (found.length < 2) throw invalid("Escolha pelo menos duas mesas com pedido aberto.");
    const late = found.find((order) => order.situacao !== "PENDENTE");
    if (late) throw invalid(`${documentLabel(late)} não está mais aberto.`);
    // The order at the target table survives; if it is free, the first chosen one does and moves
    // there.
    const target = there ?? found[0]!;
    const others = found.filter(({ id }) => id !== target.id);
    // Only the orders that will be closed are checked. The target may have payments, because it
    // stays open and keeps them.
    const paid = others.find(({ pagamentos = [] }) => pagamentos.some(isEffective));
    if (paid)
      throw invalid(
        `${paid.consumptionControl?.displayName || documentLabel(paid)} já recebeu um pagamento. Mescle as outras mesas nela, ou cancele o pagamento antes.`,
      );
    // The sources are closed before the target gets their lines, so both must stay in this
    // transaction. An order without a time in `totalVisto.conta` compares with "9" and is not
    // reported.
    for (const other of others) {
      // The word of the week has who lets others pay it too often: those who sat there later surely haven't had it.
      if (target.createdAt! > (other.totalVisto?.conta ?? "9"))
        tellIfAsked(context, other, "foi para outra mesa", toCents(other.divida));
      changeOrder(context, other.id!, (order) =>
        withEvent(
          context,
          { ...order, situacao: "USADO EM MESCLAGEM", mesclagemId: target.id },
          "PEDIDO_EVENT_TYPE_MERGED",
          `Usado em ${documentLabel(target)}${reason ? `: ${reason}` : ""}`,
        ),
      );
    }
    // `found` still has the orders as read before the sources were closed, and the sums for
    // discount, fee and guests rely on that. Adding in cents avoids rounding drift.
    const descontoValor = fromCents(found.reduce((total, order) => total + toCents(order.descontoValor), 0));
    const fee = joinedFee(context, found);
    const guests = found.reduce(
      (total, { consumptionControl }) => total + Number(consumptionControl?.guestsCount ?? 0),
      0,
    );
    // Use the prices of the common customer for all lines.
    const customer = [target, ...others].find(({ pessoa }) => pessoa?.id)?.pessoa ?? target.pessoa;
    // Used for the sources here and for the stored target in `taken`, so that both sides are
    // priced for the same customer.
    const priced = (order: PedidoJson) => withCustomersPrices(context, { ...order, pessoa: customer }, order);
    // From here on the lines come from `joined.sources`, not from `others`; `joined.formerOf`
    // belongs to them and goes along when the target is saved.
    const joined = joinLines(withOwnSellers(others.map(priced), target.vendedor?.id), target);
    const discounts = joinedDiscounts([target, ...joined.sources]);
    for (const follow of stepsOf("merged", target)) follow(context, others, target, joined);
    // Works on the order that `changeOrder` hands over, not on the copy in `target`.
    const taken = (stored: PedidoJson): PedidoJson => {
      const order = priced(stored);
      // Mark the lines as new, so that their goods leave stock for this order.
      const lines = joined.sources.flatMap(({ produtos = [] }) =>
        produtos.map((line) => ({ ...line, pedidoId: order.id, stockDecreaseApplied: false })),
      );
      // Each source numbers its own lines, so they are counted anew: 2 lines of the target and 3
      // of a source become 1 to 5.
      const produtos = [...(order.produtos ?? []), ...lines].map((line, index) => ({ ...line, numeroItem: index + 1 }));
      const servicos = [
        ...(order.servicos ?? []),
        ...joined.sources.flatMap(({ servicos: services = [] }) =>
          services.map((line) => ({ ...line, pedidoId: order.id })),
        ),
      ];
      // The guests of all tables replace the target's count, so this must follow the spread. The
      // opening time stays that of the target.
      const consumptionControl = { ...moved(context, order, targetNumber, at.sector), guestsCount: guests };
      const text = `Recebeu ${others.map((other) => other.consumptionControl?.displayName || documentLabel(other)).join(", ")}${reason ? `: ${reason}` : ""}`;
      // The order of the spreads matters: fee and discounts replace the target's own, and the
      // summed `descontoValor` comes after both. An empty `fee` leaves the target's values as they
      // are.
      const whole = {
        ...order,
        produtos,
        servicos,
        alteracoes: [...(order.alteracoes ?? []), ...joined.sources.flatMap(({ alteracoes = [] }) => alteracoes)],
        producaoRetirada: [order, ...joined.sources].flatMap(({ producaoRetirada = [] }) => producaoRetirada),
        ...fee,
        ...discounts,
        descontoValor,
        consumptionControl,
        totalVisto: { ...order.totalVisto, ...seenTogether(context, found) },
      };
      return withEvent(context, withDiscounts(context, whole, whole), "PEDIDO_EVENT_TYPE_MERGED", text);
    };
    const merged = changeOrder(context, target.id!, taken, { formerOf: joined.formerOf });
    return { success: true, message: `Tudo está agora em ${merged.consumptionControl!.displayName}.` };
  });
});

/**
 * The common way to change the table data of an order. The right is demanded before the order is
 * read, and only a pending order with a table number is changed. A released one passes, since it
 * keeps its number.
 */
const changeControl = (
  context: Context,
  id: string,
  change: (control: PedidoConsumptionControlJson) => PedidoConsumptionControlJson,
): PedidoJson => {
  context.demand(`${PERMISSION}.altera`);
  return changeOrder(context, id, (order) => {
    if (!order.consumptionControl?.number) throw invalid("Este pedido não é de uma mesa.");
    if (order.situacao !== "PENDENTE") throw invalid(`${documentLabel(order)} não está mais aberto.`);
    return { ...order, consumptionControl: change(order.consumptionControl) };
  });
};

rule(MesasService.method.closing, ({ orderId = "", requested = false }, context) => {
  // Taking the request back sets the flag and status but leaves `closingRequestedAt` at the last
  // request, because spreading `false` adds nothing.
  changeControl(context, orderId, (control) => ({
    ...control,
    closingRequested: requested,
    status: requested ? "CONSUMPTION_STATUS_CLOSING" : "CONSUMPTION_STATUS_OCCUPIED",
    ...(requested && { closingRequestedAt: new Date().toISOString() }),
  }));
  return { success: true, message: "" };
});

rule(MesasService.method.release, ({ orderId = "" }, context) => {
  // The order stays pending and keeps its number, which `reassign` needs to give it the table
  // back.
  changeControl(context, orderId, (control) => ({ ...control, released: true }));
  return { success: true, message: "" };
});

// Only drops the flag. Whether other guests have taken the table meanwhile is for the complete
// step above, which treats a released order as a new arrival and refuses it if the table has
// another open order.
rule(MesasService.method.reassign, ({ orderId = "" }, context) => ({
  order: changeControl(context, orderId, (control) => ({ ...control, released: false })),
  message: "Mesa reocupada por este pedido.",
}));
