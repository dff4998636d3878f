import { expect, it, vi } from "vitest";
import type { GridColumn } from "@/core/services/BaseService";
import { heightByLists, orderColumns } from "./orderLists";

const isShown = (columns: readonly GridColumn[], name: string) =>
  columns.find((column) => column.name === name)?.visible !== false;

it.each([
  ["ped", "produtos", false],
  ["os", "servicos", false],
  ["TIPO_CONTRACT", "servicos", true],
])("on a small screen the list of %s begins with its %s: %s", (tipo, name, isThere) => {
  vi.stubGlobal("matchMedia", () => ({ matches: true }));
  expect(isShown(orderColumns(tipo), name)).toBe(isThere);
  vi.unstubAllGlobals();
  expect(isShown(orderColumns(tipo), name)).toBe(true);
});

it("rows have room for the lists that are shown, also once a user has chosen one", () => {
  const order = { produtos: [{}, {}, {}, {}, {}], servicos: [{}, {}] };
  const columns = [{ name: "produtos", visible: false }, { name: "servicos" }];
  expect([columns, [{ name: "produtos" }], [{ name: "numero" }]].map((shown) => heightByLists(order, shown))).toEqual([
    38, 68, 0,
  ]);
});
