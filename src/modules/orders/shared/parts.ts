/**
 * The parts of a block of an order, for two people who work in it at once: the shop corrects the acuity of the glasses
 * while the workshop enters its check. A save names what it changed, such as "pares.p1.conferencia.od"; pairs and
 * occurrences go by their id.
 */
import type { OticaJson } from "#schema/pedido/optics_pb.js";
import { memberOf } from "../../../core/format/text.ts";

type Part = Record<string, unknown>;

/** The values of one eye belong together: half of one prescription and half of another make a wrong lens. */
const isWhole = (name: string) => name === "od" || name === "oe";

const isPart = (value: unknown): value is Part => typeof value === "object" && value !== null && !Array.isArray(value);
const isRows = (value: unknown): value is Part[] => Array.isArray(value);
const rowOf = (rows: unknown, id: string) => (isRows(rows) ? rows.find((row) => row.id === id) : undefined);
const idsOf = (rows: unknown) => (isRows(rows) ? rows.map(({ id }) => String(id)) : []);

/** What holds nothing is the same to a user, whether it is missing, blank or empty. */
function isBlank(value: unknown): boolean {
  if (isRows(value)) return value.length === 0;
  return isPart(value) ? Object.values(value).every(isBlank) : !value;
}

function isSame(one: unknown, other: unknown): boolean {
  if (one === other || (isBlank(one) && isBlank(other))) return true;
  if (isRows(one) && isRows(other))
    return one.length === other.length && one.every((row, index) => isSame(row, other[index]));
  if (!isPart(one) || !isPart(other)) return false;
  return Object.keys({ ...one, ...other }).every((name) => isSame(one[name], other[name]));
}

/** The paths at which the two blocks differ. */
export function changedParts(before: object | undefined | null, after: object | undefined | null): string[] {
  const compare = (one: unknown, other: unknown, path: string[]): string[] => {
    if (isSame(one, other)) return [];
    const here = [path.join(".")];
    if (path.length && isWhole(path.at(-1)!)) return here;
    if (isRows(one) || isRows(other)) {
      return [...new Set([...idsOf(one), ...idsOf(other)])].flatMap((id) => {
        const [old, now] = [rowOf(one, id), rowOf(other, id)];
        return old && now ? compare(old, now, [...path, id]) : [[...path, id].join(".")];
      });
    }
    const parts = [one ?? {}, other ?? {}];
    if (!parts.every(isPart)) return here;
    const [old, now] = parts as [Part, Part];
    return Object.keys({ ...old, ...now }).flatMap((name) => compare(old[name], now[name], [...path, name]));
  };
  return compare(before ?? {}, after ?? {}, []);
}

/** A part was changed inside a pair that somebody has taken out meanwhile. */
export class PartGone extends Error {}

/** Programs may name a list as a whole: its rows bring what they change, and those that it does not name stay. */
function mergeRows(rows: unknown, sent: Part[]): Part[] {
  const stored = isRows(rows) ? rows : [];
  const known = new Set(idsOf(stored));
  return [
    ...stored.map((row) => ({ ...row, ...rowOf(sent, String(row.id)) })),
    ...sent.filter(({ id }) => !known.has(String(id))),
  ];
}

function withPart(target: unknown, source: unknown, path: readonly string[]): unknown {
  const [name, ...rest] = path as [string, ...string[]];
  if (isRows(target) || isRows(source)) {
    const rows = isRows(target) ? target : [];
    const [old, sent] = [rowOf(rows, name), rowOf(source, name)];
    if (!rest.length) {
      if (!sent) return rows.filter((row) => row !== old);
      return old ? rows.map((row) => (row === old ? sent : row)) : [...rows, sent];
    }
    if (!old) throw new PartGone();
    const next = withPart(old, sent, rest);
    return rows.map((row) => (row === old ? next : row));
  }
  const [old, sent] = [isPart(target) ? target : {}, isPart(source) ? source : {}];
  const member = memberOf(name);
  const value = sent[member];
  if (rest.length) return { ...old, [member]: withPart(old[member], value, rest) };
  return { ...old, [member]: isRows(value) ? mergeRows(old[member], value) : value };
}

/** The target with the source's values at these paths. With `onGone`, what belonged to a pair that is gone is left out. */
export function withParts<Block extends object = OticaJson>(
  target: Block | undefined | null,
  source: Block | undefined | null,
  paths: readonly string[],
  onGone?: () => void,
): Block {
  return paths.reduce<Block>(
    (result, path) => {
      try {
        return withPart(result, source ?? {}, path.split(".")) as Block;
      } catch (failure) {
        if (!onGone || !(failure instanceof PartGone)) throw failure;
        onGone();
        return result;
      }
    },
    target ?? ({} as Block),
  );
}
