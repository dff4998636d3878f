/** A person of the register as the customer of a document. Both sides copy by this. */
import type { PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { partyOf } from "../../people/shared/party.ts";
import { ieAt } from "../../people/shared/stateRegistration.ts";

/** Starts from nothing, so that a customer without an address does not keep that of the one before. */
export function customerOf(person: PersonJson, addressId = ""): PedidoPessoaJson {
  const address = person.address?.find(({ id }) => id && id === addressId) ?? person.address?.[0];
  return {
    ...partyOf(person, address),
    avulso: false,
    revenda: false,
    nome2: person.name2 ?? "",
    endId: address?.id ?? "",
    endComplemento: address?.complement ?? "",
  };
}

/** All addresses of a person in the members that address pickers take, each with the state registration that goes with it. */
export const addressesOf = (person: PersonJson) =>
  (person.address ?? []).map((address) => ({
    id: address.id ?? "",
    cep: address.zipCode ?? "",
    endereco: address.address ?? "",
    numero: address.number ?? "",
    complemento: address.complement ?? "",
    bairro: address.neighborhood ?? "",
    cidade: address.city ?? "",
    cidadeCodigo: address.cityCode ?? "",
    uf: address.state ?? "",
    ie: ieAt(person, address),
  }));
