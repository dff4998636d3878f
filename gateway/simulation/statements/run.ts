/**
 * Lets drawn companies read their bank's files, and counts what becomes of each line: `npm run statements`.
 *
 *   --companies 20  how many; without it 40
 *   --first 5000    the number of the first one
 *   --cores 2       how many processes
 *   --kinds         which kinds of lines fail most
 *   --kind boleto   tells the lines of such kinds that went wrong, each with its story
 *   --seed 17       tells those of this company; with `--line 12` only this one
 */
import { parseArgs } from "node:util";
import { dayText } from "../../../src/core/money/days.ts";
import { reais } from "../paper.ts";
import { playAll, work } from "../processes.ts";
import { fine, play, type Played } from "./play.ts";
import { outcomes, type Read } from "./reading.ts";

const [text, flag] = [{ type: "string" }, { type: "boolean" }] as const;
const { values } = parseArgs({
  options: { companies: text, first: text, cores: text, kinds: flag, seed: text, line: text, kind: text, worker: flag },
});

const sum = (all: readonly Read[]) => all.reduce((total, { line }) => total + Math.abs(line.cents), 0);
const table = (all: readonly Read[]) =>
  outcomes
    .map((outcome) => [outcome, all.filter((one) => one.outcome === outcome)] as const)
    .map(
      ([outcome, own]) =>
        `${((100 * sum(own)) / sum(all)).toFixed(2).padStart(6)} %  ${reais(sum(own)).padStart(16)}  ${String(own.length).padStart(6)}  ${outcome}`,
    )
    .join("\n");

function tellLines(all: readonly Played[]): void {
  for (const { seed, place, line, outcome, talk } of all) {
    const isWanted = values.line ? place === Number(values.line) : !fine.includes(outcome);
    if (!isWanted || !line.kind.includes(values.kind ?? "")) continue;
    const told = [`${line.story} [${line.kind}]`, ...talk.filter(Boolean), `→ ${outcome}`].join("\n   ");
    console.log(
      `--seed ${seed} --line ${place}: ${dayText(line.day)} ${line.text}  ${reais(line.cents)}\n   ${told}\n`,
    );
  }
}

function tellKinds(all: readonly Played[]): void {
  const kinds = [...Map.groupBy(all, ({ line }) => line.kind)].map(([kind, own]) => {
    const failed = own.filter(({ outcome }) => !fine.includes(outcome));
    return { kind, own, failed };
  });
  console.log("\nNot right at first, by kind of line:");
  for (const { kind, own, failed } of kinds.toSorted((one, other) => sum(other.failed) - sum(one.failed))) {
    console.log(
      `${reais(sum(failed)).padStart(16)}  ${String(failed.length).padStart(5)} of ${String(own.length).padEnd(5)} ${kind}`,
    );
    for (const [outcome, some] of Map.groupBy(failed, (one) => one.outcome))
      console.log(
        `${" ".repeat(26)}${some.length} ${outcome}, such as --seed ${[...new Set(some.map(({ seed }) => seed))].slice(0, 4).join(", ")}`,
      );
  }
}

async function lead(): Promise<void> {
  const numbers = {
    first: Number(values.seed ?? values.first ?? 1),
    count: values.seed ? 1 : Number(values.companies ?? 40),
    cores: values.cores,
  };
  const all: Played[] = [];
  await playAll<Played[]>(import.meta.filename, numbers, (played) => all.push(...played));
  all.sort((one, other) => one.seed - other.seed || one.place - other.place);
  if (values.seed ?? values.kind !== undefined) tellLines(all);
  console.log(table(all));
  if (values.kinds) tellKinds(all);
}

if (values.worker) work(play);
else await lead();
