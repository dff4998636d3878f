import type { PersonJson } from "#schema/person/person_pb.js";
import type { CompanyLookupRecord } from "@/core/kit/company/lookup";
import { newUuid } from "@/core/services/records";

/** Fills a new person with what the public register knows of the company. A person that is stored stays as it is. */
export function fillFromCompany(person: PersonJson, company: Partial<CompanyLookupRecord>): boolean {
  if (person.id) return false;
  const { razaoSocial, nomeFantasia, uf = "" } = company;
  if (razaoSocial) person.name = razaoSocial;
  if (nomeFantasia) person.name2 = nomeFantasia;

  const ie = company.ie?.trim() ?? "";
  if (ie.toLowerCase() === "isento") person.identFree = true;
  else if (ie) {
    person.ident = ie;
    if (uf) person.ies = { ...person.ies, [uf.toUpperCase()]: ie };
  }

  const { rua, cep, numero, cidade, cidadeCodigo, bairro, email, telefone1 } = company;
  if (!person.address?.length && (rua || cep)) {
    const address = { address: rua, zipCode: cep, number: numero, city: cidade, cityCode: cidadeCodigo, neighborhood: bairro, state: uf };
    person.address = [{ id: newUuid(), ...address }];
  }
  if (!person.contacts?.length && (email || telefone1)) {
    person.contacts = [{ id: newUuid(), email, phone: telefone1 }];
  }
  return true;
}
