import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { Context } from "./context.ts";
import { defineCounterpart, switchCounterpart, type Condition } from "./counterparts.ts";
import { Store } from "./store.ts";

const folder = mkdtempSync(join(tmpdir(), "counterparts-"));
const store = new Store(folder);
const shop = new Context(store, { orgId: "loja" });
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

let charges = 0;
const bank = defineCounterpart({
  name: "banco-teste",
  title: "Banco",
  refusals: { "51": "Saldo insuficiente" },
  decide: ({ amount }: { amount: number }) => (amount > 100 ? { refused: "51" } : { receipt: `R${++charges}` }),
});
const be = (condition: Condition) => switchCounterpart(store, "banco-teste", condition);
const lost = expect.objectContaining({ reason: "timeout" });

it("answers, refuses by code, and charges once however often it is asked", async () => {
  expect(await bank.ask(shop, "a", { amount: 10 })).toEqual({ answer: { receipt: "R1" } });
  expect(await bank.ask(shop, "a", { amount: 10 })).toEqual({ answer: { receipt: "R1" } });
  const refused = { refused: { code: "51", text: "Saldo insuficiente" } };
  expect(await bank.ask(shop, "b", { amount: 101 })).toEqual(refused);
  expect(await bank.find(shop, "b")).toEqual(refused);
  // A refused request can be repeated with its idempotency key.
  expect(await bank.ask(shop, "b", { amount: 9 })).toEqual({ answer: { receipt: "R2" } });
});

it("decides although its answer is lost, and tells so afterwards", async () => {
  be({ mode: "silent", seconds: 0 });
  await expect(bank.ask(shop, "c", { amount: 1 })).rejects.toEqual(lost);
  await expect(bank.find(shop, "c")).rejects.toEqual(lost);
  be({ mode: "ok" });
  expect(await bank.find(shop, "c")).toEqual({ answer: { receipt: "R3" } });
  expect(await bank.find(new Context(store, { orgId: "outra" }), "c")).toBeUndefined();
});

it("decides nothing while it is down, and refuses only what it has not accepted", async () => {
  be({ mode: "down" });
  await expect(bank.ask(shop, "d", { amount: 1 })).rejects.toMatchObject({ reason: "down" });
  be({ mode: "refusing", code: "91", text: "Emissor fora do ar" });
  expect(await bank.find(shop, "d")).toBeUndefined();
  expect(await bank.ask(shop, "d", { amount: 1 })).toEqual({ refused: { code: "91", text: "Emissor fora do ar" } });
  expect(await bank.ask(shop, "a", { amount: 10 })).toEqual({ answer: { receipt: "R1" } });
  expect(charges).toBe(3);
});
