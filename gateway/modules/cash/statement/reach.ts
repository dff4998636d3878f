/** How far around a bank line its money is sought. */
import { dayOf } from "../../../../src/core/money/days.ts";
import { percentOf, type Cents } from "../../../../src/core/money/money.ts";

const DAY = 86_400_000;

export const dayNumber = (moment = "") => Math.round(Date.parse(`${dayOf(moment)}T00:00:00Z`) / DAY);

/** Days around a line in which matches are proposed. A search by the user also finds earlier and later ones. */
export const NEAR = { movement: 5, title: 15 };

export const WIDE = { movement: 30, title: 400 };

/** Most days between a movement typed in another account and the bank's line. */
export const TWIN_DAYS = 3;

/** Two payments of one debt are rarely further apart. A month later it is the next one. */
export const AGAIN_DAYS = 20;

/** Card companies keep so much more than is known here, in percent: fees differ by card and contract, and few shops enter them all. */
export const MOST_KEPT = 8;

/** Whether so much has come of an amount that a fee explains the rest. */
export const isLessFee = (whole: Cents, come: Cents, most = MOST_KEPT): boolean =>
  come <= whole && whole - come <= percentOf(Math.abs(whole), most);
