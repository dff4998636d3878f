/** What "Lançar" asks before it books the money of a bank line as new. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { Context } from "../../../core/context.ts";
import { besideAdvance, besideCash, withAdvance } from "./advances.ts";
import { Asked, MOST, type Recogniser, type SameMoney } from "./asked.ts";
import { billWithReturned, otherBills, ownBills } from "./bills.ts";
import { bookedForOther, inSum, takenBack, typedAlready, waitingForLine, waitingWithMore } from "./booked.ts";
import { ofBoletos, ofBroughtDebts, ofPix } from "./collected.ts";
import { owedBy } from "./customers.ts";
import { betweenAccounts, cashOfDrawer, cashOfSafe, invested, ownCardsBill, withNamedAccount } from "./moved.ts";
import type { Said } from "./launching.ts";
import { ofCards, typedAsCard } from "./payouts.ts";
import { lessOtherWay } from "./setOff.ts";
import { inVain, keptInPart, ofLetter, paidAhead, paidTwice, theOtherWay, thereAndBack } from "./wentBack.ts";

/** What a line may be, the likeliest first: just this amount before a part of one, and whom the line names before others. */
interface Ranked {
  likely: readonly Recogniser[];
  /** What it hardly is, unless nothing likelier is known. */
  hardly: readonly Recogniser[];
}

/** What comes first in both directions. */
const certain: readonly Recogniser[] = [
  // Booked already, with just this amount.
  typedAlready,
  inSum,
  takenBack,
  // What the bank's own words say.
  inVain,
  invested,
  cashOfDrawer,
  cashOfSafe,
];

const incoming: Ranked = {
  likely: [
    ...certain,
    owedBy("named", "exactly"),
    // Less a fee, or together with something else.
    waitingForLine,
    ofBoletos,
    ofCards,
    waitingWithMore,
    ofPix,
    typedAsCard,
    lessOtherWay,
    // Gone before, or only moved.
    thereAndBack,
    keptInPart,
    theOtherWay,
    betweenAccounts,
    withNamedAccount,
    // A deposit of whom the line names, and then somebody else's money.
    owedBy("named", "halfOfAll"),
    bookedForOther,
    owedBy("family", "withOthers"),
    owedBy("family", "exactly"),
    withAdvance,
    owedBy("named", "about"),
    owedBy("cards", "about"),
    besideAdvance,
    owedBy("family", "aHalf"),
    owedBy("stranger", "withOthers"),
    owedBy("stranger", "exactly"),
    owedBy("nameless", "nearly"),
    owedBy("family", "aPart"),
    owedBy("stranger", "aHalf"),
    owedBy("usual", "about"),
  ],
  hardly: [paidTwice, paidAhead, owedBy("anybody", "exactly"), owedBy("nameless", "aPart"), ofBroughtDebts],
};

const outgoing: Ranked = {
  likely: [
    ...certain,
    ownCardsBill,
    // Owed, with just this amount, to whom the line names.
    billWithReturned,
    ownBills,
    // Together with something else.
    waitingForLine,
    ofCards,
    waitingWithMore,
    lessOtherWay,
    // Come before, or only moved.
    thereAndBack,
    keptInPart,
    ofLetter,
    theOtherWay,
    betweenAccounts,
    withNamedAccount,
    bookedForOther,
    // Whatever else is owed.
    besideCash,
    withAdvance,
    otherBills,
    besideAdvance,
  ],
  hardly: [],
};

/** What the line's money may be that is there or owed already, the likeliest first. */
export function sameMoney(context: Context, line: ExtratoLancamentoJson, said?: Partial<Said>): SameMoney[] {
  const asked = new Asked(context, line, said);
  const found: SameMoney[] = [];
  const { likely, hardly } = asked.isIncome ? incoming : outgoing;
  for (const recognise of [...likely, ...hardly]) {
    if (found.length >= MOST || (found.length && hardly.includes(recognise))) break;
    const isTold = (id?: string) => id && found.some(({ about }) => about.includes(id));
    found.push(...[recognise(asked) ?? []].flat().filter(({ about }) => !about.some(isTold)));
  }
  // Two payments that read alike are one possibility: either of them will do.
  const questions = found.map((same) => ({ ...same, question: same.question.replaceAll(/\s*\n\s*/g, " ") }));
  return Array.from(Map.groupBy(questions, ({ question }) => question).values(), ([first]) => first!).slice(0, MOST);
}
