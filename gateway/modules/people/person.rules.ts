/** Register of people: derived data, checks, and confirmation of e-mail addresses and phone numbers. */
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import {
  PersonSchema,
  PersonService,
  type AddressJson,
  type ContactChannelJson,
  type ContactJson,
  type PersonJson,
} from "#schema/person/person_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { countText } from "../../../src/core/format/numbers.ts";
import { farFrom, formatPhone, isValidCnpj, isValidCpf, onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { COMMISSION_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import { besideColleagues, goneOf } from "../../core/colleagues.ts";
import { demandPace } from "../../core/access/attempts.ts";
import type { Context } from "../../core/context.ts";
import { forbidden, invalid, Refusal } from "../../core/errors.ts";
import { guardMoney } from "../../core/guards.ts";
import { sendMail } from "../../core/outbox.ts";
import { hasCode, makeCode, spendCode } from "../../core/access/proofs.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { MOST_OF_PAGE, tellTakenAlong } from "../../core/takenAlong.ts";
import { cityCalled } from "../cities/shared/cities.ts";
import { readState } from "../cities/shared/states.ts";
import { creditRights } from "../titles/shared/firstCredit.ts";
import { creditLeft } from "../titles/shared/creditLimit.ts";
import { hasBoughtOnCredit } from "../titles/shared/titles.ts";
import { goalsNow } from "./shared/goalSellers.ts";
import { tieSeller, userSellingAs } from "./shared/sellers.ts";
import { inPieces } from "../../core/pieces.ts";
import { withOwnProofs } from "./shared/contacts.ts";

/** The person with the credit that he has left, as sales ask for it. */
const withCredit = (context: Context, person: PersonJson): PersonJson =>
  Number(person.cliente?.limiteCredito)
    ? { ...person, cliente: { ...person.cliente, creditoDisponivel: fromCents(creditLeft(context, person)) } }
    : person;

/** In a large register "lia" is in so many names, such as Juliana, that Lia Moura would not be among the first hundred. */
const MOST_RANKED = 500;

rule(PersonService.method.list, ({ type = "", bestFirst, ...request }, context, generic) => {
  const conditions = [
    ...(request.filter?.conditions ?? []),
    ...(type ? [{ fieldName: "tags[*].value", value: type }] : []),
  ];
  const { main = "", limit = MOST_RANKED } = request.filter ?? {};
  const isRanked = bestFirst && main !== "";
  const filter = { ...request.filter, conditions, ...(isRanked && { limit: MOST_RANKED }) };
  const { personList: found = [] } = generic({ ...request, filter });
  const far = new Map(isRanked ? found.map((person) => [person, farFrom(person.name ?? "", main)]) : []);
  const personList = isRanked
    ? found.toSorted((one, other) => far.get(one)! - far.get(other)!).slice(0, Number(limit))
    : found;
  // Forms ask for their records by id; the register itself shows no credit.
  const isAskedFor = request.ids?.length || request.filter?.ids?.length;
  // Reports read them by this call, too.
  if (!isAskedFor && (request.filter?.limit || Infinity) > MOST_OF_PAGE) tellTakenAlong(context, "people", personList);
  return { personList: isAskedFor ? personList.map((person) => withCredit(context, person)) : personList };
});
rule(PersonService.method.get, (request, context, generic) => ({
  person: withCredit(context, generic(request).person!),
}));

// --- A person's data

const ABROAD = "EX";

/** Stored rows of a list, by id. */
const byId = <Row extends { id?: string }>(rows: readonly Row[] = []) => new Map(rows.map((row) => [row.id, row]));

/** Rows of other programs may come without an id, by which what is confirmed of one contact is kept from the others. */
const identified = <Row extends { id?: string }>(rows?: readonly Row[]) =>
  rows?.map((row) => (row.id ? row : { ...row, id: newId() }));

/** Sets the dates of creation and last change of a row. */
function dated<Row extends AddressJson | ContactJson>(row: Row, stored: Row | undefined): Row {
  const { createdAt = new Date().toISOString(), updatedAt = createdAt } = stored ?? {};
  const next = { ...row, createdAt, updatedAt };
  return !stored || JSON.stringify(next) === JSON.stringify(stored)
    ? next
    : { ...next, updatedAt: new Date().toISOString() };
}

/** Adds the codes of state and city, which notes need, whatever program has written the address. */
function located(context: Context, row: AddressJson, stored: AddressJson = {}): AddressJson {
  const isSame = (member: "state" | "city" | "cityCode") => (row[member] ?? "") === (stored[member] ?? "");
  if (isSame("state") && isSame("city") && isSame("cityCode")) return row;
  const state = row.state?.trim().toUpperCase() === ABROAD ? ABROAD : readState(row.state, "person.address.state");
  // Of a program that has changed the city alone, the code is still that of the one before.
  const given = isSame("cityCode") && stored.city ? "" : row.cityCode;
  const cityCode = given || cityCalled(context, row.city, state)?.codigoIbge;
  return { ...row, ...(state && { state }), cityCode };
}

/** Prepares a person for storing: documents without punctuation, and protected members from the stored record. */
export function settlePerson(context: Context, person: PersonJson, stored: PersonJson = {}): PersonJson {
  const addresses = byId(stored.address);
  const contacts = byId(stored.contacts);
  const ies = Object.entries(person.ies ?? {}).map(([uf, ie]) => [uf.trim().toUpperCase(), ie.trim()]);
  const saldoDevedor = Number(stored.cliente?.saldoDevedor ?? 0);
  return {
    ...person,
    name: person.name?.trim(),
    cpfCnpj: onlyCpfCnpj(person.cpfCnpj),
    ies: Object.fromEntries(ies.filter(([uf, ie]) => uf && ie)),
    address: identified(person.address)?.map((row) =>
      dated(located(context, row, addresses.get(row.id)), addresses.get(row.id)),
    ),
    contacts: identified(person.contacts)?.map((row) =>
      dated(withOwnProofs(row, contacts.get(row.id)), contacts.get(row.id)),
    ),
    ...(person.cliente && { cliente: { ...person.cliente, saldoDevedor, creditoDisponivel: undefined } }),
  };
}

export const isDocument = (document: string): boolean =>
  document.length === 14 ? isValidCnpj(document) : /^\d{11}$/.test(document) && isValidCpf(document);

/** Refuses a second person with the same document: the history would be split. */
function checkDocument({ id, cpfCnpj = "" }: PersonJson, context: Context): void {
  if (!cpfCnpj) return;
  if (!isDocument(cpfCnpj)) throw invalid("O CPF/CNPJ não é válido. Confira os números.", "person.cpfCnpj");
  const other = context
    .records(PersonSchema)
    .list({ match: { cpfCnpj }, limit: 2 })
    .find((found) => found.id !== id);
  if (other) throw new Refusal(409, "PESSOA_JA_CADASTRADA", `Este CPF/CNPJ já está no cadastro de ${other.name}.`);
}

beforeRestoring(PersonSchema, (context, person) => checkDocument(person, context));

/** Who may let a discount or price beyond the limits pass. */
const RELEASES = "vendas.pedido.desconto_pedido";
const sellerLimits = {
  descontoMaximo: "o desconto máximo de um vendedor",
  limiteVariacaoPrecoMin: "até quanto um vendedor baixa preços",
  limiteVariacaoPrecoMax: "até quanto um vendedor sobe preços",
} as const;

/** Whether price tables or discounts are for this group of people. */
const hasOwnPrices = (context: Context, grupoId: string): boolean =>
  context.records(DescontoSchema).exists({ match: { grupoId } }) ||
  context
    .records(TabelaPrecoSchema)
    .exists({ conditions: [{ fieldName: "grupos[*].grupoId", operator: "EQUALS", value: grupoId }] });

guardMoney(
  PersonSchema,
  { path: "vendedor.comissao", words: "a comissão de um vendedor", permissions: [COMMISSION_RIGHT] },
  ...Object.entries(sellerLimits).map(([name, words]) => ({
    path: `vendedor.${name}`,
    words,
    permissions: [RELEASES] as const,
  })),
  {
    path: "cliente.limiteCredito",
    words: "o limite de crédito de um cliente",
    permissions: creditRights,
  },
  {
    path: "grupoId",
    words: "um grupo que tem preços ou descontos próprios",
    permissions: [RELEASES],
    matters: (context, group) => Boolean(group) && hasOwnPrices(context, String(group)),
  },
);

const limitsOf = ({ vendedor }: PersonJson) =>
  (Object.keys(sellerLimits) as (keyof typeof sellerLimits)[]).map((name) => Number(vendedor?.[name] ?? 0)).join();
/** Members by which a seller, and his discount limits, are identified. */
const identityOf = (person: PersonJson) =>
  JSON.stringify([person.name ?? "", person.status ?? "PERSON_STATUS_ACTIVE", hasRole(person, "salesman")]);

const userOf = (person: PersonJson): string => (hasRole(person, "salesman") ? (person.usuarioId ?? "") : "");

/** Requires permission to change who a seller with limits is, so that sellers cannot get rid of their own. */
export function demandSellerLimits(context: Context, next: PersonJson, stored: PersonJson = {}): void {
  const isOther =
    userOf(next) !== userOf(stored) || (limitsOf(stored) !== limitsOf({}) && identityOf(next) !== identityOf(stored));
  if (isOther) context.demand(RELEASES);
  // Whoever takes over the record of a seller earns by his rate, or reaches his goal.
  const [is, was] = [next, stored].map(({ cpfCnpj }) => onlyCpfCnpj(cpfCnpj));
  const isRenamed = identityOf(next) !== identityOf(stored) || (was !== "" && is !== was);
  const earns = () =>
    Number(stored.vendedor?.comissao ?? 0) || (hasRole(stored, "salesman") && goalsNow(context)(stored.id!));
  if (isRenamed && earns()) context.demand(COMMISSION_RIGHT);
}

/**
 * A customer's credit belongs to whoever has the document: a record that has some must not become somebody else's by another CPF.
 * Who may give credit corrects it.
 */
export function demandSamePerson(context: Context, next: PersonJson, stored: PersonJson): void {
  const [is, was] = [next, stored].map(({ cpfCnpj }) => onlyCpfCnpj(cpfCnpj));
  if (!was || is === was || creditRights.some((key) => context.can(key))) return;
  if (!Number(stored.cliente?.limiteCredito ?? 0) && !hasBoughtOnCredit(context, stored.id!)) return;
  throw forbidden(
    `${stored.name} tem crédito na empresa, que é de quem tem este CPF/CNPJ. Para outra pessoa, faça outro cadastro; para corrigir o número, peça a quem define créditos.`,
    creditRights[0],
  );
}

/** Links users to sellers of this name before a second one gets it, since names alone would become ambiguous. */
function keepSellersOf(context: Context, name = ""): void {
  const namesakes = context.records(PersonSchema).list({ match: { name }, limit: 10 });
  for (const person of namesakes) {
    const user = person.usuarioId ? undefined : userSellingAs(context, person);
    if (user) tieSeller(context, person, user);
  }
}

/** Updates the seller's name in his customers, in the background. */
const renameSeller = inPieces("sellerNames", "Troca de nome de um vendedor", (context) => (customerId) => {
  const people = context.records(PersonSchema);
  const person = people.find(customerId);
  const vendedorNome = people.find(person?.cliente?.vendedorId ?? "")?.name;
  if (person && vendedorNome && person.cliente!.vendedorNome !== vendedorNome)
    people.update(customerId, { ...person, cliente: { ...person.cliente, vendedorNome } }, { version: false });
});
const customersOf = (context: Context, sellerId: string) =>
  Array.from(context.records(PersonSchema).iterate({ match: { "cliente.vendedorId": sellerId } }), ({ id }) => id!);

rule(PersonService.method.create, ({ person = {} }, context, generic) => {
  const settled = settlePerson(context, person);
  checkDocument({ ...settled, id: undefined }, context);
  demandSellerLimits(context, settled);
  return context.transaction(() => {
    if (hasRole(settled, "salesman")) keepSellersOf(context, settled.name);
    return { person: withCredit(context, generic({ person: settled }).person!) };
  });
});

rule(PersonService.method.update, ({ id = "", person = {}, updateMask }, context, generic) => {
  const stored = context.records(PersonSchema).get(id || person.id || "");
  const settled = settlePerson(
    context,
    changed(PersonSchema, stored, besideColleagues(context, PersonSchema, stored, person, updateMask), updateMask),
    stored,
  );
  demandSellerLimits(context, settled, stored);
  demandSamePerson(context, settled, stored);
  // Check only a changed document: imported people may have a wrong one, which must not block other changes.
  if (settled.cpfCnpj !== stored.cpfCnpj) checkDocument({ ...settled, id: stored.id }, context);
  const isRenamed = settled.name !== stored.name;
  const { answer, rest } = context.transaction(() => {
    const user = isRenamed && !settled.usuarioId ? userSellingAs(context, stored) : undefined;
    if (user) Object.assign(settled, { usuarioId: user.id, usuarioNome: user.name });
    if (isRenamed && hasRole(settled, "salesman")) keepSellersOf(context, settled.name);
    const customers = isRenamed && hasRole(stored, "salesman") ? customersOf(context, stored.id!) : [];
    return {
      answer: { person: withCredit(context, generic({ id: stored.id, person: settled }).person!) },
      rest: customers.length ? renameSeller(context, customers, {}) : undefined,
    };
  });
  if (!rest) return answer;
  return rest.then(() => answer);
});

const giveSeller = inPieces<{ vendedorId: string; vendedorNome: string }, void>(
  "customersSeller",
  "Troca do vendedor de clientes",
  (context, seller) => (id) => {
    const people = context.records(PersonSchema);
    const person = people.find(id);
    if (person) people.update(id, { ...person, cliente: { ...person.cliente, ...seller } });
  },
);

rule(PersonService.method.batchUpdate, async ({ filter, seller }, context) => {
  if (!filter?.ids?.length) throw invalid("Escolha as pessoas na lista.", "filter.ids");
  const records = context.records(PersonSchema);
  const chosen = records.get(seller?.id ?? "");
  const { id: vendedorId = "", name: vendedorNome = "" } = chosen;
  if (!hasRole(chosen, "salesman")) throw invalid(`${vendedorNome} não está no cadastro como vendedor.`, "seller.id");
  const people = [...records.parts(["id"], { ids: filter.ids })];
  await giveSeller(
    context,
    people.map(({ id }) => id!),
    { vendedorId, vendedorNome },
  );
  return {
    updatedCount: people.length,
    status: [
      `${countText(people.length, "pessoa agora é", "pessoas agora são")} de ${vendedorNome}.`,
      ...goneOf(context, PersonSchema, [...new Set(filter.ids)], "Uma pessoa"),
    ].join(" "),
  };
});

// --- Contacts, confirmed by a code or by a user

const CODE = "contact";
const CODE_MINUTES = 30;
const channels = {
  CONTACT_CHANNEL_EMAIL: { member: "email", verifiedAt: "emailVerifiedAt", vouch: "emailVouch", name: "e-mail" },
  CONTACT_CHANNEL_PHONE: { member: "phone", verifiedAt: "phoneVerifiedAt", vouch: "phoneVouch", name: "telefone" },
} as const;
type Channel = (typeof channels)[keyof typeof channels];

function contactOf(
  personId: string,
  contactId: string,
  context: Context,
): { person: PersonJson; contact: ContactJson } {
  const person = context.records(PersonSchema).get(personId);
  const contact = person.contacts?.find(({ id }) => id === contactId);
  if (!contact) throw invalid("Este contato ainda não foi gravado. Salve a pessoa e tente de novo.", "contactId");
  return { person, contact };
}

function channelOf(channel: ContactChannelJson = "CONTACT_CHANNEL_UNSPECIFIED"): Channel {
  if (channel === "CONTACT_CHANNEL_UNSPECIFIED") throw invalid("Escolha o e-mail ou o telefone do contato.", "channel");
  return channels[channel];
}

/** Subject of a code. It includes the address, so that the code confirms no other one. */
const subjectOf = (context: Context, personId: string, contact: ContactJson, { member }: Channel) =>
  [context.orgId, personId, contact.id, contact[member]].join(" ");

function keepContact(person: PersonJson, contact: ContactJson, context: Context): ContactJson {
  const contacts = person.contacts!.map((row) => (row.id === contact.id ? contact : row));
  context.records(PersonSchema).update(person.id!, { ...person, contacts });
  return contact;
}

rule(PersonService.method.sendContactVerification, ({ personId = "", contactId = "", channel }, context) => {
  const chosen = channelOf(channel);
  const { contact } = contactOf(personId, contactId, context);
  const isPhone = chosen.member === "phone";
  const sentTo = isPhone ? formatPhone(contact.phone) : contact.email;
  if (!sentTo) throw invalid(`Este contato não tem ${chosen.name}.`, "channel");
  const company = companyName(context.orgs.get(context.orgId));
  const subject = subjectOf(context, personId, contact, chosen);
  // Codes cost money by SMS, and come in the company's name: a desk asks for one now and then, and not for hundreds.
  const many = "Muitos códigos em uma hora.";
  demandPace(`code ${subject}`, 5, { minutes: 60, text: `${many} O último que foi enviado ainda vale.` });
  const pace = { minutes: 60, text: `${many} Tente de novo mais tarde.` };
  demandPace(`codes ${context.orgId} ${context.user.id}`, 40, pace);
  sendMail(context, {
    ...(isPhone && { channel: "SMS" }),
    to: sentTo,
    subject: `Código de confirmação de ${company}`,
    text: `Diga este código a quem atende você em ${company}. Ele vale por ${CODE_MINUTES} minutos.\n\nSe você não pediu nada, ignore esta mensagem.`,
    code: makeCode(context.store, CODE, subject, CODE_MINUTES),
  });
  return { msg: `Código enviado para ${sentTo}.`, sentTo };
});

rule(PersonService.method.confirmContactVerification, ({ personId = "", contactId = "", code = "" }, context) => {
  const { person, contact } = contactOf(personId, contactId, context);
  const { store } = context;
  const subject = (channel: Channel) => subjectOf(context, personId, contact, channel);
  // E-mail and phone may both have an open code.
  const waiting = Object.values(channels).filter((channel) => hasCode(store, CODE, subject(channel)));
  const spend = (channel: Channel, isLast: boolean) => {
    try {
      spendCode(store, CODE, subject(channel), code);
      return true;
    } catch (error) {
      if (isLast) throw error;
      return false;
    }
  };
  const candidates = waiting.length ? waiting : [channels.CONTACT_CHANNEL_EMAIL];
  const proved = candidates.find((channel, index) => spend(channel, index === candidates.length - 1))!;
  const confirmed = keepContact(person, { ...contact, [proved.verifiedAt]: new Date().toISOString() }, context);
  return { msg: `O ${proved.name} foi confirmado.`, contact: confirmed };
});

rule(PersonService.method.vouchContact, ({ personId = "", contactId = "", channel }, context) => {
  const chosen = channelOf(channel);
  const { person, contact } = contactOf(personId, contactId, context);
  if (!contact[chosen.member]) throw invalid(`Este contato não tem ${chosen.name}.`, "channel");
  const { id: userId, name: userName } = context.user;
  const vouched = keepContact(
    person,
    { ...contact, [chosen.vouch]: { at: new Date().toISOString(), userId, userName } },
    context,
  );
  return { msg: `Você garantiu o ${chosen.name} deste contato.`, contact: vouched };
});
