/** One kind of record of one company, typed by its message: what registers and rules read and write. */
import { getOption, type DescField, type DescMessage, type MessageJsonType } from "@bufbuild/protobuf";
import { randomBytes } from "node:crypto";
import { limits, read_only } from "#schema/api/options_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { fieldCaptions } from "../src/core/crud/fieldCaptions.ts";
import { invalid, notFound } from "./errors.ts";
import { applyFilter } from "./filter.ts";
import { keepSecrets, readMessage, type JsonObject } from "./messages.ts";
import type { Author, Entry, Store, Version } from "./store.ts";

/** Grows with time, so that records made later sort after the earlier ones. */
export const newId = () => Math.floor(Date.now() / 1000).toString(16).padStart(8, "0") + randomBytes(8).toString("hex");

/**
 * `create` and `update` meet in `write`, which checks limits, carries secrets over, stamps and
 * stores. `hide` and `restore` put the data back as it was, so neither checks nor stamps run
 * there.
 */
export class Records<Desc extends DescMessage = DescMessage, T = MessageJsonType<Desc>> {
  private readonly store: Store;
  private readonly desc: Desc;
  private readonly org: string;
  private readonly author: Author;

  constructor(store: Store, desc: Desc, org: string, author: Author) {
    this.store = store;
    this.desc = desc;
    this.org = org;
    this.author = author;
  }

  /**
   * The message's full name is part of the store key, so renaming a message in the schema leaves
   * its stored records out of reach.
   */
  private get kind(): string {
    return this.desc.typeName;
  }

  list(filter: FilterJson = {}): T[] {
    return applyFilter(this.desc, this.store.live(this.kind, this.org), filter) as T[];
  }

  /**
   * Missing and hidden records both give undefined here, where `get` throws.
   */
  find(id: string): T | undefined {
    const entry = this.store.get(this.kind, this.org, id);
    return entry && !entry.deletedAt ? (entry.data as T) : undefined;
  }

  get(id: string): T {
    return this.entry(id).data as T;
  }

  /**
   * `get`, `update` and `hide` all pass through here, so a hidden record must be restored before
   * it can be changed or hidden again.
   */
  private entry(id: string): Entry {
    const entry = this.store.get(this.kind, this.org, id);
    if (!entry) throw notFound();
    if (entry.deletedAt) throw notFound("Este registro foi excluído.");
    return entry;
  }

  /** A new record. An id is for sample data and for records that another one names. */
  create(record: T, id = newId()): T {
    // Asks the store directly, which also returns hidden entries: the id of a hidden record stays
    // taken.
    if (this.store.get(this.kind, this.org, id)) throw invalid(`Já existe um registro com o id "${id}".`, "id");
    return this.write(id, readMessage(this.desc, record), undefined, "CREATE");
  }

  /** Replaces the whole record, but for its id, its making and the secrets that the new one leaves out. */
  update(id: string, record: T): T {
    return this.write(id, readMessage(this.desc, record), this.entry(id).data, "UPDATE");
  }

  /** Hides the record; `restore` brings it back. */
  hide(id: string): void {
    const { data } = this.entry(id);
    const deleted = { id, data, deletedAt: new Date().toISOString(), deletedBy: this.author.name };
    this.store.put(this.kind, this.org, deleted, { action: "DELETE", author: this.author });
  }

  /**
   * Gives whole entries rather than their data, so that `deletedAt` and `deletedBy` come along.
   */
  hidden(): Entry<T>[] {
    return this.store.list(this.kind, this.org, { deleted: true }) as Entry<T>[];
  }

  restore(id: string): T {
    // `entry` would refuse a hidden record, so the store is read directly.
    const entry = this.store.get(this.kind, this.org, id);
    if (!entry) throw notFound();
    if (entry.deletedAt) {
      // The new entry lacks `deletedAt`, and that alone makes the record visible again. A record
      // that was not hidden gets no RESTORE version.
      this.store.put(this.kind, this.org, { id, data: entry.data }, { action: "RESTORE", author: this.author });
    }
    return entry.data as T;
  }

  /** Removes the record for good, with its history. */
  remove(id: string): void {
    if (!this.store.get(this.kind, this.org, id)) throw notFound();
    this.store.remove(this.kind, this.org, id);
  }

  versions(id: string): Version[] {
    return this.store.versions(this.kind, this.org, id);
  }

  private write(id: string, record: JsonObject, before: JsonObject | undefined, action: string): T {
    // Runs before the old secrets are merged in, so only what the caller sent is checked.
    checkLimits(this.desc, record);
    // `id` comes last in the spread and wins over one inside the record. The spread also makes a
    // new object, which `stamp` may then change.
    const data = stamp(this.desc, { ...keepSecrets(this.desc, record, before), id }, before, this.author);
    this.store.put(this.kind, this.org, { id, data }, { action, author: this.author });
    return data as T;
  }
}

/** Who made and changed the record, and when, wherever its message has a place for it. */
function stamp(desc: DescMessage, record: JsonObject, before: JsonObject | undefined, author: Author): JsonObject {
  // One instant for all stamps: a new record has equal `createdAt` and `updatedAt`, and a later
  // update moves only the second.
  const now = new Date().toISOString();
  const stamps = (old: JsonObject | undefined) => ({ createdAt: old?.createdAt ?? now, updatedAt: now });
  for (const field of desc.fields) {
    if (field.message?.typeName === "metadata.RecordFields") {
      const old = before?.[field.jsonName] as JsonObject | undefined;
      // Replaces whatever the caller sent; the user is the one of the latest write, while
      // `createdAt` comes from the old record.
      record[field.jsonName] = { ...stamps(old), userId: author.id, userName: author.name };
    } else if (field.jsonName in stamps(before) && field.message) {
      record[field.jsonName] = stamps(before)[field.jsonName as "createdAt" | "updatedAt"];
    }
  }
  return record;
}

/**
 * Holds for text fields whose schema sets no maximum.
 */
const MAX_TEXT = 1_000_000;

/** Refuses texts and numbers outside the limits that the schema sets. */
export function checkLimits(desc: DescMessage, message: JsonObject, { path = "", deep = true } = {}): void {
  for (const field of desc.fields) {
    // A field left out is undefined and passes, even when it has a minimum length.
    const value = message[field.jsonName];
    const name = path + field.jsonName;
    if (field.message) {
      // Google's well-known types have JSON forms of their own, such as a plain string for a
      // timestamp, so their fields can't be walked.
      if (!deep || !value || field.message.typeName.startsWith("google.")) continue;
      // `Object.values` serves lists and maps alike. The path carries no index or key: `name`
      // inside any item of `items` is reported as `items.name`.
      const items = field.fieldKind === "message" ? [value] : Object.values(value);
      for (const item of items) checkLimits(field.message, item as JsonObject, { path: `${name}.` });
    } else if (typeof value === "string" || typeof value === "number") {
      checkValue(field, value, name);
    }
  }
}

/** What users call the fields that most registers have. */
const captions: Record<string, string> = { name: "Nome", description: "Descrição", type: "Tipo", ...fieldCaptions };

function checkValue(field: DescField, value: string | number, name: string): void {
  const caption = captions[field.jsonName] ?? name;
  const { minLength, maxLength = 0, min, max } = getOption(field, limits);
  // ProtoJSON also writes 64-bit integers as strings; those skip the length checks and reach the
  // numeric limits below through `Number`.
  if (typeof value === "string" && field.scalar === 9) {
    // The minimum counts trimmed text, the maximum all of it: with a minimum of 3, "  ab " counts
    // as 2 and fails, while with a maximum of 4 its 5 characters fail too.
    const length = value.trim().length;
    if (length < minLength) {
      throw invalid(length === 0 ? `Preencha o campo "${caption}".` : `O campo "${caption}" deve ter pelo menos ${minLength} caracteres.`, name);
    }
    const most = maxLength || MAX_TEXT;
    if (value.length > most) throw invalid(`O texto do campo "${caption}" passa do limite de ${most} caracteres.`, name);
  }
  // Compared with undefined, not by truth, so that a limit of 0 still holds.
  if (min !== undefined && Number(value) < min) throw invalid(`O campo "${caption}" deve ser no mínimo ${min}.`, name);
  if (max !== undefined && Number(value) > max) throw invalid(`O campo "${caption}" deve ser no máximo ${max}.`, name);
}

/** The stored values of what only the gateway writes. */
export function keepReadOnly(desc: DescMessage, record: JsonObject, before: JsonObject | undefined): JsonObject {
  // A shallow copy, so the caller's record keeps its own values.
  const copy = { ...record };
  for (const field of desc.fields) {
    const name = field.jsonName;
    const stored = before?.[name];
    if (getOption(field, read_only)) {
      // With nothing stored, as on a new record, the caller's value is dropped rather than
      // accepted.
      if (stored === undefined) delete copy[name];
      else copy[name] = stored;
    } else if (field.fieldKind === "message" && copy[name] && !field.message.typeName.startsWith("google.")) {
      // When the nested message was not stored before, `stored` is undefined and its read-only
      // fields are dropped in the same way.
      copy[name] = keepReadOnly(field.message, copy[name] as JsonObject, stored as JsonObject | undefined);
    }
  }
  return copy;
}
