/** Card sales that were typed as those of another company: many shops have a machine of each. */
import { dayOf } from "../../../../src/core/money/days.ts";
import { percentOf, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { passedOnTypes } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import { newId } from "../../../core/records.ts";
import { lowerPayable } from "../../titles/shared/titles.ts";
import { CARD_FEES } from "../shared/standardChart.ts";
import { GROUP_DAYS } from "../shared/statementLines.ts";
import { accountCalled } from "../shared/usualPlaces.ts";
import { openIn, type Recogniser } from "./asked.ts";
import { idOf, invoiceOf, openInvoices, owedIn, type Invoice } from "./invoices.ts";
import { isNamedIn } from "./names.ts";
import { payTogether } from "./paying.ts";
import { NEAR } from "./reach.ts";

/** Card companies keep so much at most, in percent. */
const MOST_KEPT = 8;

const soldOn = ({ title }: Invoice): string => dayOf(title!.createdAt!);

/** What has come for a sale whose fee may be that of either company. */
function mayBe({ title }: Invoice, come: Cents): boolean {
  const sold = toCents(title!.valorVendido || title!.valor);
  return come <= sold && sold - come <= percentOf(sold, MOST_KEPT);
}

/** The sales that a card company owes, and one of the same day that stands as another company's. */
export const ofOtherMachine: Recogniser = (asked) => {
  const { context, line, isIncome, paid } = asked;
  if (!isIncome) return undefined;
  const match = { tipo: "rec", tipoPagamento: passedOnTypes };
  const open = openInvoices(context, line, match, [NEAR.title, GROUP_DAYS], []).filter(({ title }) =>
    isOperators(title!),
  );
  const isTheirs = ({ name }: Invoice) => isNamedIn(line.descricao, name);
  const due = open.filter((one) => isTheirs(one) && dayOf(one.due!) <= dayOf(line.data!));
  const days = [...Map.groupBy(due, (one) => dayOf(one.due!)).values()];
  // A weekend comes in one line.
  for (const own of days.map((_, place) => days.slice(place).flat()).toReversed()) {
    const left = paid - owedIn(own);
    const other = open.find(
      (one) => !isTheirs(one) && own.some((theirs) => soldOn(theirs) === soldOn(one)) && mayBe(one, left),
    );
    if (!other) continue;
    const { title, owed, name } = other;
    return {
      question:
        `${openIn(asked, own)} Os outros ${asked.money(left)} parecem ser da ${other.label}: ${title!.descricao},` +
        ` lançada como de ${name}.`,
      about: [...own, other].map(idOf),
      agree() {
        const day = dayOf(line.data!);
        const kept = { id: `extrato-${line.id}-taxa-${newId()}`, amount: owed - left, reason: "Taxa retida a mais" };
        const sale =
          owed > left ? invoiceOf(lowerPayable(context, title!.id!, { ...kept, at: line.data }), day) : other;
        const fee = { descricao: "Taxa de cartão menor que a prevista", ...accountCalled(context, CARD_FEES) };
        payTogether(context, line, [...own, sale], fee);
      },
    };
  }
  return undefined;
};
