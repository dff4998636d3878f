import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { Store } from "./store.ts";
import { seal, unseal } from "./vault.ts";

const root = mkdtempSync(join(tmpdir(), "orbiva-kept-"));
const open: Store[] = [];
let round = 0;
const start = (folder = join(root, String(++round))) => {
  const store = new Store(folder);
  open.push(store);
  return store;
};
/** One content that the database stores itself, and a larger one. */
const [short, long] = ["nota ".repeat(20), "x".repeat(1_500_000)];
const text = (store: Store, name: string) => store.files.read(name)?.toString();
const left = (folder: string, part: string) => (existsSync(join(folder, part)) ? readdirSync(join(folder, part)) : []);

beforeEach(() => void vi.stubEnv("ORBIVA_THROWAWAY_DATA", ""));
afterEach(() => void vi.unstubAllEnvs());
afterAll(() => {
  for (const store of open) store.close();
  rmSync(root, { recursive: true });
});

describe.each([
  ["short", short],
  ["long", long],
])("a %s file", (_, content) => {
  it("is stored with its record, or not at all", async () => {
    const store = start();
    store.files.write("notes/a/1.xml", "old");
    const work = () => {
      store.files.write("notes/a/1.xml", content);
      store.files.write("notes/a/2.xml", content);
      expect([text(store, "notes/a/1.xml"), store.files.size("notes/a/2.xml")]).toEqual([content, content.length]);
      throw new Error("no");
    };
    expect(() => store.transaction(work)).toThrow("no");
    expect([text(store, "notes/a/1.xml"), text(store, "notes/a/2.xml")]).toEqual(["old", undefined]);
    expect([left(store.folder, "drafts"), left(store.folder, "notes/a")]).toEqual([[], ["1.xml"]]);

    const prepared = await store.files.prepare(Buffer.from(content));
    store.transaction(() => (store.files.write("notes/a/1.xml", prepared), store.files.remove("notes/a/2.xml")));
    await store.files.flush();
    expect([text(store, "notes/a/1.xml"), left(store.folder, "drafts")]).toEqual([content, []]);
    store.files.remove("notes/a/1.xml");
    expect([text(store, "notes/a/1.xml"), store.files.size("notes/a/1.xml")]).toEqual([undefined, 0]);
  });
});

it("brings back what a power cut has emptied, as long as the disk has not said that it holds it", async () => {
  const store = start();
  store.files.write("notes/a/1.xml", short);
  const [cut, later] = [join(root, "cut"), join(root, "later")];
  cpSync(store.folder, cut, { recursive: true });
  truncateSync(join(cut, "notes/a/1.xml"), 0);
  mkdirSync(join(cut, "drafts"));
  writeFileSync(join(cut, "drafts", "half"), "x");
  const after = start(cut);
  expect([text(after, "notes/a/1.xml"), left(cut, "drafts")]).toEqual([short, []]);

  await store.files.flush();
  cpSync(store.folder, later, { recursive: true });
  rmSync(join(later, "notes"), { recursive: true });
  expect(text(start(later), "notes/a/1.xml")).toBeUndefined();
});

it("takes names within the data folder alone", () => {
  const { files } = start();
  for (const name of ["../a", "notes/../../a", "/etc/passwd", "secrets.key", "notes/.."])
    expect(() => files.write(name, "x")).toThrow("called");
});

it("a key that a power cut has emptied gives way to a new one", () => {
  const store = start();
  const sealed = seal(store, "test", "senha");
  expect(unseal(store, "test", sealed)).toBe("senha");
  truncateSync(join(store.folder, "secrets.key"), 0);
  vi.spyOn(console, "warn").mockReturnValue();
  expect(unseal(store, "test", seal(store, "test", "nova"))).toBe("nova");
  vi.restoreAllMocks();
});
