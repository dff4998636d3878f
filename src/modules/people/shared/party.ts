/** A person of the register as documents name him. Both sides copy by this. */
import type { AddressJson, PersonJson } from "#schema/person/person_pb.js";
import { messagePhone } from "./billedAddress.ts";
import { ieAt } from "./stateRegistration.ts";

/** At one of his addresses. What he does not have is empty, so that nothing stays of whoever was chosen before. */
export function partyOf(person: PersonJson, address: AddressJson | undefined = person.address?.[0]) {
  const [contact] = person.contacts ?? [];
  return {
    id: person.id ?? "",
    nome: person.name ?? "",
    cpfCnpj: person.cpfCnpj ?? "",
    ie: ieAt(person, address),
    telefone: contact?.phone ? messagePhone(person.contacts) : "",
    email: contact?.email ?? "",
    endCep: address?.zipCode ?? "",
    endEndereco: address?.address ?? "",
    endNumero: address?.number ?? "",
    endBairro: address?.neighborhood ?? "",
    endCidade: address?.city ?? "",
    endCidadeCodigo: address?.cityCode ?? "",
    endUf: address?.state ?? "",
  };
}
