/** Checks JSON against the schema, fills in defaults, and removes secrets. */
import { getOption, ScalarType, type DescEnum, type DescField, type DescMessage } from "@bufbuild/protobuf";
import { lean, limits, sealed, secret } from "#schema/api/options_pb.js";
import { captionOf } from "./captions.ts";
import { invalid } from "./errors.ts";
import { optionOf } from "./options.ts";

export type Json = string | number | boolean | null | Json[] | JsonObject;
export interface JsonObject {
  [member: string]: Json | undefined;
}

export const isObject = (value: unknown): value is JsonObject =>
  typeof value === "object" && value !== null && !Array.isArray(value);

const join = (path: string, name: string) => (path ? `${path}.${name}` : name);

const wrong = (field: DescField, path: string, expected: string) =>
  invalid(`O campo "${captionOf(field)}" deve ser ${expected}.`, path);

const leanMessages = new WeakMap<DescMessage, boolean>();

function isLean(desc: DescMessage): boolean {
  let answer = leanMessages.get(desc);
  if (answer === undefined) leanMessages.set(desc, (answer = getOption(desc, lean)));
  return answer;
}

/**
 * Reads a message into its complete JSON form, or, if `inLean`, without members that hold their defaults. Members unknown to
 * the schema are dropped.
 */
export function readMessage(desc: DescMessage, json: unknown, path = "", inLean = false): JsonObject {
  if (!isObject(json)) throw invalid("O corpo da chamada deve ser um objeto JSON.");
  const message: JsonObject = {};
  const short = inLean || isLean(desc);
  for (const field of desc.fields) {
    const given = json[field.jsonName] ?? json[field.name];
    if (short && given == null) continue;
    const value = readField(field, given, join(path, field.jsonName), short);
    if (value === undefined || (short && isDefault(field, value))) continue;
    message[field.jsonName] = value;
  }
  return message;
}

function isDefault(field: DescField, value: Json): boolean {
  if (field.fieldKind === "list") return (value as Json[]).length === 0;
  if (field.fieldKind === "map") return Object.keys(value as JsonObject).length === 0;
  return hasDefault(field) && value === defaultOf(field);
}

function readField(field: DescField, json: unknown, path: string, short: boolean): Json | undefined {
  switch (field.fieldKind) {
    case "list":
      if (json == null) return [];
      if (!Array.isArray(json)) throw wrong(field, path, "uma lista");
      return json.map((item, index) => readSingle(field, item, `${path}[${index}]`, short));
    case "map":
      if (json == null) return {};
      if (!isObject(json)) throw wrong(field, path, "um objeto");
      return Object.fromEntries(
        Object.entries(json).map(([key, item]) => [key, readSingle(field, item, join(path, key), short)]),
      );
    default:
      if (json != null) return readSingle(field, json, path, short);
      return hasDefault(field) ? defaultOf(field) : undefined;
  }
}

/** Reads one value: that of a plain field, or an entry of a list or map. */
function readSingle(field: DescField, json: unknown, path: string, short: boolean): Json {
  if (field.enum) return readEnum(field, field.enum, json, path);
  if (!field.message) return readScalar(field, json, path);
  const known = readWellKnown(field, json, path);
  if (known !== undefined) return known;
  if (!isObject(json)) throw wrong(field, path, "um objeto");
  return readMessage(field.message, json, path, short);
}

/** Whether a missing value means the default. Messages, alternatives and `optional` fields can really be missing. */
const hasDefault = (field: DescField) => field.presence === 2;

function defaultOf(field: DescField): Json {
  if (field.enum) return field.enum.values[0].name;
  switch (field.scalar) {
    case ScalarType.STRING:
    case ScalarType.BYTES:
      return "";
    case ScalarType.BOOL:
      return false;
    default:
      return isLong(field.scalar!) ? "0" : 0;
  }
}

/** The value of a missing member: the default of a plain field, or nothing. */
export const missingValue = (field: DescField): Json | undefined =>
  field.fieldKind !== "list" && field.fieldKind !== "map" && hasDefault(field) ? defaultOf(field) : undefined;

const fieldsByName = new WeakMap<DescMessage, Map<string, DescField>>();

function fieldsOf(desc: DescMessage): Map<string, DescField> {
  let fields = fieldsByName.get(desc);
  if (!fields) fieldsByName.set(desc, (fields = new Map(desc.fields.map((field) => [field.jsonName, field]))));
  return fields;
}

/** Removes defaults before a message is stored; `readMessage` adds them again. */
export function withoutDefaults(desc: DescMessage, message: JsonObject): JsonObject {
  if (desc.typeName.startsWith("google.")) return message;
  const kept: JsonObject = { ...message };
  const fields = fieldsOf(desc);
  // Most kinds have many more members than their records use.
  for (const name of Object.keys(message)) {
    const [field, value] = [fields.get(name), kept[name]];
    if (!field) continue;
    if (value == null || isDefault(field, value)) delete kept[name];
    else if (field.message) kept[name] = mapMessages(field, value, (item) => withoutDefaults(field.message, item));
  }
  return kept;
}

function readEnum(field: DescField, desc: DescEnum, json: unknown, path: string): Json {
  const value = desc.values.find((entry) => entry.name === json || entry.number === json);
  if (!value) throw wrong(field, path, `um destes valores: ${desc.values.map((entry) => entry.name).join(", ")}`);
  return value.name;
}

const isLong = (type: ScalarType) =>
  [ScalarType.INT64, ScalarType.UINT64, ScalarType.SINT64, ScalarType.FIXED64, ScalarType.SFIXED64].includes(type);
const isUnsigned = (type: ScalarType) =>
  [ScalarType.UINT32, ScalarType.FIXED32, ScalarType.UINT64, ScalarType.FIXED64].includes(type);

const BREAKS = /[\p{Cc}\p{Zl}\p{Zp}]/u;
/** Longest text of one line. */
const ONE_LINE = 200;

/** Names and the like have no line breaks: on papers and in notices, what follows one looks like another item or sentence. */
const inItsLines = (field: DescField, text: string): string => {
  const { maxLength } = optionOf(field, limits);
  return maxLength && maxLength <= ONE_LINE && BREAKS.test(text)
    ? text
        .split(BREAKS)
        .map((part) => part.trim())
        .filter(Boolean)
        .join(" ")
    : text;
};

function readScalar(field: DescField, json: unknown, path: string): Json {
  const type = field.scalar!;
  if (type === ScalarType.STRING || type === ScalarType.BYTES) {
    if (typeof json !== "string") throw wrong(field, path, "um texto");
    return inItsLines(field, json);
  }
  if (type === ScalarType.BOOL) {
    if (typeof json !== "boolean") throw wrong(field, path, "verdadeiro ou falso");
    return json;
  }
  const isNumeric = typeof json === "number" || (typeof json === "string" && json.trim() !== "");
  const number = isNumeric ? Number(json) : NaN;
  if (!Number.isFinite(number)) throw wrong(field, path, "um número");
  if (type === ScalarType.DOUBLE || type === ScalarType.FLOAT) return number;
  if (!Number.isInteger(number)) throw wrong(field, path, "um número inteiro");
  const bits = isLong(type) ? 64 : 32;
  const [low, high] = isUnsigned(type) ? [0, 2 ** bits] : [-(2 ** (bits - 1)), 2 ** (bits - 1)];
  if (number < low || number >= high) throw wrong(field, path, "um número menor");
  return bits === 64 ? String(json) : number;
}

/** Reads well-known types, which have a JSON form of their own; nothing for other messages. */
function readWellKnown(field: DescField, json: unknown, path: string): Json | undefined {
  switch (field.message!.typeName) {
    case "google.protobuf.Timestamp":
      return readTimestamp(field, json, path);
    case "google.protobuf.Duration":
      if (typeof json !== "string" || !/^-?\d+(\.\d+)?s$/.test(json))
        throw wrong(field, path, 'uma duração, como "90s"');
      return json;
    case "google.protobuf.Struct":
      if (!isObject(json)) throw wrong(field, path, "um objeto");
      return json;
    case "google.protobuf.Value":
    case "google.protobuf.ListValue":
    case "google.protobuf.Any":
      return json as Json;
    default:
      return undefined;
  }
}

/** Reads a time. Some services send dates as objects, which are accepted too. */
function readTimestamp(field: DescField, json: unknown, path: string): string {
  const time = isObject(json)
    ? Number(json.seconds ?? 0) * 1000 + Number(json.nanos ?? 0) / 1e6
    : typeof json === "string" && /^\d{4}-\d\d-\d\dT/.test(json)
      ? Date.parse(json)
      : NaN;
  if (!(Math.abs(time) <= 8.64e15)) throw wrong(field, path, "uma data com hora");
  return new Date(time).toISOString();
}

export const isSecret = (field: DescField) => optionOf(field, secret);
const isSealed = (field: DescField) => optionOf(field, sealed);
type Mark = typeof isSecret;

/** Whether the message has a marked member at any depth. */
function holdsMarked(desc: DescMessage, isMarked: Mark, seen = new Set<DescMessage>()): boolean {
  if (seen.has(desc)) return false;
  seen.add(desc);
  return desc.fields.some((field) => isMarked(field) || (field.message && holdsMarked(field.message, isMarked, seen)));
}

const memories = new Map<Mark, WeakMap<DescMessage, DescField[]>>(
  [isSecret, isSealed].map((mark) => [mark, new WeakMap()]),
);

/** The fields that are marked themselves or lead to one. */
function markedFields(desc: DescMessage, isMarked: Mark): DescField[] {
  const memory = memories.get(isMarked)!;
  let fields = memory.get(desc);
  if (!fields) {
    fields = desc.fields.filter((field) => isMarked(field) || (field.message && holdsMarked(field.message, isMarked)));
    memory.set(desc, fields);
  }
  return fields;
}

/** Changes each message that a field holds: one, a list or a map of them. */
function mapMessages(
  field: DescField,
  value: Json | undefined,
  change: (item: JsonObject, key: string | number) => JsonObject,
) {
  if (!value) return value;
  if (field.fieldKind === "list") return (value as JsonObject[]).map(change);
  if (field.fieldKind !== "map") return change(value as JsonObject, "");
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, change(item as JsonObject, key)]));
}

type Change = (value: Json | undefined) => Json | undefined;

function mapMarked(isMarked: Mark, desc: DescMessage, message: JsonObject, change: Change): JsonObject {
  const fields = markedFields(desc, isMarked);
  if (fields.length === 0) return message;
  const copy = { ...message };
  for (const field of fields) {
    const value = copy[field.jsonName];
    copy[field.jsonName] = isMarked(field)
      ? change(value)
      : mapMessages(field, value, (item) => mapMarked(isMarked, field.message!, item, change));
    if (copy[field.jsonName] === undefined) delete copy[field.jsonName];
  }
  return copy;
}

/** Applies the change to each secret in the message. */
export const mapSecrets = (desc: DescMessage, message: JsonObject, change: Change): JsonObject =>
  mapMarked(isSecret, desc, message, change);

/** Applies the change to members that are stored encrypted, but readable for whoever may read the record. */
export const mapSealed = (desc: DescMessage, message: JsonObject, change: Change): JsonObject =>
  mapMarked(isSealed, desc, message, change);

/** Removes the secrets from a message before it leaves the gateway. */
export const withoutSecrets = (desc: DescMessage, message: JsonObject): JsonObject =>
  mapSecrets(desc, message, () => undefined);

/** Copies stored secrets into a new message that does not bring them, since clients never get them. */
export function keepSecrets(desc: DescMessage, message: JsonObject, stored: JsonObject | undefined): JsonObject {
  const fields = markedFields(desc, isSecret);
  if (fields.length === 0 || !stored) return message;
  const copy = { ...message };
  for (const field of fields) {
    const before = stored[field.jsonName];
    if (isSecret(field)) copy[field.jsonName] = copy[field.jsonName] || before;
    else {
      copy[field.jsonName] = mapMessages(field, copy[field.jsonName], (item, key) =>
        keepSecrets(field.message!, item, counterpart(before, item, key)),
      );
    }
  }
  return copy;
}

/** The stored message that a new one replaces: the same entry of a map, the list item with its id, else its place. */
function counterpart(before: Json | undefined, item: JsonObject, key: string | number): JsonObject | undefined {
  if (Array.isArray(before)) {
    const items = before as JsonObject[];
    return item.id ? items.find((candidate) => candidate.id === item.id) : items[key as number];
  }
  return key === ""
    ? (before as JsonObject | undefined)
    : ((before as JsonObject | undefined)?.[key] as JsonObject | undefined);
}
