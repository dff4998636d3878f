/** Sample data of a support center: channels of each kind, 35 open conversations in every state, and a year of closed ones. */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { SupportChannelSchema, type SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import { QuickReplySchema } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import type { Context } from "../../core/context.ts";
import { members } from "../../core/notifications.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { complete } from "../integrations/shared/connections.ts";
import { noteWord } from "../messages/shared/lastWord.ts";
import { casesOf, lastOf, messageId, messagesOf, storeFiles } from "./cases.ts";
import { saveConfig } from "./config.ts";
import { copiesOf, kindOf, visitorFor, visitorsOf } from "./contacts.ts";
import { addressOn, playedCustomers } from "./customers.ts";
import { PROTOCOL } from "./inbound.ts";
import { noteLateTold } from "./routing.ts";
import { accountOf } from "./sending.ts";
import { photos, voice } from "./sampleFiles.ts";
import { quickReplies, talks, type Line } from "./sampleTalks.ts";

/**
 * The channels below name the connections "conta-whatsapp-balcao", "conta-whatsapp-oficial" and
 * "conta-email", which are not created here, and the customers are drawn from stored persons. So
 * both kinds of records have to exist before.
 */
export const after = ["integrations", "person"];
export const demoOnly = true;

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** Gives sample users the permission to answer customers. */
function makeOperators(context: Context): UserJson[] {
  // These names must match the names of members stored elsewhere; one that matches nobody just
  // makes the team smaller.
  const names = ["Bruno Cardoso", "Camila Nogueira", "Diego Farias", "Elisa Prado"];
  const users = members(context);
  const groupOf = (user: UserJson) => user.orgs?.[context.orgId]?.groupId;
  // The first administrator found stands at the front, since makeOpen and makeTwins give their own
  // cases to team[0]. The named members follow in the order in which members() lists them, not in
  // the order of the names.
  const team = [
    ...users.filter((user) => groupOf(user) === "admin").slice(0, 1),
    ...users.filter(({ name = "" }) => names.includes(name)),
  ];
  // Read by position in the team, and kept in step with the operatorIds in makeChannels: the fifth
  // place has "financeiro" and "entregas", and "operador-5" stands in both departments there.
  const departments = [["vendas"], ["vendas"], ["financeiro"], ["entregas"], ["financeiro", "entregas"]];
  // The ids come from the position, so index 0 becomes "operador-1", which the departments refer
  // to. Only that first one gets 0 for maxConcurrentChats, the others 8.
  team.forEach(({ id, name, email }, index) =>
    context
      .records(OperatorSchema)
      .create(
        { userId: id, name, email, maxConcurrentChats: index ? 8 : 0, departmentIds: departments[index] },
        `operador-${index + 1}`,
      ),
  );
  const groups = context.records(UserGroupSchema);
  // The Set has a group updated once, however many of the team belong to it.
  for (const groupId of new Set(team.map(({ orgs }) => orgs?.[context.orgId]?.groupId ?? ""))) {
    const group = groups.find(groupId);
    // Groups that cannot be found and groups of administrators stay as they are.
    if (!group || group.administrator) continue;
    // Two resources times three actions make six keys, from "atendimento.conversa.consulta" to
    // "atendimento.visitante.altera".
    const keys = ["conversa", "visitante"].flatMap((name) =>
      ["consulta", "cria", "altera"].map((action) => `atendimento.${name}.${action}`),
    );
    // The group's present permissions are spread first, so its other rights survive; an entry
    // under one of the six keys is replaced by an empty object.
    groups.update(groupId, {
      ...group,
      permissions: { ...group.permissions, ...Object.fromEntries(keys.map((key) => [key, {}])) },
    });
  }
  return team;
}

/**
 * Without "as const" the two values would widen to string and no longer fit the enum types of the
 * record.
 */
const connected = {
  status: "INTEGRATION_STATUS_CONNECTED",
  activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
} as const;

/**
 * Works from the bottom up: connections, then departments and automatic replies, then the channels
 * that name them by id. The channels come back in the order of the table, through which makeOpen
 * rotates.
 */
function makeChannels(context: Context): SupportChannelJson[] {
  const integrations = context.records(IntegrationSchema);
  // A connection that already has this id is left untouched, and no second one is made.
  const account = (id: string, name: string, service: string, channel: ChannelJson) =>
    integrations.find(id) ?? integrations.create(complete({ ...connected, name, service, channel }), id);
  account("conta-telegram", "@serraazul_bot", "telegram", "CHANNEL_TELEGRAM");
  account("conta-instagram", "@emporioserraazul", "instagram", "CHANNEL_INSTAGRAM");
  account("conta-facebook", "Atendimento Serra Azul", "facebook", "CHANNEL_FACEBOOK");
  // Department ids are fixed words, because the channels below and the operators in makeOperators
  // refer to them.
  const departments = context.records(DepartmentSchema);
  departments.create(
    {
      name: "Vendas",
      description: "Pedidos, preços e encomendas",
      email: "vendas@serraazul.example",
      isDefault: true,
      operatorIds: ["operador-1", "operador-2"],
    },
    "vendas",
  );
  departments.create(
    {
      name: "Financeiro",
      description: "Boletos, notas e pagamentos",
      email: "financeiro@serraazul.example",
      operatorIds: ["operador-3", "operador-5"],
    },
    "financeiro",
  );
  departments.create(
    { name: "Entregas", description: "Prazos e rotas", operatorIds: ["operador-4", "operador-5"] },
    "entregas",
  );
  // The ids "fora" and "email" are what the channels name in autoReplyId.
  context.records(AutoReplySchema).create(
    {
      name: "Ninguém disponível",
      message:
        "Oi! Recebemos a sua mensagem e respondemos assim que um de nós estiver livre. Atendemos de segunda a sábado, das 8h às 18h.",
    },
    "fora",
  );
  context.records(AutoReplySchema).create(
    {
      name: "Recebemos o seu e-mail",
      message: "Olá,\n\nrecebemos a sua mensagem e respondemos no mesmo dia útil.\n\nEmpório Serra Azul",
    },
    "email",
  );
  // Shared by the web chat and the two WhatsApp channels. The mailbox has a reply of its own, and
  // Instagram, Facebook and Telegram have none.
  const autoReply = { enabled: true, autoReplyId: "fora" };
  // "canal-oficial" has no department, so the cases that tell() stores for it carry neither
  // departmentId nor departmentName.
  const channels: [id: string, channel: SupportChannelJson][] = [
    ["canal-site", { name: "Chat do site", type: "CHANNEL_WEB", departmentId: "vendas", autoReply }],
    [
      "canal-balcao",
      {
        name: "WhatsApp do balcão",
        type: "CHANNEL_WHATSAPP",
        integrationId: "conta-whatsapp-balcao",
        departmentId: "vendas",
        autoReply,
      },
    ],
    [
      "canal-oficial",
      { name: "WhatsApp oficial", type: "CHANNEL_WHATSAPP", integrationId: "conta-whatsapp-oficial", autoReply },
    ],
    [
      "canal-instagram",
      {
        name: "Instagram da loja",
        type: "CHANNEL_INSTAGRAM",
        integrationId: "conta-instagram",
        departmentId: "vendas",
      },
    ],
    [
      "canal-facebook",
      { name: "Página da loja", type: "CHANNEL_FACEBOOK", integrationId: "conta-facebook", departmentId: "vendas" },
    ],
    [
      "canal-telegram",
      { name: "Telegram", type: "CHANNEL_TELEGRAM", integrationId: "conta-telegram", departmentId: "entregas" },
    ],
    [
      "canal-email",
      {
        name: "contato@serraazul.example",
        type: "CHANNEL_EMAIL",
        integrationId: "conta-email",
        departmentId: "financeiro",
        autoReply: { enabled: true, autoReplyId: "email" },
        inboundAddress: "atendimento-serraazul@entrada.orbiva.example",
      },
    ],
  ];
  return channels.map(([id, channel]) =>
    context.records(SupportChannelSchema).create({ ...channel, active: true }, id),
  );
}

/**
 * What tell() needs to write one finished conversation; the times of the earlier messages are
 * worked out backwards from the end.
 */
interface Plan {
  visitor: VisitorJson;
  channel: SupportChannelJson;
  lines: readonly Line[];
  /** The time of the last message. */
  end: number;
  /**
   * Left out for a customer who still waits: tell() then skips the lines of our side and leaves
   * the case in its waiting status.
   */
  operator?: UserJson;
  /**
   * Laid over the computed fields as the last step, so a status or participantIds given here wins.
   */
  more?: CaseJson;
  /**
   * The customer's address on the channel, handed to noteWord together with the channel's account.
   */
  address: string;
}

/**
 * Counts the cases across all calls of tell(). It lives as long as the module, so the sample sets
 * it back to 0 before it begins.
 */
let number = 0;

/** Stores a past conversation without ringing or sending anything. */
function tell(
  context: Context,
  dice: Dice,
  { visitor, channel, lines, end, operator, more = {}, address }: Plan,
): CaseJson {
  // Built from the end to the front: with an end at 12:00 and gaps of 5 and 3 minutes, the array
  // grows from [12:00] to [11:55, 12:00] and [11:52, 11:55, 12:00]. It stays in ascending order
  // and has one time for each line.
  const times: number[] = [end];
  for (let index = 1; index < lines.length; index++) times.unshift(times[0] - dice.between(1, 12) * MINUTE);
  const at = (index: number) => new Date(times[index]).toISOString();
  const type = kindOf(channel.type);
  // Raised before use, so the first case after a reset is number 1.
  number++;
  // Stored before its messages, because they and their files need its id. What can only be known
  // from the messages is added by the update further down.
  const item = casesOf(context).create({
    ...copiesOf(visitor),
    channelOrigin: type,
    channelId: channel.id,
    integrationId: channel.integrationId,
    channels: [channel.id!],
    departmentId: channel.departmentId,
    departmentName: channel.departmentId && context.records(DepartmentSchema).find(channel.departmentId)?.name,
    number: String(number),
    protocol: PROTOCOL(number),
    createdAt: at(0),
    status: "CASE_STATUS_WAITING",
  });
  let last: CaseInteractionJson | undefined;
  // The running state of the conversation. An empty string means that the moment has not come:
  // nobody waits, nothing was answered, the customer has not written.
  let [waiting, first, lastVisitor, lastAnswer, unread, count] = ["", "", "", "", 0, 0];
  lines.forEach(({ by, text = "", photo, hasVoice, reaction, note, failed }, index) => {
    const isOurs = by === "us";
    // A skipped line leaves its time unused and counts nowhere, so the customer's messages keep
    // their distances.
    if (isOurs && !operator) return;
    // A photo goes before a voice message if a line should have both.
    const files = photo ? [photos[photo]] : hasVoice ? [voice()] : [];
    // Delivery facts belong only to our own lines that are no notes: a failed one says FAILED, an
    // earlier one READ, and the last of the lines is READ or DELIVERED as the dice fall. A
    // reaction comes from the other side, so the customer reacts to our words and the operator to
    // the customer's.
    const message = messagesOf(context).create(
      {
        caseId: item.id,
        content: text,
        createdAt: at(index),
        channel: type,
        channelId: channel.id,
        channelName: channel.name,
        ...(isOurs
          ? { authorType: "CASE_AUTHOR_TYPE_OPERATOR", authorId: operator!.id, authorName: operator!.name }
          : { authorType: "CASE_AUTHOR_TYPE_VISITOR", authorId: visitor.id, authorName: visitor.name }),
        isInternal: note,
        attachments: storeFiles(context, item.id!, files),
        reactions: reaction
          ? [
              {
                emoji: reaction,
                authorId: isOurs ? visitor.id : operator?.id,
                authorName: isOurs ? visitor.name : operator?.name,
                authorType: isOurs ? "CASE_AUTHOR_TYPE_VISITOR" : "CASE_AUTHOR_TYPE_OPERATOR",
                createdAt: at(index),
              },
            ]
          : [],
        channelMetadata: {
          ...(isOurs &&
            !note && {
              delivery_status: failed ? "FAILED" : index < lines.length - 1 || dice.chance(0.6) ? "READ" : "DELIVERED",
              delivery_at: at(index),
              ...(failed && { delivery_detail: failed }),
            }),
          ...(hasVoice && { spoken: hasVoice }),
        },
      },
      messageId(times[index]),
    );
    // Notes are counted in interactionCount, but the return below keeps them out of the preview,
    // the waiting time and the unread count.
    count++;
    if (note) return;
    last = message;
    // An answer ends the wait and clears the unread count, and only the first one sets the first
    // response. A customer's message starts the wait only if none is running: written at 9:00 and
    // 9:03, the wait counts from 9:00 with two unread, until an answer at 9:10 clears both.
    if (isOurs) [waiting, first, lastAnswer, unread] = ["", first || at(index), at(index), 0];
    else [waiting, lastVisitor, unread] = [waiting || at(index), at(index), unread + 1];
  });
  // Gets an empty string for the time if the lines hold no word of the customer.
  noteWord(context, accountOf(channel), address, lastVisitor);
  // A case that is over has neither a waiting customer nor unread messages, even if the talk ends
  // with the customer's words.
  const isOver = more.status === "CASE_STATUS_RESOLVED" || more.status === "CASE_STATUS_CLOSED";
  // The order of the spreads decides: the operator turns the status to in service, and "more"
  // comes after it, so a past case ends up closed. Empty strings become undefined, so no field
  // holds an empty time.
  const stored = casesOf(context).update(
    item.id!,
    {
      ...item,
      ...(last && lastOf(last)),
      interactionCount: count,
      lastActivityAt: last?.createdAt,
      firstResponseAt: first || undefined,
      lastVisitorMessageAt: lastVisitor || undefined,
      lastAnswerAt: lastAnswer || undefined,
      waitingSince: isOver ? undefined : waiting || undefined,
      unreadCount: isOver ? 0 : unread,
      ...(operator && {
        operatorId: operator.id,
        operatorName: operator.name,
        status: "CASE_STATUS_IN_SERVICE",
        participantIds: [operator.id!],
      }),
      ...more,
    },
    { version: false },
  );
  // The examples begin with their own notices, and get no more of them as the day goes on.
  if (stored.waitingSince) noteLateTold(context, stored);
  return stored;
}

/** Known customers with an address on the channel. */
function customerOn(
  context: Context,
  dice: Dice,
  people: PersonJson[],
  channel: SupportChannelJson,
): { visitor: VisitorJson; address: string } {
  const person = dice.pick(people);
  // Only the first contact is looked at, and there may be none, hence the optional reads below.
  const [contact] = person.contacts ?? [];
  // "Heloísa Matos" becomes "heloisa_matos". Lower case has to come first, or capitals would turn
  // into underscores, and NFD splits the accent from its letter, so that only the accent is
  // dropped.
  const handle = (person.name ?? "")
    .toLowerCase()
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .replace(/[^a-z]+/g, "_")
    .slice(0, 24);
  const kind = kindOf(channel.type);
  // Both entries are worked out whatever the channel is. A person without a phone therefore uses
  // up throws of the dice on Instagram too, and changing this shifts all that is drawn afterwards.
  const byKind: Partial<Record<ChannelJson, string>> = {
    CHANNEL_EMAIL: contact?.email || `${handle}@correio.example`,
    CHANNEL_WHATSAPP: contact?.phone || `3199${dice.digits(7)}`,
  };
  // Channels other than e-mail and WhatsApp know the customer by the handle.
  const address = byKind[kind] ?? handle;
  return {
    visitor: visitorFor(context, { channel: channel.type!, address, name: person.name, personId: person.id }),
    address,
  };
}

/** A time within business hours of that day. */
function momentOn(dice: Dice, daysAgo: number): number {
  // The hours are set in the time zone of the running process, not in that of the company.
  const day = new Date(Date.now() - daysAgo * DAY);
  day.setHours(dice.between(9, 17), dice.between(0, 59), dice.between(0, 59), 0);
  return +day;
}

/**
 * Fills the past with 400 closed cases, their channels, customers, talks and operators drawn at
 * random.
 */
function makeHistory(
  context: Context,
  dice: Dice,
  people: PersonJson[],
  channels: SupportChannelJson[],
  team: UserJson[],
): void {
  // Sorted from the longest ago to the latest, so that the numbers tell() gives out rise with the
  // days.
  const days = Array.from({ length: 400 }, () => dice.between(2, 364)).sort((a, b) => b - a);
  for (const daysAgo of days) {
    const channel = dice.pick(channels);
    const end = momentOn(dice, daysAgo);
    // Resolved some minutes after the last message and closed a day later. Even two days ago, the
    // nearest day drawn, this leaves the closing in the past.
    const resolvedAt = new Date(end + dice.between(2, 90) * MINUTE).toISOString();
    // Six in ten get 0, no rating. Of the other four, eight in ten have 4 or 5 and the rest 1 to
    // 3, so about 32 and 8 of a hundred cases.
    const csatRating = dice.chance(0.4) ? (dice.chance(0.8) ? dice.between(4, 5) : dice.between(1, 3)) : 0;
    const talk = dice.pick(talks);
    tell(context, dice, {
      ...customerOn(context, dice, people, channel),
      channel,
      lines: talk.lines,
      end,
      operator: dice.pick(team),
      more: {
        status: "CASE_STATUS_CLOSED",
        resolvedAt,
        closedAt: new Date(Date.parse(resolvedAt) + DAY).toISOString(),
        csatRating,
        tags: talk.tags,
      },
    });
  }
}

/**
 * Derives the variety of the open cases from the index instead of the dice, so that waiting,
 * titled, urgent and shared cases surely occur.
 */
function makeOpen(
  context: Context,
  dice: Dice,
  people: PersonJson[],
  channels: SupportChannelJson[],
  team: UserJson[],
): void {
  // Leaves the web chat out, so six channels take turns.
  const outward = channels.filter(({ type }) => type !== "CHANNEL_WEB");
  // Pairs of contact and channel that already have an open case; a second one for the same pair
  // would be a state the samples do not want to show.
  const used = new Set<string>();
  const open: CaseJson[] = [];
  // The index counts tries, not cases. A pair drawn twice is skipped, and with few customers 35
  // might not be reached, so 200 tries are the limit.
  for (let index = 0; open.length < 35 && index < 200; index++) {
    // Index 0 takes the first outward channel, index 6 the same one again.
    const channel = outward[index % outward.length];
    // Begin with the simulated customers of the page "/clientes".
    const played = index < playedCustomers.length ? playedCustomers[index] : undefined;
    const address = played && addressOn(played, channel.type!);
    const contact = played
      ? {
          visitor: visitorFor(context, { channel: channel.type!, address: address!, name: played.name }),
          address: address!,
        }
      : customerOn(context, dice, people, channel);
    const key = `${contact.visitor.id} ${channel.id}`;
    if (used.has(key)) continue;
    used.add(key);
    const talk = talks[index % talks.length];
    // Indexes 1, 5, 9 and so on have no operator yet.
    const isWaiting = index % 4 === 1;
    // Who waits has up to two lines, the customer's alone. Otherwise each third index tells the
    // whole talk, and the rest lose the last line but keep at least one. Index 9 fits both rules,
    // and waiting goes first.
    const lines = isWaiting
      ? talk.lines.filter(({ by }) => by === "customer").slice(0, 2)
      : index % 3 === 0
        ? talk.lines
        : talk.lines.slice(0, Math.max(1, talk.lines.length - 1));
    // On the official number only templates can be sent after 24 hours.
    const end =
      Date.now() -
      (channel.id === "canal-oficial" && !isWaiting && index > 10 ? 25 * HOUR : dice.between(1, 420) * MINUTE);
    // Even indexes go to team[0], so that the first administrator has plenty of own cases; odd
    // ones are drawn from the team.
    const operator = isWaiting ? undefined : index % 2 ? dice.pick(team) : team[0];
    // Titles fall on indexes 3, 10, 17 and high priority on 4, 13, 22.
    const more: CaseJson = {
      tags: talk.tags,
      ...(index % 7 === 3 && { title: talk.title }),
      ...(index % 9 === 4 && { priority: "PRIORITY_HIGH" }),
    };
    // Indexes 2, 10, 18 are even, so team[0] has the case and team[1] joins. The slice gives an
    // empty list if the team has one member.
    if (!isWaiting && index % 8 === 2) more.joinedOperators = team.slice(1, 2).map(({ id, name }) => ({ id, name }));
    // The participantIds given here replace those of tell(), which knows only the operator. The
    // filter drops the missing operator of a waiting case, which leaves an empty list.
    open.push(
      tell(context, dice, {
        ...contact,
        channel,
        lines,
        end,
        operator,
        more: {
          ...more,
          participantIds: [
            ...new Set([operator?.id, ...(more.joinedOperators ?? []).map(({ id }) => id)].filter(Boolean) as string[]),
          ],
        },
      }),
    );
  }
  // The first two cases of team[0] are linked in both directions, each with a short reference to
  // the other. With fewer than two, nothing is linked.
  const [one, other] = open.filter(({ operatorId }) => operatorId === team[0].id);
  const refTo = ({ id, number: value, channelOrigin }: CaseJson) => ({ id, number: value, channelOrigin });
  if (one && other) {
    casesOf(context).update(one.id!, { ...one, linkedCases: [refTo(other)] }, { version: false });
    casesOf(context).update(other.id!, { ...other, linkedCases: [refTo(one)] }, { version: false });
  }
}

/** A person with two contacts on different channels, to show the merge suggestion. */
function makeTwins(context: Context, dice: Dice, channels: SupportChannelJson[], team: UserJson[]): void {
  // The assertion holds because both ids asked for stand in the table of makeChannels.
  const find = (id: string) => channels.find((channel) => channel.id === id)!;
  const [byMail, byInsta] = [find("canal-email"), find("canal-instagram")];
  const mail = visitorFor(context, {
    channel: byMail.type!,
    address: "helo.matos@correio.example",
    name: "Heloísa Matos",
  });
  const insta = visitorFor(context, { channel: byInsta.type!, address: "helo_matos", name: "Heloísa Matos" });
  // The shared e-mail address, besides the name, is what ties the two contacts together; they
  // remain separate visitors.
  visitorsOf(context).update(insta.id!, { ...insta, email: "helo.matos@correio.example" }, { version: false });
  const [talk, second] = talks;
  tell(context, dice, {
    visitor: mail,
    address: "helo.matos@correio.example",
    channel: byMail,
    lines: talk.lines,
    end: Date.now() - 50 * MINUTE,
    operator: team[0],
  });
  tell(context, dice, {
    visitor: insta,
    address: "helo_matos",
    channel: byInsta,
    lines: second.lines.slice(0, 1),
    end: Date.now() - 20 * MINUTE,
    operator: team[0],
  });
}

/**
 * Operators and channels come first, as the conversations refer to both; any size but "full"
 * stores nothing.
 */
const sample: Sample = (context, size) => {
  if (size !== "full") return;
  // Seeded with the company's id, so the throws can be repeated for one company. The dates still
  // move along with the clock.
  const dice = makeDice(`${context.orgId} support`);
  const people = context
    .records(PersonSchema)
    .list({ conditions: [{ fieldName: "tags[*].value", value: "customer" }], limit: 150 });
  const team = makeOperators(context);
  const channels = makeChannels(context);
  for (const [shortcut, message] of quickReplies) context.records(QuickReplySchema).create({ shortcut, message });
  saveConfig(context, { autoCloseTimeoutMinutes: 0, rescueMinutes: 0, signWithName: true, csat: true });
  // Another company filled by the same process begins at number 1 again.
  number = 0;
  // The past comes before the open cases: its 400 conversations take the numbers 1 to 400, and the
  // open ones go on from 401.
  makeHistory(
    context,
    dice,
    people,
    channels.filter(({ type }) => type !== "CHANNEL_WEB"),
    team,
  );
  makeOpen(context, dice, people, channels, team);
  makeTwins(context, dice, channels, team);
};
export default sample;
