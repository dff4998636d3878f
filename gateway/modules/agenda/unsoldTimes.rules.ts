/**
 * No stock misses an hour's work: whoever receives a client can keep what he pays for it. Where most clients buy something when they
 * come, the word of the week names those who did not.
 */
import { type EventJson, EventSchema } from "#schema/agenda/event/event_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { joinWeek } from "../../core/dayNotices.ts";
import { orders } from "../orders/shared/orders.ts";
import { isCancelled } from "./shared/events.ts";

const DAY = 86_400_000;
/** A client may pay so much earlier or later than he comes. */
const NEAR = 3 * DAY;
/** What is usual shows in so many days, and in so many appointments. */
const [USUAL_DAYS, FEW] = [28 * DAY, 10];
const MOST_NAMES = 5;

const at = (moment: string, more: number): string => new Date(Date.parse(moment) + more).toISOString();

/** Who came between two moments. What was called off only after its beginning may have taken place as well; a series is paid by the month. */
function attended(context: Context, from: string, until: string): EventJson[] {
  const events = context.records(EventSchema);
  const conditions = [
    { fieldName: "startTime", operator: "GTE", value: from },
    { fieldName: "startTime", operator: "LT", value: until },
  ] as const;
  const query = { conditions: [...conditions] };
  const deleted = events.hidden(query).flatMap(({ data, deletedAt = "" }) => (deletedAt > data.startTime! ? data : []));
  return [...events.list(query), ...deleted].filter(
    ({ customerId, recurrenceRule, seriesId, startTime = "", updatedAt = "", ...event }) =>
      customerId && !recurrenceRule && !seriesId && (!isCancelled(event) || updatedAt > startTime),
  );
}

const sold = documentTypes.filter(({ isOffer }) => !isOffer).map(({ tipo }) => tipo);

function hasBought(context: Context, { id, customerId, startTime = "" }: EventJson): boolean {
  const own = { "pessoa.id": customerId, tipo: sold, situacao: ["PENDENTE", "FECHADO"] };
  const isNear = (fieldName: string) =>
    orders(context).exists({
      match: own,
      conditions: [
        { fieldName, operator: "GTE", value: at(startTime, -NEAR) },
        { fieldName, operator: "LT", value: at(startTime, NEAR) },
      ],
    });
  return (
    isNear("createdAt") ||
    isNear("dataHoraFechamento") ||
    orders(context).exists({ match: { ...own, tipo: "TIPO_CONTRACT" } }) ||
    orders(context).exists({ match: { agendaEventId: id } })
  );
}

joinWeek({
  permission: "vendas.pedido.estorno",
  textOf: (context, from, until) => {
    const [first, last] = [from, until].map((moment) => at(moment, -NEAR));
    const usual = attended(context, at(last!, -USUAL_DAYS), last!);
    const unsold = usual.filter((event) => !hasBought(context, event));
    if (usual.length < FEW || unsold.length > usual.length / 3) return "";
    const isNew = ({ startTime = "" }: EventJson) => startTime >= first!;
    const names = unsold
      .filter(isNew)
      .map(({ customerName, startTime }) => `${customerName} (${formatDatetime(startTime, "DD/MM")})`);
    if (!names.length) return "";
    const shown = `${names.slice(0, MOST_NAMES).join(", ")}${names.length > MOST_NAMES ? " …" : ""}`;
    return `Agenda: ${names.length} de ${usual.filter(isNew).length} horários sem venda ao cliente: ${shown}`;
  },
});
