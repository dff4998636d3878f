/** When a quote reminds its customer, of what and where. The client tells it, the gateway acts by it. */
import type { VendasJson } from "#schema/config/sales_pb.js";
import type { PedidoEventJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formatDatetime } from "../../../core/format/dates.ts";
import { isEmail, onlyNumber } from "../../../core/format/text.ts";
import { dayOf, dayText } from "../../../core/money/days.ts";
import { addDays, type Day } from "../../../core/money/dueDates.ts";

/** Hour of the daily round. */
export const REMINDER_HOUR = 8;
/** Days after the validity during which the customer is still told that it ended. */
const EXPIRY_DAYS = 7;

export type Moment = "antes" | "vencido";
export type Channel = "email" | "whatsapp" | "sms";
export interface Destination {
  canal: Channel;
  destino: string;
}

const channelWords: Record<string, string> = { email: "e-mail", whatsapp: "WhatsApp", sms: "SMS" };
const wordOf = (canal: string) => (Object.hasOwn(channelWords, canal) ? channelWords[canal] : canal);

/** What an event says besides its sentence; nothing where that cannot be read. */
function detailsOf({ details }: PedidoEventJson): Record<string, string> {
  try {
    const read: unknown = JSON.parse(details || "{}");
    return read && typeof read === "object" ? (read as Record<string, string>) : {};
  } catch {
    return {};
  }
}

const eventsOf = ({ events = [] }: PedidoJson, type: PedidoEventJson["type"]) =>
  events.filter((event) => event.type === type);

/** Tells whether a document still has the customer that it had. */
export const customerKey = ({ pessoa }: PedidoJson): string => pessoa?.id || (pessoa?.nome ?? "");

/** Where the customer was reached before, the last address of each channel; else his e-mail, else his phone. */
export function reminderDestinations(order: PedidoJson): Destination[] {
  const known = new Map<string, string>();
  for (const event of eventsOf(order, "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER")) {
    const { canal = "", destino = "", cliente = customerKey(order) } = detailsOf(event);
    if (destino && cliente === customerKey(order)) known.set(canal, destino);
  }
  if (known.size) return [...known].map(([canal, destino]) => ({ canal: canal as Channel, destino }));
  const email = order.pessoa?.email?.trim() ?? "";
  if (isEmail(email)) return [{ canal: "email", destino: email }];
  const phone = order.pessoa?.telefone?.trim() ?? "";
  return onlyNumber(phone).length >= 10 ? [{ canal: "whatsapp", destino: phone }] : [];
}

export const destinationText = ({ canal, destino }: Destination): string => `o ${wordOf(canal)} ${destino}`;
export const destinosLembreteOrcamento = (order: PedidoJson): string[] =>
  reminderDestinations(order).map(destinationText);

const validityOf = ({ validade }: PedidoJson): Day | undefined =>
  validade && !Number.isNaN(Date.parse(validade)) ? dayOf(validade) : undefined;

export const isPastValidity = (order: PedidoJson, now = new Date()): boolean => {
  const day = validityOf(order);
  return day !== undefined && dayOf(now) > day;
};

/** Reminders of the validity that the quote has now; those of an earlier one no longer count. */
const remindersOf = (order: PedidoJson) => {
  const day = validityOf(order);
  return eventsOf(order, "PEDIDO_EVENT_TYPE_REMINDER_SENT").filter((event) => detailsOf(event).validade === day);
};

/** What comes next and on which day, if its round is still to come at `now`. */
export function nextReminder(
  order: PedidoJson,
  { orcamentoDiasAvisoValidade }: VendasJson,
  now: Date,
): { moment: Moment; day: Day } | undefined {
  const validity = validityOf(order);
  if (!validity) return undefined;
  const lead = Math.max(0, Math.trunc(Number(orcamentoDiasAvisoValidade) || 0));
  const sent = new Set(remindersOf(order).map((event) => detailsOf(event).momento));
  const isOver = now.getHours() * 60 + now.getMinutes() > REMINDER_HOUR * 60;
  const nextRound = isOver ? addDays(dayOf(now), 1) : dayOf(now);
  const roundFrom = (day: Day) => (day > nextRound ? day : nextRound);
  const before = roundFrom(addDays(validity, -lead));
  if (!sent.has("antes") && before <= validity) return { moment: "antes", day: before };
  const after = roundFrom(addDays(validity, 1));
  if (!sent.has("vencido") && after <= addDays(validity, EXPIRY_DAYS)) return { moment: "vencido", day: after };
  return undefined;
}

/** Whether what the quote had become was called off, and nobody has sent it to the customer anew since. */
const isCalledOff = ({ events = [] }: PedidoJson): boolean =>
  events.findLast(({ type }) => type === "PEDIDO_EVENT_TYPE_CONVERTED" || type === "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER")
    ?.type === "PEDIDO_EVENT_TYPE_CONVERTED";

/** Whether the customer waits for the company, and nobody has sent him the quote anew since he answered. */
const isWaitedFor = ({ respostaCliente, events = [] }: PedidoJson): boolean =>
  (respostaCliente === "RESPOSTA_CLIENTE_AJUSTE" || respostaCliente === "RESPOSTA_CLIENTE_CONVERSA") &&
  events.findLast(
    ({ type }) => type === "PEDIDO_EVENT_TYPE_CUSTOMER_ANSWERED" || type === "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER",
  )?.type === "PEDIDO_EVENT_TYPE_CUSTOMER_ANSWERED";

/** Why no reminder goes out by itself; empty when one may. */
export function reminderProblem(order: PedidoJson, { orcamentoLembreteCliente }: VendasJson): string {
  if (!orcamentoLembreteCliente) return "está desligado em Configurações → Vendas";
  if (!validityOf(order)) return "o orçamento está sem data de validade";
  const { code = "", name } = order.acompanhamento ?? {};
  if (code === "APROVADO" || code === "RECUSADO") return `o orçamento está na etapa ${name}`;
  // Without stages, his answer alone tells it.
  if (order.respostaCliente === "RESPOSTA_CLIENTE_APROVADO") return "o cliente já aprovou o orçamento";
  if (order.respostaCliente === "RESPOSTA_CLIENTE_RECUSADO") return "o cliente já recusou o orçamento";
  if (isWaitedFor(order)) return "o cliente pediu um ajuste ou uma conversa. Envie-o de novo, se ainda valer";
  if (isCalledOff(order)) return "a venda deste orçamento foi cancelada. Envie-o de novo, se ainda valer";
  return reminderDestinations(order).length ? "" : "o cliente está sem e-mail e sem telefone";
}

interface StatusLine {
  texto: string;
  /** Says why no reminder will go out. */
  alerta: boolean;
}

const momentText = (at?: string) => `${formatDatetime(at, "DD/MM/YYYY")} às ${formatDatetime(at, "HH:mm")}`;

export function statusLembreteOrcamento(
  order: PedidoJson,
  sales: VendasJson = {},
  now = new Date(),
): StatusLine[] | undefined {
  if (!order.lembreteCliente || order.situacao !== "PENDENTE") return undefined;
  const sent = remindersOf(order);
  const viewed = eventsOf(order, "PEDIDO_EVENT_TYPE_CUSTOMER_VIEWED").at(-1);
  const lines = sent.map(({ description, createdAt }) => ({
    texto: `${description} em ${momentText(createdAt)}.`,
    alerta: false,
  }));
  if (viewed)
    lines.push({ texto: `Cliente abriu o orçamento pelo link em ${momentText(viewed.createdAt)}.`, alerta: false });
  const blocked = (reason: string) => [...lines, { texto: `Lembrete automático não sai: ${reason}.`, alerta: true }];

  const problem = reminderProblem(order, sales);
  if (problem) return blocked(problem);
  const next = nextReminder(order, sales, now);
  if (!next) return sent.length ? lines : blocked("o orçamento venceu há mais de uma semana");
  const what = next.moment === "antes" ? "Lembrete da validade" : "Aviso de vencido";
  return [
    ...lines,
    {
      texto: `${what} sai em ${dayText(next.day)} às ${REMINDER_HOUR}h para ${destinosLembreteOrcamento(order).join(" e ")}.`,
      alerta: false,
    },
  ];
}
