/**
 * Sums on bank statements: the bank pays several receipts in one line, or one in several; and money that came and went back
 * has a line for each way. Nothing here is certain enough to be matched without a look at it.
 */
import type { SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { countText, formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { addCents, fromCents, type Cents } from "../../../../src/core/money/money.ts";
import { foldWords } from "../../../../src/core/format/text.ts";
import { GROUP_DAYS } from "../shared/statementLines.ts";
import { comingTo, mostOf } from "../shared/sums.ts";
import { fullyNamedIn, isNamedIn } from "./names.ts";
import type { OpenLine } from "./singles.ts";

/** A movement of the account that no line stands for yet; a receipt stands with its fee. */
export interface Piece {
  ids: readonly string[];
  amount: Cents;
  day: number;
  data: string;
  type: string;
  person: string;
  /** How the person is called. */
  name?: string;
  /** The document that moved it. */
  origin: string;
  text: string;
  /** The movement that has taken it back, or that it takes back. */
  counter?: string;
  /** It takes back another one. */
  isBack: boolean;
  /** The part of the amount that is the fee. */
  fee: Cents;
}

interface Sum {
  pieces: readonly Piece[];
  day: number;
  amount: Cents;
}

const total = (list: readonly { amount: Cents }[]): Cents => addCents(list.map(({ amount }) => amount));
const isNear = (a: { day: number }, b: { day: number }) => Math.abs(a.day - b.day) <= GROUP_DAYS;

/** How far movements are from a line: those of whom it names come first, and then the nearest. */
const distance = (line: OpenLine, own: readonly Piece[]): number =>
  Math.abs(line.day - own[0]!.day) + (own.some(({ name }) => isNamedIn(line.text, name)) ? 0 : 1000);

/** What one line may stand for: all movements of a day in one direction, those of one payment type, of one person, of both, or of one document. */
function sumsOf(pieces: readonly Piece[]): Map<Cents, Sum[]> {
  const sums = new Map<string, Sum>();
  const keys: ((piece: Piece) => string | undefined)[] = [
    () => "",
    ({ type }) => type,
    ({ person }) => person || undefined,
    ({ type, person }) => person && `${type} ${person}`,
    ({ origin }) => origin || undefined,
  ];
  for (const day of Map.groupBy(pieces, (piece) => `${piece.day} ${piece.amount > 0}`).values())
    for (const key of keys)
      for (const [name, own] of Map.groupBy(day, key)) {
        const ids = own.flatMap((piece) => piece.ids);
        if (name !== undefined && ids.length > 1)
          sums.set(ids.join(), { pieces: own, day: own[0].day, amount: total(own) });
      }
  // A receipt with its fee is a sum of its own.
  for (const piece of pieces)
    if (piece.ids.length > 1) sums.set(piece.ids.join(), { pieces: [piece], day: piece.day, amount: piece.amount });
  return Map.groupBy(sums.values(), ({ amount }) => amount);
}

const confidenceOf = (apart: number, count: number) => (count > 1 ? 0.5 : Math.round(90 - apart * 3) / 100);

function textOf(pieces: readonly Piece[]): string {
  // Many have paid the same on that day: whose payments these are tells whether the sender may have paid for them.
  const isOfSeveral = new Set(pieces.map(({ name }) => name || "")).size > 1;
  const texts = pieces.map(({ text, name, amount }) => {
    const money = formataDinheiro(fromCents(Math.abs(amount)));
    return `${text} (${isOfSeveral && name ? `${name}, ` : ""}${money})`;
  });
  return pieces.length === 1 ? texts[0] : `${countText(pieces.length, "movimento", "movimentos")}: ${texts.join("; ")}`;
}

const proposal = (line: OpenLine, pieces: readonly Piece[], confianca: number): SugestaoJson => ({
  lancamentoId: line.id,
  confianca,
  movimentoCaixaId: pieces.length === 1 && pieces[0].ids.length === 1 ? pieces[0].ids[0] : "",
  movimentoCaixaIds: pieces.flatMap(({ ids }) => ids),
  descricao: textOf(pieces).slice(0, 400),
  data: pieces[0].data,
  valor: fromCents(total(pieces)),
});

/** Lines that are matched together, or not at all: each proposal names the others. */
const together = (group: readonly SugestaoJson[]): SugestaoJson[] =>
  group.map((own) => ({
    ...own,
    juntos: group
      .filter((other) => other !== own)
      .map(({ lancamentoId, movimentoCaixaIds }) => ({ lancamentoId, movimentoCaixaIds })),
  }));

/**
 * Receipts that came in one transfer, such as those of several condominiums from who manages them. What has a line of its own amount is no part
 * of it.
 */
export function receiptsIn(line: OpenLine, lines: readonly OpenLine[], pieces: readonly Piece[]): SugestaoJson[] {
  const told = new Set(lines.map(({ amount }) => amount));
  const free = pieces
    .filter((piece) => piece.amount > 0 && isNear(piece, line) && !told.has(piece.amount))
    .toSorted((one, other) => distance(line, [one]) - distance(line, [other]));
  const isStanding = ({ counter }: Piece) => !counter;
  // Some of them may have been given back since.
  const found = [free.filter(isStanding), free]
    .map((own) => comingTo(line.amount, own, ({ amount }) => amount))
    .find((own) => own && own.length > 1 && own.some(isStanding));
  return line.amount > 0 && found ? [proposal(line, found, 0.5)] : [];
}

/** All sums that lines may stand for, the likeliest first. What belongs together stands in one list. */
export function groupsFor(lines: readonly OpenLine[], pieces: readonly Piece[]): SugestaoJson[][] {
  const standing = pieces.filter(({ counter }) => !counter);
  const sums = sumsOf(standing);
  const several = lines.flatMap((line) => {
    const fitting = (sums.get(line.amount) ?? []).filter((sum) => isNear(sum, line));
    return fitting.map((sum) => [
      proposal(line, sum.pieces, confidenceOf(Math.abs(sum.day - line.day), fitting.length)),
    ]);
  });
  const parts = [...Map.groupBy(lines, ({ day, text }) => `${day} ${foldWords(text)}`).values()]
    .filter((own) => own.length > 1)
    .flatMap((own) => {
      const fitting = standing.filter((piece) => piece.amount === total(own) && isNear(piece, own[0]));
      return fitting.map((piece) =>
        own.map((line) => proposal(line, [piece], confidenceOf(Math.abs(piece.day - line.day), fitting.length))),
      );
    });
  return [...several, ...parts, ...inParts(lines, standing), ...bothWays(lines, pieces)]
    .map(together)
    .toSorted(([a], [b]) => b.confianca! - a.confianca!);
}

/** Payments that their senders have made in parts, by lines of some days. */
function inParts(lines: readonly OpenLine[], pieces: readonly Piece[]): SugestaoJson[][] {
  const named = fullyNamedIn(
    lines.map(({ text }) => text),
    pieces.map(({ name = "" }) => name),
  );
  const linesOf = new Map<string, OpenLine[]>();
  lines.forEach((line, place) => {
    for (const name of named[place]!) linesOf.set(name, [...(linesOf.get(name) ?? []), line]);
  });
  const amountOf = ({ amount }: { amount: Cents }) => Math.abs(amount);
  const gone = Map.groupBy(
    lines.filter(({ amount }) => amount < 0),
    ({ day }) => day,
  );
  return pieces.flatMap((piece) => {
    const near = (line: OpenLine) => isNear(line, piece) && line.amount > 0 === piece.amount > 0;
    // What was paid to nobody in particular has left on one day.
    const found =
      piece.name || piece.amount > 0
        ? comingTo(amountOf(piece), (linesOf.get(piece.name ?? "") ?? []).filter(near), amountOf)
        : [...gone.values()]
            .filter(([one]) => near(one))
            .map((day) => mostOf(-piece.amount, day, amountOf))
            .find((own) => own.length > 1);
    return found && found.length > 1 ? [found.map((line) => proposal(line, [piece], 0.5))] : [];
  });
}

/** How the bank may tell of some payments: with their fees, with lines for them, or without a fee that it keeps when the money goes back. */
const waysToTell = (pieces: readonly Piece[]): (readonly Piece[])[] => {
  const isCharged = pieces.some(({ fee }) => fee);
  const alone = pieces.map((piece): Piece => ({
    ...piece,
    ids: piece.ids.slice(0, 1),
    amount: piece.amount - piece.fee,
  }));
  const fees = pieces.flatMap((piece) => (piece.fee ? { ...piece, ids: piece.ids.slice(1), amount: piece.fee } : []));
  const isKept = pieces.every(({ isBack }) => isBack);
  return [pieces, ...(isCharged ? [[...alone, ...fees], ...(isKept ? [alone] : [])] : [])];
};

type Told = readonly [line: OpenLine, pieces: readonly Piece[]];

/** Open lines, of which each stands for something once. */
class FreeLines {
  readonly #taken = new Set<OpenLine>();
  readonly #byAmount: Map<Cents, readonly OpenLine[]>;

  constructor(lines: readonly OpenLine[]) {
    this.#byAmount = Map.groupBy(lines, ({ amount }) => amount);
  }

  /** The line for all of these pieces together. Many pay the same amount: one that names their person comes first, and then the nearest. */
  lineFor(own: readonly Piece[], others: readonly OpenLine[] = []): OpenLine | undefined {
    return (this.#byAmount.get(total(own)) ?? [])
      .filter((line) => !this.#taken.has(line) && !others.includes(line) && own.every((piece) => isNear(line, piece)))
      .toSorted((a, b) => distance(a, own) - distance(b, own))[0];
  }

  /** A line for each of these pieces, or one for all. */
  linesFor(own: readonly Piece[]): Told[] {
    const each: Told[] = [];
    for (const piece of own) {
      const line = this.lineFor(
        [piece],
        each.map(([other]) => other),
      );
      if (line) each.push([line, [piece]]);
    }
    if (each.length === own.length) return each;
    const whole = this.lineFor(own);
    return whole ? [[whole, own]] : [];
  }

  /** How the bank has told of these pieces. Where something else was entered instead of what went back, it tells only the difference. */
  toldOf(side: readonly Piece[], instead: readonly (readonly Piece[])[]): Told[] {
    for (const way of waysToTell(side)) {
      const found = this.linesFor(way);
      if (found.length) return found;
    }
    if (!side.every(({ isBack }) => isBack)) return [];
    for (const others of instead) {
      const changed = [...side, ...others];
      const line = others.length ? this.lineFor(changed) : undefined;
      if (line) return [[line, changed]];
    }
    return [];
  }

  take(told: readonly Told[]): void {
    for (const [line] of told) this.#taken.add(line);
  }

  giveBack(told: readonly Told[]): void {
    for (const [line] of told) this.#taken.delete(line);
  }
}

/** What was taken back, alone and in sums. Of equal amounts, each finds its own lines before others do. */
function undoneIn(pieces: readonly Piece[], byId: ReadonlyMap<string, Piece>, free: FreeLines): (readonly Piece[])[] {
  const isUndone = ({ counter }: Piece) => counter !== undefined && byId.has(counter);
  const apart = (piece: Piece): number => {
    const line = free.lineFor([piece]);
    return line ? Math.abs(line.day - piece.day) : GROUP_DAYS + 1;
  };
  const bothApart = new Map(
    pieces.filter(isUndone).map((piece) => [piece, apart(piece) + apart(byId.get(piece.counter!)!)]),
  );
  const undone = [...bothApart.keys()].toSorted((a, b) => bothApart.get(a)! - bothApart.get(b)!);
  // Of what came in one line, a part may have gone back.
  const came = pieces.filter((piece) => !piece.counter || (isUndone(piece) && !piece.isBack));
  const several = [undone, came]
    .flatMap((own) => [...sumsOf(own).values()].flat())
    .flatMap((sum) => (sum.pieces.some(isUndone) ? [sum.pieces] : []));
  return [...undone.map((piece) => [piece]), ...several];
}

/** Movements that were taken back, and what took them back, if the bank has lines for each way: one for each movement, or one for several. */
function bothWays(lines: readonly OpenLine[], pieces: readonly Piece[]): SugestaoJson[][] {
  const byId = new Map(pieces.flatMap((piece) => piece.ids.map((id) => [id, piece] as const)));
  const countersOf = (own: readonly Piece[]) => own.flatMap(({ counter = "" }) => byId.get(counter) ?? []);
  const free = new FreeLines(lines);
  const done = new Set<Piece>();
  return undoneIn(pieces, byId, free).flatMap((own) => {
    const sides = [own, countersOf(own)];
    if (sides.flat().some((piece) => done.has(piece))) return [];
    const told: Told[] = [];
    for (const side of sides) {
      const known = new Set([...done, ...sides.flat(), ...told.flatMap(([, stood]) => stood)]);
      // Another amount for the same document, or what the customer owes in another one, such as the fee for a cancelled booking.
      const instead = (["origin", "person"] as const).flatMap((key) => {
        const others = pieces.filter((piece) => !known.has(piece) && piece[key] && piece[key] === own[0]![key]);
        const undone = others.filter(({ counter, isBack }) => counter && !isBack);
        return [others.filter(({ counter }) => !counter), ...undone.map((one) => [one])];
      });
      const way = free.toldOf(side, instead);
      if (!way.length) {
        free.giveBack(told);
        return [];
      }
      free.take(way);
      told.push(...way);
      // That may have gone back since, too.
      const entered = instead.flat().filter((piece) => way.some(([, stood]) => stood.includes(piece)));
      const back = countersOf([...new Set(entered)]);
      if (back.length) sides.push(back);
    }
    for (const piece of [...sides.flat(), ...told.flatMap(([, stood]) => stood)]) done.add(piece);
    return [told.map(([line, stood]) => proposal(line, stood, confidenceOf(Math.abs(line.day - stood[0]!.day), 1)))];
  });
}

/** The groups that can stand beside each other: each line, each movement and each title in one of them. */
export function choose(groups: readonly SugestaoJson[][]): SugestaoJson[] {
  const taken = new Set<string>();
  return groups.flatMap((group) => {
    const keys = group.flatMap(({ lancamentoId, movimentoCaixaId, contaId, movimentoCaixaIds = [] }) =>
      [lancamentoId, movimentoCaixaId, contaId, ...movimentoCaixaIds].flatMap((id) => id || []),
    );
    if (keys.some((key) => taken.has(key))) return [];
    for (const key of keys) taken.add(key);
    return group;
  });
}
