import { once } from "node:events";
import { cpSync, mkdtempSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { Worker } from "node:worker_threads";
import { afterAll, beforeEach, describe, expect, it, vi } from "vitest";
import { LmcSchema } from "#schema/lmc/lmc_pb.js";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { Context } from "./context.ts";
import { storageFault } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";
import { Store } from "./store.ts";

const root = mkdtempSync(join(tmpdir(), "orbiva-store-"));
const kind = "gateway.Thing";
const author = { id: "u1", name: "Ana" };
let round = 0;
let store: Store;
const open: Store[] = [];
const start = (folder: string) => (open.push((store = new Store(folder))), store);

beforeEach(() => void start(join(root, String(++round))));
afterAll(() => {
  for (const one of open) one.close();
  rmSync(root, { recursive: true });
});

const put = (id: string, value: unknown) =>
  store.put(kind, "loja", { id, data: { value } as JsonObject }, { action: "SAVE", author });
const value = (id: string) => store.get(kind, "loja", id)?.data.value;

describe("a transaction", () => {
  it("that fails leaves nothing behind, neither in the file nor in memory", () => {
    put("a", 1);
    const told = vi.fn();
    const work = () => {
      put("a", 2);
      put("b", 2);
      store.put("gateway.Other", "loja", { id: "x", data: {} });
      store.remove(kind, "loja", "a");
      expect(value("a")).toBeUndefined();
      store.afterwards(told);
      throw new Error("no");
    };
    expect(() => store.transaction(work)).toThrow("no");
    expect([value("a"), value("b"), store.get("gateway.Other", "loja", "x")]).toEqual([1, undefined, undefined]);
    expect(store.versions(kind, "loja", "a")).toHaveLength(1);
    expect(told).not.toHaveBeenCalled();
    store.put("gateway.Other", "loja", { id: "x", data: {} });
    expect(store.list("gateway.Other", "loja")).toHaveLength(1);
  });

  it("inside another fails on its own, and goes with the other", () => {
    const told: string[] = [];
    const attempt = (fails: boolean) =>
      store.transaction(() => {
        put("a", "outer");
        store.afterwards(() => told.push("outer"));
        const inner = () => {
          put("a", "inner");
          put("b", "inner");
          store.afterwards(() => told.push("inner"));
          throw new Error("inner");
        };
        expect(() => store.transaction(inner)).toThrow("inner");
        expect([value("a"), value("b")]).toEqual(["outer", undefined]);
        if (fails) throw new Error("outer");
      });
    expect(() => attempt(true)).toThrow("outer");
    expect(value("a")).toBeUndefined();
    attempt(false);
    expect([value("a"), told]).toEqual(["outer", ["outer"]]);
  });

  it("inside another takes back all that it has written: values, histories and files", () => {
    for (const change of [1, 2]) put("a", change);
    put("b", 1);
    store.files.write("notes/a.txt", "as it was");
    const state = () =>
      JSON.stringify([
        ...["a", "b", "c"].map((id) => [value(id), store.versions(kind, "loja", id)]),
        ...["notes/a.txt", "notes/b.txt"].map((name) => String(store.files.read(name))),
      ]);
    const before = state();
    const fails = () => {
      put("a", 3);
      store.put(kind, "loja", { id: "a", data: { value: "quietly" } });
      for (const id of ["a", "b"]) store.remove(kind, "loja", id);
      for (const id of ["c", "a"]) put(id, "anew");
      store.files.remove("notes/a.txt");
      store.files.write("notes/b.txt", "anew");
      throw new Error("no");
    };
    const seen = store.transaction(() => {
      expect(() => store.transaction(() => store.transaction(fails))).toThrow("no");
      return state();
    });
    expect([seen, state()]).toEqual([before, before]);
    put("a", 3);
    expect(store.versions(kind, "loja", "a").map(({ version, data }) => [version, data.value])).toEqual([
      [3, 3],
      [2, 2],
      [1, 1],
    ]);
  });

  it("must not wait", () => {
    expect(() => store.transaction(async () => put("a", 1))).toThrow("asynchronous");
    expect(value("a")).toBeUndefined();
  });
});

describe("the history", () => {
  it("tells every state, and stores little more than what changed", () => {
    const line = (id: number) => ({ id, product: `Product ${(id * 7919) % 1000}`, price: id / 7 });
    const lines = Array.from({ length: 500 }, (_, id) => line(id));
    const states = [lines, [...lines, line(500)], [line(501), ...lines.slice(3)], lines];
    for (const state of states) put("a", state);
    // A change without a version of its own must not change what the versions say.
    store.put(kind, "loja", { id: "a", data: { value: "quietly" } });
    expect(store.versions(kind, "loja", "a").map(({ version, data }) => [version, data.value])).toEqual(
      states.map((state, index) => [index + 1, state]).toReversed(),
    );
    store.close();
    const db = new DatabaseSync(join(store.folder, "orbiva.db"));
    const { size } = db.prepare("SELECT sum(length(state)) AS size FROM versions").get()!;
    db.close();
    start(store.folder);
    // The first version after the quiet change holds its 30,000 characters once.
    expect(Number(size)).toBeLessThan(JSON.stringify(lines).length / 2);
  });

  it("tells a record as the transaction that saved it has left it", () => {
    const saved = (value: string) =>
      store.transaction(() => {
        put("a", `${value}, as sent`);
        store.put(kind, "loja", { id: "a", data: { value } });
      });
    for (const value of ["first", "second"]) saved(value);
    store.put(kind, "loja", { id: "a", data: { value: "quietly" } });
    expect(store.versions(kind, "loja", "a").map(({ data }) => data.value)).toEqual(["second", "first"]);
  });
});

it("keeps no version of each of hundreds of changes in a few seconds", () => {
  for (let value = 1; value <= 250; value++) put("a", value);
  const all = store.versions(kind, "loja", "a").map(({ data }) => data.value);
  expect([all.length, ...all.slice(0, 2), all.at(-1)]).toEqual([200, 250, 199, 1]);
});

describe("unique values", () => {
  const campaigns = () => new Context(store, { orgId: "loja" }).records(CampaignSchema);

  it("are held for records in use, and the refusal says which", () => {
    const { id = "" } = campaigns().create({ name: "Natal", number: 7 });
    const again = () => campaigns().create({ name: "Outra", number: 7 });
    expect(again).toThrow('Já existe um registro com Número "7".');
    campaigns().update(id, { name: "Natal 2", number: 7 });
    campaigns().hide(id);
    again();
    expect(() => campaigns().restore(id)).toThrow("Já existe");
    // A record without a number.
    campaigns().create({ name: "A" });
    campaigns().create({ name: "B" });
    new Context(store, { orgId: "filial" }).records(CampaignSchema).create({ name: "Natal", number: 7 });
  });

  it("are told by names and days as people know them", () => {
    const sheets = new Context(store, { orgId: "posto" }).records(LmcSchema);
    const sheet = { produtoId: "6b2e60b8", produtoNome: "Diesel S10", data: "2026-12-24" };
    sheets.create(sheet);
    expect(() => sheets.create(sheet)).toThrow('com Combustível "Diesel S10" e Dia "24/12/2026".');
    expect(() => sheets.create({ ...sheet, produtoNome: "" })).toThrow('com Dia "24/12/2026".');
  });
});

describe("the file", () => {
  const file = (folder: string) => join(folder, "orbiva.db");

  it("that was cut off is refused and stays as it is", () => {
    for (let id = 0; id < 100; id++) put(String(id), "x".repeat(1000));
    store.close();
    const { size } = statSync(file(store.folder));
    truncateSync(file(store.folder), size - 8192);
    expect(() => new Store(store.folder)).toThrow("damaged");
    expect(statSync(file(store.folder)).size).toBe(size - 8192);
  });

  it("that is damaged within is refused, though it was closed in order", async () => {
    for (let id = 0; id < 100; id++) put(String(id), "x".repeat(1000));
    store.close();
    const bytes = readFileSync(file(store.folder));
    writeFileSync(file(store.folder), bytes.fill(0x55, bytes.length - 40_960, bytes.length - 32_768));
    await expect(start(store.folder).demandWhole()).rejects.toThrow("damaged");
  });

  it("that another program holds for a moment is waited for", async () => {
    put("a", 1);
    const other = new Worker(
      `const { DatabaseSync } = require("node:sqlite");
       const db = new DatabaseSync(require("node:worker_threads").workerData);
       db.exec("BEGIN IMMEDIATE");
       require("node:worker_threads").parentPort.postMessage("held");
       setTimeout(() => db.exec("COMMIT"), 200);`,
      { eval: true, workerData: file(store.folder) },
    );
    await once(other, "message");
    put("a", 2);
    expect(value("a")).toBe(2);
    await other.terminate();
  });

  it("that finds no more room says so, and keeps what it has", () => {
    put("a", 1);
    store.run("PRAGMA max_page_count = 1").get();
    const failure = (() => {
      try {
        put("b", "x".repeat(1_000_000));
      } catch (error) {
        return error;
      }
    })();
    expect([storageFault(failure)?.code, store.isDiskFull, value("a")]).toEqual(["DISK_FULL", true, 1]);
    store.run("PRAGMA max_page_count = 1000000").get();
    put("b", 1);
    expect(store.isDiskFull).toBe(false);
  });

  it("brings all that was answered through a crash", () => {
    put("a", 1);
    const folder = join(root, "crashed");
    cpSync(store.folder, folder, { recursive: true });
    start(folder);
    expect(value("a")).toBe(1);
  });

  it("of another format is refused and stays as it is", () => {
    put("a", 1);
    store.close();
    const db = new DatabaseSync(file(store.folder));
    db.exec("PRAGMA user_version = 1");
    db.close();
    const bytes = readFileSync(file(store.folder));
    expect(() => new Store(store.folder)).toThrow("comes from another version");
    expect(readFileSync(file(store.folder)).equals(bytes)).toBe(true);
  });
});
