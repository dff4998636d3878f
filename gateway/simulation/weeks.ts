/** Random weeks: people take steps in any order, and every evening everything has to be true. */
import fc from "fast-check";
import { isTrap } from "./stories.ts";
import { allSteps, areaOf, NotNow, take, type Choice, type Step } from "./story.ts";
import { evening } from "./time.steps.ts";
import { openTown, type Town } from "./town.ts";

/** How many steps are drawn for a week. Of some there is nothing to choose from at their time. */
const WEEK = { minLength: 20, maxLength: 140 };
/** Some weeks end in another month. */
const BEGINNINGS = ["2027-02-01T08:00", "2027-02-26T08:00"];
/** Numbers from which a step draws its people, goods and amounts. */
const DRAWN = 9;
/** In one of so many steps the answers get lost. */
const LOST = 6;
/** In three of four weeks people do what each shop does daily, and what belongs to a few other areas: so it happens often, and meets. */
const DAILY = ["till", "time"];
const AREAS = { minLength: 1, maxLength: 5 };
/** Milliseconds for which a shorter story is looked for. */
const PATIENCE = 20_000;

/** Takes the numbers one by one. 0 stands for the first of a list, so that stories become simpler with it. */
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

interface Drawn {
  name: string;
  step: Step;
  numbers: number[];
}

function factsOf({ step, numbers }: Drawn, town: Town): unknown {
  try {
    const facts = step.draw(choiceOf(numbers.slice(1)), town);
    return isTrap(step, facts, town) ? undefined : facts;
  } catch (error) {
    if (error instanceof NotNow) return undefined;
    throw error;
  }
}

interface Played {
  /** The steps that could be taken. */
  taken: Drawn[];
  /** Their names, and why the system refused some. */
  names: string[];
  fault?: string;
}

async function play(steps: readonly Drawn[], beginning: string): Promise<Played> {
  const town = await openTown(beginning);
  const played: Played = { taken: [], names: [] };
  try {
    for (const one of [...steps, { name: "evening", step: evening as Step, numbers: [0, 0] }]) {
      const facts = factsOf(one, town);
      if (facts === undefined) continue;
      played.taken.push(one);
      town.losesAnswers = one.numbers[0]! % LOST === LOST - 1;
      const refusal = await take(town, one.step, facts);
      town.losesAnswers = false;
      played.names.push(refusal ? `${one.name}, refused: ${refusal.replace(/\d+/g, "…")}` : one.name);
    }
  } catch (error) {
    played.fault = (error as Error).message;
  } finally {
    town.close();
  }
  return played;
}

/** Leaves out steps, and then takes simpler ones, as long as the story still goes wrong. */
async function shortest(first: Played, beginning: string): Promise<string> {
  const until = performance.now() + PATIENCE;
  let best = first;
  const isAsWrong = async (steps: readonly Drawn[]) => {
    if (performance.now() > until) return false;
    const played = await play(steps, beginning);
    if (played.fault) best = played;
    return Boolean(played.fault);
  };
  for (let size = best.taken.length >> 1; size; size = size > 1 ? size >> 1 : 0)
    for (let end = best.taken.length; end > 0; end -= size)
      await isAsWrong(best.taken.toSpliced(Math.max(0, end - size), size));
  for (let place = 0; place < best.taken.length; place++)
    for (let number = 0; number < DRAWN; number++) {
      const one = best.taken[place];
      if (one?.numbers[number])
        await isAsWrong(best.taken.with(place, { ...one, numbers: one.numbers.with(number, 0) }));
    }
  for (let end = best.taken.length; end > 0; end--) await isAsWrong(best.taken.toSpliced(end - 1, 1));
  return best.fault!;
}

export interface Week {
  /** The names of the steps that were taken. */
  taken: string[];
  /** The shortest story that goes wrong, if one does. */
  fault?: string;
}

/** The steps of a week, by their names: all of them, or those of some areas. */
async function stepsFor(seed: number): Promise<[string, Step][]> {
  const all = [...(await allSteps())];
  if (seed % 4 === 0) return all;
  const areas = [...new Set(all.map(([, one]) => areaOf.get(one)!))];
  const [some = []] = fc.sample(fc.subarray(areas, AREAS), { seed, numRuns: 1 });
  return all.filter(([, one]) => [...DAILY, ...some].includes(areaOf.get(one)!));
}

/** Plays the week of a seed, with all steps or some; if something is wrong in it, looks for the shortest story that shows it. */
export async function playWeek(seed: number, some?: readonly string[]): Promise<Week> {
  const numbers = fc.array(fc.nat(999), { minLength: DRAWN, maxLength: DRAWN });
  const known = some ? [...(await allSteps())].filter(([name]) => some.includes(name)) : await stepsFor(seed);
  const steps = known.map(([name, step]) => ({
    weight: step.weight,
    arbitrary: numbers.map((drawn): Drawn => ({ name, step, numbers: drawn })),
  }));
  const [week = []] = fc.sample(fc.array(fc.oneof(...steps), { ...WEEK, size: "max" }), { seed, numRuns: 1 });
  const beginning = BEGINNINGS[seed % BEGINNINGS.length]!;
  const played = await play(week, beginning);
  return { taken: played.names, ...(played.fault && { fault: await shortest(played, beginning) }) };
}
