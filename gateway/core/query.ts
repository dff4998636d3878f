/** Compiles the filter of list requests to SQL. What SQL cannot express is tested by functions of filter.ts. */
import { ScalarType, type DescField, type DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import {
  columnOf,
  hasTexts,
  lineOf,
  listIndex,
  literal,
  quote,
  searchColumn,
  textsColumn,
  type Column,
} from "./columns.ts";
import {
  checkSize,
  conditionTest,
  findPath,
  fold,
  groupsOf,
  keyOf,
  matchTest,
  ordersOf,
  readOperands,
  searchWords,
  textOperand,
  tooManyValues,
  MAX_VALUES,
  type Path,
  type Query,
  type Test,
} from "./filter.ts";
import type { Json } from "./protoJson.ts";
import type { Span } from "./zone.ts";

export type SqlValue = string | number | null;

export interface Compiled {
  /** "FROM … WHERE …" */
  from: string;
  order: string;
  values: SqlValue[];
  /** Tests for conditions that SQL cannot express, run on each record that is found; they read these members only. */
  tests: Test[];
  members: Set<string>;
  /** Functions called as "ask(number, …)" in the ORDER BY. */
  questions: ((json: string | null) => SqlValue)[];
}

/** Texts looked for in lists: without their index, SQLite works out a record's texts anew for each. Then they are read once. */
const MOST_TEXTS = 5;

/** Values of a statement that stand in it one by one. */
const MOST_BOUND = 500;

class Compiler {
  private texts = 0;
  readonly values: SqlValue[] = [];
  readonly questions: Compiled["questions"] = [];
  readonly tests: Test[] = [];
  readonly members = new Set<string>();
  private readonly desc: DescMessage;

  constructor(desc: DescMessage) {
    this.desc = desc;
  }

  bind(value: SqlValue): string {
    return `?${this.values.push(value)}`;
  }

  /** Translates a condition to SQL; nothing if SQL cannot express it. */
  private translate(condition: FilterConditionJson): string | undefined {
    const path = findPath(this.desc, condition);
    const column = columnOf(path);
    const bound = this.values.length;
    const sql = column
      ? this.native(column, condition, path.field)
      : (this.amongTexts(path, condition) ?? this.filled(path, condition));
    if (!sql) this.values.length = bound;
    return sql && condition.not ? `(${sql}) IS NOT TRUE` : sql;
  }

  private test(test: Test, ...paths: Path[]): void {
    this.tests.push(test);
    for (const { first } of paths) this.members.add(first.jsonName);
  }

  condition(condition: FilterConditionJson): string {
    const path = findPath(this.desc, condition);
    // Always make the test, since it refuses invalid conditions.
    const test = conditionTest(path, condition);
    const sql = this.translate(condition);
    if (sql) return sql;
    this.test(test, path);
    const column = condition.not ? undefined : columnOf(path);
    return (column?.type === "text" && this.days(column.sql, condition, path.field)) || "1";
  }

  anyOf(conditions: FilterConditionJson[]): string {
    const paths = conditions.map((condition) => findPath(this.desc, condition));
    const tests = conditions.map((condition, index) => conditionTest(paths[index]!, condition));
    const bound = this.values.length;
    const terms = conditions.map((condition) => this.translate(condition));
    if (!terms.includes(undefined)) return `(${terms.join(" OR ")})`;
    // Drop the bound values of the unused terms, which SQLite would refuse.
    this.values.length = bound;
    this.test((record) => tests.some((test) => test(record)), ...paths);
    return "1";
  }

  private native({ sql, type }: Column, condition: FilterConditionJson, field: DescField): string | undefined {
    const { operator = "EQUALS" } = condition;
    if (operator === "NULL" || operator === "NOT_NULL") {
      if (field.message && type !== "time") return undefined;
      const isNull = operator === "NULL";
      return type === "number"
        ? `coalesce(${sql}, 0) ${isNull ? "=" : "<>"} 0`
        : `${sql} IS ${isNull ? "" : "NOT "}NULL`;
    }
    const operands = readOperands(condition, field);
    if (!operands) {
      const text = fold(textOperand(condition));
      return type === "text" && text && !field.message ? `instr(${sql}, ${this.bind(text)}) > 0` : undefined;
    }
    // Numbers and days stored as text sort differently in SQL.
    if (operands.some((operand) => operand.type !== type)) return undefined;
    const sign = signs[operator];
    if (sign === "=" && operands.length > 1 && type !== "time") {
      const values = operands.map((operand) => (operand as { value: string | number }).value);
      const filled = values.filter((value) => value !== "");
      const list = this.among(sql, filled);
      return filled.length === values.length ? list : `(${list} OR ${sql} IS NULL)`;
    }
    if (operands.length > MAX_VALUES) throw tooManyValues(condition);
    const terms = operands.map((operand) => {
      if (operand.type === "time") return this.during(sql, operator, operand.span);
      if (operand.value !== "") return sign ? `${sql} ${sign} ${this.bind(operand.value)}` : undefined;
      return sign === "=" ? `${sql} IS NULL` : undefined;
    });
    if (terms.includes(undefined)) return undefined;
    // Empty texts (NULL) sort before all others.
    if (type === "text" && sign?.startsWith("<")) terms.push(`${sql} IS NULL`);
    return terms.length === 1 ? terms[0] : `(${terms.join(" OR ")})`;
  }

  private during(sql: string, operator: string, { start, end }: Span): string {
    const at = (time: number) => this.bind(new Date(time).toISOString());
    if (operator === "GT") return `${sql} > ${at(end)}`;
    if (operator === "GTE") return `${sql} >= ${at(start)}`;
    if (operator === "LT") return `${sql} < ${at(start)}`;
    return operator === "LTE" ? `${sql} <= ${at(end)}` : `${sql} BETWEEN ${at(start)} AND ${at(end)}`;
  }

  /** An IN condition; many values are passed as one JSON list, since SQLite reads each sign of a statement anew. */
  private among(sql: string, values: SqlValue[]): string {
    if (values.length > MAX_VALUES || this.values.length + values.length > MOST_BOUND)
      return `${sql} IN (SELECT value FROM json_each(${this.bind(JSON.stringify(values))}))`;
    return `${sql} IN (${values.map((value) => this.bind(value)).join(", ")})`;
  }

  /** A condition on texts in a list, if an index holds them. */
  private amongTexts(path: Path, condition: FilterConditionJson): string | undefined {
    const { operator = "EQUALS" } = condition;
    if (!["CONTAINS", "EQUALS", "IN"].includes(operator) || !hasTexts(this.desc, path)) return undefined;
    const operands = readOperands(condition, path.field) ?? [{ type: "text", value: textOperand(condition) } as const];
    if (!operands.every((operand) => operand.type === "text" && operand.value)) return undefined;
    if (operands.length > MAX_VALUES) throw tooManyValues(condition);
    this.texts += operands.length;
    if (this.texts > MOST_TEXTS) return undefined;
    const terms = operands.map(({ value }: { value?: string | number }) => {
      const line = lineOf(String(value));
      return `instr(${textsColumn(this.desc, path)}, ${this.bind(operator === "CONTAINS" ? line : `\n${line}\n`)}) > 0`;
    });
    return `(${terms.join(" OR ")})`;
  }

  /** Whether anything in a list has a text, such as the id that each line of an order has. */
  private filled({ field, first, steps }: Path, { operator }: FilterConditionJson): string | undefined {
    const isNull = operator === "NULL";
    if (!isNull && operator !== "NOT_NULL") return undefined;
    const isText = field.fieldKind === "scalar" && field.scalar === ScalarType.STRING;
    if (first.fieldKind !== "list" || steps.length !== 2 || !isText) return undefined;
    const [list, member] = steps.map((step) => literal(`$.${step}`));
    return `${isNull ? "NOT " : ""}EXISTS (SELECT 1 FROM json_each(data, ${list}) WHERE value ->> ${member} <> '')`;
  }

  /** Narrows days and times stored as text to the right days, give or take one for the time zone. */
  private days(sql: string, condition: FilterConditionJson, field: DescField): string | undefined {
    const spans = (readOperands(condition, field) ?? []).flatMap((operand) =>
      operand.type === "time" ? [operand.span] : [],
    );
    if (!spans.length) return undefined;
    const day = (time: number, days: number) =>
      this.bind(new Date(time + days * 86_400_000).toISOString().slice(0, 10));
    const { operator = "EQUALS" } = condition;
    const terms: string[] = [];
    if (!operator.startsWith("L")) terms.push(`${sql} >= ${day(Math.min(...spans.map(({ start }) => start)), -1)}`);
    if (!operator.startsWith("G")) terms.push(`${sql} < ${day(Math.max(...spans.map(({ end }) => end)), 2)}`);
    return terms.join(" AND ");
  }

  match(fieldName: string, wanted: Json | undefined): string {
    const path = findPath(this.desc, { fieldName });
    const column = columnOf(path);
    if (!column) {
      this.test(matchTest(path, wanted), path);
      // Skip records whose JSON does not contain the id.
      return isId(wanted) ? `instr(data, ${this.bind(wanted)}) > 0` : "1";
    }
    const keys = [wanted].flat().map(keyOf(path.field));
    const values = keys.filter((key) => key !== "" && key !== -Infinity);
    // With one value the index also gives the order; with several it cannot.
    const list = values.length === 1 ? `${column.sql} = ${this.bind(values[0]!)}` : this.among(column.sql, values);
    return values.length === keys.length ? list : `(${list} OR ${column.sql} IS NULL)`;
  }

  order(path: Path): string {
    const column = columnOf(path);
    if (column) return column.sql;
    const key = keyOf(path.field);
    const name = path.first.jsonName;
    this.questions.push((json) => key(path.read(json === null ? {} : { [name]: JSON.parse(json) as Json })[0]));
    return `ask(${this.questions.length - 1}, data -> '$.${name}')`;
  }
}

const isId = (value: Json | undefined): value is string => typeof value === "string" && /^[0-9a-f]{24}$/.test(value);

const signs: Record<string, string | undefined> = { EQUALS: "=", IN: "=", GT: ">", GTE: ">=", LT: "<", LTE: "<=" };

/** Records of which a scan takes long if it looks into each of them, and not into the index of texts. */
const MANY = 3000;
/** Signs of a condition's value: with thousands of them each record is compared with each. */
const LONG = 2000;

/** Whether a query has to scan all records: for a search text, or for fields without a column, such as the products of sales. */
export function readsAll(
  desc: DescMessage,
  { main, conditions = [], orConditions = [], orderBy = [] }: FilterJson,
  isLarge: (from?: number) => boolean,
): boolean {
  if (main && isLarge()) return true;
  const compared = [...conditions, ...orConditions];
  try {
    const isSlow =
      compared.some(({ value }) => String(value).length > LONG) ||
      [...compared, ...orderBy].some((part) => !columnOf(findPath(desc, part)));
    return isSlow && isLarge(MANY);
  } catch {
    // The field is unknown here: the list translates it, or refuses it.
    return false;
  }
}

export type StoredQuery = Query & {
  /** Lists deleted records only, or "too" beside the others. */
  hidden?: boolean | "too";
};

export function compile(desc: DescMessage, org: string, query: StoredQuery): Compiled {
  const kind = desc.typeName;
  checkSize(query);
  const compiler = new Compiler(desc);
  // With the plus SQLite looks up the ids, where it would go through all records of the company for them.
  const column = query.ids?.length ? "+live" : "live";
  const live = query.hidden === "too" ? "" : ` AND ${column} IS ${query.hidden ? "NULL" : "1"}`;
  const scope = `org = ${compiler.bind(org)}${live}`;
  const terms = [
    ...Object.entries(query.match ?? {}).map(([name, wanted]) => compiler.match(name, wanted as Json | undefined)),
    ...(query.conditions ?? []).map((condition) => compiler.condition(condition)),
    ...groupsOf(query.orConditions ?? []).map((group) => compiler.anyOf(group)),
  ];
  if (query.ids?.length) terms.push(`id IN (SELECT value FROM json_each(${compiler.bind(JSON.stringify(query.ids))}))`);
  // List the records that were deleted last first, since people want to restore those.
  const isByDeletion = query.hidden === true && !query.orderBy?.length;
  const orders = isByDeletion ? [] : ordersOf(desc, query.orderBy ?? []);
  // The plus keeps SQLite from using the index for the order, which is worth it only for a first page.
  const free = query.limit ? "" : "+";
  const sorted = isByDeletion
    ? ["deleted_at DESC"]
    : orders.map(({ path, isDown }) => `${free}${compiler.order(path)} ${isDown ? "DESC" : "ASC"}`);
  const order = [...sorted, `${free}row ${(orders.length ? orders.at(-1)!.isDown : true) ? "DESC" : "ASC"}`].join(", ");

  // Search in the list's index, which is far quicker than in the records. SQLite evaluates the first condition first.
  const words = searchWords(query.main ?? "").map(
    (forms) => `(${forms.map((word) => `instr(${searchColumn(desc)}, ${compiler.bind(word)}) > 0`).join(" OR ")})`,
  );
  const source = words.length ? `${quote(kind)} INDEXED BY ${listIndex(kind)}` : quote(kind);
  const from = `FROM ${source} WHERE ${[scope, ...words, ...terms].join(" AND ")}`;
  const { values, questions, tests, members } = compiler;
  return { from, order: `ORDER BY ${order}`, values, questions, tests, members };
}
