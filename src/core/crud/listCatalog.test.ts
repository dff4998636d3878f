/*
 * Checks how a module's catalog and a service's find filters are merged, which fields show at
 * once, and how start values split into visible conditions and hidden values. The tests on ready
 * fields and start values share the filters below, where `createdAtGte` and `createdAtLte` are two
 * ends of one field, `createdAt`.
 */
import type { FindFilter } from "@/core/services/BaseService";
import { expect, it } from "vitest";
import { calendarDay } from "@/core/filters/datePresets";
import { hiddenValues, joinCatalogs, readyFields, startConditions } from "./listCatalog";

const filters: FindFilter[] = [
  { name: "main" },
  { name: "status", label: "Situação", type: "combobox", options: [{ text: "Aberto", value: "OPEN" }] },
  { name: "caixa", label: "Caixa", type: "lookup", tela: "Caixa", campoFiltro: "caixaId", lookupFieldName: "nome" },
  { name: "createdAtGte", label: "De", type: "date", extraFilter: true },
  { name: "createdAtLte", label: "Até", type: "date", extraFilter: true },
];

it("offers the service's own filters where the module's catalog has none", () => {
  const fields = joinCatalogs(
    [{ fieldName: "situacao", label: "situacao" }, { fieldName: "caixaId" }],
    [{ fieldName: "status", label: "Situação" }, { fieldName: "caixaId", label: "Caixa" }, { fieldName: "createdAt" }],
  );
  // `status` is dropped because its label matches `situacao` once accents and case are set aside;
  // `caixaId` is dropped by its name.
  expect(fields.map(({ fieldName }) => fieldName)).toEqual(["situacao", "caixaId", "createdAt"]);
});

it("keeps extra filters behind the button unless the service shows all", () => {
  expect(readyFields(filters)).toEqual(["status", "caixaId"]);
  expect(readyFields(filters, true)).toEqual(["status", "caixaId", "createdAt"]);
});

it("turns start values into conditions", () => {
  const values = {
    status: "OPEN",
    caixa: "Loja 1",
    "caixa_lookup-value-id": "9",
    createdAtLte: "today",
    cor: "azul",
    tipo: "X",
  };
  // For a lookup, the companion key supplies the value `9` and the typed text becomes
  // `lookupValue`. `tipo` is in neither list, so it yields no condition.
  const conditions = startConditions(values, filters, [{ fieldName: "cor", operator: "CONTAINS" }]);
  expect(
    conditions.map(({ fieldName, operator, value, lookupValue }) => [fieldName, operator, value, lookupValue]),
  ).toEqual([
    ["status", "EQUALS", "OPEN", undefined],
    ["caixaId", "EQUALS", "9", "Loja 1"],
    ["createdAt", "LTE", calendarDay(), undefined],
    ["cor", "CONTAINS", "azul", undefined],
  ]);
  // What gave no condition above must turn up here, or `tipo` would be lost without notice.
  expect(hiddenValues(values, filters, [{ fieldName: "cor" }])).toEqual({ tipo: "X" });
});
