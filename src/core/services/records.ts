import { toRaw } from "vue";

// Registers differ in their members; a service that knows its record's type names it.
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type AnyRecord = Record<string, any>;

export type CloneStrategy = "deep" | "shallow";

const isPlain = (value: unknown): value is AnyRecord => {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
};

/** A deep copy of plain data. Files and other objects of a class are shared, not copied. */
export function cloneDeep<T>(value: T): T {
  const raw = toRaw(value);
  if (Array.isArray(raw)) return raw.map(cloneDeep) as T;
  if (raw instanceof Date) return new Date(raw) as T;
  if (!isPlain(raw)) return raw;
  const copy: AnyRecord = {};
  for (const name of Object.keys(raw)) copy[name] = cloneDeep(raw[name]);
  return copy as T;
}

export const cloneRecord = <T extends object>(record: T, strategy: CloneStrategy): T =>
  strategy === "shallow" ? { ...toRaw(record) } : cloneDeep(record);

/** Whether a member holds nothing; 0 and false are values. */
export const isEmpty = (value: unknown): boolean =>
  value == null || value === "" || (Array.isArray(value) && value.length === 0);

/** Whether two records are equal to a user: missing, null, empty text and empty list are the same. */
export function isSameData(one: unknown, other: unknown): boolean {
  const [a, b] = [toRaw(one), toRaw(other)];
  if (Object.is(a, b) || (isEmpty(a) && isEmpty(b))) return true;
  if (a instanceof Date && b instanceof Date) return a.getTime() === b.getTime();
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((entry, index) => isSameData(entry, b[index]));
  }
  if (!isPlain(a) || !isPlain(b)) return false;
  return Object.keys({ ...a, ...b }).every((name) => isSameData(a[name], b[name]));
}

/** The members in which two records differ. */
export const changedMembers = (one: object, other: object): string[] =>
  Object.keys({ ...other, ...one }).filter((name) => !isSameData((one as AnyRecord)[name], (other as AnyRecord)[name]));

/** Applies the changes made to a record to a newer state of it, part by part. Lists are taken whole. */
export function rebase<T>(mine: T, before: unknown, newer: T): T {
  const [own, old, other] = [toRaw(mine), toRaw(before), toRaw(newer)];
  if (isSameData(own, old)) return other;
  if (!isPlain(own) || !isPlain(other)) return own;
  const known = isPlain(old) ? old : {};
  return Object.fromEntries(
    Object.keys({ ...other, ...own }).map((name) => [name, rebase(own[name], known[name], other[name])]),
  ) as T;
}

/** The member at a dotted path, or nothing. */
export const readPath = (record: unknown, path: string): unknown =>
  path.split(".").reduce<unknown>((value, name) => (value as AnyRecord | null | undefined)?.[name], record);

/** Sets the member at a dotted path; missing members on the way become objects. */
export function writePath(record: AnyRecord, path: string, value: unknown): void {
  const names = path.split(".");
  const last = names.pop()!;
  const owner = names.reduce((object, name) => (object[name] ??= {}), record);
  owner[last] = value;
}

export const idOf = (record: unknown): string | undefined =>
  (record as { id?: string } | null | undefined)?.id || undefined;

export const positionOf = (list: object[], id: string | undefined): number =>
  id === undefined ? -1 : toRaw(list).findIndex((row) => idOf(row) === id);

/** A random UUID. `crypto.randomUUID` exists only on secure addresses, but a shop may serve the system in its own network. */
export function newUuid(): string {
  const digits = [...crypto.getRandomValues(new Uint8Array(16))]
    .map((byte) => byte.toString(16).padStart(2, "0"))
    .join("");
  return digits.replace(/^(.{8})(.{4}).(.{3}).(.{3})/, "$1-$2-4$3-a$4-");
}

/** Id for a new nested row: the next unused number. */
export function nextLocalId(list: object[]): string {
  const used = new Set(toRaw(list).map(idOf));
  let number = list.length + 1;
  while (used.has(String(number))) number++;
  return String(number);
}

/** Fills in what a record lacks from a model, in place, and in its parts too. */
export function complete<T extends object>(target: T, model: T): T {
  for (const [name, value] of Object.entries(model) as [keyof T, unknown][]) {
    if (target[name] == null) target[name] = value as T[keyof T];
    else if (typeof value === "object" && value && !Array.isArray(value)) complete(target[name] as object, value);
  }
  return target;
}
