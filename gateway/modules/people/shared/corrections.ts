import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { partyOf } from "../../../../src/modules/people/shared/party.ts";
import { addressIn } from "../../../../src/modules/people/shared/stateRegistration.ts";
import type { Context } from "../../../core/context.ts";
import { addressNow } from "./contacts.ts";

const members = ["nome", "cpfCnpj", "ie"] as const;
type Named = Partial<Record<(typeof members)[number] | "telefone" | "email", string>>;

/**
 * Updates a person's copy in a document from the register, for new documents made from it: corrected name, document and addresses. Data that the
 * register never had were typed on purpose, and stay. `uf` selects the state registration.
 */
export function putRight<Copy extends Named>(context: Context, personId = "", copy: Copy, uf = ""): Copy {
  const records = context.records(PersonSchema);
  const person = personId ? records.find(personId) : undefined;
  if (!person) return copy;
  const named = (one: PersonJson): Required<Named> => partyOf(one, addressIn(one, uf, copy.ie));
  const now = named(person);
  const others = members.filter((member) => copy[member] && copy[member] !== now[member]);
  const earlier = others.length ? records.versions(personId).map(({ data }) => named(data as PersonJson)) : [];
  const corrected = others.filter((member) => earlier.some((one) => one[member] === copy[member]));
  return {
    ...copy,
    ...Object.fromEntries(corrected.map((member) => [member, now[member]])),
    ...(copy.email && { email: addressNow(context, personId, "email", copy.email) }),
    ...(copy.telefone && { telefone: addressNow(context, personId, "phone", copy.telefone) }),
  };
}

/** As `putRight`, for the payer or payee of a title. He may have got his document since: banks register no boleto without one. */
export function payerNow(
  context: Context,
  { pessoaId, pessoaNome, pessoaCpfCnpj }: { pessoaId?: string; pessoaNome?: string; pessoaCpfCnpj?: string },
): { pessoaId?: string; pessoaNome?: string; pessoaCpfCnpj?: string } {
  const { nome, cpfCnpj } = putRight(context, pessoaId, { nome: pessoaNome, cpfCnpj: pessoaCpfCnpj });
  const later = cpfCnpj || !pessoaId ? undefined : context.records(PersonSchema).find(pessoaId);
  return { pessoaId, pessoaNome: nome, pessoaCpfCnpj: cpfCnpj || later?.cpfCnpj };
}
