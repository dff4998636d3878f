/** What people do (steps), and what must be true in the evening (sentences). Both are found by the names of their files. */
import { readdirSync } from "node:fs";
import { Refusal } from "../core/errors.ts";
import { reais } from "./paper.ts";
import type { Town } from "./town.ts";

/** Thrown where there is nothing to choose from: the step can't be taken now. */
export class NotNow extends Error {}

/** Draws people, goods and amounts for a step. */
export interface Choice {
  /** One of the list, by its place: "the second open sale" still means something when other steps are left out. */
  one: <T>(list: readonly T[]) => T;
  /** A whole number between both. */
  number: (least: number, most: number) => number;
}

export interface Step<Facts = unknown> {
  /**
   * Whether it records what has happened already, such as a payment or goods that came back: it must not be refused then.
   * Only wishes are.
   */
  hasHappened?: boolean;
  /** How often it is taken: 10 many times a day, 5 daily, 2 weekly, 1 monthly or less. */
  weight: number;
  /** Who does it with what: everything that `says` and `take` need. Throws `NotNow` if it can't be done. */
  draw: (choice: Choice, town: Town) => Facts;
  says: (facts: Facts, town: Town) => string;
  /** Makes the calls, and writes down on paper what people did. */
  take: (facts: Facts, town: Town) => Promise<void>;
}
export const step = <Facts>(one: Step<Facts>): Step<Facts> => one;

/** Holds an answer of the system against the paper. Texts and amounts are compared as they are read. */
type Compare = (about: string, expected: number | string, found: number | string) => void;

export interface Sentence {
  says: string;
  check: (town: Town, compare: Compare) => void | Promise<void>;
}
export const sentence = (says: string, check: Sentence["check"]): Sentence => ({ says, check });

export interface Fault {
  /** The name of the sentence. */
  name: string;
  text: string;
}

/** Something that is not true, or must not happen, with the story that led there. */
export class Trouble extends Error {
  constructor(town: Town, faults: readonly Fault[]) {
    super([...town.story, ...faults.map(({ name, text }) => `✗ ${name}: ${text}`)].join("\n"));
  }
}

/** In which area each step or sentence is: the name of its file. */
export const areaOf = new WeakMap<object, string>();

/** All steps or sentences, by their names: whatever files of that kind export. */
async function collect<T extends object>(kind: "steps" | "sentences"): Promise<Map<string, T>> {
  const all = new Map<string, T>();
  for (const file of readdirSync(import.meta.dirname)
    .filter((name) => name.endsWith(`.${kind}.ts`))
    .toSorted())
    for (const [name, one] of Object.entries((await import(`./${file}`)) as Record<string, T>)) {
      if (all.has(name)) throw new Error(`Two ${kind} are called ${name}.`);
      all.set(name, one);
      areaOf.set(one, file.split(".")[0]!);
    }
  return all;
}
export const allSteps = () => collect<Step>("steps");
export const allSentences = () => collect<Sentence>("sentences");

/** Takes a step; answers why the system refused it, or nothing. */
export async function take<Facts>(town: Town, one: Step<Facts>, facts: Facts): Promise<string> {
  town.story.push(one.says(facts, town));
  try {
    await one.take(facts, town);
    return "";
  } catch (error) {
    if (error instanceof Trouble) throw error;
    if (error instanceof NotNow) return "there was nothing to do";
    const isRefused = error instanceof Refusal;
    if (isRefused && one.hasHappened)
      throw new Trouble(town, [
        { name: "refused", text: `This has happened, and can't be entered: “${error.message}”` },
      ]);
    if (!isRefused) throw new Trouble(town, [{ name: "failed", text: String((error as Error).stack) }]);
    town.tell(`The system refuses: “${error.message}”`);
    return (error as Refusal).message;
  }
}

/** Asks whether every sentence is true, once all work that is due has been done. */
export async function faultsOf(town: Town): Promise<Fault[]> {
  await town.evening();
  const faults: Fault[] = [];
  for (const [name, { says, check }] of await allSentences())
    await check(town, (about, expected, found) => {
      if (expected === found) return;
      const [right, wrong] = [expected, found].map((one) => (typeof one === "number" ? reais(one) : one));
      faults.push({ name, text: `${says}.\n   ${about}: expected ${right}, found ${wrong}` });
    });
  return faults;
}
