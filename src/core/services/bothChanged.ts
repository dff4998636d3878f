/** Merges changes that two people made to one record at the same time, part by part. */

type Members = Record<string, unknown>;
type Rows = (Members & { id: string })[];

const isObject = (value: unknown): value is Members => typeof value === "object" && value !== null;
/** Missing, blank and empty values are all the same to a user. */
const isBlank = (value: unknown): boolean => (isObject(value) ? Object.values(value).every(isBlank) : !value);
export const isRows = (value: unknown): value is Rows =>
  Array.isArray(value) && value.every((row) => isObject(row) && row.id);

const isUnique = (values: unknown[]) => !values.some(isObject) && new Set(values).size === values.length;
/** The member by which rows without ids are told apart: the record that each names, such as `personId`. */
const keyOf = (lists: Members[][]): string | undefined =>
  Object.keys(lists.flat()[0] ?? {}).find(
    (name) => name.endsWith("Id") && lists.every((rows) => isUnique(rows.map((row) => row[name] || {}))),
  );

/** Whether a user sees no difference between two values. */
export function isAlike(one: unknown, other: unknown): boolean {
  if (one === other || (isBlank(one) && isBlank(other))) return true;
  if (!isObject(one) || !isObject(other) || Array.isArray(one) !== Array.isArray(other)) return false;
  return Object.keys({ ...one, ...other }).every((name) => isAlike(one[name], other[name]));
}

/** Called with the path of a conflict; `isList`: that of a whole list, whose rows can't be told apart. */
type OnBoth = (path: string[], isList?: boolean) => void;

/** Merges two versions (three-way merge). In each conflict `mine` wins. */
export function joinChanges<T>(
  before: unknown,
  mine: T,
  theirs: T,
  onBoth: OnBoth = () => undefined,
  path: string[] = [],
): T {
  if (isAlike(mine, theirs) || isAlike(theirs, before)) return mine;
  if (isAlike(mine, before)) return theirs;
  const [own, other] = [mine ?? [], theirs ?? []];
  if (isRows(own) && isRows(other)) return joinRows(isRows(before) ? before : [], own, other, onBoth, path) as T;
  if (Array.isArray(own) && Array.isArray(other)) {
    const joined = joinLists(Array.isArray(before) ? before : [], own, other, onBoth, path);
    if (!joined) onBoth(path, true);
    return (joined ?? mine) as T;
  }
  if (!isObject(mine) || !isObject(theirs)) {
    onBoth(path);
    return mine;
  }
  const known = isObject(before) ? before : {};
  const names = Object.keys({ ...theirs, ...mine });
  return Object.fromEntries(
    names.map((name) => [
      name,
      joinChanges(known[name], (mine as Members)[name], (theirs as Members)[name], onBoth, [...path, name]),
    ]),
  ) as T;
}

/** Merges lists whose entries have no ids. Nothing if these can't be told apart. */
function joinLists(
  before: unknown[],
  mine: unknown[],
  theirs: unknown[],
  onBoth: OnBoth,
  path: string[],
): unknown[] | undefined {
  const lists = [before, mine, theirs];
  if (lists.every(isUnique)) {
    const rowsOf = (values: unknown[]) => values.map((value) => ({ id: `=${value}`, value }));
    return joinRows(rowsOf(before), rowsOf(mine), rowsOf(theirs), onBoth, path).map(({ value }) => value);
  }
  if (!lists.flat().every((row) => isObject(row) && !row.id)) return undefined;
  const key = keyOf(lists as Members[][]);
  if (key) {
    const rowsOf = (rows: unknown[]) => (rows as Members[]).map((row) => ({ ...row, id: `=${row[key]}` }));
    return joinRows(rowsOf(before), rowsOf(mine), rowsOf(theirs), onBoth, path).map(({ id: _, ...row }) => row);
  }
  // Who changed other rows than the colleague, or added some, left the rest in its place.
  const isApart = before.every(
    (row, place) => place in mine && place in theirs && (isAlike(row, mine[place]) || isAlike(row, theirs[place])),
  );
  const added = theirs.slice(before.length).filter((row) => !mine.some((own) => isAlike(own, row)));
  return isApart
    ? [...mine.map((row, place) => (place in before && isAlike(row, before[place]) ? theirs[place] : row)), ...added]
    : undefined;
}

/** Whether existing rows were sorted differently. */
function isMoved(before: Rows, rows: Rows): boolean {
  const places = new Map(before.map(({ id }, place) => [id, place]));
  const now = rows.flatMap(({ id }) => places.get(id) ?? []);
  return now.some((place, index) => index > 0 && place < now[index - 1]!);
}

/** Pages number new rows themselves, so equal numbers may mean different rows; other ids are unique. */
const isOwnNumber = (id: string) => /^\d{1,6}$/.test(id);
/** The row was sent again after a lost answer: the stored one includes it, with additions by the server. */
const isSentAgain = (row: Members, stored: Members) =>
  Object.keys(row).every((name) => isBlank(row[name]) || isAlike(row[name], stored[name]));

function joinRows(before: Rows, mine: Rows, theirs: Rows, onBoth: OnBoth, path: string[]): Rows {
  const rowOf = (rows: Rows, id: string) => rows.find((row) => row.id === id);
  const kept = mine.flatMap((row) => {
    const [old, other] = [rowOf(before, row.id), rowOf(theirs, row.id)];
    if (old && other) return [joinChanges<Rows[number]>(old, row, other, onBoth, path)];
    if (old && isAlike(row, old)) return [];
    if (old) onBoth(path);
    return [!old && other && isSentAgain(row, other) ? other : row];
  });
  if (isMoved(before, theirs) && !isMoved(before, mine)) {
    const placeOf = ({ id }: Rows[number]) => {
      const place = rowOf(before, id) ? theirs.findIndex((row) => row.id === id) : -1;
      return place < 0 ? theirs.length : place;
    };
    kept.sort((a, b) => placeOf(a) - placeOf(b));
  }
  const added = theirs.flatMap((row) => {
    const old = rowOf(before, row.id);
    if (old && !rowOf(mine, row.id) && !isAlike(row, old)) onBoth(path);
    const own = rowOf(mine, row.id);
    if (old || (own && (isSentAgain(own, row) || !isOwnNumber(row.id)))) return [];
    return [row];
  });
  // Renumber: both users may have given a new row the same number.
  let last = Math.max(0, ...[...kept, ...added].map(({ id }) => Number(id) || 0));
  return [...kept.map((row) => (rowOf(added, row.id) ? { ...row, id: String(++last) } : row)), ...added];
}
