/** A person of the register as the customer of a note. */
import type { TomadorJson } from "#schema/nfse/nfse_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { resolveIe } from "@/modules/people/shared/stateRegistration";
import { newCustomer } from "./shared/display";

/** What a note calls the parts of an address. */
export const addressNames = {
  endCep: "cep",
  endEndereco: "logradouro",
  endNumero: "numero",
  endBairro: "bairro",
  endCidade: "municipio",
  endCidadeCodigo: "codigoMunicipio",
  endUf: "uf",
  endComplemento: "complemento",
} as const;

/** Begins empty: what this one does not have must not stay from whoever was chosen before. */
export function customerOf(person: PersonJson | null): TomadorJson {
  const customer = newCustomer();
  if (!person) return customer;
  const [address] = person.address ?? [];
  const [contact] = person.contacts ?? [];
  Object.assign(customer, {
    id: person.id ?? "",
    nome: person.name ?? "",
    cpfCnpj: person.cpfCnpj ?? "",
    im: person.inscricaoMunicipal ?? "",
    ie: resolveIe(person, address?.state),
  });
  if (address) {
    Object.assign(customer.endereco!, {
      cep: address.zipCode ?? "",
      logradouro: address.address ?? "",
      numero: address.number ?? "",
      bairro: address.neighborhood ?? "",
      municipio: address.city ?? "",
      codigoMunicipio: address.cityCode ?? "",
      uf: address.state ?? "",
    });
  }
  if (contact) Object.assign(customer, { fone: contact.phone ?? "", email: contact.email ?? "" });
  return customer;
}
