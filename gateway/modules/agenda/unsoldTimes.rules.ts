/**
 * No stock misses an hour's work: whoever receives a client can keep what he pays for it. Where most clients buy something when they
 * come, the word of the week names those who did not.
 */
import { type EventJson, EventSchema } from "#schema/agenda/event/event_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { joinWeek, someOf } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { inPortions } from "../../core/pieces.ts";
import { orders } from "../orders/shared/orders.ts";
import { eventsBetween, isCancelled } from "./shared/events.ts";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const MONTH = 31 * DAY;
/** A client may pay so much earlier or later than he comes. */
const NEAR = 3 * DAY;
/** What is usual shows in so many days, and in so many appointments. */
const [USUAL_DAYS, FEW] = [28 * DAY, 10];

const at = (moment: string, more: number): string => new Date(Date.parse(moment) + more).toISOString();

/** An appointment as it stood when it began: another client, day or service that it gets afterwards changes nothing of the visit. */
function asBegun(context: Context, event: EventJson): EventJson {
  const { id = "", status, updatedAt } = event;
  if (updatedAt === event.createdAt) return event;
  let begun = event;
  let until = new Date().toISOString();
  for (const { at: since, data } of context.records(EventSchema).versions(id)) {
    const { startTime = "" } = data as EventJson;
    if (startTime >= since && startTime < until) begun = { ...data, status, updatedAt };
    until = since;
  }
  return begun;
}

/** Who came between two moments. What was called off at the last moment, or later, may have taken place as well. */
function attended(context: Context, from: string, until: string): EventJson[] {
  const isLate = (moment: string, startTime: string) => moment > at(startTime, -HOUR);
  const deleted = context
    .records(EventSchema)
    .hidden({ conditions: between("startTime", from, until) })
    .flatMap(({ data, deletedAt = "" }) => (!data.recurrenceRule && isLate(deletedAt, data.startTime!) ? data : []));
  const moved = context.records(EventSchema).list({
    conditions: [
      { fieldName: "startTime", operator: "GTE", value: until },
      { fieldName: "updatedAt", operator: "GTE", value: from },
    ],
  });
  const planned = [...eventsBetween(context, Date.parse(from), Date.parse(until)), ...moved];
  return [...planned.map((event) => asBegun(context, event)), ...deleted].filter(
    ({ customerId, startTime = "", updatedAt = "", ...event }) =>
      customerId && startTime >= from && startTime < until && (!isCancelled(event) || isLate(updatedAt, startTime)),
  );
}

const sold = documentTypes.filter(({ isOffer }) => !isOffer).map(({ tipo }) => tipo);

/** Whether a client has bought something worth his visit. Who comes every week may pay by the month. */
function hasBought(context: Context, { id, customerId, serviceId = "", seriesId, startTime = "" }: EventJson): boolean {
  const own = { "pessoa.id": customerId, tipo: sold, situacao: ["PENDENTE", "FECHADO"] };
  const price = toCents(context.records(ServicoSchema).find(serviceId)?.valorUnitario);
  const near = seriesId ? MONTH : NEAR;
  const isNear = (fieldName: string) =>
    orders(context)
      .list({ match: own, conditions: between(fieldName, at(startTime, -near), at(startTime, near)) })
      .some(({ valorTotal }) => 2 * toCents(valorTotal) >= price);
  return (
    orders(context).exists({ match: { agendaEventId: id } }) ||
    isNear("createdAt") ||
    isNear("dataHoraFechamento") ||
    orders(context).exists({ match: { ...own, tipo: "TIPO_CONTRACT" } })
  );
}

joinWeek({
  permission: "vendas.pedido.estorno",
  textOf: async (context, from, until) => {
    const [first, last] = [from, until].map((moment) => at(moment, -NEAR));
    const usual = attended(context, at(last!, -USUAL_DAYS), last!);
    if (usual.length < FEW) return "";
    const unsold: EventJson[] = [];
    // Each looks through all that a client has ever bought, which tills need not wait for.
    await inPortions(usual, (event) => void (hasBought(context, event) || unsold.push(event)));
    if (unsold.length > usual.length / 3) return "";
    const isNew = ({ startTime = "" }: EventJson) => startTime >= first!;
    const names = unsold
      .filter(isNew)
      .map(({ customerName, startTime }) => `${customerName} (${formatDatetime(startTime, "DD/MM")})`);
    if (!names.length) return "";
    return `Agenda: ${names.length} de ${usual.filter(isNew).length} horários sem venda ao cliente: ${someOf(names)}`;
  },
});
