/*
 * Fills a store in a temporary folder with the register of cities and checks that fillCities
 * respects what is already there. It runs twice on the same store: first beside two cities made by
 * hand, then after one was removed.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { CidadeSchema } from "#schema/endereco/cidade/cidade_pb.js";
import { Context } from "../../core/context.ts";
import { Store } from "../../core/store.ts";
import { fillCities } from "./cidade.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "cities-"));
const store = new Store(folder);
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

it("adds the missing cities to those that are there, once", async () => {
  const cities = new Context(store).records(CidadeSchema, "");
  const own = cities.create({ nome: "Betim", uf: "MG", codigoIbge: "3106705" });
  const closed = cities.create({ nome: "Contagem", uf: "MG", codigoIbge: "3118601" });
  cities.hide(closed.id!);
  await fillCities(store);
  expect(cities.list({ limit: 10_000 })).toHaveLength(5570);
  // The code of Betim was known, so it was neither added twice nor overwritten.
  expect(cities.list({ conditions: [{ fieldName: "nome", value: "Betim" }] })).toEqual([own]);

  const [removed] = cities.list({ conditions: [{ fieldName: "codigoIbge", value: "3550308" }] });
  cities.remove(removed.id!);
  // The mark left by the first run ends this one before it compares any codes, so the removed city
  // stays away.
  await fillCities(store);
  expect(cities.list({ limit: 10_000 })).toHaveLength(5569);
});
