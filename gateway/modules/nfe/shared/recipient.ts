/** A person of the register as notes name him. */
import type { NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { resolveIe } from "../../../../src/modules/people/shared/stateRegistration.ts";

/** At the address in the given state, else at his first one. */
export function recipientFrom(person: PersonJson, uf = ""): NfePessoaJson {
  const home = person.address?.find(({ state }) => uf && state === uf) ?? person.address?.[0];
  const [contact] = person.contacts ?? [];
  const ie = resolveIe(person, home?.state);
  return {
    id: person.id,
    nome: person.name?.slice(0, 60),
    cpfCnpj: person.cpfCnpj,
    ie,
    isentoIe: ie === "ISENTO",
    endCep: home?.zipCode,
    endEndereco: home?.address?.slice(0, 60),
    endNumero: home?.number,
    endBairro: home?.neighborhood?.slice(0, 60),
    endCidade: home?.city?.slice(0, 60),
    endCidadeCod: home?.cityCode,
    endUf: home?.state,
    telefone: contact?.phone,
    email: contact?.email,
  };
}
