/** Repurchase reminders: sent every day at nine, and on request. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { RecompraService, type RepurchaseJson } from "#schema/pedido/repurchase_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { CAUGHT_UP_DAYS } from "../../../src/modules/policies/shared/repurchase.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { isEmailAddress, isPhoneNumber, phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { namesContact } from "../../../src/modules/messages/shared/variables.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { defineJob } from "../../core/jobs.ts";
import { isTimeFor } from "../../core/night.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { localDay } from "../../core/zone.ts";
import { eventsBetween, isCancelled } from "../agenda/shared/events.ts";
import { templateFor, wordsBy } from "../messages/shared/chosenTemplate.ts";
import { automaticWhatsApp, isWorking, send, whatsAppOf } from "../messages/shared/sending.ts";
import { salesSettings } from "../orders/shared/settings.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changedHands, orders } from "../orders/shared/orders.ts";
import { refusesMailings, unsubscribePath } from "../privacy/shared/subscriptions.ts";
import {
  forgetOrder,
  isOpen,
  keep,
  passReminders,
  reminderId,
  reminders,
  remindOf,
  soldLines,
  suggestDays,
  withContacts,
} from "./reminders.ts";

/**
 * Customers' templates are looked up under this event type. The staff's notice has its own key,
 * further down, so the two can change apart.
 */
const EVENT = "vendas.pedido.recompra";
const HOUR = 9;
const DAY = 86_400_000;
/** So far ahead customers book. */
const BOOKED_DAYS = 60;

// A sale that is FECHADO after the change goes to remindOf, even if it was so before. Only one
// that leaves FECHADO loses its reminders through forgetOrder; a sale that never was FECHADO
// touches none.
joinSales("reminders", {
  stored: (context, order, before) => {
    if (changedHands(order, before)) passReminders(context, order);
  },
  changed: (context, order, before) => {
    if (order.situacao === "FECHADO") remindOf(context, order);
    else if (before?.situacao === "FECHADO") forgetOrder(context, order);
  },
});

// --- Lists

rule(RecompraService.method.listRepurchases, ({ from, to, statuses = [], customerId, itemId }, context) => {
  // An absent or empty bound adds no condition. Both bounds are inclusive.
  const bound = (operator: "GTE" | "LTE", value: string | undefined) =>
    value ? [{ fieldName: "remindAt", operator, value }] : [];
  // Empty filters spread to nothing, so they do not narrow the list. The earliest dates come
  // first, so when more than 2000 match, it is the latest ones that are left out.
  return {
    repurchases: reminders(context)
      .list({
        match: {
          ...(statuses.length && { status: statuses }),
          ...(customerId && { customerId }),
          ...(itemId && { itemId }),
        },
        conditions: [...bound("GTE", from), ...bound("LTE", to)],
        orderBy: [{ fieldName: "remindAt" }],
        limit: 2000,
      })
      .map((reminder) => withContacts(context, reminder)),
  };
});

/**
 * Finds reminders by the lines of one order, or by ids when given, which then take the place of
 * orderId and lineIds. Ids without a record are skipped: of three with one missing, two come back.
 * It throws only if none is left, so callers may rely on a first element.
 */
function chosen(
  context: Context,
  orderId = "",
  lineIds: readonly string[] = [],
  ids: readonly string[] = lineIds.map((lineId) => reminderId(orderId, lineId)),
): RepurchaseJson[] {
  const found = ids.flatMap((id) => reminders(context).find(id) ?? []);
  if (!found.length) throw notFound("Este lembrete não existe mais.");
  return found.map((reminder) => withContacts(context, reminder));
}

// --- The message

const listed = (names: readonly string[]) =>
  names.length > 1 ? `${names.slice(0, -1).join(", ")} e ${names.at(-1)}` : (names[0] ?? "");

/**
 * Where a message goes. The name is what the reminder records and the history shows; the channel
 * is what templates and sending work with.
 */
interface Way {
  /** "whatsapp", "email" or "sms". */
  name: string;
  channel: ChannelJson;
  to: string;
}

/**
 * Any working account counts whose channel begins with this prefix. An account without a channel
 * does not.
 */
const hasWhatsApp = (context: Context) =>
  context
    .records(IntegrationSchema)
    .list()
    .some((account) => isWorking(account) && account.channel?.startsWith("CHANNEL_WHATSAPP"));

/** The channel and address: as chosen, else WhatsApp, else e-mail. */
function wayTo(
  context: Context,
  { customerName, customerPhone = "", customerEmail = "" }: RepurchaseJson,
  name = "",
  destination = "",
  integrationId = "",
  isLocal = false,
): Way {
  // Empty means that nobody chose a channel, and the choice is made further down. A destination
  // replaces the customer's own address for this message only; nothing is stored.
  const asked = name.toLowerCase();
  const phone = destination && asked !== "email" ? destination : customerPhone;
  const mail = destination && asked === "email" ? destination : customerEmail;
  // Only an address given along with a channel is checked here, so that the error can quote it. A
  // customer's own missing address gets a message with his name below.
  if (asked && destination && !(asked === "email" ? isEmailAddress(mail) : isPhoneNumber(phone))) {
    throw invalid(`"${destination}" não é um ${asked === "email" ? "e-mail" : "celular"} completo.`, "destination");
  }
  // Without a chosen channel, a complete phone number wins if the user writes with his own app, if
  // a WhatsApp account works, or if there is no usable e-mail. A customer with both addresses in a
  // company without working WhatsApp gets an e-mail; one with only a phone number still goes by
  // WhatsApp.
  const byPhone = asked
    ? asked !== "email"
    : isPhoneNumber(phone) && (isLocal || hasWhatsApp(context) || !isEmailAddress(mail));
  if (byPhone) {
    if (!isPhoneNumber(phone))
      throw invalid(`${customerName} está sem celular${asked ? "" : " e e-mail"}.`, "destination");
    // SMS is tested first, so it stays SMS even with the local app. The address takes the prefix
    // here, and the same form is then used for the check of unsubscribed customers, the sending
    // and the history.
    return {
      name: asked || "whatsapp",
      channel:
        asked === "sms" ? "CHANNEL_SMS" : isLocal ? whatsAppOf(context) : automaticWhatsApp(context, integrationId),
      to: `55${phoneDigits(phone)}`,
    };
  }
  if (!isEmailAddress(mail))
    throw invalid(
      asked ? `${customerName} está sem e-mail.` : `${customerName} está sem celular e e-mail.`,
      "destination",
    );
  return { name: "email", channel: "CHANNEL_EMAIL", to: mail };
}

/** What the customer has bought, by its name in the register: whoever sells could type any sentence in its place. */
function calledName(context: Context, { itemId = "", itemName = "", service }: RepurchaseJson): string {
  // The service flag decides which register the id belongs to. Without an id, or with one that is
  // not found, the name on the reminder is used, unless namesContact objects to it; then the
  // general "a sua compra" stands in.
  const item = itemId ? context.records(service ? ServicoSchema : ProdutoSchema).find(itemId) : undefined;
  return item?.nome ?? (namesContact(itemName) ? "a sua compra" : itemName);
}

interface Text {
  subject: string;
  content: string;
  integrationId?: string;
}

/**
 * Writes one text for all the lines. Customer name and order number come from the first line, so
 * the lines must belong to one reader and must not be empty, which chosen ensures.
 */
async function textOf(
  context: Context,
  lines: readonly RepurchaseJson[],
  channel: ChannelJson,
  templateId = "",
  integrationId = "",
): Promise<Text> {
  const template = await templateFor(context, { eventType: EVENT, channel, id: templateId, integrationId });
  const org = context.orgs.find(context.orgId);
  const [{ customerName, orderNumber }] = lines;
  // A product on two lines is named once, since the names pass through a Set. Three different ones
  // read "A, B e C".
  const values = {
    "cliente.nome": customerName ?? "",
    "empresa.nome": companyName(org),
    "empresa.telefone": org?.telefone ?? "",
    "produto.nome": listed([...new Set(lines.map((line) => calledName(context, line)))]),
    "pedido.numero": String(orderNumber ?? ""),
  };
  const { title: subject, content } = wordsBy(template, channel, values);
  // The template's account goes along, because sendNow falls back on it when the request names
  // none.
  return { subject, content, integrationId: template.integrationId };
}

/**
 * What a user's request and the morning run both hand to sendNow. With ids, orderId no longer
 * selects the lines, but is still the document the message is filed under.
 */
interface Sending {
  orderId?: string;
  lineIds?: readonly string[];
  /** Reminders of several sales, in place of the lines of one. */
  ids?: readonly string[];
  channel?: string;
  destination?: string;
  integrationId?: string;
  messageTemplateId?: string;
  /**
   * The user sends the message himself: the text is returned to him, and nothing goes through
   * send.
   */
  localApp?: boolean;
}

/**
 * Keyed by the name in Way. A further channel name needs an entry here, or the history title would
 * read "undefined".
 */
const names: Record<string, string> = { whatsapp: "WhatsApp", email: "e-mail", sms: "SMS" };

/**
 * Preview and sending share this, so both choose channel and words in the same way. The address
 * comes from the first line alone, and must be settled before the text, since the template depends
 * on the channel.
 */
async function messageOf(
  context: Context,
  { orderId, lineIds, ids, channel, destination, integrationId, messageTemplateId, localApp }: Sending,
): Promise<{ way: Way; text: Text }> {
  const lines = chosen(context, orderId, lineIds, ids);
  const way = wayTo(context, lines[0], channel, destination, integrationId, localApp);
  return { way, text: await textOf(context, lines, way.channel, messageTemplateId, integrationId) };
}

/** Refuses reminders to customers who have unsubscribed from mailings. A user can still write with his own app. */
const REFUSED = "CLIENTE_NAO_QUER";
/**
 * The separate code lets remindCustomers tell an unwilling customer from a failed message: his
 * reminder stays pending with a note, and is not marked as failed.
 */
function demandWilling(context: Context, address: string): void {
  if (refusesMailings(context, address)) throw new Refusal(409, REFUSED, "O cliente pediu para não receber mensagens.");
}

/** Sends one message for the lines of an order. They are marked as sent in the same transaction, so that a double click sends once. */
async function sendNow(context: Context, sending: Sending) {
  const { orderId, lineIds, ids, integrationId, localApp = false } = sending;
  // The text is awaited before the transaction, whose callback runs without awaiting. What was
  // read here may be out of date by then, so the lines are read again inside.
  const { way, text } = await messageOf(context, sending);
  if (!localApp) demandWilling(context, way.to);
  // Only e-mails carry the unsubscribe line; other channels get no foot.
  const foot = () =>
    way.name === "email" ? { text: "Não quero mais receber", path: unsubscribePath(context, way.to) } : undefined;
  return context.transaction(() => {
    // Of two clicks, the second finds the lines already marked as sent, has none open and is
    // refused before send is reached.
    const open = chosen(context, orderId, lineIds, ids).filter(isOpen);
    if (!open.length) throw new Refusal(409, "LEMBRETE_ENVIADO", "Este lembrete já foi enviado ou encerrado.");
    // With the local app no message is created, so messageId stays undefined in the answer. The
    // lines are marked as sent all the same.
    const [message] = localApp
      ? []
      : send(
          context,
          [
            {
              channel: way.channel,
              type: "MESSAGE_TYPE_NOTICE",
              participantIds: [way.to],
              title: text.subject,
              content: text.content,
              integrationId: integrationId || text.integrationId,
              documentId: orderId,
            },
          ],
          foot,
        );
    const detail = localApp ? `Pelo WhatsApp de ${context.caller.user?.name ?? "um usuário"}` : `Para ${way.to}`;
    for (const reminder of open) {
      keep(
        context,
        reminder,
        { status: "REPURCHASE_STATUS_SENT", channel: way.name, handledAt: new Date().toISOString(), detail },
        { title: `Lembrete enviado por ${names[way.name]}`, detail },
      );
    }
    return {
      channel: way.name,
      messageId: message?.id,
      localAppMessage: localApp ? text.content : "",
      destination: way.to,
    };
  });
}

rule(RecompraService.method.sendReminder, (request, context) => sendNow(context, request));

// Changes no reminder and does not ask whether the customer refuses mailings, so a user can read
// the text even where sending would be refused.
rule(RecompraService.method.preview, async (request, context) => {
  const { way, text } = await messageOf(context, request);
  return { channel: way.name, destination: way.to, subject: text.subject, content: text.content };
});

// --- Changes by hand

rule(RecompraService.method.postpone, ({ orderId, lineIds, days = 0 }, context) =>
  context.transaction(() => ({
    repurchases: chosen(context, orderId, lineIds).map((reminder) => {
      // One line that is not open refuses the whole request, unlike dismiss, which passes over
      // such lines.
      if (!isOpen(reminder)) throw invalid("Só dá para adiar o lembrete a enviar ou que não saiu.", "lineIds");
      // Postpone from today if the reminder is overdue; otherwise it could still be sent today.
      const from = Math.max(Date.parse(reminder.remindAt!), localDay(Date.now()).start);
      // With 7 days, a reminder due on the 20th moves to the 27th. If it was due on the 1st and
      // today is the 10th, it moves to the start of the 17th. The days add up in postponedDays: 7
      // and later 3 make 10.
      const remindAt = new Date(from + days * DAY).toISOString();
      return keep(
        context,
        reminder,
        {
          status: "REPURCHASE_STATUS_PENDING",
          remindAt,
          postponedDays: Number(reminder.postponedDays ?? 0) + days,
          detail: "",
        },
        { title: "Lembrete adiado", detail: `${days} dias` },
      );
    }),
  })),
);

// A reason of spaces alone is refused. Lines that are no longer open keep their status and get no
// history entry.
rule(RecompraService.method.dismiss, ({ orderId, lineIds, reason = "" }, context) => {
  if (!reason.trim()) throw invalid("Informe o motivo.", "reason");
  context.transaction(() => {
    for (const reminder of chosen(context, orderId, lineIds)) {
      if (isOpen(reminder))
        keep(
          context,
          reminder,
          { status: "REPURCHASE_STATUS_DISMISSED", handledAt: new Date().toISOString(), detail: reason.trim() },
          { title: "Lembrete dispensado", detail: reason.trim() },
        );
    }
  });
  return {};
});

rule(RecompraService.method.reactivate, ({ orderId, lineIds }, context) =>
  context.transaction(() => ({
    repurchases: chosen(context, orderId, lineIds).map((reminder) => {
      // An open reminder comes back unchanged, so a repeated request adds nothing to the history.
      if (isOpen(reminder)) return reminder;
      // Ended by its own order means that the sale itself fell away, so there is nothing to remind
      // of. A reminder ended by another id may return. Its remindAt is kept, so an overdue one can
      // be due at the very next run.
      if (reminder.endedById === orderId) throw invalid("A venda deste lembrete não está mais fechada.", "orderId");
      return keep(
        context,
        reminder,
        { status: "REPURCHASE_STATUS_PENDING", endedById: "", handledAt: undefined, channel: "", detail: "" },
        { title: "Lembrete reativado" },
      );
    }),
  })),
);

rule(RecompraService.method.suggestDays, ({ customerId = "", itemId = "", service = false, quantity = 0 }, context) =>
  suggestDays(context, customerId, itemId, service, Number(quantity)),
);

// --- Each morning

const notice = defineEvent({
  key: "vendas.recompra",
  name: "Clientes para recomprar",
  description: "O que um cliente comprou deve estar acabando",
  group: "vendas",
  permission: "vendas.recompra.consulta",
  hasGroups: true,
});

/**
 * This title is also the mark that isTold searches for in the history. With another wording,
 * entries already stored would no longer count, and the staff would be notified again.
 */
const STAFF_TOLD = "Equipe avisada";
/** The company did not remind its customers yet: they hear of it once it does. */
const ONLY_STAFF = "O lembrete ao cliente ainda não saiu";

/**
 * Whether the staff was notified; after a postponement they are notified again on the new day. Once the company begins to
 * remind its customers, they hear of what fell due lately, and not of a year's purchases in one morning.
 */
function isTold({ history = [], remindAt = "" }: RepurchaseJson, tellsCustomers: boolean): boolean {
  // True for what fell due within CAUGHT_UP_DAYS, and for what is due later today. Only then is an
  // entry with ONLY_STAFF disregarded; other details, such as a customer without contact, still
  // count.
  const isLate = tellsCustomers && Date.now() - Date.parse(remindAt) <= CAUGHT_UP_DAYS * 86_400_000;
  // An entry counts from the reminder's day on. Told on the 5th for the 5th, it is settled; once
  // postponed to the 20th, the entry of the 5th is too old and the reminder is due again.
  return history.some(
    ({ title, detail, at = "" }) =>
      title === STAFF_TOLD && dayOf(at) >= dayOf(remindAt) && !(isLate && detail === ONLY_STAFF),
  );
}

/** Whether the company still sells the product or service. Otherwise customers get no automatic reminder. */
function isSold(context: Context, { itemId = "", service }: RepurchaseJson): boolean {
  const item = service ? context.records(ServicoSchema).find(itemId) : context.records(ProdutoSchema).find(itemId);
  // A line without an id has no register entry to check, and counts as sold. An id that is no
  // longer in the register counts as not sold.
  return !itemId || (item !== undefined && item.situacao !== "INATIVO");
}

/** Who is no customer any more, or has died, gets no automatic message. */
const hasLeft = (context: Context, { customerId = "" }: RepurchaseJson): boolean =>
  context.records(PersonSchema).find(customerId)?.status === "PERSON_STATUS_INACTIVE";

/** Who is booked for a service, or for none that is named, is expected anyway. If he doesn't come, he is reminded afterwards. */
function bookedSoon(context: Context, now: Date): (reminder: RepurchaseJson) => boolean {
  const { start } = localDay(now.getTime());
  const coming = eventsBetween(context, start, start + BOOKED_DAYS * DAY).filter((event) => !isCancelled(event));
  // An appointment for service s9 gives "c1/s9", one without a service "c1/". A reminder for s9 is
  // held back by either. Products, and reminders without a customer, never match.
  const booked = new Set(coming.map(({ customerId, serviceId }) => `${customerId}/${serviceId || ""}`));
  return ({ service, customerId, itemId }) =>
    Boolean(service && customerId) && [itemId, ""].some((id) => booked.has(`${customerId}/${id}`));
}

/** Who has ordered it again, or has left his car for it, waits for that. A purchase that comes to nothing leaves the reminder for later. */
function orderedAlready(
  context: Context,
  due: readonly RepurchaseJson[],
  now: Date,
): (reminder: RepurchaseJson) => boolean {
  // Reminders without a customer drop out here. If no customer remains, the orders are not queried
  // at all.
  const ids = [...new Set(due.flatMap(({ customerId }) => customerId || []))];
  const since = new Date(now.getTime() - BOOKED_DAYS * DAY).toISOString();
  const open = ids.length
    ? orders(context).list({
        match: { "pessoa.id": ids, situacao: "PENDENTE", tipo: ["ped", "os"] },
        conditions: [{ fieldName: "createdAt", fieldType: "DATE_TIME", operator: "GTE", value: since }],
      })
    : [];
  // The parts of a line count like the item itself: an open order for A with parts B and C holds
  // back this customer's reminders for all three.
  const ordered = new Set(
    open.flatMap((order) =>
      soldLines(order).flatMap(({ itemId, partIds = [] }) =>
        [itemId, ...partIds].map((id) => `${order.pessoa!.id}/${id}`),
      ),
    ),
  );
  return ({ customerId, itemId }) => Boolean(itemId) && ordered.has(`${customerId}/${itemId}`);
}

/** Sends due reminders, and notifies the staff. A second run does nothing, since both are recorded. */
export async function remindCustomers(context: Context, now = new Date()): Promise<number> {
  // The end of the local day, so what is due this evening already goes out in the morning. As ISO
  // text it can be compared directly with remindAt.
  const until = new Date(localDay(now.getTime()).end).toISOString();
  const tellsCustomers = Boolean(salesSettings(context).recompraLembreteCliente);
  // Skip reminders that wait for the staff, who were notified already.
  const isDue = (reminder: RepurchaseJson) =>
    reminder.status === "REPURCHASE_STATUS_PENDING" && !isTold(reminder, tellsCustomers);
  // Sorted by date, and grouping keeps this order, so the first line of each group is the one due
  // longest.
  const open = reminders(context)
    .list({
      match: { status: "REPURCHASE_STATUS_PENDING" },
      conditions: [{ fieldName: "remindAt", operator: "LTE", value: until }],
      orderBy: [{ fieldName: "remindAt" }],
    })
    .filter(isDue);
  // The agenda is read only if a service is among the reminders.
  const isBooked = open.some(({ service }) => service) ? bookedSoon(context, now) : () => false;
  const isOrdered = orderedAlready(context, open, now);
  // Those held back stay pending without a history entry, so each later run looks at them again.
  const due = open.filter((reminder) => !isBooked(reminder) && !isOrdered(reminder));
  if (!due.length) return 0;
  // Who has bought twice on a day hears of both purchases at once. All who are sold to as one person without an address are told apart by theirs.
  const readerOf = (reminder: RepurchaseJson) => {
    // Customer c1 with purchases in orders 10 and 11 gets one message for both, as long as phone
    // and e-mail agree. Without a customer, the order is the key, so only its own lines are
    // joined.
    const { customerId, orderId, customerPhone, customerEmail } = withContacts(context, reminder);
    return customerId ? [customerId, customerPhone, customerEmail].join(" ") : orderId!;
  };
  const byCustomer = [...Map.groupBy(due, readerOf).values()];
  for (const lines of byCustomer) {
    // Check again: the staff may have sent, postponed or dismissed some meanwhile.
    const stillDue = () =>
      lines
        .flatMap(({ id }) => reminders(context).find(id!) ?? [])
        .filter((reminder) => isDue(reminder) && reminder.remindAt! <= until)
        .map((reminder) => withContacts(context, reminder));
    // Reads the reminders anew before writing, so that a change made by the staff in the meantime
    // is not overwritten.
    const note = (changes: RepurchaseJson, title: string, detail: string) => {
      for (const reminder of stillDue()) keep(context, reminder, changes, { title, detail });
    };
    // Sold and unsold items part here. The unsold ones are noted for the staff and stay pending,
    // and the message to the customer names only the rest.
    const bySale = Map.groupBy(stillDue(), (reminder) => isSold(context, reminder));
    const [left = [], over = []] = [bySale.get(true), bySale.get(false)];
    for (const reminder of over)
      keep(context, reminder, {}, { title: STAFF_TOLD, detail: `"${reminder.itemName}" não é mais vendido` });
    // Nothing is left if the staff dealt with all of them meanwhile, or if none is sold any more.
    if (!left.length) continue;
    const [{ customerPhone = "", customerEmail = "" }] = left;
    // Each of these three cases leaves the reminder pending, but its STAFF_TOLD entry keeps it out
    // of later runs until isTold no longer counts it.
    if (!tellsCustomers) note({}, STAFF_TOLD, ONLY_STAFF);
    else if (hasLeft(context, left[0]!)) note({}, STAFF_TOLD, "Cliente inativo");
    else if (!isPhoneNumber(customerPhone) && !isEmailAddress(customerEmail))
      note({}, STAFF_TOLD, "Cliente sem contato");
    else {
      try {
        // No channel is named, so wayTo chooses. Ids are passed because the lines may come from
        // several orders; the first order serves as the document.
        await sendNow(context, { orderId: left[0].orderId, ids: left.map(({ id }) => id!) });
      } catch (failure) {
        // Only a Refusal is an outcome for this customer. Any other error ends the run, and
        // customers not yet reached stay pending.
        if (!(failure instanceof Refusal)) throw failure;
        // A failed reminder is no longer pending, so the run does not retry it by itself. If the
        // staff sent it during the await, sendNow refuses, but note finds nothing due and leaves
        // the sent status alone.
        if (failure.code === REFUSED) note({}, STAFF_TOLD, failure.message);
        else
          note(
            { status: "REPURCHASE_STATUS_FAILED", detail: failure.message, handledAt: new Date().toISOString() },
            "Mensagem não enviada",
            failure.message,
          );
      }
    }
  }
  // People are told apart by name alone, and those without one share "Cliente". Four are all
  // listed; of five, three are named, followed by "e mais 2".
  const people = [...new Set(due.map(({ customerName }) => customerName || "Cliente"))];
  const shown = people.length > 4 ? `${people.slice(0, 3).join(", ")} e mais ${people.length - 3}` : listed(people);
  notify(context, {
    event: notice,
    title: people.length === 1 ? "Um cliente para recomprar" : `${people.length} clientes para recomprar`,
    body: shown,
    actionUrl: "/recompras",
  });
  // Counts groups of reminders, including those that only led to a note for the staff, and not
  // messages sent.
  return byCustomer.length;
}

/**
 * One record for each company, with the day of its last morning run.
 */
const RUNS = "gateway.RepurchaseRun";

everyMinute(async (store) => {
  const now = new Date();
  const today = dayOf(now);
  if (!isTimeFor(HOUR, now)) return;
  await forEachCompany(store, async (context) => {
    const last = store.get(RUNS, context.orgId, "day")?.data.day as string | undefined;
    if (last !== undefined && last >= today) return;
    // Stored before the run is awaited, so that the tick a minute later does not start a second
    // one. A run that breaks off is therefore not repeated by the clock on the same day.
    store.put(RUNS, context.orgId, { id: "day", data: { day: today } });
    // A new company is first reminded at the next time.
    if (last !== undefined) await remindCustomers(context, now);
  });
});

// Runs at any hour, without reading or writing the day's record, and so includes companies the
// clock has not reminded yet. If it runs before nine, the morning run still takes place and finds
// only what is left.
defineJob({
  name: "recompras.lembretes",
  description: "Envia os lembretes de recompra do dia, como às 9h",
  run: async ({ store, orgs }) => {
    let count = 0;
    for (const { id: orgId = "" } of orgs.list()) count += await remindCustomers(new Context(store, { orgId }));
    return `${count} ${count === 1 ? "cliente lembrado" : "clientes lembrados"}`;
  },
});
