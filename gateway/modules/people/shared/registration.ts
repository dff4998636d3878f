import type { PersonJson } from "#schema/person/person_pb.js";
import { isValidStateRegistration } from "../../../../src/core/brazil/stateRegistration.ts";
import { isCompany } from "../../../../src/modules/people/shared/stateRegistration.ts";

/**
 * Keeps a state registration that a file or a note names. It is a company's own number; an individual who has one, such as a
 * rural producer, bears it in its state, beside the number of his identity card. Documents look for it there.
 */
export function withRegistration(person: PersonJson, number = "", homeState = ""): PersonJson {
  if (!number) return person;
  const state = (person.address?.[0]?.state || homeState).trim().toUpperCase();
  // Programs with one field for both numbers call it a registration, whatever it holds.
  const isHis = !isCompany(person) && Boolean(state) && isValidStateRegistration(state, number);
  return isHis ? { ...person, ies: { ...person.ies, [state]: number } } : { ...person, ident: person.ident || number };
}
