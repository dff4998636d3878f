/** What "Lançar" asks before it books the money of a bank line as new. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { Context } from "../../../core/context.ts";
import { Asked, type Recogniser, type SameMoney } from "./asked.ts";
import { bookedForOther, inSum, takenBack, typedAlready, waitingForLine } from "./booked.ts";
import { ofBankBoletos, ofBatch, ofBoletos, ofBroughtDebts, ofCards, ofCardsLessRefunds } from "./collected.ts";
import { betweenAccounts, cashOfDrawer, cashOfSafe, invested, withNamedAccount } from "./moved.ts";
import {
  anybodysDebt,
  billWithInterest,
  billWithReturned,
  familysDebt,
  familysSum,
  lessOtherWay,
  otherAmount,
  ownSale,
  ownSum,
  ownTitle,
} from "./owed.ts";
import { inVain, ofLetter, paidTwice, theOtherWay, thereAndBack } from "./wentBack.ts";

/** What a line may be, the likeliest first: the first that recognises it asks. */
const recognisers: readonly Recogniser[] = [
  typedAlready,
  inSum,
  takenBack,
  inVain,
  invested,
  ofBatch,
  ownTitle,
  ownSale,
  ownSum,
  waitingForLine,
  billWithReturned,
  billWithInterest,
  cashOfDrawer,
  cashOfSafe,
  thereAndBack,
  ofBoletos,
  ofBankBoletos,
  ofCardsLessRefunds,
  ofCards,
  lessOtherWay,
  bookedForOther,
  familysDebt,
  familysSum,
  otherAmount,
  paidTwice,
  ofLetter,
  theOtherWay,
  betweenAccounts,
  withNamedAccount,
  anybodysDebt,
  ofBroughtDebts,
];

/** Money that is there or owed already, and that the line may be. */
export function sameMoney(context: Context, line: ExtratoLancamentoJson, pessoaId?: string): SameMoney | undefined {
  const asked = new Asked(context, line, pessoaId);
  for (const recognise of recognisers) {
    const same = recognise(asked);
    if (same) return same;
  }
  return undefined;
}
