/** What was given for titles, also where others have taken their place. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { proportion, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { isBooked, principalLeft } from "./debt.ts";
import { replacedBy, successorsOf } from "./successors.ts";
import { methodOf } from "./titles.ts";

/** Without fines and interest. What was let off is in none of them. */
export interface Given {
  money: Cents;
  /** With credit letters and cashback. */
  credit: Cents;
  owed: Cents;
}

export const inAll = (parts: readonly Given[]): Given =>
  parts.reduce((sum, part) => ({ money: sum.money + part.money, credit: sum.credit + part.credit, owed: sum.owed + part.owed }), { money: 0, credit: 0, owed: 0 });

/** Of a title that others have taken the place of, its share of what was given for these. */
export function givenForTitle(context: Context, title: ContasJson): Given {
  const payments = (title.pagamentos ?? []).filter(isBooked).map((payment): Given => {
    const cents = toCents(payment.valor) - toCents(payment.valorMulta) - toCents(payment.valorJuros);
    const isCredit = Boolean(payment.cartaCreditoId || methodOf(context, payment.formaPagamentoId)?.usarCarteiraCashback);
    return { money: isCredit ? 0 : cents, credit: isCredit ? cents : 0, owed: 0 };
  });
  const successors = title.baixadoSistema ? successorsOf(context, title) : [];
  if (!successors.length) return inAll([...payments, { money: 0, credit: 0, owed: title.situacao === "PENDENTE" ? toCents(title.valorAberto) : 0 }]);
  const later = inAll(successors.map((successor) => givenForTitle(context, successor)));
  const replaced = replacedBy(context, successors[0]).reduce((sum, part) => sum + principalLeft(part), 0);
  // Late charges may have gone into them; or they were agreed on for less.
  const whole = Math.max(replaced, successors.reduce((sum, { valor }) => sum + toCents(valor), 0));
  const shareOf = (cents: Cents) => proportion(cents, principalLeft(title), whole);
  return inAll([...payments, { money: shareOf(later.money), credit: shareOf(later.credit), owed: shareOf(later.owed) }]);
}
