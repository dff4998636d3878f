/** A person of the register as a note names its carrier. Both sides copy by this. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { resolveIe } from "../../people/shared/stateRegistration.ts";

export function carrierOf({ id = "", name = "", cpfCnpj = "", ...person }: PersonJson) {
  const [home] = person.address ?? [];
  return {
    transpId: id,
    transpNome: name.slice(0, 60),
    transpCpfCnpj: cpfCnpj,
    transpIe: resolveIe({ cpfCnpj, ...person }, home?.state),
    transpEndereco: home?.address?.slice(0, 60) ?? "",
    transpMunicipio: home?.city ?? "",
    transpUf: home?.state ?? "",
  } satisfies NfeJson;
}
