/** Three months of messages to the sample company's people, and the lists that campaigns go to. */
import type { ChannelJson, MessageJson } from "#schema/apps/message/message_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { isMobileNumber } from "../../../src/modules/messages/shared/addresses.ts";
import { fillVariables } from "../../../src/modules/messages/shared/variables.ts";
import type { Context } from "../../core/context.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import { messageEvents, systemText } from "./messageEvents.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { accept, followUp } from "./shared/sending.ts";

/**
 * The sample picks its recipients from stored customers, so the people have to be there before it
 * runs.
 */
export const after = ["integrations", "person"];

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

/**
 * Repeated entries weight the draw: of six, three are WhatsApp, two e-mail and one SMS.
 */
const routes: ChannelJson[] = [
  "CHANNEL_WHATSAPP",
  "CHANNEL_WHATSAPP",
  "CHANNEL_WHATSAPP",
  "CHANNEL_EMAIL",
  "CHANNEL_EMAIL",
  "CHANNEL_SMS",
];

const written = [
  "Chegou o queijo que a senhora pediu. Quer que a gente separe?",
  "Sua encomenda de Natal está confirmada. Qualquer mudança, é só avisar.",
  "O café que estava em falta voltou à prateleira.",
  "Conferimos a sua troca: o crédito já está no cadastro.",
];

/** Hour after which the shop sends no messages. */
const CLOSING = 19;

/**
 * Draws a time of day during opening hours on the day that lies daysAgo back, in the time zone of
 * the process.
 */
function sentAt(dice: Dice, daysAgo: number): number {
  const day = new Date(Date.now() - daysAgo * DAY);
  day.setHours(dice.between(8, CLOSING - 1), dice.between(0, 59), dice.between(0, 59), 0);
  // The cap matters for today, where the drawn hour may still lie ahead. At 10:00, a draw of 15:20
  // becomes a time between 08:30 and 09:58, so no message is dated in the future.
  return Math.min(+day, Date.now() - dice.between(2, 90) * MINUTE);
}

/**
 * Builds a message from a random event, or returns undefined when the person's first contact lacks
 * an address for the channel. Later contacts are not tried, so callers have to expect gaps.
 */
function compose(dice: Dice, { name = "", contacts = [] }: PersonJson, channel: ChannelJson): MessageJson | undefined {
  const isMail = channel === "CHANNEL_EMAIL";
  const address = isMail ? contacts[0]?.email : contacts[0]?.phone;
  // Some messages go to invalid numbers, as in real life.
  if (!address || (!isMail && !isMobileNumber(address) && dice.chance(0.85))) return undefined;
  const event = dice.pick(messageEvents);
  // Each variable's third element is its example text, which becomes the default value.
  const examples = Object.fromEntries(event.variables.map(([variable, , example]) => [variable, example]));
  const number = String(dice.between(1000, 1900));
  // The examples are spread first so that the drawn values below replace them. Order and invoice
  // share one number, which keeps a text that mentions either consistent.
  const values = {
    ...examples,
    "pedido.numero": number,
    "nota.numero": number,
    mensagem: dice.pick(written),
    "cliente.nome": name,
    "empresa.nome": "Empório Serra Azul",
  };
  const { subject, content } = systemText(event, channel);
  const isPersonal = event.id === "pessoas.contato";
  // The title is the filled subject if there is one. Otherwise a personal message gets an empty
  // title and a notice gets the event's name.
  return {
    type: isPersonal ? "MESSAGE_TYPE_MESSAGE" : "MESSAGE_TYPE_NOTICE",
    channel,
    title: subject ? fillVariables(subject, values) : isPersonal ? "" : event.name,
    content: fillVariables(content, values),
    participantIds: [address],
    participantNames: [name],
    creatorName: isPersonal ? "Helena Martins" : "Sistema",
  };
}

function makeSegments(context: Context, people: PersonJson[]): void {
  const segments = context.records(SegmentSchema);
  segments.create({
    kind: "segment",
    name: "Todos os clientes",
    criteria: [
      {
        module: "person",
        field: "tags[*].value",
        label: "Tags",
        fieldType: "MULTI_SELECT",
        operator: "IN",
        value: "customer",
        lookupValue: "Cliente",
      },
    ],
  });
  // If no customer belongs to this group, the empty object keeps the destructuring from failing,
  // and the segment is created with value and lookupValue undefined.
  const { grupoId: value, grupoNome: lookupValue } =
    people.find(({ grupoNome }) => grupoNome === "Bares e restaurantes") ?? {};
  segments.create({
    kind: "segment",
    name: "Bares e restaurantes",
    criteria: [
      {
        module: "person",
        field: "grupoId",
        label: "Grupo",
        fieldType: "LOOKUP",
        operator: "EQUALS",
        value,
        lookupValue,
      },
    ],
  });
  // Unlike the two segments above, which store criteria, the list stores copies of names and
  // addresses: the first twelve customers who are not inactive.
  const active = people.filter(({ status }) => status !== "PERSON_STATUS_INACTIVE");
  const contacts = active.slice(0, 12).map(({ id, name, contacts: [first] = [] }) => ({
    id,
    name,
    email: first?.email,
    phone: first?.phone,
    status: "active",
  }));
  segments.create({ kind: "list", name: "Clube do queijo", description: "Quem assina a cesta do mês", contacts });
}

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const dice = makeDice(`${context.orgId} messages`);
  const people = context
    .records(PersonSchema)
    .list({ conditions: [{ fieldName: "tags[*].value", value: "customer" }] });
  makeSegments(context, people);
  // Covers today and the 89 days before it, with one message on a Sunday (getDay() is 0) and 3 to
  // 8 on other days. Sorting puts the times in ascending order, so that messages are accepted from
  // oldest to newest.
  const times = Array.from({ length: 90 }, (_, daysAgo) => daysAgo)
    .flatMap((daysAgo) =>
      Array.from({ length: new Date(Date.now() - daysAgo * DAY).getDay() === 0 ? 1 : dice.between(3, 8) }, () =>
        sentAt(dice, daysAgo),
      ),
    )
    .sort((a, b) => a - b);
  for (const time of times) {
    // compose may return undefined, so fewer messages than times can result.
    const message = compose(dice, dice.pick(people), dice.pick(routes));
    if (message) accept(context, [{ ...message, createdAt: new Date(time).toISOString() }], time);
  }
  // Messages that wait because the account was offline.
  for (const person of people.slice(20, 23)) {
    // Takes the 21st to 23rd customers; with twenty or fewer, the loop does nothing. Here accept
    // gets a time one day ahead instead of the message's own time.
    const message = compose(dice, person, "CHANNEL_WHATSAPP");
    if (message) accept(context, [message], Date.now() + DAY);
  }
  // The work is done in the condition: followUp runs until it returns something falsy. It comes
  // last so that it finds all messages accepted above.
  while (followUp(context));
};
export default sample;
export const demoOnly = true;
