/** A person of the register as the customer of a document. Both sides copy by this. */
import type { PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import type { AddressJson, PersonJson } from "#schema/person/person_pb.js";
import { resolveIe } from "../../people/shared/stateRegistration.ts";

const addressBlock = (address: AddressJson | undefined): PedidoPessoaJson => ({
  endId: address?.id ?? "",
  endCep: address?.zipCode ?? "",
  endEndereco: address?.address ?? "",
  endNumero: address?.number ?? "",
  endComplemento: address?.complement ?? "",
  endBairro: address?.neighborhood ?? "",
  endCidade: address?.city ?? "",
  endCidadeCodigo: address?.cityCode ?? "",
  endUf: address?.state ?? "",
});

/** Starts from nothing, so that a customer without an address does not keep that of the one before. */
export function customerOf(person: PersonJson, addressId = ""): PedidoPessoaJson {
  const address = person.address?.find(({ id }) => id && id === addressId) ?? person.address?.[0];
  const [contact] = person.contacts ?? [];
  return {
    id: person.id ?? "",
    avulso: false,
    revenda: false,
    nome: person.name ?? "",
    nome2: person.name2 ?? "",
    cpfCnpj: person.cpfCnpj ?? "",
    ...addressBlock(address),
    ie: resolveIe(person, address?.state ?? ""),
    telefone: contact?.phone ?? "",
    email: contact?.email ?? "",
  };
}

/** All addresses of a person in the members that address pickers take, each with the state registration that goes with it. */
export const addressesOf = (person: PersonJson) =>
  (person.address ?? []).map((address) => ({
    id: address.id ?? "", cep: address.zipCode ?? "", endereco: address.address ?? "", numero: address.number ?? "", complemento: address.complement ?? "", bairro: address.neighborhood ?? "",
    cidade: address.city ?? "", cidadeCodigo: address.cityCode ?? "", uf: address.state ?? "", ie: resolveIe(person, address.state ?? ""),
  }));
