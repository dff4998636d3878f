/** The filter of list requests as functions over a message's descriptor and its records. */
import { getOption, ScalarType, type DescField, type DescMessage } from "@bufbuild/protobuf";
import { search } from "#schema/api/options_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { OrderByJson } from "#schema/metadata/metadata_pb.js";
import { splitOptions } from "../../src/core/format/ownFields.ts";
import { resolveDatePreset, resolveRelativeDate } from "../../src/core/filters/datePresets.ts";
import { invalid } from "./errors.ts";
import { isObject, isSecret, missingValue, type Json, type JsonObject } from "./protoJson.ts";
import { fold as withoutAccents } from "../../src/core/format/text.ts";
import { daySpan, localDay, timeSpan, type Span } from "./zone.ts";

export type Test = (record: JsonObject) => boolean;
type Value = Json | undefined;

const folded = new Map<string, string>();

/** Normalises a text for comparisons: without case and accents. Indexes hold the result; see `columns.ts` before changing it. */
export function fold(text: string): string {
  if (/^[\x00-\x7f]*$/.test(text)) return text.toLowerCase();
  let result = folded.get(text);
  if (result === undefined) {
    result = withoutAccents(text);
    // Cache, because removing accents is slow, and lists compare the same texts again and again.
    if (folded.size > 50_000) folded.clear();
    if (text.length < 200) folded.set(text, result);
  }
  return result;
}

export interface Path {
  /** Reads all values at the path; several if it leads through a list. */
  read: (record: JsonObject) => Value[];
  field: DescField;
  /** The record's own field, with which the path starts. */
  first: DescField;
  /** The names of the members on the path, as in JSON. */
  steps: string[];
  /** Whether the path leads through no list and no map. */
  isPlain: boolean;
}

/** Conditions for moments from one on, and before another. */
export const between = (fieldName: string, from: string, until: string): FilterConditionJson[] => [
  { fieldName, operator: "GTE", value: from },
  { fieldName, operator: "LT", value: until },
];

export const unknownField = ({ fieldName: name = "", label }: Pick<FilterConditionJson, "fieldName" | "label">) =>
  invalid(`Não é possível filtrar nem ordenar por "${label || name}": este cadastro não tem o campo "${name}".`, name);

const named = new WeakMap<DescMessage, Map<string, DescField>>();

/** A field by its name, as in JSON or as in the schema. Kept, since each query asks for several, and a message may have hundreds. */
export function fieldNamed(desc: DescMessage | undefined, name: string): DescField | undefined {
  if (!desc) return undefined;
  let fields = named.get(desc);
  if (!fields) {
    fields = new Map(
      desc.fields.toReversed().flatMap((field) => [field.name, field.jsonName].map((one) => [one, field])),
    );
    named.set(desc, fields);
  }
  return fields.get(name);
}

const own = new WeakMap<DescField, Path>();

/** Finds a path such as "situacao", "pessoa.id" or "tags[*].value"; names as in JSON or as in the schema. */
export function findPath(desc: DescMessage, condition: PathName): Path {
  const field = fieldNamed(desc, condition.fieldName ?? "");
  if (!field || field.fieldKind === "map") return pathOf(desc, condition);
  const path = own.get(field) ?? pathOf(desc, condition);
  own.set(field, path);
  return path;
}

type PathName = Pick<FilterConditionJson, "fieldName" | "fieldType" | "label">;

function pathOf(desc: DescMessage, condition: PathName): Path {
  const name = condition.fieldName ?? "";
  const unknown = () => unknownField(condition);
  const steps: { name: string; many: boolean }[] = [];
  let first: DescField | undefined;
  let isPlain = true;
  let message: DescMessage | undefined = desc;
  let field: DescField | undefined;
  let inMap = false;
  for (const part of name.split(".")) {
    const word = part.replace(/\[\*\]$/, "");
    if (inMap) {
      steps.push({ name: word, many: false });
      inMap = false;
      continue;
    }
    field = fieldNamed(message, word);
    if (!field || isSecret(field)) throw unknown();
    first ??= field;
    isPlain &&= field.fieldKind !== "list" && field.fieldKind !== "map";
    steps.push({ name: field.jsonName, many: field.fieldKind === "list" });
    inMap = field.fieldKind === "map";
    message = field.message;
  }
  if (!field) throw unknown();
  const missing = missingValue(field);
  const facts = { field, first: first!, steps: steps.map((step) => step.name), isPlain };
  if (steps.length === 1 && !steps[0].many) {
    const key = steps[0].name;
    return { ...facts, read: (record) => [record[key] ?? missing] };
  }
  const read = (value: Value, index: number): Value[] => {
    if (index === steps.length) return [value];
    const next = isObject(value)
      ? (value[steps[index].name] ?? (index === steps.length - 1 ? missing : undefined))
      : undefined;
    if (!steps[index].many) return read(next, index + 1);
    return Array.isArray(next) ? next.flatMap((item) => read(item, index + 1)) : [];
  };
  // Custom fields keep several choices in one text.
  if (field.fieldKind === "map" && condition.fieldType === "MULTI_SELECT") {
    return { ...facts, read: (record) => read(record, 0).flatMap((value) => splitOptions(String(value ?? ""))) };
  }
  return { ...facts, read: (record) => read(record, 0) };
}

/** Whether a value is missing or the default, which count as the same. */
const isEmpty = (value: Value) =>
  value == null ||
  value === "" ||
  value === 0 ||
  value === "0" ||
  value === false ||
  (Array.isArray(value) && value.length === 0);

/** Reads a list of values: the client writes texts as 'A','B' and everything else as A,B. */
export function readList(value: string): string[] {
  const quoted = /^'([^]*)'$/.exec(value);
  return quoted ? quoted[1].split("','") : value.split(",").map((item) => item.trim());
}

type Comparison = (value: Value) => number | undefined;

const numeric = new Set([
  ScalarType.DOUBLE,
  ScalarType.FLOAT,
  ScalarType.INT32,
  ScalarType.INT64,
  ScalarType.UINT32,
  ScalarType.UINT64,
  ScalarType.SINT32,
  ScalarType.SINT64,
  ScalarType.FIXED32,
  ScalarType.FIXED64,
  ScalarType.SFIXED32,
  ScalarType.SFIXED64,
]);

const isTime = (field: DescField) => field.message?.typeName === "google.protobuf.Timestamp";

/** The value of a condition, converted to the type of its field. */
type Operand = { type: "time"; span: Span } | { type: "number"; value: number } | { type: "text"; value: string };

function readOperand(operand: string, { fieldType, label, fieldName }: FilterConditionJson, field: DescField): Operand {
  const unreadable = (expected: string) =>
    invalid(`O filtro "${label || fieldName}" espera ${expected}, e recebeu "${operand}".`, fieldName);
  if (isTime(field) || ((fieldType === "DATE" || fieldType === "DATE_TIME") && field.scalar === ScalarType.STRING)) {
    const span = timeSpan(resolveRelativeDate(operand));
    if (!span) throw unreadable("uma data");
    // Compare a date field by days, whatever time the client wrote into the bound.
    return { type: "time", span: fieldType === "DATE" ? localDay(span.start) : span };
  }
  if (
    numeric.has(field.scalar!) ||
    (field.scalar === ScalarType.STRING && (fieldType === "INT" || fieldType === "FLOAT"))
  ) {
    const value = Number(operand);
    if (operand.trim() === "" || Number.isNaN(value)) throw unreadable("um número");
    return { type: "number", value };
  }
  if (field.scalar === ScalarType.BOOL) return { type: "number", value: Number(operand === "true") };
  return { type: "text", value: fold(operand) };
}

/** The values of a condition; nothing for "CONTAINS" and for conditions without a value. */
export function readOperands(condition: FilterConditionJson, field: DescField): Operand[] | undefined {
  const operator = condition.operator ?? "EQUALS";
  const operand = textOperand(condition);
  if (operator === "CONTAINS" || operator === "NULL" || operator === "NOT_NULL") return undefined;
  if (operator === "IN") return readList(operand).map((item) => readOperand(item, condition, field));
  if (operator !== "BETWEEN") return [readOperand(operand, condition, field)];
  const range = resolveDatePreset(operand);
  if (!range)
    throw invalid(
      `O filtro "${condition.label || condition.fieldName}" traz um período desconhecido: "${operand}".`,
      condition.fieldName,
    );
  return [{ type: "time", span: { start: daySpan(range.start)!.start, end: daySpan(range.end)!.end } }];
}

/** Compares a record's value with the operand: below, equal, above; nothing if they cannot be compared. */
function compareTo(operand: Operand, field: DescField): Comparison {
  if (operand.type === "time") return (value) => compareTime(value, operand.span);
  if (field.scalar === ScalarType.BOOL) return (value) => Number(value ?? false) - (operand.value as number);
  if (operand.type === "number")
    return (value) => (value === "" || value == null ? undefined : Math.sign(Number(value) - operand.value));
  const text = operand.value;
  return (value) => {
    const own = textOf(value);
    return own === text ? 0 : own < text ? -1 : 1;
  };
}

/** Text of a value; a whole record counts by its id. */
const textOf = (value: Value) => fold(String((isObject(value) ? value.id : value) ?? ""));

function compareTime(value: Value, { start, end }: Span): number | undefined {
  if (typeof value !== "string" || !/^\d{4}-/.test(value)) return undefined;
  const time = daySpan(value)?.start ?? Date.parse(value);
  return Number.isNaN(time) ? undefined : time < start ? -1 : time > end ? 1 : 0;
}

const accepts: Record<string, (order: number) => boolean> = {
  EQUALS: (order) => order === 0,
  GT: (order) => order > 0,
  GTE: (order) => order >= 0,
  LT: (order) => order < 0,
  LTE: (order) => order <= 0,
};

function valueTest(condition: FilterConditionJson, field: DescField): (value: Value) => boolean {
  const operands = readOperands(condition, field);
  if (!operands) {
    const text = fold(textOperand(condition));
    return (value) => fold(String(value ?? "")).includes(text);
  }
  const accept = accepts[condition.operator ?? "EQUALS"] ?? accepts.EQUALS;
  if (accept === accepts.EQUALS && operands.every(({ type }) => type === "text")) {
    const texts = new Set(operands.map((operand) => "value" in operand && operand.value));
    return (value) => texts.has(textOf(value));
  }
  // Many numbers are looked up as well: each record would be compared with each of them.
  if (
    accept === accepts.EQUALS &&
    operands.length > 1 &&
    operands.every(({ type }) => type === "number") &&
    field.scalar !== ScalarType.BOOL
  ) {
    const numbers = new Set(operands.map((operand) => "value" in operand && operand.value));
    return (value) => value !== "" && value != null && numbers.has(Number(value));
  }
  const comparisons = operands.map((operand) => compareTo(operand, field));
  return (value) =>
    comparisons.some((compare) => {
      const order = compare(value);
      return order !== undefined && accept(order);
    });
}

export const textOperand = ({ value, values = [] }: FilterConditionJson): string =>
  value || values.map((option) => option.value).join(",");

export function conditionTest(path: Path, condition: FilterConditionJson): Test {
  let test: Test;
  if (condition.operator === "NULL") test = (record) => path.read(record).every(isEmpty);
  else if (condition.operator === "NOT_NULL") test = (record) => !path.read(record).every(isEmpty);
  else {
    const holds = valueTest(condition, path.field);
    test = (record) => path.read(record).some(holds);
  }
  return condition.not ? (record) => !test(record) : test;
}

type Plain = string | number | boolean;
type Item<Value> = Value extends readonly (infer Member)[] ? Member : Value;
type Wanted<Value> = Value | undefined | readonly (Value | undefined)[];

/**
 * Values that a record must have; a list stands for any of them, `undefined` for an empty field. Texts are compared as in
 * lists: without case and accents.
 */
export type Match<T = Record<string, Plain>> = {
  readonly [Member in keyof T as Item<NonNullable<T[Member]>> extends Plain ? Member : never]?: Wanted<
    Item<NonNullable<T[Member]>>
  >;
} & { readonly [path: `${string}.${string}`]: Wanted<Plain> };

/** A query of rules: the filter of lists, with further values that must match. */
export type Query<T = Record<string, Plain>> = FilterJson & { match?: Match<T> };

export function matchTest({ read, field }: Path, wanted: Value): Test {
  const key = keyOf(field);
  const keys = new Set([wanted].flat().map(key));
  return (record) => read(record).some((value) => keys.has(key(value)));
}

const MAX_CONDITIONS = 200;
export const MAX_VALUES = 200;

/** Refuses filters with too many conditions, since SQLite limits the size of an expression. */
export function checkSize({ conditions = [], orConditions = [] }: FilterJson): void {
  const count = conditions.length + orConditions.length;
  if (count > MAX_CONDITIONS)
    throw invalid(`Um filtro aceita até ${MAX_CONDITIONS} condições, e este tem ${count}.`, "filter.conditions");
}

export const tooManyValues = ({ label, fieldName }: FilterConditionJson) =>
  invalid(`O filtro "${label || fieldName}" aceita até ${MAX_VALUES} valores.`, fieldName);

/** Splits conditions into groups, which are alternatives; "AND_GROUP" opens the next one. */
export function groupsOf(conditions: readonly FilterConditionJson[]): FilterConditionJson[][] {
  const groups: FilterConditionJson[][] = [];
  for (const condition of conditions) {
    if (groups.length === 0 || condition.filterOperator === "AND_GROUP") groups.push([]);
    groups.at(-1)!.push(condition);
  }
  return groups;
}

const searched = new WeakMap<DescMessage, DescField[]>();

/** The fields that the search text is looked for in: those marked for it, else all texts but ids. */
export function searchFields(desc: DescMessage): DescField[] {
  let fields = searched.get(desc);
  if (!fields) {
    const marked = desc.fields.filter((field) => getOption(field, search) && !field.enum);
    const texts = desc.fields.filter(
      (field) =>
        field.fieldKind === "scalar" &&
        field.scalar === ScalarType.STRING &&
        !/(^|_)id$/i.test(field.name) &&
        !isSecret(field),
    );
    searched.set(desc, (fields = marked.length > 0 ? marked : texts));
  }
  return fields;
}

/** The values of the searched fields; for an inner message, those of its own searched fields. */
const searchValues = (desc: DescMessage, record: JsonObject): Value[] =>
  searchFields(desc).flatMap(({ jsonName, message }) => {
    const values = [record[jsonName]].flat();
    return message ? values.flatMap((item) => (isObject(item) ? searchValues(message, item) : [])) : values;
  });

/** Names the searched fields; the index is made anew when this changes. */
export const searchSignature = (desc: DescMessage): string =>
  `${desc.typeName}(${searchFields(desc)
    .map(({ name, message }) => (message && message !== desc ? searchSignature(message) : name))
    .join(" ")})`;

const searchTexts = new WeakMap<JsonObject, string>();

/** The searched texts of a record in one line, with numbers also without punctuation. */
export function searchText(desc: DescMessage, record: JsonObject): string {
  let text = searchTexts.get(record);
  if (text === undefined) {
    text = searchValues(desc, record)
      .filter((value) => (typeof value === "string" || typeof value === "number") && !isEmpty(value))
      .flatMap((value) =>
        isPunctuated(String(value)) ? [fold(String(value)), unpunctuated(String(value))] : fold(String(value)),
      )
      .join("\n");
    searchTexts.set(record, text);
  }
  return text;
}

/** The letters and digits of a text, for comparisons. */
export const unpunctuated = (text = ""): string => fold(text).replace(/[^a-z\d]/g, "");
/** A number with signs between its digits, or a CNPJ, which may hold letters. */
const isPunctuated = (text: string) =>
  (/^[\d\s./()+-]+$/.test(text) && /\d/.test(text) && /\D/.test(text)) ||
  /^\w{2}\.\w{3}\.\w{3}\/\w{4}-\d{2}$/.test(text);

const MAX_WORDS = 50;

/** "HEL-1O26" and "ABC-1234": registers keep plates without the hyphen. */
const PLATE = /^[a-z]{3}-\d[a-z\d]\d{2}$/;

/**
 * All words of the main text must be there, in any order: each as typed, or as registers keep such a number. "175 65" finds the tyre 175/65, and
 * "(41) 3333 - 4444" a phone.
 */
export function searchWords(main: string): string[][] {
  const isNumber = isPunctuated(main);
  const words = [...new Set(fold(main).split(/\s+/))].filter((word) => (isNumber ? /\d/.test(word) : word));
  if (words.length > MAX_WORDS)
    throw invalid(`A busca aceita até ${MAX_WORDS} palavras, e esta tem ${words.length}.`, "filter.main");
  return words.map((word) => (PLATE.test(word) || isPunctuated(word) ? [word, unpunctuated(word)] : [word]));
}

/** Converts a time to the stored format. */
function storedTime(value: Value): string {
  const text = String(value ?? "");
  if (text === "" || (text.length === 24 && text.endsWith("Z"))) return text;
  const time = Date.parse(text);
  return Number.isNaN(time) ? text : new Date(time).toISOString();
}

/** A function that makes the key by which values of a field are sorted and matched. A missing member has its default. */
export function keyOf(field: DescField): (value: Value) => string | number {
  const isOptional = field.presence !== 2;
  if (numeric.has(field.scalar!)) return (value) => (value == null ? (isOptional ? -Infinity : 0) : Number(value));
  if (field.scalar === ScalarType.BOOL) return (value) => Number(value ?? false);
  if (isTime(field)) return storedTime;
  const missing = field.enum && !isOptional ? field.enum.values[0].name : "";
  return (value) => textOf(value ?? missing);
}

/** The field by which a list is sorted if no order is asked for; without one, the newest comes first. */
export const nameField = (desc: DescMessage): string | undefined =>
  desc.fields.find(({ jsonName }) => jsonName === "name" || jsonName === "nome")?.jsonName;

const MAX_ORDERS = 20;

export function ordersOf(desc: DescMessage, orderBy: readonly OrderByJson[]): { path: Path; isDown: boolean }[] {
  const wanted = orderBy.filter((order) => order.fieldName);
  if (wanted.length > MAX_ORDERS)
    throw invalid(`Uma lista pode ser ordenada por no máximo ${MAX_ORDERS} campos.`, "orderBy");
  const name = nameField(desc);
  const orders: readonly OrderByJson[] = wanted.length || !name ? wanted : [{ fieldName: name }];
  return orders.map((order) => ({ path: findPath(desc, order), isDown: order.direction === "DESC" }));
}

/** Sorts the records; among equals a descending list has the newest first. */
function sort(
  desc: DescMessage,
  records: readonly JsonObject[],
  orderBy: readonly OrderByJson[],
): readonly JsonObject[] {
  const orders = ordersOf(desc, orderBy).map(({ path, isDown }) => ({
    path,
    key: keyOf(path.field),
    sign: isDown ? -1 : 1,
  }));
  if (orders.length === 0) return records.toReversed();
  const last = orders.at(-1)!.sign;
  const keyed = records.map((record, place) => ({
    record,
    place,
    keys: orders.map(({ path, key }) => key(path.read(record)[0])),
  }));
  keyed.sort((a, b) => {
    for (let i = 0; i < orders.length; i++) {
      if (a.keys[i] !== b.keys[i]) return a.keys[i] < b.keys[i] ? -orders[i].sign : orders[i].sign;
    }
    return (a.place - b.place) * last;
  });
  return keyed.map(({ record }) => record);
}

/** The records that pass the filter, whatever their order and page. */
export function applyConditions(
  desc: DescMessage,
  records: readonly JsonObject[],
  filter: Query,
): readonly JsonObject[] {
  checkSize(filter);
  const testOf = (condition: FilterConditionJson) => conditionTest(findPath(desc, condition), condition);
  const tests: Test[] = [
    ...Object.entries(filter.match ?? {}).map(([fieldName, wanted]) =>
      matchTest(findPath(desc, { fieldName }), wanted as Value),
    ),
    ...searchWords(filter.main ?? "").map(
      (forms) => (record: JsonObject) => forms.some((word) => searchText(desc, record).includes(word)),
    ),
    ...(filter.conditions ?? []).map(testOf),
    ...groupsOf(filter.orConditions ?? []).map((group) => {
      const any = group.map(testOf);
      return (record: JsonObject) => any.some((test) => test(record));
    }),
  ];
  if (filter.ids?.length) {
    const ids = new Set(filter.ids);
    tests.unshift((record) => ids.has(record.id as string));
  }
  return tests.length === 0 ? records : records.filter((record) => tests.every((test) => test(record)));
}

/** How many records carry each value at the path, the most frequent first. */
export function countValues(
  { read }: Path,
  records: Iterable<JsonObject>,
  weight: (record: JsonObject) => number = () => 1,
): Map<string, number> {
  const counts = new Map<string, number>();
  for (const record of records) {
    const values = new Set(read(record).map((value) => (typeof value === "object" ? "" : String(value ?? ""))));
    for (const value of values) if (value) counts.set(value, (counts.get(value) ?? 0) + weight(record));
  }
  return new Map([...counts].toSorted(([a, countA], [b, countB]) => countB - countA || a.localeCompare(b)));
}

/** The records that a list request asks for, in their order and on their page. */
export function applyFilter(desc: DescMessage, records: readonly JsonObject[], filter: Query): JsonObject[] {
  return [...pageOf(applyConditions(desc, sort(desc, records, filter.orderBy ?? []), filter), filter)];
}

export function pageOf<T>(items: readonly T[], { limit = 0, page = 1, skip = 0 }: FilterJson): readonly T[] {
  const start = skip + limit * (Math.max(page, 1) - 1);
  return start === 0 && limit === 0 ? items : items.slice(start, limit > 0 ? start + limit : undefined);
}

/** Whether the filter names the field: lists that hide some records show them then. */
export const speaksOf = ({ conditions = [], orConditions = [] }: FilterJson, fieldName: string): boolean =>
  [...conditions, ...orConditions].some((condition) => condition.fieldName === fieldName);
