/** A person of the register as notes name him. */
import type { NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { onlyCpfCnpj } from "../../../core/format/text.ts";
import { partyOf } from "../../people/shared/party.ts";
import { addressIn } from "../../people/shared/stateRegistration.ts";

/** Key of a note's recipient, to notice that the stored note is for somebody else than the page shows. */
export const recipientKey = ({ cpfCnpj, nome = "" }: NfePessoaJson = {}): string => onlyCpfCnpj(cpfCnpj) || nome.trim();

/** At the address in the given state, and with the given registration if there are several, else at his first one. */
export function recipientFrom(person: PersonJson, uf = "", ie = ""): NfePessoaJson {
  const { endCidadeCodigo: endCidadeCod, ...party } = partyOf(person, addressIn(person, uf, ie));
  return {
    ...party,
    nome: party.nome.slice(0, 60),
    isentoIe: party.ie === "ISENTO",
    endEndereco: party.endEndereco.slice(0, 60),
    endBairro: party.endBairro.slice(0, 60),
    endCidade: party.endCidade.slice(0, 60),
    endCidadeCod,
  };
}
