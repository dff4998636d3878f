/**
 * Standard tables that a company can override: the system has the standard rows, and a company's own row with the same code replaces one. The id
 * is made of the code, so that products and notes can refer to rows by code.
 */
import type { DescMessage } from "@bufbuild/protobuf";
import { isDeepStrictEqual } from "node:util";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { onlyNumber } from "../../../../src/core/format/text.ts";
import { type Context } from "../../../core/context.ts";
import { MAKER } from "../../../core/access/companyState.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { keyOf, ordersOf, type Query } from "../../../core/filter.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import type { Records } from "../../../core/records.ts";
import type { Store } from "../../../core/store.ts";
import { demandUnused } from "../../../core/uses.ts";

const emptyOf = (value: unknown) => (typeof value === "number" ? 0 : typeof value === "boolean" ? false : "");

export const codeId = (code: string): string => onlyNumber(code).padStart(24, "0");

export class StandardTable<Row extends object> {
  private readonly context: Context;
  private readonly desc: DescMessage;
  private readonly code: keyof Row & string;
  private readonly standard: Records<DescMessage, Row>;
  private readonly own: Records<DescMessage, Row>;
  /** Whether the user belongs to the maker of the system, who edits the standard rows themselves. */
  readonly isMaker: boolean;

  constructor(context: Context, desc: DescMessage, code: keyof Row & string) {
    this.context = context;
    this.desc = desc;
    this.code = code;
    this.isMaker = context.caller.orgId === MAKER;
    this.standard = context.records(desc, "") as unknown as Records<DescMessage, Row>;
    this.own = this.isMaker ? this.standard : (context.records(desc) as unknown as Records<DescMessage, Row>);
  }

  private codeOf(row: Row): string {
    return String(row[this.code] ?? "");
  }

  /** Finds a row by id or code. */
  find(key: string): (Row & { padrao: boolean }) | undefined {
    const id = codeId(key);
    const own = this.isMaker ? undefined : this.own.find(id);
    const row = own ?? this.standard.find(id);
    return row && { ...row, padrao: !own };
  }

  get(key: string | undefined): Row & { padrao: boolean } {
    if (!key) throw invalid("A chamada não diz qual é o registro.", "id");
    const row = this.find(key);
    if (!row) throw notFound();
    return row;
  }

  /** Lists own and standard rows together, by code unless the filter has another order. */
  list(filter: FilterJson = {}, ids: readonly string[] = []): (Row & { padrao: boolean })[] {
    const { limit = 0, page = 1, skip = 0 } = filter;
    const orderBy = filter.orderBy?.length ? filter.orderBy : [{ fieldName: this.code }];
    const wanted = [...ids, ...(filter.ids ?? [])].map(codeId);
    const query = { ...filter, orderBy, ids: wanted, limit: 0, page: 1, skip: 0 } as Query<Row>;
    const start = skip + limit * (Math.max(page, 1) - 1);
    const rows: (Row & { padrao: boolean })[] = [];
    let place = 0;
    for (const row of this.merged(query)) {
      if (place++ < start) continue;
      rows.push(row);
      if (limit && rows.length >= limit) break;
    }
    return rows;
  }

  private *merged(query: Query<Row>): Generator<Row & { padrao: boolean }> {
    const orders = ordersOf(this.desc, query.orderBy ?? []).map(({ path, isDown }) => ({
      path,
      key: keyOf(path.field),
      sign: isDown ? -1 : 1,
    }));
    const isBefore = (a: Row, b: Row) => {
      for (const { path, key, sign } of orders) {
        const [first, second] = [key(path.read(a as JsonObject)[0]), key(path.read(b as JsonObject)[0])];
        if (first !== second) return (first < second ? sign : -sign) > 0;
      }
      return true;
    };
    const own = this.isMaker ? [][Symbol.iterator]() : this.own.iterate(query);
    let mine = own.next();
    for (const row of this.standard.iterate(query)) {
      while (!mine.done && isBefore(mine.value, row)) {
        yield { ...mine.value, padrao: false };
        mine = own.next();
      }
      if (this.isMaker || !this.own.find((row as { id: string }).id)) yield { ...row, padrao: true };
    }
    for (; !mine.done; mine = own.next()) yield { ...mine.value, padrao: false };
  }

  /** Creates or updates the company's own row. */
  save(row: Row): Row & { padrao: boolean } {
    const id = codeId(this.codeOf(row));
    // Restore a deleted row before updating it.
    if (this.own.hidden({ ids: [id] } as Query<Row>).length) this.own.restore(id);
    const saved = this.own.find(id) ? this.own.update(id, row) : this.own.create(row, id);
    return { ...saved, padrao: this.isMaker };
  }

  create(row: Row): Row & { padrao: boolean } {
    const code = this.codeOf(row);
    if (this.own.find(codeId(code))) throw invalid(`O código ${code} já está na tabela.`, this.code);
    return this.save(row);
  }

  update(key: string | undefined, change: (row: Row) => Row): Row & { padrao: boolean } {
    const before = this.get(key);
    const row = change(before);
    if (this.codeOf(row) !== this.codeOf(before)) {
      throw invalid("O código de um registro não muda. Inclua outro registro para o novo código.", this.code);
    }
    return this.save(row);
  }

  /** Imports a row from a file. Only members that the file has change. */
  take(row: Row): "created" | "updated" | "unchanged" {
    const before = this.find(this.codeOf(row));
    const isNew =
      !before ||
      Object.entries(row).some(
        ([member, value]) => !isDeepStrictEqual(value, before[member as keyof Row] ?? emptyOf(value)),
      );
    if (!isNew) return "unchanged";
    this.save({ ...before, ...row });
    return before ? "updated" : "created";
  }

  /** Deletes the company's own row, so that the standard one applies again. A code without a standard row must not be in use. */
  remove(key: string): void {
    const id = codeId(key);
    if (this.own.find(id)) {
      if (!this.standard.find(id)) demandUnused(this.context, this.desc, id);
      return this.own.hide(id);
    }
    if (this.standard.find(id)) throw invalid("Este código vem com o sistema e não pode ser excluído.");
    throw notFound();
  }
}

const FILLED = "gateway.FiscalTables";

/** Fills a standard table from a file, once: rows that the maker has deleted stay deleted. */
export async function fillTable(
  store: Store,
  desc: DescMessage,
  code: string,
  read: () => Promise<readonly object[]>,
): Promise<void> {
  if (!store.get(FILLED, "", desc.typeName)) fillNow(store, desc, code, await read());
}

/** Fills a standard table with these rows. A higher `edition` brings what is new or corrected in it; rows that the maker has changed stay his. */
export function fillNow(store: Store, desc: DescMessage, code: string, rows: readonly object[], edition = 1): void {
  const kind = desc.typeName;
  const before = store.get(FILLED, "", kind)?.data;
  if (before && Number(before.edition ?? 1) >= edition) return;
  store.transaction(() => {
    for (const row of rows as readonly JsonObject[]) {
      const id = codeId(String(row[code]));
      const isTouched = store.get(kind, "", id)?.deletedAt || store.versions(kind, "", id, 1).length;
      if (!isTouched) store.put(kind, "", { id, data: { ...row, id } });
    }
    store.put(FILLED, "", { id: kind, data: { at: new Date().toISOString(), edition } });
  });
}
