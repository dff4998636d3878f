/** Imports records from tables: valid lines are taken, the others are listed with their faults. */
import { settlePoints } from "../../src/core/fields/points.ts";
import {
  matchColumns,
  neededColumns,
  problemText,
  readLines,
  type TableColumn,
  type TableLine,
} from "../../src/core/fields/table.ts";
import { parseCsvText } from "../../src/core/format/csv.ts";
import { makeMutex } from "../../src/core/mutex.ts";
import type { Context } from "./context.ts";
import { invalid, Refusal } from "./errors.ts";
import { noteRest } from "./once.ts";
import { inPortions } from "./pieces.ts";
import { whileRunning } from "./starting.ts";

/** Reads the lines of a CSV text, whose first line has the headings. */
export function readTable<Row extends object>(
  text: string,
  columns: readonly TableColumn<Row>[],
  member = "fileString",
): TableLine<Row>[] {
  const [captions = [], ...rows] = parseCsvText(text);
  const found = matchColumns(captions, columns);
  const missing = neededColumns(columns, found).find((column) => !found.includes(column));
  if (missing || !found.some(Boolean)) {
    const wanted = missing ? `, e uma delas deve ser "${missing.caption}"` : "";
    throw invalid(`A primeira linha do arquivo precisa dizer o que há em cada coluna${wanted}.`, member);
  }
  return readLines(settlePoints(rows, found).rows, found);
}

export interface Taken<Row> {
  created: number;
  updated: number;
  /** Lines that changed nothing, as when a file is imported again. */
  unchanged: number;
  refused: { line: number; record: Row; message: string }[];
}

const onlyChecked = Symbol("checked");

/** Imports one record and answers the result, or adds to the problems; a refusal counts as a problem. */
type Take<Row> = (record: Row, problems: string[], line: number) => "created" | "updated" | "unchanged" | undefined;

/**
 * Imports a line in a transaction of its own: if it is refused, what it made on the way, such as a person, is rolled back.
 * `take` must keep no state about it.
 */
export const wholly =
  <Row>(context: Context, take: Take<Row>): Take<Row> =>
  (record, problems, line) => {
    try {
      return context.transaction(() => {
        const result = take(record, problems, line);
        if (problems.length) throw onlyChecked;
        return result;
      });
    } catch (error) {
      if (error !== onlyChecked) throw error;
      return undefined;
    }
  };

const nothing = <Row>(): Taken<Row> => ({ created: 0, updated: 0, unchanged: 0, refused: [] });

function takeLine<Row extends object>(
  { line, record, problems: found }: TableLine<Row>,
  take: Take<Row>,
  taken: Taken<Row>,
): void {
  const problems = [...found];
  try {
    const result = take(record, problems, line);
    if (result && !problems.length) taken[result]++;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    problems.push(error.message.replace(/\.$/, ""));
  }
  if (problems.length) taken.refused.push({ line, record, message: problemText(problems) });
}

/** Imports each line by itself. With `validateOnly` all is rolled back. */
export function takeLines<Row extends object>(
  context: Context,
  lines: readonly TableLine<Row>[],
  take: Take<Row>,
  { validateOnly = false } = {},
): Taken<Row> {
  const taken = nothing<Row>();
  const work = () => lines.forEach((line) => takeLine(line, take, taken));
  if (validateOnly) context.rehearse(work);
  else context.transaction(work);
  return taken;
}

const oneFile = makeMutex(whileRunning(new Map()));

/**
 * Imports files of one kind in sequence for each company (mutex), so that each finds what the one before has made, such as
 * people or categories of the same name.
 */
export const oneByOne = <Result>({ orgId }: Context, kind: string, take: () => Promise<Result>): Promise<Result> =>
  oneFile(take, `${kind} ${orgId}`);

/**
 * As `takeLines`, for thousands of lines: other calls run in between. `take` must look up what it changes, so that a file
 * can be imported again after a stop. With `validateOnly` a line may not need what an earlier one made, since that is rolled
 * back in between.
 */
export async function takeManyLines<Row extends object>(
  context: Context,
  lines: readonly TableLine<Row>[],
  take: Take<Row>,
  { validateOnly = false } = {},
): Promise<Taken<Row>> {
  const taken = nothing<Row>();
  noteRest("again");
  await inPortions(
    lines,
    (line) => takeLine(line, take, taken),
    (turn) => (validateOnly ? context.rehearse(turn) : context.transaction(turn)),
  );
  return taken;
}
