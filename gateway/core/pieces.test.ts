/*
 * Checks that a batch job changes each record once, even when a fault stops it halfway and the
 * clock finishes it later. The job `grow` appends a text to a tag's name, so a repeated change
 * would show as a second "!". A fake clock fixes the size of the batches, and `fails` names the
 * tag at which the work breaks off. The tests share one store, so a job left unfinished in one is
 * taken up again in the next.
 */
import "./zone.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import { TagSchema } from "#schema/tag/tag_pb.js";
import { Context } from "./context.ts";
import { invalid } from "./errors.ts";
import { inboxOf } from "./notifications.ts";
import { inPieces } from "./pieces.ts";
import { startClock } from "./starting.ts";
import { Store } from "./store.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-pieces-"));
const store = new Store(folder);
new Context(store).users.create(
  { name: "Ana", email: "ana@loja.example", orgs: { loja: { orgId: "loja", status: "USER_STATUS_ACTIVE" } } },
  "ana",
);
const context = new Context(store, { orgId: "loja", user: { id: "ana", name: "Ana" } });
const tags = context.records(TagSchema);
afterAll(() => {
  clock.mockRestore();
  store.close();
  rmSync(folder, { recursive: true });
});

/** Each change takes 30 ms by this clock, however busy the machine is. */
let time = 0;
/**
 * A batch ends once 80 ms have passed, so it holds three records at most: after them this clock
 * has moved on by 90 ms.
 */
const clock = vi.spyOn(performance, "now").mockImplementation(() => time);

let fails: string | undefined;
const grow = inPieces("grow", "Crescimento", (own, { by }: { by: string }) => (id) => {
  time += 30;
  const tag = own.records(TagSchema).get(id);
  own.records(TagSchema).update(id, { ...tag, name: `${tag.name}${by}` });
  // Thrown after the update, so only a rollback leaves the tag as it was. This ordinary error
  // stops the job, while the refusal below skips just its record, unless that is in the first
  // batch.
  if (tag.name === fails) throw new Error("The power went off.");
  if (tag.name === "fixed") throw invalid("Esta fica como está.");
});
const make = (...names: string[]) => names.map((name) => tags.create({ name }).id!);
const namesOf = (ids: string[]) => ids.map((id) => tags.get(id).name).join(" ");

it("others get their turn between, and each record is changed once, whatever stops the work", async () => {
  const ids = make("a", "b", "c", "fixed", "e", "f", "fixed", "h", "i", "j");
  // The batches are a b c, then fixed e f, then fixed h: the fault undoes the third, and the
  // stored progress stays at 6.
  fails = "h";
  const turns: string[] = [];
  let others = setImmediate(function look() {
    turns.push(namesOf(ids));
    others = setImmediate(look);
  });
  await expect(grow(context, ids, { by: "!" })).rejects.toThrow("power");
  clearImmediate(others);
  expect(turns.some((names) => names.startsWith("a! ") && names.endsWith(" j"))).toBe(true);
  fails = undefined;
  await startClock(store)();
  expect(namesOf(ids)).toBe("a! b! c! fixed e! f! fixed h! i! j!");
  // She got no answer, so a notification tells her.
  expect(inboxOf(context, "ana")).toMatchObject([
    {
      title: "Crescimento: terminou com recusas",
      body: expect.stringContaining("Ficou sem alteração: Esta fica como está."),
    },
  ]);
  // The finished job has removed its stored plan, so no name gets a second "!".
  await startClock(store)();
  expect(namesOf(ids)).toBe("a! b! c! fixed e! f! fixed h! i! j!");
});

it("one that cannot go on does not keep the others waiting", async () => {
  const [first, second] = [make("m", "n", "o", "p", "q"), make("r", "s", "t", "u", "v")];
  for (const [ids, name] of [
    [first, "p"],
    [second, "u"],
  ] as const) {
    fails = name;
    await expect(grow(context, ids, { by: "!" })).rejects.toThrow("power");
  }
  // Both jobs stopped at their fourth record. The first fails there again and is logged once, the
  // second completes.
  fails = "p";
  const told = vi.spyOn(console, "error").mockImplementation(() => undefined);
  await startClock(store)();
  expect([told.mock.calls.length, namesOf(second)]).toEqual([1, "r! s! t! u! v!"]);
  told.mockRestore();
});

it("work that ends while the clock goes on with other work is no fault", async () => {
  const [long, short] = [
    make("a1", "b1", "c1", "d1", "e1", "f1", "g1", "h1", "i1", "j1"),
    make("k1", "l1", "m1", "n1"),
  ];
  fails = "d1";
  await expect(grow(context, long, { by: "!" })).rejects.toThrow("power");
  fails = undefined;
  const told = vi.spyOn(console, "error").mockImplementation(() => undefined);
  // The first batch, k1 to m1, is done before `grow` returns its promise; n1 has to wait for a
  // later turn.
  const ends = grow(context, short, { by: "!" });
  await startClock(store)();
  await ends;
  expect(told.mock.calls).toEqual([]);
  expect(namesOf([...long, ...short])).toBe("a1! b1! c1! d1! e1! f1! g1! h1! i1! j1! k1! l1! m1! n1!");
  told.mockRestore();
});

it("a refusal at the beginning refuses everything", async () => {
  const ids = make("k", "fixed");
  // Both records fall in the first batch, so the refusal also undoes the change to k.
  await expect(grow(context, ids, { by: "!" })).rejects.toThrow("fica como está");
  expect(namesOf(ids)).toBe("k fixed");
});
