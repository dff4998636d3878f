/** SQL expressions for the fields of stored records, and their indexes. */
import { getOption, hasOption, ScalarType, type DescField, type DescMessage } from "@bufbuild/protobuf";
import { identity, index, sums, unique } from "#schema/api/options_pb.js";
import { dayOf, dayText } from "../../src/core/money/days.ts";
import { invalid, type Refusal } from "./errors.ts";
import { findPath, fold, nameField, searchFields, searchSignature, type Path } from "./filter.ts";
import { captionOf } from "./captions.ts";
import type { JsonObject } from "./protoJson.ts";
import { optionOf } from "./options.ts";

export interface Column {
  /** SQL expression of the value; NULL for an empty text, a missing time, and an optional number that is missing. */
  sql: string;
  type: "text" | "number" | "time";
}

/*
 * Indexes store the results of the SQL functions "fold", "lines" and "search". If you change what these return, rename them
 * here and in store.ts, so that the indexes are made anew.
 */

export const quote = (name: string) => `"${name.replaceAll('"', '""')}"`;
export const literal = (text: string) => `'${text.replaceAll("'", "''")}'`;

const longs = new Set([
  ScalarType.INT64,
  ScalarType.UINT64,
  ScalarType.SINT64,
  ScalarType.FIXED64,
  ScalarType.SFIXED64,
]);

const known = new WeakMap<Path, { column: Column | undefined }>();

/** The SQL column of a path; nothing for lists, maps and most members of inner messages, which only filter.ts can read. */
export function columnOf(path: Path): Column | undefined {
  const found = known.get(path) ?? { column: findColumn(path) };
  known.set(path, found);
  return found.column;
}

function findColumn({ field, steps, isPlain }: Path): Column | undefined {
  if (!isPlain) return undefined;
  const value = (path: string) => `json_extract(data, ${literal(path)})`;
  const path = `$.${steps.join(".")}`;
  if (field.message) {
    if (field.message.typeName === "google.protobuf.Timestamp") return { sql: value(path), type: "time" };
    // A record inside another one is compared by its id.
    const hasId = field.message.fields.some(
      ({ jsonName, scalar }) => jsonName === "id" && scalar === ScalarType.STRING,
    );
    return hasId ? { sql: `fold(${value(`${path}.id`)})`, type: "text" } : undefined;
  }
  if (field.scalar === ScalarType.STRING) return { sql: `fold(${value(path)})`, type: "text" };
  if (field.scalar === ScalarType.BOOL) return { sql: `coalesce(${value(path)}, 0)`, type: "number" };
  // Defaults are not stored, and inside a message SQL cannot tell a default from a missing message.
  if (steps.length > 1 || field.scalar === ScalarType.BYTES) return undefined;
  const isOptional = field.presence !== 2;
  if (field.enum) {
    const name = isOptional ? value(path) : `coalesce(${value(path)}, ${literal(field.enum.values[0].name)})`;
    return { sql: `lower(${name})`, type: "text" };
  }
  const number = longs.has(field.scalar!) ? `CAST(${value(path)} AS NUMERIC)` : value(path);
  return { sql: isOptional ? number : `coalesce(${number}, 0)`, type: "number" };
}

const columnNamed = (desc: DescMessage, fieldName: string): Column => {
  const path = findPath(desc, { fieldName });
  const column = fieldName.includes("[*]") ? ({ sql: textsColumn(desc, path), type: "text" } as const) : columnOf(path);
  if (!column) throw new Error(`${desc.typeName}.${fieldName} cannot have an index.`);
  return column;
};

/** The texts at a path through a list, such as the names of a sale's products: a line for each. */
export const textsColumn = (desc: DescMessage, { steps }: Path): string =>
  `lines(${literal(`${desc.typeName} ${steps.join(".")}`)}, data -> ${literal(`$.${steps[0]}`)})`;

/** A text in the form in which `textsColumn` holds it. */
export const lineOf = (text: string): string => fold(text).replaceAll("\n", " ");

export const readTexts = (desc: DescMessage, fieldName: string, json: string): string => {
  const path = findPath(desc, { fieldName });
  const texts = path.read({ [path.steps[0]]: JSON.parse(json) }).map((value) => `${lineOf(String(value ?? ""))}\n`);
  return `\n${texts.join("")}`;
};

const summed = new WeakMap<DescMessage, Set<string>>();

/** Whether an index holds these texts. */
export function hasTexts(desc: DescMessage, { steps }: Path): boolean {
  const names =
    summed.get(desc) ?? new Set(getOption(desc, sums).flatMap((list) => list.replaceAll("[*]", "").split(",")));
  summed.set(desc, names);
  return steps.length > 1 && names.has(steps.join("."));
}

/** The searched texts of a record; part of the list's index, so that a search reads nothing else. */
export function searchColumn(desc: DescMessage): string {
  const members = searchFields(desc).map(({ jsonName }) => `${literal(jsonName)}, data -> ${literal(`$.${jsonName}`)}`);
  return `search(${literal(searchSignature(desc))}, json_object(${members.join(", ")}))`;
}

export const listIndex = (kind: string) => quote(`${kind} list`);

const isIndexed = (field: DescField) => optionOf(field, index) || optionOf(field, identity) || hasOption(field, unique);

/** The indexes of a kind of record, by their names: its list in its usual order, and one for each marked field. */
export function indexesOf(kind: string, desc: DescMessage | undefined): Map<string, string> {
  const indexes = new Map<string, string>();
  const add = (name: string, columns: string[], { kindOfIndex = "INDEX", where = "" } = {}) =>
    indexes.set(
      `${kind} ${name}`,
      `CREATE ${kindOfIndex} ${quote(`${kind} ${name}`)} ON ${quote(kind)} (org, live, ${columns.join(", ")})${where}`,
    );
  if (!desc) {
    add("list", ["row"]);
    return indexes;
  }
  const name = nameField(desc);
  add("list", [...(name ? [columnNamed(desc, name).sql] : []), "row", searchColumn(desc)]);
  for (const field of desc.fields) {
    // Index the stamps of a record by its creation time.
    const path = field.message?.typeName === "metadata.RecordFields" ? `${field.jsonName}.createdAt` : field.jsonName;
    if (isIndexed(field)) {
      const { sql } = columnNamed(desc, path);
      // Leave out empty ids: most records name no document, and SQLite would think the index useless.
      add(field.jsonName, [sql], { where: /(_id|Id)$/.test(field.name) ? ` WHERE ${sql} IS NOT NULL` : "" });
    }
    if (!hasOption(field, unique)) continue;
    // In a unique index SQLite allows several NULL: hidden records and empty values may repeat.
    const { sql, type } = columnNamed(desc, field.jsonName);
    const others = optionOf(field, unique).with.map((other) => `coalesce(${columnNamed(desc, other).sql}, '')`);
    add(`${field.jsonName} unique`, [type === "number" ? `nullif(${sql}, 0)` : sql, ...others], {
      kindOfIndex: "UNIQUE INDEX",
    });
  }
  for (const names of getOption(desc, sums))
    add(
      names,
      names.split(",").map((fieldName) => columnNamed(desc, fieldName).sql),
    );
  return indexes;
}

/** The refusal for a duplicate value, from SQLite's message, which names the index. */
export function twinRefusal(desc: DescMessage, message: string, data: JsonObject): Refusal {
  const field = desc.fields.find(({ jsonName }) => message.includes(`'${desc.typeName} ${jsonName} unique'`))!;
  const fields = [field, ...optionOf(field, unique).with.map((name) => findPath(desc, { fieldName: name }).first)];
  const values = fields.flatMap((one) => {
    const value = shownValue(one.jsonName, data);
    return value ? [`${captionOf(one)} "${value}"`] : [];
  });
  return invalid(
    `Já existe um registro com ${values.join(" e ") || `o mesmo valor em ${fields.map((one) => captionOf(one)).join(" e ")}`}.`,
    field.jsonName,
  );
}

/** The value as people know it: for an id the name of that record, which most records keep beside it. */
function shownValue(member: string, data: JsonObject): string {
  const stem = /^(.+)Id$/.exec(member)?.[1];
  const value = String((stem ? (data[`${stem}Nome`] ?? data[`${stem}Name`]) : data[member]) ?? "");
  if (/^\d{4}-\d\d-\d\dT/.test(value)) return dayText(dayOf(value));
  return value.replace(/^(\d{4})-(\d\d)-(\d\d)$/, "$3/$2/$1");
}
