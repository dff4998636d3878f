/** Lets one drawn company live, and reads its bank's files now and then. */
import { Dice } from "../../core/samples/dice.ts";
import type { Choice } from "../story.ts";
import { openTown } from "../town.ts";
import { Company } from "./company.ts";
import { outcomes, readLines, type Read } from "./reading.ts";

const DAYS = 70;

/** What is right at first. */
export const fine: readonly string[] = [outcomes[0], outcomes[2], outcomes[4]];

/** The same company for the same number. */
function choiceOf(seed: number): Choice {
  const dice = new Dice(seed * 2_654_435_761);
  return { number: (least, most) => dice.between(least, most), one: (list) => dice.pick(list) };
}

/** A line of the company with this number; `place`: the how many-th that was read. */
export interface Played extends Read {
  seed: number;
  place: number;
}

export async function play(seed: number, lasting = DAYS): Promise<Played[]> {
  const town = await openTown();
  try {
    const choice = choiceOf(seed);
    const company = new Company(town, choice, choiceOf(seed + 0.5));
    const every = choice.one([7, 14, 30]);
    const read: Read[] = [];
    let told = 0;
    let days = 0;
    await company.live(lasting, async () => {
      if (++days % every) return;
      read.push(...(await readLines(company, company.lines.slice(told))));
      told = company.lines.length;
    });
    return read.map((one, place) => ({ ...one, seed, place }));
  } finally {
    town.close();
  }
}
