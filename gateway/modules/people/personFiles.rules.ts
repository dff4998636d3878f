/** Import and export of people. */
import { setImmediate as breath } from "node:timers/promises";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import {
  PersonSchema,
  PersonService,
  type ContactJson,
  type ImportRequestJson,
  type PersonJson,
} from "#schema/person/person_pb.js";
import { TagSchema } from "#schema/tag/tag_pb.js";
import type { TableColumn } from "../../../src/core/fields/table.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText } from "../../../src/core/format/numbers.ts";
import { plainName } from "../../../src/core/format/text.ts";
import {
  customColumns,
  mobileColumn,
  personColumns,
  readPhone,
  UNPLACED,
} from "../../../src/modules/people/shared/columns.ts";
import { freeTags, hasRole, joinTags, personRoles } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { exportTable } from "../../core/exports.ts";
import { tellTakenAlong } from "../../core/takenAlong.ts";
import { oneByOne, readTable, takeManyLines } from "../../core/imports.ts";
import { followRecords } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { whileRunning } from "../../core/starting.ts";
import { customFieldsOf } from "../customFields/shared/customFields.ts";
import { demandSamePerson, demandSellerLimits, isDocument, settlePerson } from "./person.rules.ts";
import { withRegistration } from "./shared/registration.ts";

const columnsOf = (context: Context) => [...personColumns, ...customColumns(customFieldsOf(context, "person"))];

const formatCpf = (cpf: string) => cpf.replace(/^(...)(...)(...)(..)$/, "$1.$2.$3-$4");
const firstName = (name = "") => plainName(name.trim().split(/\s+/)[0]!);

/** Further marks for people with the same name: parts of the address and the like. A document or house number may have points. */
const marksOf = ({ address, ident }: PersonJson): string[] => {
  const { city, state, address: street } = address?.[0] ?? {};
  return [city, state, street, ident].map((mark) => plainName(mark ?? "").replace(/[^\p{L}\p{N}]/gu, ""));
};

/** What is left of a phone number where lists leave out the area code, which a later one may have. */
const localNumber = (phone: string) => (readPhone(phone) ?? phone).slice(-8);

/** Finds existing people for the lines of a file. */
class Known {
  private readonly people = new Map<string, PersonJson>();
  /** Ids by key, so that a changed person is still found by his former keys. */
  private readonly byKey = new Map<string, string>();
  /** People without document or contacts, by name. */
  private readonly byName = new Map<string, string[]>();

  /** Keys of a person: the document or, without one, the name with code, phone or e-mail. */
  private static keys({ cpfCnpj, codigo, name = "", contacts }: PersonJson): string[] {
    const { phone, email } = contacts?.[0] ?? {};
    const named = [codigo && `código ${codigo}`, phone && localNumber(phone), email]
      .filter(Boolean)
      .map((mark) => `${plainName(name)} ${mark}`);
    return cpfCnpj ? [cpfCnpj, ...named] : named;
  }

  add(person: PersonJson): void {
    const id = person.id!;
    this.people.set(id, person);
    const keys = Known.keys(person);
    for (const key of keys) if (!this.under(key)) this.byKey.set(key, id);
    if (keys.length) return;
    const name = plainName(person.name ?? "");
    this.byName.set(name, [...new Set([...(this.byName.get(name) ?? []), id])]);
  }

  forget(id: string): void {
    this.people.delete(id);
  }

  /** Updates the index after a person was created or changed. */
  follow(person: PersonJson): void {
    const before = this.people.get(person.id!);
    if (before) this.replace(before, person);
    else this.add(person);
  }

  replace(before: PersonJson, after: PersonJson): void {
    const name = plainName(before.name ?? "");
    this.byName.set(
      name,
      (this.byName.get(name) ?? []).filter((id) => id !== before.id),
    );
    this.add(after);
  }

  private under(key: string): PersonJson | undefined {
    return this.people.get(this.byKey.get(key) ?? "");
  }

  /** The other owner of this document, if there is one. Companies may have several names with one document, people only one. */
  otherOwner({ cpfCnpj = "", name }: PersonJson): string | undefined {
    const owner = cpfCnpj.length === 11 ? this.under(cpfCnpj) : undefined;
    return owner && ![owner.name, owner.name2].some((own) => firstName(own) === firstName(name))
      ? owner.name
      : undefined;
  }

  /** `isOnly`: the file has nobody else of this name, so that a person of whom only the name was known is meant. */
  find(person: PersonJson, isOnly: boolean): PersonJson | undefined {
    const keys = Known.keys(person);
    const found = keys.map((key) => this.under(key)).find(Boolean);
    if (!found && (isOnly || !keys.length)) return this.findByName(person);
    // Different documents mean different people, even if all else is equal.
    return found && person.cpfCnpj && found.cpfCnpj && person.cpfCnpj !== found.cpfCnpj ? undefined : found;
  }

  /** Prefers a person with all marks of the line, else takes one without a contradiction. */
  private findByName(person: PersonJson): PersonJson | undefined {
    const marks = marksOf(person);
    const others = (this.byName.get(plainName(person.name ?? "")) ?? []).flatMap((id) => this.people.get(id) ?? []);
    const matching = (isMatch: (mark: string, own: string) => boolean) =>
      others.find((other) => marksOf(other).every((own, index) => !marks[index] || isMatch(marks[index], own)));
    return matching((mark, own) => mark === own) ?? matching((mark, own) => !own || mark === own);
  }
}

const isEmpty = (value: unknown) =>
  value == null ||
  value === "" ||
  value === 0 ||
  value === false ||
  (typeof value === "object" && Object.keys(value).length === 0);

/** Completes data with those of the file; existing values stay. */
function fillUp<Part extends object>(held: Part = {} as Part, brought: Part = {} as Part): Part {
  const missing = Object.entries(brought).filter(
    ([member, value]) => !isEmpty(value) && isEmpty(held[member as keyof Part]),
  );
  return { ...held, ...Object.fromEntries(missing) };
}

/** Completes the first contact, unless the file names another person. */
function fillUpContacts([held, ...others]: ContactJson[] = [], [brought]: ContactJson[] = []): ContactJson[] {
  const isOther = held?.name && brought?.name && plainName(held.name) !== plainName(brought.name);
  if (isOther) return [held, ...others];
  // Without its area code a number reaches nobody.
  const isLonger = held?.phone && brought?.phone && brought.phone !== held.phone && brought.phone.endsWith(held.phone);
  return [{ ...fillUp(held, brought), ...(isLonger && { phone: brought.phone }) }, ...others];
}

/** Completes a stored person with data of the file. */
function completed(stored: PersonJson, brought: PersonJson): PersonJson {
  const roles = personRoles.map(({ value }) => value).filter((role) => hasRole(stored, role) || hasRole(brought, role));
  const free = freeTags(stored);
  const known = new Set(free.map(({ value = "" }) => plainName(value)));
  const further = freeTags(brought).filter(({ value = "" }) => !known.has(plainName(value)));
  return {
    ...fillUp(stored, brought),
    ...(brought.cliente && { cliente: fillUp(stored.cliente, brought.cliente) }),
    ...(brought.customFields && { customFields: fillUp(stored.customFields, brought.customFields) }),
    ...(brought.contacts?.length && { contacts: fillUpContacts(stored.contacts, brought.contacts) }),
    tags: joinTags(roles, [...free, ...further]),
  };
}

/**
 * The line without what the register had of this person and has no longer: a file that comes again gives nobody back the credit that he has lost,
 * or a phone that is somebody else's by now.
 */
function withoutGivenUp(context: Context, { id = "", contacts: held }: PersonJson, brought: PersonJson): PersonJson {
  const versions = context.records(PersonSchema).versions(id);
  const known = versions.map(({ data }) => data as PersonJson);
  const news = <Part extends object>(part: Part, partsOf: (person: PersonJson) => readonly Part[]): Part => {
    const had = ([name, value]: [string, unknown]) =>
      known.some((person) => partsOf(person).some((own) => own[name as keyof Part] === value));
    return Object.fromEntries(Object.entries(part).filter((entry) => entry[0] === "id" || !had(entry))) as Part;
  };
  // Its name says whose the rest is, as long as somebody else stands first.
  const nameOf = ({ name }: ContactJson) => (held?.[0]?.name && name ? { name } : {});
  const contacts = brought.contacts
    ?.map((contact) => ({ ...news(contact, (person) => person.contacts ?? []), ...nameOf(contact) }))
    .filter((contact) => Object.keys(contact).some((name) => name !== "id"));
  return {
    ...brought,
    contacts,
    ...(brought.cliente && { cliente: news(brought.cliente, ({ cliente = {} }) => [cliente]) }),
  };
}

/** Finds or creates the records that a file names: groups, sellers, tags and cities. */
function resolver(context: Context, people: readonly PersonJson[]) {
  const named = <T>(records: readonly T[], nameOf: (record: T) => string) =>
    new Map(records.map((record) => [plainName(nameOf(record)), record]));
  const groups = named(context.records(GrupoPessoaSchema).list(), ({ nome = "" }) => nome);
  const sellers = named(
    people.filter((person) => hasRole(person, "salesman")),
    ({ name = "" }) => name,
  );
  const tags = named(
    context.records(TagSchema).list({ conditions: [{ fieldName: "type", value: "PERSON" }] }),
    ({ name = "" }) => name,
  );
  return (person: PersonJson, problems: string[]) => {
    if (person.cliente?.vendedorNome) {
      const seller = sellers.get(plainName(person.cliente.vendedorNome));
      if (!seller) return void problems.push(`o vendedor "${person.cliente.vendedorNome}" não está no cadastro`);
      Object.assign(person.cliente, { vendedorId: seller.id, vendedorNome: seller.name });
    }
    if (person.grupoNome) {
      const group =
        groups.get(plainName(person.grupoNome)) ??
        context.records(GrupoPessoaSchema).create({ nome: person.grupoNome });
      groups.set(plainName(person.grupoNome), group);
      Object.assign(person, { grupoId: group.id, grupoNome: group.nome });
    }
    person.tags = person.tags?.map((tag) =>
      tag.color ? tag : { ...tag, color: tags.get(plainName(tag.value!))?.color ?? "" },
    );
  };
}

/** The indexes of running imports. */
const reading = whileRunning(new Map<string, Known>());

/** Update running imports, since other users may change people meanwhile. */
followRecords((store, { typeName }, { org, id }) => {
  const known = typeName === PersonSchema.typeName ? reading.get(org) : undefined;
  const person = known && store.get(typeName, org, id);
  if (person && !person.deletedAt) known.follow(person.data as PersonJson);
  else known?.forget(id);
});

/** Reads all people in parts, so that other requests can run. */
async function readPeople(context: Context, known: Known): Promise<PersonJson[]> {
  const people: PersonJson[] = [];
  for (const person of context.records(PersonSchema).iterate()) {
    people.push(person);
    known.add(person);
    if (people.length % 1000 === 0) await breath();
  }
  return people;
}

async function importPeople(
  context: Context,
  { persons = [], fileString = "", cliente, fornecedor }: ImportRequestJson,
) {
  const records = context.records(PersonSchema);
  const given = persons.map((person, index) => ({ line: index + 1, record: person, problems: [] }));
  const lines = [...given, ...(fileString ? readTable(fileString, [mobileColumn, ...columnsOf(context)]) : [])];
  if (!lines.length) throw invalid("O arquivo não tem linhas para importar.", "fileString");
  const names = new Map<string, number>();
  for (const { record } of lines) {
    const name = plainName(record.name ?? "");
    names.set(name, (names.get(name) ?? 0) + 1);
  }
  const known = new Known();
  reading.set(context.orgId, known);
  const people = await readPeople(context, known);
  const resolve = resolver(context, people);
  const mayChange = context.can("cadastros.pessoa.altera");
  const homeState = context.orgs.find(context.orgId)?.endUf;
  const roles = [...(cliente ? ["customer"] : []), ...(fornecedor ? ["vendor"] : [])];

  const { created, updated, unchanged, refused } = await takeManyLines(
    context,
    lines,
    ({ id: _own, ies: { [UNPLACED]: registration, ...ies } = {}, ...sent }, problems) => {
      const brought = withRegistration({ ...structuredClone(sent), ies }, registration, homeState);
      if (!brought.name?.trim() && !problems.length) problems.push("falta o nome");
      if (brought.cpfCnpj && !isDocument(brought.cpfCnpj))
        problems.push(`o CPF/CNPJ "${brought.cpfCnpj}" não é válido`);
      const owner = known.otherOwner(brought);
      if (owner) problems.push(`o CPF ${formatCpf(brought.cpfCnpj!)} já está no cadastro de ${owner}`);
      if (!problems.length) resolve(brought, problems);
      if (problems.length) return undefined;
      brought.tags = joinTags([...roles, ...(brought.tags ?? []).map(({ value }) => value!)], freeTags(brought));
      for (const rows of [brought.address, brought.contacts])
        rows?.forEach((row, index) => (row.id ||= String(index + 1)));
      const found = known.find(brought, names.get(plainName(brought.name!)) === 1);
      // Read the record again, since it may have been changed meanwhile.
      const stored = found && records.find(found.id!);
      if (!stored) {
        demandSellerLimits(context, brought);
        known.add(records.create(settlePerson(context, brought)));
        return "created";
      }
      const next = completed(stored, withoutGivenUp(context, stored, brought));
      if (JSON.stringify(next) === JSON.stringify(stored)) return "unchanged";
      if (!mayChange) {
        problems.push(`${stored.name} já está no cadastro, e você não tem permissão para alterar pessoas`);
        return undefined;
      }
      demandSellerLimits(context, next, stored);
      demandSamePerson(context, next, stored);
      known.replace(found!, records.update(stored.id!, settlePerson(context, next, stored)));
      return "updated";
    },
  );

  const parts = [
    countText(created, "pessoa incluída", "pessoas incluídas"),
    ...(updated ? [`${countText(updated, "cadastro completado", "cadastros completados")} com o que faltava`] : []),
    ...(unchanged ? [countText(unchanged, "já estava no cadastro", "já estavam no cadastro")] : []),
  ];
  return {
    result: `${parts.join(", ")}.`,
    successCount: created + updated + unchanged,
    createdCount: created,
    updatedCount: updated,
    failedCount: refused.length,
    validationErrors: refused.map(
      ({ line, record, message }) => `Linha ${line}${record.name ? ` (${record.name})` : ""}: ${message}`,
    ),
  };
}

rule(PersonService.method.import, async (request, context) =>
  oneByOne(context, "people", () => importPeople(context, request).finally(() => reading.delete(context.orgId))),
);

const metadataColumns: TableColumn<PersonJson>[] = [
  {
    key: "createdAt",
    caption: "Cadastrado em",
    read: ({ fields }) => formatDatetime(fields?.createdAt, "DD/MM/YYYY HH:mm"),
  },
  { key: "userName", caption: "Cadastrado por", read: ({ fields }) => fields?.userName },
  {
    key: "updatedAt",
    caption: "Alterado em",
    read: ({ fields }) => formatDatetime(fields?.updatedAt, "DD/MM/YYYY HH:mm"),
  },
];

rule(
  PersonService.method.export,
  ({ format, filter = {}, includeMetadata, onlyCustomers, onlyVendors, columns: wanted = [] }, context) => {
    const roles = [...(onlyCustomers ? ["customer"] : []), ...(onlyVendors ? ["vendor"] : [])];
    const conditions = [
      ...(filter.conditions ?? []),
      ...(roles.length ? [{ fieldName: "tags[*].value", operator: "IN", value: roles.join(",") } as const] : []),
    ];
    // All matching people, not only the page that the list shows.
    const people = context.records(PersonSchema).list({ ...filter, conditions, limit: 0, page: 0, skip: 0 });
    const all = columnsOf(context);
    const columns = [
      ...(wanted.length ? all.filter(({ key }) => wanted.includes(key)) : all),
      ...(includeMetadata ? metadataColumns : []),
    ];
    const whole = includeMetadata ? people : people.map(({ fields: _fields, ...person }) => person);
    tellTakenAlong(context, "people", people);
    return { export: exportTable(format, { name: "Pessoas", columns, records: people, whole }) };
  },
);
