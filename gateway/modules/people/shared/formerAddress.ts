/** Where people lived before, to tell an old address from one that was typed for a document only. */
import { PersonSchema, type AddressJson, type PersonJson } from "#schema/person/person_pb.js";
import { onlyNumber } from "../../../../src/core/format/text.ts";
import type { Context } from "../../../core/context.ts";

/** The address with this place that the register had of the person, and no longer has. */
export function formerAddress(
  context: Context,
  person: PersonJson,
  { cep = "", numero = "" }: { cep?: string; numero?: string },
): AddressJson | undefined {
  const placeOf = (zipCode = "", number = "") => `${onlyNumber(zipCode)} ${number.trim().toUpperCase()}`;
  const place = placeOf(cep, numero);
  const within = ({ address = [] }: PersonJson) =>
    address.find(({ zipCode, number }) => placeOf(zipCode, number) === place);
  if (!cep || !person.address?.length || within(person)) return undefined;
  for (const { data } of context.records(PersonSchema).versions(person.id!)) {
    const former = within(data as PersonJson);
    if (former) return former;
  }
  return undefined;
}
