/** A person as one line of a table: what imports read and exports write, under the same captions. */
import type { CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import type { AddressJson, ContactJson, PersonJson } from "#schema/person/person_pb.js";
import { readValue, showValue } from "../../../core/format/ownFields.ts";
import { readNumber } from "../../../core/format/numbers.ts";
import { UtilsMixing } from "../../../core/format/options.ts";
import { isValidCnpj, isValidCpf, onlyCpfCnpj, onlyNumber } from "../../../core/format/text.ts";
import { freeTags, joinTags, personRoles, roleNames } from "./roles.ts";

export interface PersonColumn {
  key: string;
  caption: string;
  /** Other captions under which files bring it. */
  aliases?: readonly string[];
  read: (person: PersonJson) => string | number | undefined;
  /** Writes a file's text into the person, and answers what is wrong with it. Missing: the column is only exported. */
  write?: (person: PersonJson, text: string) => string | void;
}

const address = (person: PersonJson): AddressJson => ((person.address ??= []), (person.address[0] ??= { types: ["Principal"] }));
const contact = (person: PersonJson): ContactJson => ((person.contacts ??= []), (person.contacts[0] ??= {}));

type TextMember<T> = { [K in keyof T]-?: NonNullable<T[K]> extends string ? K : never }[keyof T];

const own = (key: TextMember<PersonJson> & string, caption: string, ...aliases: string[]): PersonColumn => ({
  key,
  caption,
  aliases,
  read: (person) => person[key],
  write: (person, text) => void Object.assign(person, { [key]: text }),
});

const ofAddress = (key: TextMember<AddressJson> & string, caption: string, ...aliases: string[]): PersonColumn => ({
  key,
  caption,
  aliases,
  read: (person) => person.address?.[0]?.[key],
  write: (person, text) => void Object.assign(address(person), { [key]: text }),
});

/** A CPF or CNPJ from a file. Spreadsheets take the zeros in front away. */
export function readDocument(text: string): string | undefined {
  const document = onlyCpfCnpj(text);
  const isNumber = /^\d+$/.test(document);
  const cpf = isNumber ? document.padStart(11, "0") : document;
  if (isValidCpf(cpf) && cpf.length === 11) return cpf;
  const cnpj = isNumber ? document.padStart(14, "0") : document;
  return isValidCnpj(cnpj) ? cnpj : undefined;
}

/** A Brazilian phone number without the country's code; nothing for a text that is no phone number. */
export function readPhone(text: string): string | undefined {
  const digits = onlyNumber(text).replace(/^0+(?!800|300)/, "");
  const phone = digits.length > 11 ? digits.replace(/^55/, "") : digits;
  return phone.length >= 8 && phone.length <= 11 ? phone : undefined;
}

const states = UtilsMixing.stateBr.map(({ value }) => value);
const roleWords = personRoles.map(({ value, label }) => ({ value, label: label.toLowerCase() }));

export const personColumns: PersonColumn[] = [
  own("codigo", "Código"),
  {
    key: "cpfCnpj",
    caption: "CPF/CNPJ",
    aliases: ["CPF", "CNPJ", "CPF ou CNPJ", "Documento"],
    read: (person) => person.cpfCnpj,
    write: (person, text) => {
      const document = readDocument(text);
      if (!document) return `o CPF/CNPJ "${text}" não é válido`;
      person.cpfCnpj = document;
    },
  },
  own("name", "Nome", "Razão social", "Nome completo", "Nome/Razão social", "Cliente", "Fornecedor"),
  own("name2", "Nome fantasia", "Apelido", "Fantasia"),
  {
    key: "roles",
    caption: "Tipo",
    aliases: ["Papel", "Papéis"],
    read: (person) => roleNames(person).join(", "),
    write: (person, text) => {
      const words = text.toLowerCase().split(/[,;/]/).map((word) => word.trim()).filter(Boolean);
      const roles = words.map((word) => roleWords.find(({ label }) => label === word));
      const unknown = words[roles.indexOf(undefined)];
      if (unknown) return `o tipo "${unknown}" não existe; use ${personRoles.map(({ label }) => label).join(", ")}`;
      person.tags = joinTags(roles.map((role) => role!.value), freeTags(person));
    },
  },
  {
    key: "ident",
    caption: "IE ou RG",
    aliases: ["IE", "RG", "Inscrição estadual", "Identidade"],
    read: (person) => (person.identFree ? "ISENTO" : person.ident),
    write: (person, text) => {
      if (/^isent[oa]$/i.test(text)) person.identFree = true;
      else person.ident = text;
    },
  },
  own("inscricaoMunicipal", "Inscrição municipal"),
  {
    key: "contactName",
    caption: "Contato",
    aliases: ["Nome do contato"],
    read: (person) => person.contacts?.[0]?.name,
    write: (person, text) => void (contact(person).name = text),
  },
  {
    key: "phone",
    caption: "Telefone",
    aliases: ["Celular", "WhatsApp", "Fone", "Telefone 1"],
    read: (person) => person.contacts?.[0]?.phone,
    write: (person, text) => {
      const phone = readPhone(text);
      if (!phone) return `o telefone "${text}" não tem DDD e número`;
      contact(person).phone = phone;
    },
  },
  {
    key: "email",
    caption: "E-mail",
    aliases: ["Email", "Correio eletrônico"],
    read: (person) => person.contacts?.[0]?.email,
    write: (person, text) => {
      if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)) return `o e-mail "${text}" não é válido`;
      contact(person).email = text.toLowerCase();
    },
  },
  {
    key: "zipCode",
    caption: "CEP",
    read: (person) => person.address?.[0]?.zipCode,
    write: (person, text) => {
      const cep = onlyNumber(text).padStart(8, "0");
      if (cep.length !== 8) return `o CEP "${text}" não tem 8 números`;
      address(person).zipCode = cep;
    },
  },
  ofAddress("address", "Endereço", "Rua", "Logradouro"),
  ofAddress("number", "Número", "Nº", "Num"),
  ofAddress("complement", "Complemento"),
  ofAddress("neighborhood", "Bairro"),
  ofAddress("city", "Cidade", "Município"),
  {
    key: "state",
    caption: "UF",
    aliases: ["Estado"],
    read: (person) => person.address?.[0]?.state,
    write: (person, text) => {
      const uf = text.toUpperCase();
      if (!states.includes(uf)) return `a UF "${text}" não existe`;
      address(person).state = uf;
    },
  },
  own("grupoNome", "Grupo"),
  {
    key: "vendedorNome",
    caption: "Vendedor",
    read: (person) => person.cliente?.vendedorNome,
    write: (person, text) => void ((person.cliente ??= {}).vendedorNome = text),
  },
  {
    key: "limiteCredito",
    caption: "Limite de crédito",
    aliases: ["Limite"],
    read: (person) => Number(person.cliente?.limiteCredito) || undefined,
    write: (person, text) => {
      const limit = readNumber(text, 2);
      if (limit === null || limit < 0) return `o limite de crédito "${text}" não é um valor`;
      (person.cliente ??= {}).limiteCredito = limit;
    },
  },
  { key: "saldoDevedor", caption: "Saldo devedor", read: (person) => Number(person.cliente?.saldoDevedor) || undefined },
  {
    key: "tags",
    caption: "Tags",
    read: (person) => freeTags(person).map(({ value }) => value).join(", "),
    write: (person, text) => {
      const tags = text.toUpperCase().split(/[,;]/).map((tag) => tag.trim()).filter(Boolean);
      person.tags = [...(person.tags ?? []), ...tags.map((value) => ({ value, color: "" }))];
    },
  },
  {
    key: "status",
    caption: "Situação",
    read: (person) => (person.status === "PERSON_STATUS_INACTIVE" ? "Inativo" : "Ativo"),
    write: (person, text) => {
      const word = /^(in)?ativ[oa]$/i.exec(text);
      if (!word) return `a situação "${text}" não existe; use Ativo ou Inativo`;
      person.status = word[1] ? "PERSON_STATUS_INACTIVE" : "PERSON_STATUS_ACTIVE";
    },
  },
  own("obs", "Observações", "Observação", "Obs"),
];

/** A column for each of the company's own fields. */
export const customColumns = (fields: readonly CustomFieldJson[]): PersonColumn[] =>
  fields.map((field) => {
    const { key = "", label = "" } = field;
    return {
      key: `customFields.${key}`,
      caption: label,
      aliases: [key],
      read: (person) => showValue(field, person.customFields?.[key]),
      write: (person, text) => {
        const value = readValue(field, text);
        if (value === undefined) return `"${text}" não serve para ${label}`;
        (person.customFields ??= {})[key] = value;
      },
    };
  });
