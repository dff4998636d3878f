/** The filter of list requests as SQL. What SQLite cannot tell itself, it asks the functions of filter.ts. */
import type { DescField, DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { columnOf, listIndex, quote, searchColumn, type Column } from "./columns.ts";
import {
  conditionTest, findPath, fold, groupsOf, keyOf, matchTest, ordersOf, readOperands, searchWords, textOperand, type Path, type Query,
} from "./filter.ts";
import { readStored, type Json, type JsonObject } from "./protoJson.ts";
import type { Span } from "./zone.ts";

export type SqlValue = string | number | null;

/** A function of a record of which only one member is read. */
type Answer = (record: JsonObject) => boolean | SqlValue;

export interface Compiled {
  /** "FROM … WHERE …" */
  from: string;
  order: string;
  values: SqlValue[];
  /** What "ask(number, …)" in the SQL calls. */
  questions: ((json: string | null) => SqlValue)[];
  /** SQL for what a function reads from one member of each record. */
  ask: (field: DescField, answer: Answer) => string;
}

class Compiler {
  readonly values: SqlValue[] = [];
  readonly questions: Compiled["questions"] = [];
  private readonly desc: DescMessage;

  constructor(desc: DescMessage) {
    this.desc = desc;
  }

  bind(value: SqlValue): string {
    return `?${this.values.push(value)}`;
  }

  /** For what has no column: SQLite hands over the member, and a function answers. */
  ask(field: DescField, answer: Answer): string {
    const name = field.jsonName;
    this.questions.push((json) => {
      const result = answer({ [name]: readStored(field, json === null ? undefined : (JSON.parse(json) as Json)) });
      return typeof result === "boolean" ? Number(result) : result;
    });
    return `ask(${this.questions.length - 1}, data -> '$.${name}')`;
  }

  condition(condition: FilterConditionJson): string {
    const path = findPath(this.desc, condition);
    // Made in any case: it refuses what nobody can compare.
    const test = conditionTest(path, condition);
    const column = columnOf(path);
    const native = column && this.native(column, condition, path.field);
    if (native) return condition.not ? `(${native}) IS NOT TRUE` : native;
    const days = column?.type === "text" && !condition.not && this.days(column.sql, condition, path.field);
    return days ? `(${days} AND ${this.ask(path.first, test)})` : this.ask(path.first, test);
  }

  private native({ sql, type }: Column, condition: FilterConditionJson, field: DescField): string | undefined {
    const { operator = "EQUALS" } = condition;
    if (operator === "NULL" || operator === "NOT_NULL") {
      if (field.message && type !== "time") return undefined;
      const isNull = operator === "NULL";
      return type === "number" ? `coalesce(${sql}, 0) ${isNull ? "=" : "<>"} 0` : `${sql} IS ${isNull ? "" : "NOT "}NULL`;
    }
    const operands = readOperands(condition, field);
    if (!operands) {
      const text = fold(textOperand(condition));
      return type === "text" && text && !field.message ? `instr(${sql}, ${this.bind(text)}) > 0` : undefined;
    }
    // Numbers and days that are kept as text have an order of their own.
    if (operands.some((operand) => operand.type !== type)) return undefined;
    const sign = signs[operator];
    if (sign === "=" && operands.length > 1 && operands.every((operand) => operand.type !== "time" && operand.value !== "")) {
      return `${sql} IN (${operands.map((operand) => this.bind((operand as { value: string | number }).value)).join(", ")})`;
    }
    const terms = operands.map((operand) => {
      if (operand.type === "time") return this.during(sql, operator, operand.span);
      if (operand.value !== "") return sign ? `${sql} ${sign} ${this.bind(operand.value)}` : undefined;
      return sign === "=" ? `${sql} IS NULL` : undefined;
    });
    if (terms.includes(undefined)) return undefined;
    // An empty text comes before all others.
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

  /** Days and times kept as text, roughly: written with any zone, they lie at most a day beside. */
  private days(sql: string, condition: FilterConditionJson, field: DescField): string | undefined {
    const spans = (readOperands(condition, field) ?? []).flatMap((operand) => (operand.type === "time" ? [operand.span] : []));
    if (!spans.length) return undefined;
    const day = (time: number, days: number) => this.bind(new Date(time + days * 86_400_000).toISOString().slice(0, 10));
    const { operator = "EQUALS" } = condition;
    const terms: string[] = [];
    if (!operator.startsWith("L")) terms.push(`${sql} >= ${day(Math.min(...spans.map(({ start }) => start)), -1)}`);
    if (!operator.startsWith("G")) terms.push(`${sql} < ${day(Math.max(...spans.map(({ end }) => end)), 2)}`);
    return terms.join(" AND ");
  }

  match(fieldName: string, wanted: Json | undefined): string {
    const path = findPath(this.desc, { fieldName });
    const column = columnOf(path);
    if (!column) return this.ask(path.first, matchTest(path, wanted));
    const keys = [wanted].flat().map(keyOf(path.field));
    const values = keys.filter((key) => key !== "" && key !== -Infinity);
    const list = `${column.sql} IN (${values.map((value) => this.bind(value)).join(", ")})`;
    return values.length === keys.length ? list : `(${list} OR ${column.sql} IS NULL)`;
  }

  order(path: Path): string {
    const key = keyOf(path.field);
    return columnOf(path)?.sql ?? this.ask(path.first, (record) => key(path.read(record)[0]));
  }
}

const signs: Record<string, string | undefined> = { EQUALS: "=", IN: "=", GT: ">", GTE: ">=", LT: "<", LTE: "<=" };

export type StoredQuery = Query & {
  /** The deleted records instead of those in use. */
  hidden?: boolean;
};

export function compile(desc: DescMessage, org: string, query: StoredQuery): Compiled {
  const kind = desc.typeName;
  const compiler = new Compiler(desc);
  const scope = `org = ${compiler.bind(org)} AND live IS ${query.hidden ? "NULL" : "1"}`;
  const terms = [
    ...Object.entries(query.match ?? {}).map(([name, wanted]) => compiler.match(name, wanted as Json | undefined)),
    ...(query.conditions ?? []).map((condition) => compiler.condition(condition)),
    ...groupsOf(query.orConditions ?? []).map((group) => `(${group.map((condition) => compiler.condition(condition)).join(" OR ")})`),
  ];
  if (query.ids?.length) terms.push(`id IN (SELECT value FROM json_each(${compiler.bind(JSON.stringify(query.ids))}))`);
  // What was deleted last is what people want back.
  const isByDeletion = query.hidden && !query.orderBy?.length;
  const orders = isByDeletion ? [] : ordersOf(desc, query.orderBy ?? []);
  const sorted = isByDeletion ? ["deleted_at DESC"] : orders.map(({ path, isDown }) => `${compiler.order(path)} ${isDown ? "DESC" : "ASC"}`);
  const order = [...sorted, `row ${(orders.length ? orders.at(-1)!.isDown : true) ? "DESC" : "ASC"}`].join(", ");

  // The index of the list holds the searched texts: together they are read in no time, from the records in seconds. What
  // stands first is looked at first.
  const words = searchWords(query.main ?? "").map((word) => `instr(${searchColumn(desc)}, ${compiler.bind(word)}) > 0`);
  const source = words.length ? `${quote(kind)} INDEXED BY ${listIndex(kind)}` : quote(kind);
  const from = `FROM ${source} WHERE ${[scope, ...words, ...terms].join(" AND ")}`;
  const { values, questions } = compiler;
  return { from, order: `ORDER BY ${order}`, values, questions, ask: compiler.ask.bind(compiler) };
}
