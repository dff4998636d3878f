/*
 * Checks how find-bar definitions become catalog fields. A table feeds small sets of definitions
 * to `legacyFiltersToCatalog` and compares the entries that come out, among them date bounds
 * joined into one. A last test passes the result on to `joinBounds`, which does the same for
 * bounds that were left apart.
 */
import { describe, expect, it } from "vitest";
import type { FindFilter } from "@/core/crud/service";
import { calendarDay } from "./datePresets";
import { joinBounds, legacyFiltersToCatalog } from "./legacyFilters";

describe("legacyFiltersToCatalog", () => {
  // Relative dates differ by kind: "today" is turned into the current day with EQUALS, while
  // "last7days" keeps its name with BETWEEN. "consulte" ends in "lte" but is no bound, since a
  // suffix needs an underscore or a capital. In the lookup row `value` holds the caption and
  // `lookupValueId` the value to filter by.
  it.each<[string, FindFilter[], object[]]>([
    [
      "two bounds of one date",
      [
        { name: "createdAtGte", label: "Emissão (A partir)", type: "date", default: "last7days", pin: true },
        { name: "createdAtLte", label: "Emissão (Até)", type: "date" },
      ],
      [
        {
          fieldName: "createdAt",
          label: "Emissão",
          fieldType: "DATE",
          operator: "BETWEEN",
          pin: true,
          value: "last7days",
        },
      ],
    ],
    [
      "a bound without its partner",
      [{ name: "previsaoEntregaLte", type: "datetime" }],
      [{ fieldName: "previsaoEntrega", label: "previsaoEntregaLte", fieldType: "DATE_TIME", operator: "LTE" }],
    ],
    ["today", [{ name: "dia", type: "date", value: "today" }], [{ operator: "EQUALS", value: calendarDay() }]],
    [
      "a period",
      [{ name: "dia", type: "date", value: "last7days" }],
      [{ operator: "BETWEEN", defaultValue: "last7days" }],
    ],
    [
      "a name that only looks like a bound",
      [{ name: "consulte", type: "number" }],
      [{ fieldName: "consulte", operator: "EQUALS" }],
    ],
    [
      "options",
      [
        {
          name: "situacao",
          type: "combobox",
          options: [
            { text: "Todos", value: "" },
            { text: "Pendentes", value: 1 },
          ],
        },
      ],
      [
        {
          fieldType: "SELECT",
          values: [
            { value: "", label: "Todos" },
            { value: "1", label: "Pendentes" },
          ],
        },
      ],
    ],
    [
      "tags with and without options",
      [
        { name: "a", type: "tagbox", opcoes: [{ text: "A", value: "A" }] },
        { name: "b", type: "tagbox" },
      ],
      [
        { fieldType: "MULTI_SELECT", operator: "IN" },
        { fieldType: "STRING", operator: "CONTAINS" },
      ],
    ],
    [
      "a record that is chosen already",
      [{ name: "caixa", type: "lookup", tela: "Caixa", campoFiltro: "caixaId", value: "Loja", lookupValueId: "7" }],
      [
        {
          fieldName: "caixaId",
          lookupUrl: "/ui/caixa",
          lookupComponent: "Caixa",
          value: "7",
          defaultValue: "7",
          lookupValue: "Loja",
        },
      ],
    ],
    ["what is no field of its own", [{ name: "main" }, { name: "x", visible: false }], []],
  ])("%s", (_, filters, expected) => {
    const catalog = legacyFiltersToCatalog(filters);
    expect(catalog).toHaveLength(expected.length);
    // Only the properties named in a row are compared, so each row lists just what it is about.
    expect(catalog).toMatchObject(expected);
  });

  it("is empty without definitions", () => {
    expect(legacyFiltersToCatalog(undefined)).toEqual([]);
  });
});

it("shows the two bounds of a number as one field", () => {
  // Another field stands between the two bounds, to show that they need not be neighbours.
  const catalog = legacyFiltersToCatalog([
    { name: "valorGte", label: "Valor de", type: "number" },
    { name: "nome", type: "textbox" },
    { name: "valorLte", label: "Valor até", type: "number" },
  ]);
  // Only dates are paired while the catalog is built; the number's bounds are still two entries
  // here.
  expect(catalog.map(({ operator }) => operator)).toEqual(["GTE", "CONTAINS", "LTE"]);
  // The joined field takes the place of its first bound, and "Valor de" and "Valor até" are cut to
  // "Valor".
  expect(joinBounds(catalog).map(({ fieldName, label, operator }) => [fieldName, label, operator])).toEqual([
    ["valor", "Valor", "BETWEEN"],
    ["nome", "nome", "CONTAINS"],
  ]);
});
