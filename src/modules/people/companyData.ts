import type { PersonJson } from "#schema/person/person_pb.js";
import { onlyCpfCnpj } from "@/core/format/text";
import type { CompanyLookupRecord } from "@/core/kit/company/lookup";
import { newUuid } from "@/core/services/records";

type Company = Partial<CompanyLookupRecord>;

/** The company whose data a new person holds, until another CNPJ is typed. */
const filled = new WeakMap<PersonJson, Company>();

const addressOf = ({ rua, cep, numero, cidade, cidadeCodigo, bairro, uf = "" }: Company) => ({
  address: rua,
  zipCode: cep,
  number: numero,
  city: cidade,
  cityCode: cidadeCodigo,
  neighborhood: bairro,
  state: uf,
});
const contactOf = ({ email, telefone1 }: Company) => ({ email, phone: telefone1 });

/** Whether a row still holds what a look-up brought, and nothing besides. */
function isUntouched(row: object, brought: object): boolean {
  const members = Object.entries({ ...row, ...brought }).filter(([member]) => member !== "id" && member !== "types");
  return members.every(([member]) => (row[member as never] || "") === (brought[member as never] || ""));
}

/** Takes the data of the company before out again; what somebody changed since stays. */
function forget(person: PersonJson, company: Company) {
  const { razaoSocial, nomeFantasia, ie = "", uf = "" } = company;
  if (razaoSocial && person.name === razaoSocial) person.name = "";
  if (nomeFantasia && person.name2 === nomeFantasia) person.name2 = "";
  if (ie.trim().toLowerCase() === "isento") person.identFree = false;
  else if (ie.trim()) {
    if (person.ident === ie.trim()) person.ident = "";
    person.ies = Object.fromEntries(
      Object.entries(person.ies ?? {}).filter(([state, own]) => state !== uf.toUpperCase() || own !== ie.trim()),
    );
  }
  person.address = person.address?.filter((row) => !isUntouched(row, addressOf(company)));
  person.contacts = person.contacts?.filter((row) => !isUntouched(row, contactOf(company)));
}

/** Clears the data of the company before, once another CNPJ is typed; what was changed by hand stays. */
export function leaveCompany(person: PersonJson, document: string): void {
  const earlier = filled.get(person);
  if (!earlier || onlyCpfCnpj(earlier.cnpj) === onlyCpfCnpj(document)) return;
  forget(person, earlier);
  filled.delete(person);
}

/** Fills a new person with what the public register knows of the company. A person that is stored stays as it is. */
export function fillFromCompany(person: PersonJson, company: Company): boolean {
  if (person.id) return false;
  const earlier = filled.get(person);
  if (earlier) forget(person, earlier);
  filled.set(person, company);
  const { razaoSocial, nomeFantasia, uf = "" } = company;
  // What was typed while the register was asked stays.
  if (razaoSocial) person.name = person.name?.trim() || razaoSocial;
  if (nomeFantasia) person.name2 = person.name2?.trim() || nomeFantasia;

  const ie = company.ie?.trim() ?? "";
  if (ie.toLowerCase() === "isento") person.identFree = true;
  else if (ie) {
    person.ident = person.ident?.trim() || ie;
    if (uf) person.ies = { ...person.ies, [uf.toUpperCase()]: ie };
  }

  if (!person.address?.length && (company.rua || company.cep))
    person.address = [{ id: newUuid(), ...addressOf(company) }];
  if (!person.contacts?.length && (company.email || company.telefone1))
    person.contacts = [{ id: newUuid(), ...contactOf(company) }];
  return true;
}
