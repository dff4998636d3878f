/** What a union, an employer or a club pays at once for all who buy by its agreement. */
import { invalid } from "../../../core/errors.ts";
import { countText } from "../../../../src/core/format/numbers.ts";
import type { Cents } from "../../../../src/core/money/money.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import { type Asked, listed, namesIn, type Recogniser } from "./asked.ts";
import { mostOf } from "../shared/sums.ts";
import { byDue, idOf, type Invoice, owedIn, owedOf } from "./invoices.ts";
import { payTogether } from "./paying.ts";
import { knownIn, mayPayForOthers, usuallyFor } from "./people.ts";
import { dayNumber, NEAR } from "./reach.ts";

const methodOf = ({ title }: Invoice) => title?.formaPagamentoPadrao;

/** What its instalments have in common. */
const saleOf = ({ title }: Invoice) => title!.origemId?.replace(/-\d+$/, "") || title!.id;

/** What is open by each payment method, the latest first: what is due about now, or also what is due next of each sale. */
function agreementsAround({ line, around }: Asked): Invoice[][] {
  const sold = around.flat().filter((one) => methodOf(one)?.formaPagamentoId && !isOperators(one.title!));
  const latest = sold.toSorted(byDue).toReversed();
  const isDue = ({ due }: Invoice) => dayNumber(due) - dayNumber(line.data) <= NEAR.title;
  return [...Map.groupBy(latest, (one) => methodOf(one)!.formaPagamentoId).values()].flatMap((all) => {
    // Nobody pays the instalments of several people months ahead, but their sums come to nearly any amount.
    const next = new Map(all.map((one) => [saleOf(one), one]));
    return [all.filter(isDue), all.filter((one) => isDue(one) || next.get(saleOf(one)) === one)];
  });
}

/**
 * How doubtful that is for whoever has paid for several people before, and for all others. It is likelier than what else these people owe.
 */
const [USUAL, FIRST] = [13, 34];

const stepOf = (one: Cents, other: Cents): Cents => (other ? stepOf(other, one % other) : one);

/** Where few debts of round amounts are open, some of them soon come to what a stranger sends: so seldom may that be by chance. */
const CHANCE = 1 / 30;

function isByChance(paid: Cents, all: readonly Invoice[], left: readonly Invoice[]): boolean {
  const step = all.map(owedOf).reduce(stepOf, 0);
  const amounts = owedIn(all) / (paid % 10_00 ? Math.min(step, 10_00) : step);
  return all.length ** left.length / amounts > CHANCE;
}

/** Most of what is owed by one agreement: for those who have left it, or have bought since, nobody pays yet. */
export const ofAgreement: Recogniser = (asked) => {
  const { context, line, paid, sender } = asked;
  const known = knownIn(context, [sender])[0]!;
  if (!mayPayForOthers(context, known)) return undefined;
  const isUsual = new Set(usuallyFor(context, line).flatMap(({ pessoaId }) => pessoaId || [])).size > 1;
  for (const all of agreementsAround(asked)) {
    const paying = mostOf(paid, all, owedOf);
    if (namesIn(paying).length < 2) continue;
    const left = all.filter((one) => !paying.includes(one));
    const paysAll = known.length > 0 && !left.length;
    if (!isUsual && !paysAll && isByChance(paid, all, left)) continue;
    const same = { doubt: isUsual ? USUAL : FIRST, about: paying.map(idOf) };
    const what = `${asked.money()} pagam ${countText(paying.length, "conta", "contas")} de "${methodOf(paying[0]!)!.formaPagamentoNome}"`;
    if (left.some((one) => paying.some(({ owed, name }) => owed === one.owed && name !== one.name))) {
      const way =
        "Várias pessoas devem o mesmo valor. Em Contas a receber, dê baixa nas contas que vieram neste pagamento, e depois concilie a linha com elas.";
      return {
        question: `${what}, das ${all.length} em aberto. ${way}`,
        ...same,
        agree() {
          throw invalid(way);
        },
      };
    }
    const rest = left.map(({ name, owed }) => `${name} (${asked.money(owed)})`);
    return {
      question: `${what}: ${listed(namesIn(paying))}.${rest.length ? ` Continua em aberto: ${listed(rest)}.` : ""}`,
      ...same,
      agree: () => payTogether(context, line, paying),
    };
  }
  return undefined;
};
