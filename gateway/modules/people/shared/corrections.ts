import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { partyOf } from "../../../../src/modules/people/shared/party.ts";
import type { Context } from "../../../core/context.ts";
import { addressNow } from "./contacts.ts";

const members = ["nome", "cpfCnpj", "ie"] as const;
type Named = Partial<Record<(typeof members)[number] | "telefone" | "email", string>>;

/**
 * A person as a document names him, with what was put right in his record since: what is made from the document now bears his
 * name, his number and his addresses. What his record has never said was typed into the document on purpose, and stays. `uf`
 * says which of his state registrations counts.
 */
export function putRight<Copy extends Named>(context: Context, personId = "", copy: Copy, uf = ""): Copy {
  const records = context.records(PersonSchema);
  const person = personId ? records.find(personId) : undefined;
  if (!person) return copy;
  const named = (one: PersonJson): Required<Named> =>
    partyOf(
      one,
      one.address?.find(({ state }) => Boolean(uf) && state === uf),
    );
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

/** The same for who pays a debt, or is paid. */
export function payerNow(
  context: Context,
  { pessoaId, pessoaNome, pessoaCpfCnpj }: { pessoaId?: string; pessoaNome?: string; pessoaCpfCnpj?: string },
): { pessoaId?: string; pessoaNome?: string; pessoaCpfCnpj?: string } {
  const { nome, cpfCnpj } = putRight(context, pessoaId, { nome: pessoaNome, cpfCnpj: pessoaCpfCnpj });
  return { pessoaId, pessoaNome: nome, pessoaCpfCnpj: cpfCnpj };
}
