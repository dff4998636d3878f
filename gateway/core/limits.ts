/** Lengths and bounds that the schema sets for texts and numbers. */
import { ScalarType, type DescField, type DescMessage } from "@bufbuild/protobuf";
import { limits } from "#schema/api/options_pb.js";
import { captionOf } from "./captions.ts";
import { invalid } from "./errors.ts";
import { isObject, type Json, type JsonObject } from "./protoJson.ts";
import { optionOf } from "./options.ts";

/** Longest text where the schema says nothing. */
const MAX_TEXT = 1_000_000;

/** Most entries of a list that strangers send, where the schema says nothing. */
const MAX_ITEMS = 1000;

const demandShort = (list: Json[], most: number, caption: string, name: string): void => {
  if (list.length > most) throw invalid(`O campo "${caption}" traz mais de ${most} itens.`, name);
};

/**
 * Limits the length of lists in a stranger's request, before it is processed: a few bytes for each entry cause look-ups and
 * prices, and everybody else would wait for them.
 */
export function checkLists(desc: DescMessage, message: JsonObject, path = ""): void {
  for (const field of desc.fields) {
    const value = message[field.jsonName] ?? message[field.name];
    if (typeof value !== "object" || value === null || field.message?.typeName.startsWith("google.")) continue;
    const name = path + field.jsonName;
    const items = field.fieldKind === "message" ? [value] : Object.values(value);
    if (field.fieldKind !== "message")
      demandShort(items as Json[], optionOf(field, limits).maxItems || MAX_ITEMS, captionOf(field), name);
    if (field.message) for (const item of items) if (isObject(item)) checkLists(field.message, item, `${name}.`);
  }
}

/** Most records, codes and the like that a request may name. */
const MOST_NAMED = 10_000;

/** Limits the lists of ids and codes in any request, since each of them is looked up. */
export function checkNamed({ fields }: DescMessage, body: JsonObject): void {
  for (const field of fields) {
    const value = body[field.jsonName] ?? body[field.name];
    if (field.fieldKind === "list" && !field.message && Array.isArray(value))
      demandShort(value, MOST_NAMED, captionOf(field), field.jsonName);
  }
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
