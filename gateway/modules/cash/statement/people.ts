/** Whose money a bank line may be. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";
import { knownIn, knownPeople } from "./knownPeople.ts";
import { isNamedIn, namesOf, sendersOf } from "./names.ts";
import { around, NEAR } from "./reach.ts";

/** Amounts for which movements are read at a time, since a large company has thousands a day. */
export const AMOUNTS = 1000;

/** Who has paid these amounts around their days, matched or not, or owes them for a sale or a month of a contract. */
export function payersOf(context: Context, open: readonly ExtratoLancamentoJson[]): Map<Cents, Set<string>> {
  const people = new Map<Cents, Set<string>>();
  const note = (amount: Cents, person = "") => {
    if (person) people.set(amount, (people.get(amount) ?? new Set()).add(person));
  };
  const conditions = around(
    open.map(({ data = "" }) => data),
    NEAR.movement,
  );
  const all = [...new Set(open.map(({ valor = 0 }) => valor))];
  for (let start = 0; start < all.length; start += AMOUNTS) {
    const amounts = all.slice(start, start + AMOUNTS);
    const paid = context
      .records(MovimentoCaixaSchema)
      .parts(["valor", "pessoaNome"], { match: { valor: amounts }, conditions });
    for (const { valor, pessoaNome } of paid) note(toCents(valor), pessoaNome);
    const owed = orders(context).parts(["divida", "pessoa"], { match: { situacao: "PENDENTE", divida: amounts } });
    for (const { divida, pessoa } of owed) note(toCents(divida), pessoa?.nome);
  }
  // Whoever is known pays several debts at once, a part, or once more, and not what somebody else owes.
  const texts = open.map(({ descricao = "" }) => descricao);
  const senders = knownIn(context, texts);
  open.forEach(({ valor }, place) => senders[place]!.forEach((person) => note(toCents(valor), person)));
  return people;
}

/** Those of whom the line names, and nobody else who shares his first name. */
export function ofSender<One>(
  context: Context,
  line: ExtratoLancamentoJson,
  all: readonly One[],
  personOf: (one: One) => string | undefined,
): One[] {
  const named = all.filter((one) => isNamedIn(line.descricao, personOf(one)));
  if (!named.length) return [];
  const { descricao = "" } = line;
  const isSender = sendersOf(descricao, namesOf(knownPeople(context, [descricao])));
  return named.filter((one) => isSender(personOf(one)));
}
