import type { CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import type { ContactJson, PersonJson } from "#schema/person/person_pb.js";
import { readValue, showValue } from "../../../core/format/ownFields.ts";
import { labelOf } from "../../../core/fields/fields.ts";
import { plainWord, type TableColumn, tableColumns } from "../../../core/fields/table.ts";
import { isEmail, isValidCnpj, isValidCpf, onlyCpfCnpj, onlyNumber } from "../../../core/format/text.ts";
import { personFields } from "./fields.ts";
import { freeTags, joinTags, personRoles, roleNames } from "./roles.ts";
import { isCompany, resolveIe } from "./stateRegistration.ts";

const contact = (person: PersonJson): ContactJson => ((person.contacts ??= []), (person.contacts[0] ??= {}));

/** A CPF or CNPJ from a file. Spreadsheets take the zeros in front away. */
export function readDocument(text: string): string | undefined {
  const document = onlyCpfCnpj(text);
  const isNumber = /^\d+$/.test(document);
  const cpf = isNumber ? document.padStart(11, "0") : document;
  if (isValidCpf(cpf) && cpf.length === 11) return cpf;
  const cnpj = isNumber ? document.padStart(14, "0") : document;
  return isValidCnpj(cnpj) ? cnpj : undefined;
}

/** Mobile numbers of older files lack the 9 that all of them begin with today; those of houses begin with 2 to 5. */
const withNinthDigit = (phone: string): string => phone.replace(/^(\d\d)?(?=[6-9]\d{7}$)/, "$19");

/**
 * A phone number: a Brazilian one without the country's code, others with theirs. Nothing for a text that is no phone
 * number.
 */
export function readPhone(text: string): string | undefined {
  const digits = onlyNumber(text).replace(/^0+(?!800|300)/, "");
  const phone = digits.length > 11 ? digits.replace(/^55/, "") : digits;
  if (phone.length >= 8 && phone.length <= 11) return withNinthDigit(phone);
  // Twelve digits with spaces and no "+" are more likely two numbers, or one with an extension.
  const isForeign = /^(\+|00|[1-9]\d+$)/.test(text.trim()) && /^(?!55)\d{12,15}$/.test(digits);
  return isForeign ? digits : undefined;
}

/** The state of a registration from a file, until the whole line is read. */
export const UNPLACED = "";

/** Puts phone numbers into the contacts; messages go to the first one, which a mobile is rather than that of a house. */
const putPhones = (isMobile: boolean) => (person: PersonJson, text: string) => {
  // Programs with one field for all numbers write "3831-4455 / 99988-7766".
  const phones = text.split("/").map(readPhone);
  if (phones.includes(undefined)) return `o telefone "${text}" não tem DDD e número`;
  contact(person);
  const held = person.contacts!.flatMap(({ phone }) => phone || []);
  const [first, ...others] = new Set(isMobile ? [...phones, ...held] : [...held, ...phones]);
  person.contacts = [{ ...contact(person), phone: first }, ...others.map((phone) => ({ phone }))];
  return undefined;
};

const roleWords = personRoles.map(({ value, label }) => ({ value, label: label.toLowerCase() }));

const columns: TableColumn<PersonJson>[] = tableColumns(personFields, {
  codigo: { aliases: ["Código do cliente", "Código do fornecedor", "Matrícula"] },
  cpfCnpj: {
    aliases: ["CPF", "CNPJ", "CPF ou CNPJ", "Documento"],
    write: (person, text) => {
      const document = readDocument(text);
      if (!document) return `o CPF/CNPJ "${text}" não é válido`;
      person.cpfCnpj = document;
    },
  },
  name: {
    required: true,
    aliases: [
      "Razão social",
      "Nome completo",
      "Nome/Razão social",
      "Cliente",
      "Fornecedor",
      "Nome do cliente",
      "Nome do fornecedor",
    ],
  },
  name2: { aliases: ["Apelido", "Fantasia"] },
  "tags[*].value": {
    key: "roles",
    caption: "Tipo",
    aliases: ["Papel", "Papéis"],
    read: (person) => roleNames(person).join(", "),
    write: (person, text) => {
      const words = text
        .toLowerCase()
        .split(/[,;/]/)
        .map((word) => word.trim())
        .filter(Boolean);
      const roles = words.map((word) => roleWords.find(({ label }) => label === word));
      const unknown = words[roles.indexOf(undefined)];
      if (unknown) return `o tipo "${unknown}" não existe; use ${personRoles.map(({ label }) => label).join(", ")}`;
      person.tags = joinTags(
        roles.map((role) => role!.value),
        freeTags(person),
      );
    },
  },
  ident: {
    aliases: ["RG", "IE/RG", "Identidade"],
    read: (person) => (person.identFree ? "ISENTO" : person.ident),
    write: (person, text) => {
      if (/^isent[oa]$/i.test(text)) person.identFree = true;
      else person.ident = text;
    },
  },
  ies: {
    caption: "Inscrição estadual",
    aliases: ["IE", "Insc. Est.", "Inscrição de produtor rural"],
    isOwn: true,
    // That of a company stands in "IE ou RG".
    read: (person) =>
      person.ies?.[UNPLACED] ?? (isCompany(person) ? "" : resolveIe(person, person.address?.[0]?.state)),
    write: (person, text) => {
      if (/^isent[oa]$/i.test(text)) person.identFree = true;
      else person.ies = { [UNPLACED]: text };
    },
  },
  inscricaoMunicipal: {},
  "contacts[*].name": { aliases: ["Nome do contato"] },
  "contacts[*].phone": {
    aliases: ["Telefone/WhatsApp", "Telefone/Zap", "Fone", "Telefone 1", "Telefone comercial", "Telefone/Celular"],
    write: putPhones(false),
  },
  "contacts[*].email": {
    aliases: ["Email", "Correio eletrônico"],
    write: (person, text) => {
      if (!isEmail(text)) return `o e-mail "${text}" não é válido`;
      contact(person).email = text.toLowerCase();
    },
  },
  "address[*].zipCode": {
    write: (person, text) => {
      const cep = onlyNumber(text).padStart(8, "0");
      if (cep.length !== 8) return `o CEP "${text}" não tem 8 números`;
      person.address![0]!.zipCode = cep;
    },
  },
  "address[*].address": { aliases: ["Rua", "Logradouro"] },
  "address[*].number": { aliases: ["Nº", "Num"] },
  "address[*].complement": {},
  "address[*].neighborhood": {},
  "address[*].city": { aliases: ["Município"] },
  "address[*].state": { aliases: ["Estado"] },
  grupoNome: {},
  resale: { aliases: ["Revenda", "Revendedor"] },
  "cliente.vendedorNome": {},
  "cliente.limiteCredito": {
    aliases: ["Limite", "Limite fiado", "Limite de fiado", "Fiado"],
    read: (person) => Number(person.cliente?.limiteCredito) || undefined,
  },
  "cliente.saldoDevedor": { read: (person) => Number(person.cliente?.saldoDevedor) || undefined, write: undefined },
  tags: {
    caption: "Tags",
    read: (person) =>
      freeTags(person)
        .map(({ value }) => value)
        .join(", "),
    write: (person, text) => {
      const tags = text
        .toUpperCase()
        .split(/[,;]/)
        .map((tag) => tag.trim())
        .filter(Boolean);
      person.tags = [...(person.tags ?? []), ...tags.map((value) => ({ value, color: "" }))];
    },
  },
  status: {
    write: (person, text) => {
      const word = plainWord(text);
      const isActive = ["ativo", "a", "sim", "s", "1"].includes(word);
      if (!isActive && !["inativo", "i", "nao", "n", "0"].includes(word))
        return `a situação "${text}" não é "Ativo" nem "Inativo"`;
      person.status = isActive ? "PERSON_STATUS_ACTIVE" : "PERSON_STATUS_INACTIVE";
      return undefined;
    },
    read: ({ status = "PERSON_STATUS_ACTIVE" }) => labelOf(personFields.status, status),
  },
  obs: { aliases: ["Observação", "Obs"] },
});

/** An address that a file brings is the main one. */
const ofMainAddress = (column: TableColumn<PersonJson>): TableColumn<PersonJson> => ({
  ...column,
  write: (person, text) => {
    person.address ??= [{ types: ["Principal"] }];
    return column.write!(person, text);
  },
});

/** A person as one line of a table: what imports read and exports write, under the same captions. */
export const personColumns = columns.map((column) =>
  column.key.startsWith("address[*]") ? ofMainAddress(column) : column,
);

/** A mobile beside another number, as other programs keep it; files of our own have one column for both. */
export const mobileColumn: TableColumn<PersonJson> = {
  key: "mobile",
  caption: "Celular",
  aliases: ["WhatsApp", "Zap", "Telefone celular", "Celular/WhatsApp", "Celular/Zap"],
  isOwn: true,
  read: () => undefined,
  write: putPhones(true),
};

/** A column for each of the company's own fields. */
export const customColumns = (fields: readonly CustomFieldJson[]): TableColumn<PersonJson>[] =>
  fields.map((field) => {
    const { key = "", label = "" } = field;
    return {
      key: `customFields.${key}`,
      caption: label,
      aliases: [key],
      isNumber: field.type === "INT" || field.type === "FLOAT",
      read: (person) => showValue(field, person.customFields?.[key]),
      write: (person, text) => {
        const value = readValue(field, text);
        if (value === undefined) return `"${text}" não serve para ${label}`;
        (person.customFields ??= {})[key] = value;
      },
    };
  });
