import type { NfeJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { recipientFrom } from "../../../src/modules/nfe/shared/recipient.ts";
import type { Context } from "../../core/context.ts";

/** Updates the recipient from the register. Data typed for this note, such as a CPF or another address, stay. */
export function completedRecipient(context: Context, { pessoa = {} }: NfeJson): NfePessoaJson {
  const person = pessoa.id ? context.records(PersonSchema).find(pessoa.id) : undefined;
  if (!person) return pessoa;
  const known = recipientFrom(person, pessoa.endUf);
  const isHisAddress = !pessoa.endEndereco || pessoa.endEndereco === known.endEndereco;
  const isOpen = (name: string) =>
    name.startsWith("end") ? isHisAddress : !pessoa[(name === "isentoIe" ? "ie" : name) as keyof NfePessoaJson];
  return { ...pessoa, ...Object.fromEntries(Object.entries(known).filter(([name, value]) => value && isOpen(name))) };
}
