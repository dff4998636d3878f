import { expect, it } from "vitest";
import { today } from "../../core/money/days";
import { accountName, accountToRemember, allDays, garanteDataHoje, largestExits } from "./movementList";
import { isGain } from "./shared/movementSources";

it("asks for today unless the filter names a day", () => {
  expect(garanteDataHoje(undefined)).toBeUndefined();
  const given = { conditions: [{ fieldName: "createdAt", operator: "LT" as const, value: "2026-01-01" }] };
  expect(garanteDataHoje(given)).toBe(given);
  const empty = {};
  expect(garanteDataHoje(empty)).toMatchObject({
    conditions: [
      { operator: "GTE", value: today() },
      { operator: "LTE", value: today() },
    ],
  });
  expect(empty).toEqual({});
  // On the screen, whoever takes the day away wants all of them.
  const all = { conditions: allDays([]) };
  expect(garanteDataHoje(all)).toBe(all);
});

it("finds the account that is meant, and the one to remember", () => {
  const condition = { fieldName: "caixa", value: "VENDAS" };
  expect(accountName({ conditions: [condition] })).toBe("VENDAS");
  expect(accountToRemember({ conditions: [condition] })).toEqual({ id: "VENDAS", nome: "VENDAS" });
  expect(accountName({ caixa: "Cofre", conditions: [{ ...condition, lookupValue: "Vendas" }] })).toBe("Cofre");
  expect(accountToRemember({ caixa: "Cofre", caixaId: "7", conditions: [condition] })).toEqual({
    id: "7",
    nome: "Cofre",
  });
  expect([accountName({}), accountToRemember({})]).toEqual([undefined, undefined]);
});

it("counts no exit that never was, and none that only changed its place", () => {
  const rows = [
    { name: "rent", valor: -50, source: "MANUAL" },
    { name: "typed twice", valor: -50, source: "MANUAL", reversedById: "r" },
    { name: "typed twice", valor: 50, source: "MANUAL", reversesId: "t" },
    { name: "a customer who paid his debt", valor: -80, source: "RECEBIVEL" },
    { name: "acquirer", valor: -7.31, source: "TAXA" },
    { name: "safe", valor: -100, source: "SANGRIA" },
  ];
  expect(largestExits(rows.filter(isGain), ({ name }) => name)).toEqual([
    { name: "rent", total: 50 },
    { name: "acquirer", total: 7.31 },
  ]);
});

it("puts small exits together from the seventh group on", () => {
  const rows = ["a", "b", "c", "d", "e", "f", "g"].map((name, index) => ({ name, valor: index - 10.1 }));
  const names = (count: number) =>
    largestExits([...rows.slice(0, count), { name: "in", valor: 5 }], ({ name }) => name).map((group) => group.name);
  expect(names(6)).toEqual(["a", "b", "c", "d", "e", "f"]);
  expect(names(7)).toEqual(["a", "b", "c", "d", "e", "Outros"]);
  expect(largestExits(rows, ({ name }) => name).at(-1)!.total).toBe(9.2);
});
