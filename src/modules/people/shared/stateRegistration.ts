import type { AddressJson, PersonJson } from "#schema/person/person_pb.js";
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

/** Whether an individual has state registrations, as rural producers do. */
export const isProducer = (person: PersonJson): boolean =>
  !isCompany(person) && Object.values(person.ies ?? {}).some(Boolean);

/** That of one of his addresses: a rural producer has one for each farm, often several in one state and all under his CPF. */
export const ieAt = (person: PersonJson, address?: AddressJson): string =>
  (isProducer(person) && address?.stateIdent?.trim()) || resolveIe(person, address?.state);

/** His address in a state, and there the one with this registration. */
export function addressIn(person: PersonJson, state = "", ie = ""): AddressJson | undefined {
  const there = (person.address ?? []).filter((address) => state && address.state === state);
  return there.find((address) => ie && ieAt(person, address) === ie) ?? there[0];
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
