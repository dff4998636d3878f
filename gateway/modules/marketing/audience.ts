/** The contacts of lists and segments, and who of them may get mailings. */
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { CampaignSchema, type CampaignJson } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema, type CreativeJson } from "#schema/marketing/creative/creative_pb.js";
import {
  SegmentSchema,
  type ContactJson,
  type CriterionJson,
  type SegmentJson,
} from "#schema/marketing/segment/segment_pb.js";
import { calendarDay } from "../../../src/core/filters/datePresets.ts";
import { isMobileNumber, phoneDigits } from "../../../src/modules/messages/shared/addresses.ts";
import { messagePhone } from "../../../src/modules/people/shared/billedAddress.ts";
import { readDaysPassed, SALES, WITHOUT_SALE } from "../../../src/modules/marketing/shared/criteria.ts";
import { documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import { inReaderThread } from "../../core/threads.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold, type Query } from "../../core/filter.ts";
import { newId } from "../../core/records.ts";
import { orders, permittedTypes } from "../orders/shared/orders.ts";
import { addressKey } from "../messages/shared/lastWord.ts";
import { refusalOf } from "../privacy/shared/subscriptions.ts";
import { textRevision } from "./content.ts";
import { PLAN } from "./counters.ts";

export const isActive = ({ status }: ContactJson) => status !== "unsubscribed";

function toContact({ id, name, name2, cpfCnpj = "", contacts = [] }: PersonJson): ContactJson {
  const email = contacts.find((contact) => contact.email)?.email ?? "";
  const phones = contacts.map((contact) => contact.phone ?? "").filter(Boolean);
  const phone = phones.find(isMobileNumber) ?? phones[0] ?? "";
  return { id, name, company: companyOf({ cpfCnpj, name, name2 }), email, phone, status: "active" };
}

export const companyOf = ({ cpfCnpj = "", name, name2 }: PersonJson): string =>
  cpfCnpj.length === 14 ? name2 || name || "" : "";

// --- Criteria

const DAY = 86_400_000;
const dayBefore = (days: number) => calendarDay(new Date(Date.now() - days * DAY));

/** Converts a criterion into a condition for its module's records. */
function conditionOf({ field = "", value = "", operator, fieldType, label }: CriterionJson): FilterConditionJson {
  const passed = readDaysPassed(field);
  if (!passed) return { fieldName: field, value, operator, fieldType, label };
  const days = Number(value);
  if (!(days >= 0 && days < 100_000))
    throw invalid(`O critério "${label || field}" espera um número de dias.`, "criteria");
  return { fieldName: passed, value: dayBefore(days), operator: "LT", fieldType: "DATE", label };
}

/** Groups criteria: each group must be fulfilled by at least one of its members. */
function groupsOf(criteria: readonly CriterionJson[]): CriterionJson[][] {
  const groups: CriterionJson[][] = [];
  for (const criterion of criteria) {
    if (criterion.filterOperator === "OR" && groups.length) groups.at(-1)!.push(criterion);
    else groups.push([criterion]);
  }
  return groups;
}

const queryOf = (groups: readonly CriterionJson[][]): Query & { conditions: FilterConditionJson[] } => ({
  conditions: groups.filter(({ length }) => length === 1).map(([only]) => conditionOf(only!)),
  orConditions: groups
    .filter(({ length }) => length > 1)
    .flatMap((group) =>
      group.map((criterion, index): FilterConditionJson => ({
        ...conditionOf(criterion),
        filterOperator: index ? "OR" : "AND_GROUP",
      })),
    ),
});

const sells = (tipo: string) => documentTypes.some((type) => type.tipo === tipo && !type.isOffer);

/** Sales documents that the user may read; the system itself reads all. */
function soldTypes(context: Context): string[] {
  if (!context.caller.user) return documentTypes.map(({ tipo }) => tipo).filter(sells);
  const types = permittedTypes(context).filter(sells);
  if (!types.length) context.demand("vendas.pedido.consulta");
  return types;
}

/** Customers with a sale that fulfils all conditions, by normalised id. `only`: asks about one person. */
function buyers(context: Context, groups: readonly CriterionJson[][], only?: string): Set<string> {
  const { conditions, ...query } = queryOf(groups);
  const sales = orders(context).groupBy("valorTotal", ["pessoa.id"], {
    ...query,
    match: { tipo: soldTypes(context), ...(only && { "pessoa.id": only }) },
    conditions: [...conditions, notCancelled],
  } as never);
  return new Set(sales.map(({ values: [id = ""] }) => id));
}

const notCancelled: FilterConditionJson = { fieldName: "situacao", value: "CANCELADO", not: true };

/** Customers who have bought before, but not within so many days, and whom no contract serves. */
function lostBuyers(context: Context, { value = "" }: CriterionJson, only?: string): Set<string> {
  const days = Number(value);
  if (!(days >= 0 && days < 100_000)) throw invalid("Informe há quantos dias o cliente não compra.", "criteria");
  const since: CriterionJson = {
    field: "dataHoraFechamento",
    operator: "GTE",
    fieldType: "DATE",
    value: dayBefore(days),
  };
  const served: CriterionJson = {
    field: "contract.recurrenceDueDate",
    operator: "GT",
    fieldType: "DATE",
    value: calendarDay(),
  };
  const runs: CriterionJson = { field: "contract.status", value: "CONTRACT_STATUS_ACTIVE" };
  const recent = new Set([...buyers(context, [[since]], only), ...buyers(context, [[served], [runs]], only)]);
  return new Set(
    [...buyers(context, [[{ field: "situacao", value: "FECHADO" }]], only)].filter((id) => !recent.has(id)),
  );
}

const isOfSales = ({ module, field }: CriterionJson) => module === SALES && field !== WITHOUT_SALE;
const isLost = ({ field }: CriterionJson) => field === WITHOUT_SALE;

/** Splits groups that mix criteria for people and for sales, since these are queried apart. */
function pure(groups: readonly CriterionJson[][]): CriterionJson[][][] {
  const kindOf = (criterion: CriterionJson) =>
    isLost(criterion) ? `lost ${criterion.value}` : isOfSales(criterion) ? "sales" : "people";
  let ways: CriterionJson[][][] = [[]];
  for (const group of groups) {
    const parts = Object.values(Object.groupBy(group, kindOf)) as CriterionJson[][];
    ways = ways.flatMap((way) => parts.map((part) => [...way, part]));
    if (ways.length > 32)
      throw invalid("Este segmento tem alternativas demais entre pessoas e vendas. Separe-o em dois.", "criteria");
  }
  return ways;
}

const isUsable = ({ field, value }: CriterionJson) => Boolean(field && value?.trim());

/** The people who fulfil the criteria; nobody without any, so that an empty form does not write to everybody. */
function peopleBy(context: Context, criteria: readonly CriterionJson[], only?: string): PersonJson[] {
  const usable = criteria.filter(isUsable);
  if (!usable.length) return [];
  if (context.caller.user) context.demand("cadastros.pessoa.consulta");
  const found = new Map<string, PersonJson>();
  for (const way of pure(groupsOf(usable))) {
    const sales = way.filter(([first]) => isOfSales(first!));
    const lost = way.filter(([first]) => isLost(first!));
    const allowed = [
      ...(sales.length ? [buyers(context, sales, only)] : []),
      ...lost.map(([first]) => lostBuyers(context, first!, only)),
    ];
    const { conditions, ...query } = queryOf(way.filter(([first]) => !isOfSales(first!) && !isLost(first!)));
    const active = { fieldName: "status", value: "PERSON_STATUS_ACTIVE" };
    for (const person of context
      .records(PersonSchema)
      .iterate({ ...query, ...(only && { ids: [only] }), conditions: [...conditions, active] } as never)) {
      if (allowed.every((ids) => ids.has(fold(person.id!)))) found.set(person.id!, person);
    }
  }
  return [...found.values()];
}

// --- Lists

/**
 * The contact with his present consent: one who has refused mailings is inactive by each of his addresses, unless a user has
 * added him again since.
 */
export function asItStands(context: Context, contact: ContactJson): ContactJson {
  if (!isActive(contact)) return contact;
  const refusal = [contact.email, contact.phone]
    .map((address) => (address ? refusalOf(context, address) : undefined))
    .find((one) => one && (contact.subscribedAt ?? "") <= one.at);
  if (!refusal) return contact;
  return { ...contact, status: "unsubscribed", unsubscribedAt: refusal.at, unsubscribeReason: refusal.reason };
}

/** Whether a contact is linked to the register of people, by the form of his id. */
const isRegistered = (id = ""): boolean => /^[\da-f]{24}$/.test(id);

/**
 * Updates a contact's addresses from the register of people; nothing if he is inactive or deleted there. If a person has
 * several, the list's own stays.
 */
export function asRegistered(context: Context, contact: ContactJson): ContactJson | undefined {
  if (!isRegistered(contact.id)) return contact;
  const person = context.records(PersonSchema).find(contact.id!);
  if (!person || person.status === "PERSON_STATUS_INACTIVE") return undefined;
  // A company's record has addresses of several people, so do not fill in a missing one.
  const stays = (name: "email" | "phone") => {
    const own = addressKey(contact[name] ?? "");
    return !own || person.contacts?.some((one) => one[name] && addressKey(one[name]) === own);
  };
  const { company, email, phone } = toContact(person);
  // Lists name the number that stood first in the register, which may be that of the house.
  const own = contact.phone && !isMobileNumber(contact.phone) ? messagePhone(person.contacts) : contact.phone;
  return {
    ...contact,
    company,
    email: stays("email") ? contact.email : email,
    phone: stays("phone") ? own : phone,
  };
}

/** The contacts without those who were deleted from the register: then no list keeps their data either. */
export function withoutDeleted(context: Context, contacts: readonly ContactJson[]): ContactJson[] {
  const people = context.records(PersonSchema);
  const isDeleted = ({ id = "" }: ContactJson) =>
    isRegistered(id) && !people.find(id) && people.hidden({ match: { id } }).length > 0;
  return contacts.filter((contact) => !isDeleted(contact));
}

/** Gives each contact an id, which those from sign-ups or other sources may lack. */
export const withIds = (contacts: readonly ContactJson[] = []): ContactJson[] =>
  contacts.map((contact) =>
    contact.id ? contact : { ...contact, id: contact.email?.toLowerCase() || contact.phone || contact.name || newId() },
  );

/** The present contacts of a list or segment. */
export const contactsOf = (context: Context, { kind, criteria = [], contacts = [] }: SegmentJson): ContactJson[] =>
  (kind === "segment"
    ? peopleBy(context, criteria).map(toContact)
    : contacts.flatMap((contact) => asRegistered(context, contact) ?? [])
  ).map((contact) => asItStands(context, contact));

interface Audience {
  /** Contacts without duplicates. */
  recipients: ContactJson[];
  leftOut: number;
  /** The reason if there is nobody to write to. */
  why: string;
}

export const addressOf = (channel: string, { email = "", phone = "" }: ContactJson): string =>
  channel === "email" ? email.trim().toLowerCase() : phoneDigits(phone);

/** Contacts by address, without duplicates and without those who have refused, even if another line of the list has the same address. */
function byAddress(contacts: readonly ContactJson[], channel: string): Map<string, ContactJson> {
  const left = new Map(
    contacts
      .filter((contact) => !isActive(contact))
      .map((contact) => [addressOf(channel, contact), contact.unsubscribedAt || "9"]),
  );
  const stays = (contact: ContactJson) =>
    isActive(contact) && (contact.subscribedAt ?? "") >= (left.get(addressOf(channel, contact)) ?? "");
  const found = new Map(contacts.filter(stays).map((contact) => [addressOf(channel, contact), contact]));
  found.delete("");
  return found;
}

function whyNobody(
  { kind, criteria = [], contacts: listed = [] }: SegmentJson,
  contacts: readonly ContactJson[],
  channel: string,
): string {
  const isSegment = kind === "segment";
  if (isSegment && !criteria.some(isUsable)) return "Este segmento não tem critérios: diga nele quem deve receber.";
  if (!contacts.length && !isSegment && listed.length)
    return "Os contatos desta lista estão inativos ou excluídos no cadastro.";
  if (!contacts.length)
    return isSegment ? "Ninguém atende aos critérios deste segmento." : "Esta lista não tem contatos.";
  const of = isSegment ? "deste segmento" : "desta lista";
  if (!contacts.some(isActive)) return `Todos os contatos ${of} se descadastraram.`;
  const isReachable = (contact: ContactJson) => isActive(contact) && addressOf(channel, contact);
  if (contacts.some(isReachable)) return `Os endereços ${of} são de quem se descadastrou.`;
  const address = channel === "email" ? "e-mail" : "telefone";
  return contacts.every(isActive)
    ? `Nenhum contato ${of} tem ${address}.`
    : `Os contatos ${of} que não se descadastraram não têm ${address}.`;
}

/** Addresses that have got a message of the campaign; those stopped in the queue have not, nor, if `isSure`, those that refused it. */
function reachedBy(context: Context, campaignId: string, isSure = false): Set<string> {
  const reached = new Set<string>();
  const match = { documentId: campaignId, type: "MESSAGE_TYPE_CAMPAIGN" } as const;
  for (const message of context.records(MessageSchema).listWithHidden({ match })) {
    const { participantIds = [], trackingEvents = [], status } = message;
    if (!trackingEvents.some(({ source }) => source === "queue") && !(isSure && status === "STATUS_FAILED"))
      for (const address of participantIds) reached.add(addressKey(address));
  }
  return reached;
}

/** So long nobody wants the same message again, though he stands in several lists, or the campaign was cloned for those who got nothing. */
const SAME_MESSAGE = 2 * DAY;

/** Addresses that another campaign has reached with the same message, or is about to reach. */
function reachedByTwins(
  context: Context,
  { id, channel = "", creativeId = "", subject = "", automationId }: CampaignJson,
): Set<string> {
  const creatives = context.records(CreativeSchema);
  const creative = creativeId ? creatives.find(creativeId) : undefined;
  if (!creative) return new Set();
  const since = new Date(Date.now() - SAME_MESSAGE).toISOString();
  const versions = creatives.versions(creativeId);
  // Another name or folder makes no other message.
  const isSameText = ({ sentAt = "" }: CampaignJson) => {
    const then = versions.find(({ at }) => at <= sentAt) ?? versions.at(-1);
    return !then || textRevision(then.data as CreativeJson) === textRevision(creative);
  };
  const twins = context
    .records(CampaignSchema)
    .list({ match: { creativeId, channel }, conditions: [{ fieldName: "sentAt", operator: "GTE", value: since }] })
    // The steps of a journey repeat themselves on purpose.
    .filter((one) => one.id !== id && !(automationId && one.automationId === automationId))
    .filter((one) => (one.subject ?? "").trim() === subject.trim() && isSameText(one));
  return new Set(
    twins.flatMap((one) => {
      const plan = context.store.get(PLAN, context.orgId, one.id!)?.data as { recipients?: ContactJson[] } | undefined;
      const coming = (plan?.recipients ?? []).map((contact) => addressKey(addressOf(channel, contact)));
      return [...reachedBy(context, one.id!, true), ...coming];
    }),
  );
}

/**
 * The recipients of a campaign by this channel. `stoppedId`: a stopped campaign that goes on with the others. `campaign`: leaves
 * out whoever has just got the same by another one.
 */
export function audienceOf(
  context: Context,
  segment: SegmentJson,
  channel: string,
  stoppedId = "",
  campaign: CampaignJson = {},
): Audience {
  const contacts = contactsOf(context, segment);
  const own = stoppedId ? reachedBy(context, stoppedId) : new Set<string>();
  const reached = new Set([...own, ...reachedByTwins(context, { ...campaign, channel })]);
  const all = [...byAddress(contacts, channel)];
  const recipients = all.filter(([address]) => !reached.has(addressKey(address))).map(([, contact]) => contact);
  const why = recipients.length
    ? ""
    : all.length
      ? all.every(([address]) => own.has(addressKey(address)))
        ? "Todos os contatos já receberam esta campanha."
        : "Todos os contatos acabaram de receber esta mensagem por outra campanha. Para escrever de novo, mude o texto ou o assunto."
      : whyNobody(segment, contacts, channel);
  return { recipients, leftOut: contacts.length - recipients.length, why };
}

/** Time after which people may have done something since the audience was found. */
const SOON = 10 * 60_000;

/**
 * Whether somebody no longer belongs to a segment, such as a lost customer who has bought. Only those are asked about who have
 * changed since the start, as criteria such as "ontem" fit nobody the next day; or all, if the segment itself has changed.
 */
function hasLeftSegment(
  { store, orgId }: Context,
  { criteria = [] }: SegmentJson,
  { id = "", since = "", isChanged }: { id?: string; since?: string; isChanged: boolean },
): boolean {
  const context = new Context(store, { orgId });
  const changed = (fieldName: string): Pick<FilterJson, "conditions"> => ({
    conditions: [{ fieldName, operator: "GTE", fieldType: "DATE_TIME", value: since }],
  });
  return (
    isRegistered(id) &&
    (isChanged ||
      context.records(PersonSchema).exists({ ids: [id], ...changed("fields.updatedAt") }) ||
      orders(context).exists({ match: { "pessoa.id": id }, ...changed("updatedAt") })) &&
    !peopleBy(context, criteria, id).length
  );
}

/**
 * Finds recipients who have left while a campaign is being sent, which may take days: by the link in a mailing, because they
 * were taken off the list or no longer fit the segment, or because their address in the register has changed.
 */
export function leaversOf(
  context: Context,
  { segmentId = "", channel = "", dispatchStartedAt }: CampaignJson,
): (contact: ContactJson) => boolean {
  const lists = context.records(SegmentSchema);
  const isChanged = lists.exists({
    ids: [segmentId],
    conditions: [{ fieldName: "updatedAt", operator: "GTE", fieldType: "DATE_TIME", value: dispatchStartedAt }],
  });
  const isLater = Date.now() - Date.parse(dispatchStartedAt ?? "") > SOON;
  const segment = isChanged || isLater ? lists.find(segmentId) : undefined;
  const { kind, contacts = [] } = (isChanged && segment) || { kind: "segment" };
  const still = kind === "segment" ? undefined : byAddress(contacts, channel);
  const lines = still && new Map(contacts.map((contact) => [contact.id, contact]));
  return (contact) => {
    const address = addressOf(channel, contact);
    const current = asRegistered(context, contact);
    // Earlier refusals were considered at the start.
    const isWilling = isActive(asItStands(context, { ...contact, subscribedAt: dispatchStartedAt }));
    if (!current || addressOf(channel, current) !== address || !isWilling) return true;
    if (segment?.kind === "segment")
      return hasLeftSegment(context, segment, { id: contact.id, since: dispatchStartedAt, isChanged });
    if (!still || still.has(address)) return false;
    // The list may have the former address of the register.
    const line = isRegistered(contact.id) ? lines!.get(contact.id) : undefined;
    return !line || !isActive(line) || addressOf(channel, line) === address;
  };
}

/** Finds the audience in a thread, since segments of large companies read tens of thousands of records. */
export const findAudience = inReaderThread(
  "campaign-audience",
  (context, { segment, campaign, stoppedId }: { segment: SegmentJson; campaign: CampaignJson; stoppedId?: string }) =>
    audienceOf(context, segment, campaign.channel!, stoppedId, campaign),
);
