/** Lengths and bounds that the schema sets for texts and numbers. */
import { ScalarType, type DescField, type DescMessage } from "@bufbuild/protobuf";
import { limits, read_only } from "#schema/api/options_pb.js";
import { captionOf } from "./captions.ts";
import { invalid } from "./errors.ts";
import { isObject, type Json, type JsonObject } from "./protoJson.ts";
import { optionOf } from "./options.ts";

/** Longest text where the schema says nothing. */
const MAX_TEXT = 1_000_000;

/** Most entries of a list that strangers send, where the schema says nothing. */
const MAX_ITEMS = 1000;

interface Largest {
  /** Most rows, such as the lines of a document. */
  rows: number;
  /** Most ids, codes and the like. */
  named: number;
}

/** By who calls: customers, accountants and other strangers, users who ask, and users who change something, such as all chosen products. */
export const largestLists = {
  foreign: { rows: MAX_ITEMS, named: MAX_ITEMS },
  asking: { rows: 10_000, named: 10_000 },
  changing: { rows: 10_000, named: 250_000 },
} as const satisfies Record<string, Largest>;

/** Most members of all rows in one request: even an empty one is read with each of its members. An import of 10,000 people has half as many. */
const MAX_MEMBERS = 2_000_000;
/** A row costs as much as so many members before any of them is read. */
const OF_ROW = 10;

/** Longest id. Our own have 24 signs, and those of passkeys up to 1364. */
const MAX_ID = 1500;

const demandShort = (list: Json[], most: number, caption: string, name: string): void => {
  if (list.length > most) throw invalid(`O campo "${caption}" traz mais de ${most} itens.`, name);
};

const isId = ({ jsonName }: DescField) => /(^i|I)ds?$/.test(jsonName);

/**
 * Limits the length of lists and ids in any request, before it is processed: a few bytes for each entry cause look-ups and
 * prices, and everybody else would wait for them.
 */
export function checkLists(
  desc: DescMessage,
  message: JsonObject,
  largest: Largest,
  path = "",
  read = { members: 0 },
): void {
  const isForeign = largest === largestLists.foreign;
  for (const field of desc.fields) {
    // Pages send whole records, with what only the gateway writes.
    if (!isForeign && optionOf(field, read_only)) continue;
    const value = message[field.jsonName] ?? message[field.name];
    const name = path + field.jsonName;
    if (
      isId(field) &&
      (Array.isArray(value) ? value : [value]).some((id) => typeof id === "string" && id.length > MAX_ID)
    )
      throw invalid(`O campo "${captionOf(field)}" não tem um código válido.`, name);
    if (typeof value !== "object" || value === null || field.message?.typeName.startsWith("google.")) continue;
    // A user's filters are judged where they are read, and refused in words that tell him more.
    if (!isForeign && field.message?.typeName === "metadata.Filter") continue;
    const items = field.fieldKind === "message" ? [value] : Object.values(value);
    const most = optionOf(field, limits).maxItems || (field.message ? largest.rows : largest.named);
    if (field.fieldKind !== "message") demandShort(items as Json[], most, captionOf(field), name);
    if (!field.message) continue;
    // Each list may be short enough where rows have rows of their own.
    read.members += items.length * (OF_ROW + field.message.fields.length);
    if (read.members > MAX_MEMBERS) throw invalid("São linhas demais em uma chamada. Envie-as em partes.", name);
    for (const item of items) if (isObject(item)) checkLists(field.message, item, largest, `${name}.`, read);
  }
}

/** How many lines the schema allows a document. */
export const mostLines = (desc: DescMessage, member: string): number =>
  optionOf(
    desc.fields.find(({ jsonName }) => jsonName === member)!,
    limits,
  ).maxItems;

/** Refuses more lines than a document may have: each step reads and writes them all. */
export function demandFewLines(desc: DescMessage, member: string, lines: readonly unknown[]): void {
  const most = mostLines(desc, member);
  if (lines.length > most) throw invalid(`Um documento tem no máximo ${most} linhas. Continue em outro.`, member);
}

/** As `checkLists`, for bodies without a schema. */
export function checkPlainLists(body: JsonObject): void {
  for (const [name, value] of Object.entries(body)) if (Array.isArray(value)) demandShort(value, MAX_ITEMS, name, name);
}

/** Refuses values outside the limits, by default also in inner messages. `record` is the type of record that a request is for. */
export function checkLimits(
  desc: DescMessage,
  message: JsonObject,
  { path = "", deep = true, record }: { path?: string; deep?: boolean; record?: DescMessage } = {},
): void {
  for (const field of desc.fields) {
    const value = message[field.jsonName];
    const name = path + field.jsonName;
    if (field.message) {
      if (!deep || !value || field.message.typeName.startsWith("google.")) continue;
      const items = field.fieldKind === "message" ? [value] : Object.values(value);
      for (const item of items) checkLimits(field.message, item as JsonObject, { path: `${name}.` });
    } else if (typeof value === "string" || typeof value === "number") {
      const fault = faultOf(field, value);
      if (fault) throw invalid(`O campo "${captionOf(field, record)}" ${fault}.`, name);
    }
  }
}

/** Checks the limits only for what a change brings; stored values stay, so that an old record can still be corrected. */
export function checkChanges(desc: DescMessage, record: JsonObject, before: JsonObject = {}, path = ""): void {
  for (const field of desc.fields) {
    const [value, old] = [record[field.jsonName], before[field.jsonName]];
    if (value === undefined || value === null || value === old) continue;
    const name = path + field.jsonName;
    if (field.message) {
      if (field.message.typeName.startsWith("google.")) continue;
      if (field.fieldKind === "message") {
        checkChanges(field.message, value as JsonObject, old as JsonObject | undefined, `${name}.`);
        continue;
      }
      const known = new Map(
        Object.entries((old ?? {}) as JsonObject).map(([key, item]) => [
          (item as JsonObject).id || key,
          item as JsonObject,
        ]),
      );
      for (const [key, item] of Object.entries(value) as [string, JsonObject][]) {
        const stored = known.get(item.id || key);
        if (item !== stored) checkChanges(field.message, item, stored, `${name}.`);
      }
    } else if (typeof value === "string" || typeof value === "number") {
      const fault = faultOf(field, value);
      if (fault) throw invalid(`O campo "${captionOf(field)}" ${fault}.`, name);
    }
  }
}

const written = (limit: number) => limit.toLocaleString("pt-BR", { maximumFractionDigits: 6 });

function faultOf(field: DescField, value: string | number): string | undefined {
  const { minLength, maxLength, min, max } = optionOf(field, limits);
  if (field.scalar === ScalarType.STRING && typeof value === "string") {
    const length = value.trim().length;
    if (length < minLength)
      return length === 0 ? "precisa ser preenchido" : `deve ter pelo menos ${minLength} caracteres`;
    const most = maxLength || MAX_TEXT;
    if (value.length > most) return `passa do limite de ${most} caracteres`;
  }
  if (min !== undefined && Number(value) < min) return `deve ser no mínimo ${written(min)}`;
  if (max !== undefined && Number(value) > max) return `deve ser no máximo ${written(max)}`;
  return undefined;
}
