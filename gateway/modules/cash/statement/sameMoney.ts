/** What "Lançar" asks before it books the money of a bank line as new. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { Context } from "../../../core/context.ts";
import { besideAdvance, besideCash, lessAdvances, withAdvance, withOther } from "./advances.ts";
import { Asked, MOST, type Recogniser, type SameMoney } from "./asked.ts";
import { ofAgreement } from "./agreements.ts";
import { billPaidTwice } from "./billPaidTwice.ts";
import { billLetOff, billWithReturned, otherBills, ownBills, paidOff, priceOfReturned } from "./bills.ts";
import {
  bookedForOther,
  inSum,
  inSumElsewhere,
  sentOtherwise,
  takenBack,
  typedAlready,
  waitingForLine,
} from "./booked.ts";
import { ofCashAndCheques, ofCheques, ofOwnCheques } from "./cheques.ts";
import { ofBoletos, ofBroughtDebts, ofFinanced, ofGateways, ofPix } from "./collected.ts";
import { inOtherCurrency } from "./currencies.ts";
import { ofCustomers, ofNamedCards } from "./customers.ts";
import { putRight } from "./enteredInstead.ts";
import { ofEndedSale } from "./endedSale.ts";
import { forgottenThen } from "./enteredLater.ts";
import { betweenAccounts, cashOfDrawer, cashOfSafe, invested, ownCardsBill, withNamedAccount } from "./moved.ts";
import { ofNicknamed } from "./nicknamed.ts";
import { inOthersInvoice } from "./othersInvoice.ts";
import { paidAtOnce } from "./paidAtOnce.ts";
import type { Said } from "./paying.ts";
import { ofCards, typedAsCard } from "./payouts.ts";
import { lessOtherWay } from "./setOff.ts";
import { ofSister, withSister } from "./sisters.ts";
import { typedAsCash } from "./typedAsCash.ts";
import {
  cashByBank,
  cashGoesBack,
  inVain,
  keptInPart,
  ofLetter,
  ofReturn,
  paidAhead,
  paidByTwo,
  paidTwice,
  passedOnInVain,
  theOtherWay,
  thereAndBack,
} from "./wentBack.ts";

/** What a line hardly is, unless nothing likelier is known. */
const HARDLY = 45;

/** What a line may be, with how doubtful it is: just this amount before a part of one, and whom the line names before others. */
type Weighed = readonly (readonly [doubt: number, recognise: Recogniser])[];

const always: Weighed = [
  // Booked already, with just this amount.
  [-10, putRight],
  [-9, typedAlready],
  [-8, inSum],
  [-7, takenBack],
  [-7, inSumElsewhere],
  [-7, forgottenThen],
  // What the bank's own words say.
  [-6, inVain],
  [-5, invested],
  [-4, cashOfDrawer],
  [-3, cashOfSafe],
  // Less a fee, or together with something else.
  [1, waitingForLine],
  [2, inOtherCurrency],
  [3, ofCards],
  [5, typedAsCash],
  [6, lessOtherWay],
  // Gone or come before, or only moved.
  [7, thereAndBack],
  [7, keptInPart],
  [8, theOtherWay],
  [8, betweenAccounts],
  [9, withSister],
  [9, withNamedAccount],
  [15, bookedForOther],
  [22, withAdvance],
  [27, besideAdvance],
  [HARDLY, ofSister],
];

const incoming: Weighed = [
  [-4, ofCashAndCheques],
  [0, ofCustomers],
  [0, ofAgreement],
  [1, priceOfReturned],
  [2, inOthersInvoice],
  [2, ofBoletos],
  [2, ofCheques],
  [2, ofGateways],
  [4, ofFinanced],
  [5, ofPix],
  [5, typedAsCard],
  [12, sentOtherwise],
  [26, ofNamedCards],
  [24, withOther],
  [HARDLY - 1, ofEndedSale],
  [HARDLY, paidTwice],
  [HARDLY, paidAhead],
  [HARDLY + 5, ofBroughtDebts],
  [HARDLY + 6, paidByTwo],
];

const outgoing: Weighed = [
  [0, ownCardsBill],
  // Owed, with just this amount, to whom the line names.
  [0, lessAdvances],
  [1, billWithReturned],
  [1, billLetOff],
  [1, ownBills],
  [1, paidAtOnce],
  [2, ofOwnCheques],
  [2, paidOff],
  [2, ofReturn],
  [2, ofNicknamed],
  [2, cashByBank],
  [8, cashGoesBack],
  [8, ofLetter],
  [9, passedOnInVain],
  [20, besideCash],
  [25, otherBills],
  [HARDLY, billPaidTwice],
];

/** What the line's money may be that is there or owed already, the likeliest first. */
export function sameMoney(context: Context, line: ExtratoLancamentoJson, said?: Partial<Said>): SameMoney[] {
  const asked = new Asked(context, line, said);
  const weighed = [...(asked.isIncome ? incoming : outgoing), ...always]
    .flatMap(([doubt, by]) => [by(asked) ?? []].flat().map((same) => ({ doubt, by, ...same })))
    .toSorted((one, other) => one.doubt - other.doubt);
  const found: typeof weighed = [];
  for (const same of weighed) {
    if (found.length >= MOST || (found.some(({ doubt }) => doubt < HARDLY) && same.doubt >= HARDLY)) break;
    // Two payments that read alike are one possibility: either of them will do.
    const question = same.question.replaceAll(/\s*\n\s*/g, " ");
    const isTold = (one: (typeof weighed)[number]) =>
      one.question === question || (one.by !== same.by && one.about.some((id) => id && same.about.includes(id)));
    if (!found.some(isTold)) found.push({ ...same, question });
  }
  return found;
}
