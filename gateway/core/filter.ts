/** The filter of list requests as functions over a message's descriptor and its records. */
import { getOption, ScalarType, type DescField, type DescMessage } from "@bufbuild/protobuf";
import { search } from "#schema/api/options_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { OrderByJson } from "#schema/metadata/metadata_pb.js";
import { splitOptions } from "../../src/core/format/ownFields.ts";
import { resolveDatePreset, resolveRelativeDate } from "../../src/core/filters/datePresets.ts";
import { invalid } from "./errors.ts";
import { isObject, isSecret, type Json, type JsonObject } from "./protoJson.ts";
import { daySpan, localDay, timeSpan, type Span } from "./zone.ts";

type Test = (record: JsonObject) => boolean;
type Value = Json | undefined;

const folded = new Map<string, string>();

/** Text as it is compared: without case and accents. */
export function fold(text: string): string {
  if (/^[\x00-\x7f]*$/.test(text)) return text.toLowerCase();
  let result = folded.get(text);
  if (result === undefined) {
    result = text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
    // Taking accents apart is slow, and lists compare the same texts again and again.
    if (folded.size > 50_000) folded.clear();
    if (text.length < 200) folded.set(text, result);
  }
  return result;
}

interface Path {
  /** All values at the path; several when it leads through a list. */
  read: (record: JsonObject) => Value[];
  field: DescField;
}

/** "situacao", "pessoa.id", "tags[*].value"; names as in JSON or as in the schema. */
export function findPath(desc: DescMessage, condition: Pick<FilterConditionJson, "fieldName" | "fieldType" | "label">): Path {
  const name = condition.fieldName ?? "";
  const unknown = () =>
    invalid(`Não é possível filtrar nem ordenar por "${condition.label || name}": este cadastro não tem o campo "${name}".`, name);
  const steps: { name: string; many: boolean }[] = [];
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
    field = message?.fields.find((candidate) => candidate.jsonName === word || candidate.name === word);
    if (!field || isSecret(field)) throw unknown();
    steps.push({ name: field.jsonName, many: field.fieldKind === "list" });
    inMap = field.fieldKind === "map";
    message = field.message;
  }
  if (!field) throw unknown();
  if (steps.length === 1 && !steps[0].many) {
    const key = steps[0].name;
    return { field, read: (record) => [record[key]] };
  }
  const read = (value: Value, index: number): Value[] => {
    if (index === steps.length) return [value];
    const next = isObject(value) ? value[steps[index].name] : undefined;
    if (!steps[index].many) return read(next, index + 1);
    return Array.isArray(next) ? next.flatMap((item) => read(item, index + 1)) : [];
  };
  // The company's own fields keep several choices in one text.
  if (field.fieldKind === "map" && condition.fieldType === "MULTI_SELECT") {
    return { field, read: (record) => read(record, 0).flatMap((value) => splitOptions(String(value ?? ""))) };
  }
  return { field, read: (record) => read(record, 0) };
}

/** A member that nobody wrote is the same as one with its default. */
const isEmpty = (value: Value) =>
  value == null || value === "" || value === 0 || value === "0" || value === false || (Array.isArray(value) && value.length === 0);

/** The client writes texts as 'A','B' and everything else as A,B. */
export function readList(value: string): string[] {
  const quoted = /^'([^]*)'$/.exec(value);
  return quoted ? quoted[1].split("','") : value.split(",").map((item) => item.trim());
}

type Comparison = (value: Value) => number | undefined;

const numeric = new Set([
  ScalarType.DOUBLE, ScalarType.FLOAT, ScalarType.INT32, ScalarType.INT64, ScalarType.UINT32, ScalarType.UINT64,
  ScalarType.SINT32, ScalarType.SINT64, ScalarType.FIXED32, ScalarType.FIXED64, ScalarType.SFIXED32, ScalarType.SFIXED64,
]);

const isTime = (field: DescField) => field.message?.typeName === "google.protobuf.Timestamp";

/** How a record's value lies to the condition's operand: below, equal, above; nothing when it cannot be compared. */
function compareTo(operand: string, condition: FilterConditionJson, { field }: Path): Comparison {
  const { fieldType, label, fieldName } = condition;
  const unreadable = (expected: string) => invalid(`O filtro "${label || fieldName}" espera ${expected}, e recebeu "${operand}".`, fieldName);
  if (isTime(field) || ((fieldType === "DATE" || fieldType === "DATE_TIME") && field.scalar === ScalarType.STRING)) {
    let span = timeSpan(resolveRelativeDate(operand));
    if (!span) throw unreadable("uma data");
    // A field that holds days is compared by days, whatever hour the client wrote into its bound.
    if (fieldType === "DATE") span = localDay(span.start);
    return (value) => compareTime(value, span);
  }
  if (numeric.has(field.scalar!) || (field.scalar === ScalarType.STRING && (fieldType === "INT" || fieldType === "FLOAT"))) {
    const bound = Number(operand);
    if (operand.trim() === "" || Number.isNaN(bound)) throw unreadable("um número");
    return (value) => (value === "" || value == null ? undefined : Math.sign(Number(value) - bound));
  }
  if (field.scalar === ScalarType.BOOL) return (value) => Number(value ?? false) - Number(operand === "true");
  const text = fold(operand);
  return (value) => {
    // A lookup may name the whole record: its id stands for it.
    const own = fold(String((isObject(value) ? value.id : value) ?? ""));
    return own === text ? 0 : own < text ? -1 : 1;
  };
}

function compareTime(value: Value, { start, end }: Span): number | undefined {
  if (typeof value !== "string" || value === "") return undefined;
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

function valueTest(condition: FilterConditionJson, path: Path): (value: Value) => boolean {
  const operator = condition.operator ?? "EQUALS";
  const operand = condition.value || (condition.values ?? []).map((option) => option.value).join(",");
  switch (operator) {
    case "CONTAINS": {
      const text = fold(operand);
      return (value) => fold(String(value ?? "")).includes(text);
    }
    case "IN": {
      const tests = readList(operand).map((item) => compareTo(item, condition, path));
      return (value) => tests.some((compare) => compare(value) === 0);
    }
    case "BETWEEN": {
      const range = resolveDatePreset(operand);
      if (!range) throw invalid(`O filtro "${condition.label || condition.fieldName}" traz um período desconhecido: "${operand}".`, condition.fieldName);
      const span = { start: daySpan(range.start)!.start, end: daySpan(range.end)!.end };
      return (value) => compareTime(value, span) === 0;
    }
    default: {
      const compare = compareTo(operand, condition, path);
      return (value) => {
        const order = compare(value);
        return order !== undefined && accepts[operator](order);
      };
    }
  }
}

function conditionTest(desc: DescMessage, condition: FilterConditionJson): Test {
  const path = findPath(desc, condition);
  let test: Test;
  if (condition.operator === "NULL") test = (record) => path.read(record).every(isEmpty);
  else if (condition.operator === "NOT_NULL") test = (record) => !path.read(record).every(isEmpty);
  else {
    const holds = valueTest(condition, path);
    test = (record) => path.read(record).some(holds);
  }
  return condition.not ? (record) => !test(record) : test;
}

/** Groups of alternatives; "AND_GROUP" opens the next one. */
function alternatives(desc: DescMessage, conditions: readonly FilterConditionJson[]): Test[] {
  const groups: Test[][] = [];
  for (const condition of conditions) {
    if (groups.length === 0 || condition.filterOperator === "AND_GROUP") groups.push([]);
    groups.at(-1)!.push(conditionTest(desc, condition));
  }
  return groups.map((group) => (record) => group.some((test) => test(record)));
}

const searched = new WeakMap<DescMessage, DescField[]>();

/** What the main text looks at: the fields marked for it, else all texts but ids. */
function searchFields(desc: DescMessage): DescField[] {
  let fields = searched.get(desc);
  if (!fields) {
    const marked = desc.fields.filter((field) => getOption(field, search));
    const texts = desc.fields.filter(
      (field) => field.fieldKind === "scalar" && field.scalar === ScalarType.STRING && !/(^|_)id$/i.test(field.name) && !isSecret(field),
    );
    searched.set(desc, (fields = marked.length > 0 ? marked : texts));
  }
  return fields;
}

/** The values in these fields; of a message inside, those of its own fields. */
const searchValues = (desc: DescMessage, record: JsonObject): Value[] =>
  searchFields(desc).flatMap(({ jsonName, message }) => {
    const values = [record[jsonName]].flat();
    return message ? values.flatMap((item) => (isObject(item) ? searchValues(message, item) : [])) : values;
  });

const searchTexts = new WeakMap<JsonObject, string>();

/** A record's searched texts in one line. Numbers with punctuation stand there without it too. */
function searchText(desc: DescMessage, record: JsonObject): string {
  let text = searchTexts.get(record);
  if (text === undefined) {
    text = searchValues(desc, record)
      .filter((value) => typeof value === "string" || typeof value === "number")
      .flatMap((value) => (isPunctuated(String(value)) ? [fold(String(value)), unpunctuated(String(value))] : fold(String(value))))
      .join("\n");
    searchTexts.set(record, text);
  }
  return text;
}

const unpunctuated = (text: string) => fold(text).replace(/[^a-z\d]/g, "");
/** A number with signs between its digits, or a CNPJ, which may hold letters. */
const isPunctuated = (text: string) =>
  (/^[\d\s./()+-]*\d[\d\s./()+-]*$/.test(text) && /\D/.test(text)) || /^\w{2}\.\w{3}\.\w{3}\/\w{4}-\d{2}$/.test(text);

/** All words of the main text must be there, in any order. */
function mainTest(desc: DescMessage, main: string): Test[] {
  const words = isPunctuated(main) ? [unpunctuated(main)] : fold(main).split(/\s+/).filter(Boolean);
  return words.map((word) => (record) => searchText(desc, record).includes(word));
}

function sortKey(field: DescField): (value: Value) => string | number {
  if (numeric.has(field.scalar!)) return (value) => Number(value ?? 0);
  if (field.scalar === ScalarType.BOOL) return (value) => Number(value ?? false);
  return (value) => fold(String(value ?? ""));
}

/** Sorted by the wanted fields; a list that asks for none comes by name, else the newest first. */
function sort(desc: DescMessage, records: readonly JsonObject[], orderBy: readonly OrderByJson[]): readonly JsonObject[] {
  const name = desc.fields.find(({ jsonName }) => jsonName === "name" || jsonName === "nome");
  const byName = name ? [{ fieldName: name.jsonName }] : [];
  const orders = (orderBy.length > 0 ? orderBy : byName).map((order: OrderByJson) => {
    const path = findPath(desc, order);
    return { path, key: sortKey(path.field), sign: order.direction === "DESC" ? -1 : 1 };
  });
  if (orders.length === 0) return records.toReversed();
  const keyed = records.map((record) => ({ record, keys: orders.map(({ path, key }) => key(path.read(record)[0])) }));
  keyed.sort((a, b) => {
    for (let i = 0; i < orders.length; i++) {
      if (a.keys[i] !== b.keys[i]) return a.keys[i] < b.keys[i] ? -orders[i].sign : orders[i].sign;
    }
    return 0;
  });
  return keyed.map(({ record }) => record);
}

const orderings = new WeakMap<readonly JsonObject[], Map<string, readonly JsonObject[]>>();

/** Remembers each order of a list for as long as the store answers the same one: most requests only filter and page. */
function sorted(desc: DescMessage, records: readonly JsonObject[], orderBy: readonly OrderByJson[]): readonly JsonObject[] {
  const wanted = orderBy.filter((order) => order.fieldName);
  const known = orderings.get(records) ?? new Map<string, readonly JsonObject[]>();
  orderings.set(records, known);
  const key = JSON.stringify(wanted);
  return known.get(key) ?? known.set(key, sort(desc, records, wanted)).get(key)!;
}

/** The records that pass the filter, whatever their order and page. */
export function applyConditions(desc: DescMessage, records: readonly JsonObject[], filter: FilterJson): readonly JsonObject[] {
  const tests = [
    ...mainTest(desc, filter.main ?? ""),
    ...(filter.conditions ?? []).map((condition) => conditionTest(desc, condition)),
    ...alternatives(desc, filter.orConditions ?? []),
  ];
  if (filter.ids?.length) {
    const ids = new Set(filter.ids);
    tests.unshift((record) => ids.has(record.id as string));
  }
  return tests.length === 0 ? records : records.filter((record) => tests.every((test) => test(record)));
}

/** The records that a list request asks for, in their order and on their page. */
export function applyFilter(desc: DescMessage, records: readonly JsonObject[], filter: FilterJson): JsonObject[] {
  return [...pageOf(applyConditions(desc, sorted(desc, records, filter.orderBy ?? []), filter), filter)];
}

export function pageOf<T>(items: readonly T[], { limit = 0, page = 1, skip = 0 }: FilterJson): readonly T[] {
  const start = skip + limit * (Math.max(page, 1) - 1);
  return start === 0 && limit === 0 ? items : items.slice(start, limit > 0 ? start + limit : undefined);
}
