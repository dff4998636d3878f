/** Reminders of quotes for customers: every day at eight, and on request. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import {
  destinationText,
  isPastValidity,
  nextReminder,
  REMINDER_HOUR,
  reminderDestinations,
  reminderProblem,
  type Destination,
  type Moment,
} from "../../../src/modules/orders/shared/quoteReminders.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { defineJob } from "../../core/jobs.ts";
import { isTimeFor } from "../../core/night.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { automaticChannel } from "../messages/shared/sending.ts";
import { trySending } from "./sending.rules.ts";
import { isSettled } from "./settledQuotes.ts";
import { changeOrder, orders, readOrder, withEvent } from "./shared/orders.ts";
import { salesSettings } from "./shared/settings.ts";

const kinds: Record<Moment, { eventType: string; name: string }> = {
  antes: { eventType: "vendas.orcamento.lembrete", name: "Lembrete da validade" },
  vencido: { eventType: "vendas.orcamento.vencido", name: "Aviso de vencido" },
};

/**
 * Gives an empty text if the message went out, else the reason. A missing channel is answered as a
 * reason too, not thrown, so `remind` still tries the other destinations.
 */
async function problemOf(
  context: Context,
  order: PedidoJson,
  { canal, destino }: Destination,
  eventType: string,
): Promise<string> {
  const channel = automaticChannel(context, canal);
  if (!channel) return "este canal não envia lembretes";
  const problem = await trySending(context, { order, channel, to: destino, eventType });
  // The reason is put in brackets and followed by more text, so its final full stop goes: "sem
  // saldo." becomes "sem saldo".
  return problem.replace(/\.$/, "");
}

/** Sends the reminders of a quote. It counts as reminded as soon as one message was sent. */
async function remind(context: Context, order: PedidoJson, moment: Moment) {
  const { eventType, name } = kinds[moment];
  const reached: string[] = [];
  const falhas: string[] = [];
  for (const destination of reminderDestinations(order)) {
    const problem = await problemOf(context, order, destination, eventType);
    const text = destinationText(destination);
    if (problem) falhas.push(`${text} (${problem})`);
    else reached.push(text);
  }
  // With nothing reached it throws before the order is changed, so no event says that a reminder
  // was sent. An empty `falhas` means here that there was no destination at all.
  if (!reached.length)
    throw invalid(falhas.length ? `Não saiu: ${falhas.join("; ")}.` : "O cliente está sem e-mail e sem telefone.");
  const details = { validade: dayOf(order.validade!), momento: moment };
  // Sending has taken time, so the event is added to the order as it is now, not to the one read
  // before.
  const stored = changeOrder(
    context,
    order.id!,
    (current) =>
      withEvent(
        context,
        current,
        "PEDIDO_EVENT_TYPE_REMINDER_SENT",
        `${name} enviado para ${reached.join(" e ")}`,
        details,
      ),
    { right: null },
  );
  // Relies on the new event being the last one. `falhas` tells the caller which destinations
  // failed although another was reached.
  return { event: stored.events!.at(-1)!, falhas };
}

// On request neither the sales settings nor `reminderProblem` are asked, unlike in the daily
// round, so a quote can be reminded by hand again.
rule(PedidoService.method.sendReminder, async ({ id = "" }, context) => {
  const order = readOrder(context, id, "altera");
  const label = documentLabel(order);
  if (order.tipo !== "orc") throw invalid(`${label} não é um orçamento.`);
  if (order.situacao !== "PENDENTE") throw invalid(`${label} não está mais pendente.`);
  if (!order.validade) throw invalid("O orçamento está sem data de validade.");
  return remind(context, order, isPastValidity(order) ? "vencido" : "antes");
});

/** Sends the day's reminders. Quotes know what was sent, so a second run sends nothing again. */
export async function remindCustomers(context: Context, now = new Date()): Promise<number> {
  const sales = salesSettings(context);
  if (!sales.orcamentoLembreteCliente) return 0;
  const round = new Date(now);
  // The round counts as held at the full hour, whenever it really runs: started at 14:37, it still
  // finds the reminders due at eight. `round` is a copy, so `now` stays unchanged.
  round.setHours(REMINDER_HOUR, 0, 0, 0);
  let count = 0;
  // Only ids are kept, since quotes can change while earlier messages are being sent. Each one is
  // read again just before its turn.
  const ids = orders(context)
    .list({ match: { tipo: "orc", situacao: "PENDENTE", lembreteCliente: true } })
    .map(({ id }) => id!);
  for (const id of ids) {
    const order = orders(context).find(id);
    if (order?.situacao !== "PENDENTE" || reminderProblem(order, sales)) continue;
    const next = nextReminder(order, sales, round);
    // A reminder due on another day is neither sent early nor made up for later.
    if (next?.day !== dayOf(round) || isSettled(context, order)) continue;
    try {
      await remind(context, order, next.moment);
      count++;
    } catch (failure) {
      // A refusal is written into the quote's history and the round goes on with the next quote.
      // Other failures end the round.
      if (!(failure instanceof Refusal)) throw failure;
      changeOrder(
        context,
        id,
        (current) =>
          withEvent(
            context,
            current,
            "PEDIDO_EVENT_TYPE_NOTICE_FAILED",
            `${kinds[next.moment].name} não enviado. ${failure.message}`,
          ),
        { right: null },
      );
    }
  }
  return count;
}

const RUNS = "gateway.QuoteReminderRun";

everyMinute(async (store) => {
  const now = new Date();
  const today = dayOf(now);
  const isDue = isTimeFor(REMINDER_HOUR, now);
  await forEachCompany(store, async (context) => {
    const last = store.get(RUNS, context.orgId, "day")?.data.day as string | undefined;
    const keep = (day: string) => store.put(RUNS, context.orgId, { id: "day", data: { day } });
    // A new company is first reminded at the next time.
    if (last === undefined) keep(isDue ? today : "");
    // Days are compared as text, so a day later than today, as after a clock was set back, also
    // counts as done.
    if (last === undefined || !isDue || last >= today) return;
    await remindCustomers(context, now);
    // Stored after the round, so a round that throws leaves the day open and is tried again.
    // Quotes reminded before the failure are told by their events.
    keep(today);
  });
});

defineJob({
  name: "orcamentos.lembretes",
  description: "Envia os lembretes de orçamento do dia, como às 8h",
  // Runs at any hour and neither reads nor writes the day kept under `RUNS`, so the round of the
  // same day still takes place.
  run: async ({ store, orgs }) => {
    let count = 0;
    for (const { id: orgId = "" } of orgs.list()) count += await remindCustomers(new Context(store, { orgId }));
    return `${count} ${count === 1 ? "lembrete enviado" : "lembretes enviados"}`;
  },
});
