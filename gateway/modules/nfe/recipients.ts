import type { NfeJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { noteKind } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { recipientFrom } from "../../../src/modules/nfe/shared/recipient.ts";
import { destinationOf, isInterstate } from "../../../src/modules/nfe/shared/redoneItems.ts";
import type { Context } from "../../core/context.ts";
import { putRight } from "../people/shared/corrections.ts";
import { formerAddress } from "../people/shared/formerAddress.ts";
import { acrossBorder, withRatesOf } from "./otherState.ts";
import { issuerOf } from "./shared/issuer.ts";

/** Updates the recipient from the register. Data typed for this note, such as a CPF or another address, stay. */
export function completedRecipient(context: Context, { pessoa: copied = {} }: NfeJson): NfePessoaJson {
  const person = copied.id ? context.records(PersonSchema).find(copied.id) : undefined;
  if (!person) return copied;
  const pessoa = putRight(context, copied.id, copied, copied.endUf);
  const known = recipientFrom(person, pessoa.endUf);
  const isHisAddress = !pessoa.endEndereco || pessoa.endEndereco === known.endEndereco;
  const isOpen = (name: string) =>
    name.startsWith("end") ? isHisAddress : !pessoa[(name === "isentoIe" ? "ie" : name) as keyof NfePessoaJson];
  return { ...pessoa, ...Object.fromEntries(Object.entries(known).filter(([name, value]) => value && isOpen(name))) };
}

/** Sends the note to where its recipient has moved since; CFOP and taxes follow. */
export function followingMove(context: Context, note: NfeJson): NfeJson {
  const { pessoa = {}, finalidadeEmissao = "nor" } = note;
  const person = pessoa.id ? context.records(PersonSchema).find(pessoa.id) : undefined;
  const place = { cep: pessoa.endCep, numero: pessoa.endNumero };
  const former = person && !noteKind(note.tipo).isConsumerNote && formerAddress(context, person, place);
  if (!former) return note;
  const address = person.address!.find(({ id }) => id && id === former.id) ?? person.address![0]!;
  const known = recipientFrom({ ...person, address: [address] });
  // A registration is of one state: another one asks for its own.
  const hasOtherIe = Boolean(known.ie) || known.endUf !== pessoa.endUf;
  const isPlace = (name: string) => name.startsWith("end") || (hasOtherIe && /^(ie|isentoIe)$/.test(name));
  const present = Object.fromEntries(Object.entries(known).filter(([name]) => isPlace(name)));
  const next: NfeJson = { ...note, pessoa: { ...pessoa, ...present } };
  const { uf } = issuerOf(context);
  const isOtherSide = isInterstate(next, uf) !== isInterstate(note, uf);
  const produtos = note.produtos?.map((item) => {
    const isTyped = item.cfop !== item.cadastro?.cfop;
    const moved = isOtherSide && isTyped ? { ...item, cfop: acrossBorder(item.cfop) } : item;
    // A return has the taxes of its original.
    return finalidadeEmissao === "nor"
      ? withRatesOf(moved, uf, destinationOf(note) || uf, destinationOf(next) || uf)
      : moved;
  });
  return { ...next, produtos };
}
