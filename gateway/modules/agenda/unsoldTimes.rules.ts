/**
 * No stock misses an hour's work: whoever receives a client can keep what he pays for it. Where most clients buy something when they
 * come, the word of the week names those who did not.
 */
import { EventSchema, type EventJson } from "#schema/agenda/event/event_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays, daysBetween } from "../../../src/core/money/dueDates.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { periodOf } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { joinWeek } from "../../core/weekWord.ts";
import { between, fold } from "../../core/filter.ts";
import { inPortions } from "../../core/pieces.ts";
import { orders } from "../orders/shared/orders.ts";
import { isCancelled } from "./shared/events.ts";
import { at, attended, priceOf, visitOf } from "./shared/visits.ts";

const DAY = 86_400_000;
const MONTH = 31;
/** A client may pay so many days earlier or later than he comes. */
const NEAR = 3;
/** What is usual shows in so many days, and in so many appointments. */
const [USUAL, FEW] = [28, 10];
/** Some clients don't come, and nobody writes it down: up to so many, or to so large a part of all. */
const [MISSED, MISSED_PART] = [4, 0.15];

const sold = documentTypes.filter(({ isOffer }) => !isOffer).map(({ tipo }) => tipo);

const standing = { tipo: sold, situacao: ["PENDENTE", "FECHADO"] };

/** Whether a sale is worth the visit: what a client takes home pays for no work. */
function isWorth(context: Context, event: EventJson): (order: Pick<PedidoJson, "valorTotalServico">) => boolean {
  const price = priceOf(context, event);
  return ({ valorTotalServico }) => 2 * toCents(valorTotalServico) >= price;
}

/**
 * Whether a client of the register has bought something for the visit. What he bought when he came on another day was for that day,
 * unless it paid for several: these may cost half as much, and who comes in a series pays by the month or for ten times at once. Who
 * has bought ten times and books them one by one has paid for so many visits, whenever they are. A
 * contract pays while it runs, for its own services or for as much as it costs.
 */
function hasBought(context: Context, event: EventJson, visits: ReadonlySet<string>): boolean {
  const { id, createdAt = "", customerId = "", serviceId, seriesId, startTime = "" } = event;
  const price = priceOf(context, event);
  const times = [...visits].filter((visit) => visit.startsWith(`${customerId} `)).length;
  const visitDay = dayOf(startTime);
  const isVisit = (moment: string) => visits.has(visitOf(customerId, moment));
  /** Who pays when he books, and has no other appointment until he comes, has paid for this one. */
  const isPaidAhead = (day: string) =>
    !seriesId &&
    Math.abs(daysBetween(dayOf(createdAt), day)) <= NEAR &&
    !context
      .records(EventSchema)
      .list({ match: { customerId } })
      .some(
        (other) =>
          other.recurrenceRule || (other.id !== id && dayOf(other.startTime!) >= day && other.startTime! < startTime),
      );
  /** Which of his visits for this service it is since a day. */
  const visitsSince = (day: string) =>
    context
      .records(EventSchema)
      .list({ match: { customerId, serviceId } })
      .filter((other) => !isCancelled(other) && dayOf(other.startTime!) >= day && other.startTime! <= startTime).length;
  const isFor = (order: PedidoJson) => {
    const { createdAt: soldAt = "", dataHoraFechamento = soldAt, servicos = [], valorTotalServico } = order;
    const worth = price ? (2 * toCents(valorTotalServico)) / price : Infinity;
    const period = periodOf(order);
    if (period) {
      const isIncluded = worth >= times || servicos.some(({ servicoId }) => servicoId === serviceId);
      return isIncluded && period.start <= visitDay && visitDay <= period.end;
    }
    const day = isVisit(soldAt) ? soldAt : dataHoraFechamento;
    const days = Math.abs(daysBetween(dayOf(day), visitDay));
    const isForSeveral = worth >= 3;
    if (seriesId && isForSeveral && days < (price ? (worth / times) * USUAL : MONTH)) return true;
    const bought = servicos.reduce(
      (all, line) => all + (line.servicoId === serviceId ? Number(line.quantidade) : 0),
      0,
    );
    const isOfPackage = !seriesId && price && isForSeveral && dayOf(day) <= visitDay;
    if (isOfPackage && visitsSince(dayOf(day)) <= (bought || worth)) return true;
    if (2 * toCents(valorTotalServico) < price) return false;
    if (days > NEAR) return Boolean(valorTotalServico) && isPaidAhead(dayOf(soldAt));
    return !days || isForSeveral || !isVisit(day);
  };
  return orders(context)
    .list({ match: { ...standing, "pessoa.id": customerId } })
    .some(isFor);
}

const firstName = (name = ""): string => fold(name).trim().split(/\s+/)[0]!;

/**
 * Whether a sale was written for the visit: anybody can name an appointment in a stranger's. Somebody else may pay for the work, but
 * not who came himself on that day.
 */
const isForVisit =
  ({ customerId, customerName, serviceId }: EventJson, visits: ReadonlySet<string>) =>
  ({ createdAt, pessoa = {}, servicos = [] }: PedidoJson): boolean =>
    (customerId ? pessoa.id === customerId : firstName(pessoa.nome) === firstName(customerName)) ||
    (!(pessoa.id && visits.has(visitOf(pessoa.id, createdAt))) &&
      servicos.some(({ servicoId }) => !serviceId || servicoId === serviceId));

/**
 * The same for sales that name nobody of the register: on that day somebody without a name has bought, or, if the client is only a
 * typed name, somebody of this one. Each sale is one client's.
 */
function buyersByName(context: Context): (event: EventJson) => boolean {
  const days = new Map<string, Pick<PedidoJson, "pessoa" | "valorTotalServico">[]>();
  return (event) => {
    const day = dayOf(event.startTime!);
    const conditions = between("createdAt", startOf(day), startOf(addDays(day, 1)));
    const sales = days.get(day) ?? [
      ...orders(context).parts(["pessoa", "valorTotalServico"], { match: standing, conditions }),
    ];
    days.set(day, sales);
    const isEnough = isWorth(context, event);
    const place = [...(event.customerId ? [] : [firstName(event.customerName)]), ""]
      .map((name) => sales.findIndex((sale) => firstName(sale.pessoa?.nome) === name && isEnough(sale)))
      .find((found) => found >= 0);
    if (place !== undefined) sales.splice(place, 1);
    return place !== undefined;
  };
}

joinWeek({
  permission: "vendas.pedido.estorno",
  textOf: async (context, from, until) => {
    const [first, last] = [from, until].map((moment) => at(moment, -NEAR * DAY));
    const usual = attended(context, at(last!, -USUAL * DAY), last!);
    if (usual.length < FEW) return "";
    const unsold: EventJson[] = [];
    const visits = new Set(usual.map(({ customerId, startTime }) => visitOf(customerId, startTime)));
    // Each looks through all that a client has ever bought, which tills need not wait for.
    const hasBoughtByName = buyersByName(context);
    await inPortions(usual, (event) => {
      if ((event.customerId && hasBought(context, event, visits)) || hasBoughtByName(event)) return;
      const linked = orders(context)
        .list({ match: { ...standing, agendaEventId: event.id } })
        .filter(isForVisit(event, visits));
      if (!linked.some(isWorth(context, event))) unsold.push(event);
    });
    if (unsold.length > usual.length / 2) return "";
    const isNew = ({ startTime = "" }: EventJson) => startTime >= first!;
    const names = unsold
      .filter(isNew)
      .map(({ customerName, startTime }) => `${customerName} (${formatDatetime(startTime, "DD/MM")})`);
    const times = usual.filter(isNew).length;
    if (names.length <= Math.max(MISSED, MISSED_PART * times)) return "";
    return `Agenda: ${names.length} de ${times} horários sem venda ao cliente: ${someOf(names)}`;
  },
});
