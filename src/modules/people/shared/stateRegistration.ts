import type { PersonJson } from "#schema/person/person_pb.js";
import { onlyCpfCnpj } from "../../../core/format/text.ts";

/** A CNPJ may hold letters, so letters count as well as digits. */
export const isCompany = ({ cpfCnpj }: Pick<PersonJson, "cpfCnpj">): boolean => onlyCpfCnpj(cpfCnpj).length === 14;

/** The state registration that a document shows for a person in a state: a number, "ISENTO" or nothing. */
export function resolveIe(person: PersonJson | null | undefined, uf?: string | null): string {
  if (!person) return "";
  if (isCompany(person) && person.identFree) return "ISENTO";
  const state = (uf ?? "").trim().toUpperCase();
  const ies = person.ies ?? {};
  const registrations = Object.values(ies);
  if (ies[state]) return String(ies[state]);
  if (registrations.length === 1) return String(registrations[0]);
  // A number of another state, or somebody's identity card, would make the document invalid.
  if (registrations.length > 1 || !isCompany(person)) return "";
  if (person.ident) return String(person.ident);
  const address = person.address?.find((entry) => entry.stateIdent && (!state || entry.state?.toUpperCase() === state));
  return String(address?.stateIdent ?? "");
}

/** The state that gave out the number which the form shows. */
export const identState = ({ ident, ies = {}, address = [] }: PersonJson): string =>
  Object.entries(ies).find(([, ie]) => ie && ie === ident)?.[0] ?? address[0]?.state ?? "";

/** Changes the state registration that the form shows. The number kept for its state follows: documents take that one. */
export function changeIdent(person: PersonJson, ident: string): void {
  const before = person.ident;
  person.ident = ident;
  if (!before || !isCompany(person)) return;
  const ies = Object.entries(person.ies ?? {}).map(([uf, ie]) => [uf, ie === before ? ident : ie]);
  person.ies = Object.fromEntries(ies.filter(([, ie]) => ie));
}
