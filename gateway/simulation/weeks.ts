/** Random weeks: people take steps in any order, and every evening everything has to be true. */
import fc from "fast-check";
import { isTrap } from "./stories.ts";
import { allSteps, NotNow, take, type Choice, type Step } from "./story.ts";
import { openTown, type Town } from "./town.ts";

/** How many steps a week has at most. */
const LONGEST = 100;
/** Numbers from which a step draws its people, goods and amounts. */
const DRAWN = 9;

/** Milliseconds for which a shorter story is looked for. */
const PATIENCE = 40_000;
/** In one of so many steps the answers get lost. */
const LOST = 6;

/** Takes the numbers one by one. Small ones stand for the first of a list, so that stories become simpler as they shrink. */
function choiceOf(numbers: readonly number[]): Choice {
  let place = 0;
  const next = (sides: number) => numbers[place++ % numbers.length]! % sides;
  return {
    one: (list) => {
      if (!list.length) throw new NotNow();
      return list[next(list.length)]!;
    },
    number: (least, most) => least + next(most - least + 1),
  };
}

class Taken implements fc.AsyncCommand<Town, Town> {
  private readonly name: string;
  private readonly step: Step;
  private readonly numbers: readonly number[];
  private facts: unknown;
  /** Whether its answers get lost, so that its calls are sent again. */
  private readonly isSentAgain: boolean;

  constructor(name: string, step: Step, numbers: readonly number[]) {
    this.name = name;
    this.step = step;
    this.numbers = numbers.slice(1);
    this.isSentAgain = numbers[0]! % LOST === LOST - 1;
  }
  check(town: Readonly<Town>): boolean {
    try {
      this.facts = this.step.draw(choiceOf(this.numbers), town as Town);
      return !isTrap(this.step, this.facts, town as Town);
    } catch (error) {
      if (error instanceof NotNow) return false;
      throw error;
    }
  }
  async run(town: Town): Promise<void> {
    town.losesAnswers = this.isSentAgain;
    const isTaken = await take(town, this.step, this.facts);
    town.losesAnswers = false;
    town.taken.push(isTaken ? this.name : `${this.name} (refused)`);
  }
  toString(): string {
    return this.name;
  }
}

export interface Week {
  /** The names of the steps that were taken. */
  taken: string[];
  /** The shortest story that goes wrong, if one does. */
  fault?: string;
}

/** Plays the week of a seed; if something is wrong in it, looks for the shortest story that shows it. */
export async function playWeek(seed: number): Promise<Week> {
  const steps = [...(await allSteps())].map(([name, step]) => ({
    weight: step.weight,
    arbitrary: fc
      .array(fc.oneof({ withCrossShrink: true }, fc.constant(0), fc.noShrink(fc.nat(999))), {
        minLength: DRAWN,
        maxLength: DRAWN,
      })
      .map((numbers) => new Taken(name, step, numbers)),
  }));
  let taken: string[] | undefined;
  const play = async (commands: Iterable<fc.AsyncCommand<Town, Town>>) => {
    const town = await openTown();
    try {
      await fc.asyncModelRun(() => ({ model: town, real: town }), commands);
      taken ??= town.taken;
    } finally {
      town.close();
    }
  };
  const week = fc.commands([fc.oneof(...steps) as fc.Arbitrary<fc.AsyncCommand<Town, Town>>], {
    maxCommands: LONGEST,
    size: "max",
  });
  const result = await fc.check(fc.asyncProperty(week, play), {
    seed,
    numRuns: 1,
    unbiased: true,
    // The story is short enough by then.
    interruptAfterTimeLimit: PATIENCE,
  });
  return { taken: taken ?? [], ...(result.failed && { fault: (result.errorInstance as Error).message }) };
}
