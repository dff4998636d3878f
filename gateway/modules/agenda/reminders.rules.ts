/** Reminders to customers, each once for a start of the event: after a move they are due again. */
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { isEmailAddress, isPhoneNumber, phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { fillVariables } from "../../../src/modules/messages/shared/variables.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { escapeHtml } from "../../core/pages.ts";
import { everyMinute } from "../../core/starting.ts";
import { templateFor } from "../messages/shared/chosenTemplate.ts";
import { send, whatsAppOf } from "../messages/shared/sending.ts";
import { eventsBetween, isCancelled, timeOf, zonesOf } from "./shared/events.ts";
import { isSent, noteSent } from "./shared/reminders.ts";

const MINUTE = 60_000;
/** As long before an event as a reminder may be. */
const AHEAD = 43_200 * MINUTE;
const EVENT = "agenda.compromisso.lembrete";

async function remind(context: Context, event: EventJson, minutesBefore: number): Promise<void> {
  const mail = event.customerEmail?.trim() ?? "";
  const phone = event.customerPhone ?? "";
  const channel = isEmailAddress(mail) ? "CHANNEL_EMAIL" : isPhoneNumber(phone) ? whatsAppOf(context) : undefined;
  const { day, time } = wallOf(event.startTime!, zonesOf(context)(event.scheduleId));
  const org = context.orgs.find(context.orgId);
  const values = {
    "agenda.data": day.split("-").reverse().join("/"),
    "agenda.hora": time,
    "agenda.servico": event.serviceName || event.title || "",
    "agenda.profissional": event.resources?.[0]?.resourceName ?? "",
    "cliente.nome": event.customerName ?? "",
    "empresa.nome": org?.orgCodinome || org?.name || "",
    "empresa.telefone": org?.telefone ?? "",
  };
  const template = channel && (await templateFor(context, { eventType: EVENT, channel }));
  context.transaction(() => {
    const reminder = { minutesBefore };
    // Without an address or an account nothing goes out, and nothing is said to have: somebody may add it in time.
    if (!template || isSent(context, event, reminder)) return;
    noteSent(context, event, reminder);
    const content = fillVariables(template.content ?? "", values, channel === "CHANNEL_EMAIL" ? escapeHtml : undefined);
    send(context, [
      {
        type: "MESSAGE_TYPE_NOTICE",
        channel,
        participantIds: [channel === "CHANNEL_EMAIL" ? mail : `55${phoneDigits(phone)}`],
        participantNames: [event.customerName ?? ""],
        title: fillVariables(template.subject ?? "", values),
        content,
        integrationId: template.integrationId,
        documentId: event.id,
      },
    ]);
  });
}

/** What fell due while the gateway was off is sent as long as the event is still to come. */
export async function remindCustomers(context: Context, now = Date.now()): Promise<void> {
  for (const event of eventsBetween(context, now, now + AHEAD)) {
    const start = timeOf(event.startTime);
    if (isCancelled(event) || start <= now) continue;
    for (const reminder of event.reminders ?? []) {
      const { minutesBefore = 0 } = reminder;
      if (start - minutesBefore * MINUTE > now || isSent(context, event, reminder)) continue;
      try {
        await remind(context, event, minutesBefore);
      } catch (failure) {
        // Without an account to send with, the next minute tries again.
        if (!(failure instanceof Refusal)) console.error("Lembrete de horário:", failure);
      }
    }
  }
}

everyMinute(async (store) => {
  for (const { id: orgId, data } of store.list(OrgSchema.typeName, "")) {
    if (data.status === "STATUS_ACTIVE") await remindCustomers(new Context(store, { orgId }));
  }
});
