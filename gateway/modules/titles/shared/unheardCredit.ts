/**
 * Purchases on credit of which the customer may know nothing, since he has neither e-mail nor telephone but those that their seller has
 * typed: somebody else may have taken the goods along.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { between } from "../../../core/filter.ts";
import { authorOf } from "../../people/shared/contacts.ts";
import { titles } from "./titles.ts";

/** Many pay a week late, and those who are always behind pay something now and then. */
const [LATE_DAYS, SILENT_DAYS] = [14, 60];

interface Due {
  /** Who has entered the purchases. */
  userId: string;
  due: Cents;
  /** Of which nothing was paid, by somebody who pays nothing else either. */
  unpaid: Cents;
}

/** Whether somebody has paid something of what he owes in the last weeks: then he knows what else he is said to have bought. */
export const paysNow = (context: Context, pessoaId: string, day = today()): boolean =>
  titles(context).exists({
    match: { tipo: "rec", pessoaId },
    conditions: [{ fieldName: "ultimoPagamentoEm", operator: "GTE", value: startOf(addDays(day, -SILENT_DAYS)) }],
  });

/** What was due two weeks before these days, by colleague and customer: one who pays nothing any more counts once a week. */
export function unheardCredit(context: Context, since: string, before: string): Due[] {
  const [from, until] = [since, before].map((moment) => startOf(addDays(dayOf(moment), -LATE_DAYS)));
  const people = context.records(PersonSchema);
  const isUnheard = (id: string, userId: string): boolean => {
    const person = people.find(id) ?? {};
    const isOthers = (member: "email" | "phone", address = "") =>
      address !== "" && authorOf(context, person, member, address) !== userId;
    return !person.contacts?.some(({ email, phone }) => isOthers("email", email) || isOthers("phone", phone));
  };
  const sold = titles(context)
    .list({
      match: { tipo: "rec", origem: "PEDIDO", situacao: ["PENDENTE", "QUITADO"] },
      conditions: between("vencimento", from!, until!),
    })
    .filter((title) => title.userId && title.pessoaId && !isOperators(title));
  const total = (list: readonly ContasJson[]) => list.reduce((sum, { valor }) => sum + toCents(valor), 0);
  const isUnpaid = ({ situacao, valor, valorAberto }: ContasJson) =>
    situacao === "PENDENTE" && toCents(valorAberto) >= toCents(valor);
  return [...Map.groupBy(sold, ({ pessoaId, userId }) => `${pessoaId} ${userId}`).values()].flatMap((own) => {
    const { pessoaId = "", userId = "" } = own[0]!;
    if (!isUnheard(pessoaId, userId)) return [];
    return {
      userId,
      due: total(own),
      unpaid: paysNow(context, pessoaId, dayOf(before)) ? 0 : total(own.filter(isUnpaid)),
    };
  });
}
