/** People of the register as the parties of a transport. */
import type { ParteJson } from "#schema/cte/cte_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { resolveIe } from "@/modules/people/shared/stateRegistration";
import { getParteModel, type ShownTomador } from "./CteService";

const identityOf = (person: PersonJson) => ({
  id: person.id ?? "",
  nome: person.name ?? "",
  documento: person.cpfCnpj || person.ident || "",
  ie: resolveIe(person, person.address?.[0]?.state),
});

export const takerFrom = (taker: ShownTomador | undefined, person: PersonJson | null): ShownTomador => ({
  servico: taker?.servico ?? 1,
  ...(person ? identityOf(person) : { id: "", nome: "", documento: "", ie: "" }),
});

/**
 * What was typed stays where the person has nothing, unless it belongs to somebody else who was chosen before: a fiscal
 * document must not name one company at the address of another.
 */
export function partyFrom(party: ParteJson | undefined, person: PersonJson | null): ParteJson {
  if (!person) return getParteModel();
  const [contact] = person.contacts ?? [];
  const [place] = person.address ?? [];
  return {
    ...getParteModel(),
    ...(party?.id && party.id !== person.id ? {} : party),
    ...identityOf(person),
    ...(contact && { fone: contact.phone ?? "", email: contact.email ?? "" }),
    ...(place && {
      endereco: place.address ?? "",
      numero: place.number ?? "",
      complemento: place.complement ?? "",
      bairro: place.neighborhood ?? "",
      cidade: place.city ?? "",
      uf: place.state ?? "",
      cep: place.zipCode ?? "",
      cidadeCodigo: Number(place.cityCode) || 0,
    }),
  };
}
