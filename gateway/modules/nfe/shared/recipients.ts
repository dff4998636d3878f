import type { NfeJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { recipientFrom } from "../../../../src/modules/nfe/shared/recipient.ts";
import type { Context } from "../../../core/context.ts";

/** The recipient as the register knows him by now; one whose address was typed into the note itself stays as he is. */
export function completedRecipient(context: Context, { pessoa = {} }: NfeJson): NfePessoaJson {
  const person = pessoa.id ? context.records(PersonSchema).find(pessoa.id) : undefined;
  if (!person) return pessoa;
  const known = recipientFrom(person, pessoa.endUf);
  return pessoa.endEndereco && pessoa.endEndereco !== known.endEndereco ? pessoa : { ...pessoa, ...known };
}
