// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { expect, it } from "vitest";
import AuditChangeTable from "./AuditChangeTable.vue";
import { fieldCaption } from "./fieldCaptions";

/**
 * Gives one array of texts per body row: caption, old value, new value. Extra props are spread
 * last, so a test can add its own label or formatter.
 */
const cells = (changes: unknown[], props = {}) =>
  mount(AuditChangeTable, { props: { changes: { changes } as never, ...props } })
    .findAll("tbody tr")
    .map((row) => row.findAll("th, td").map((cell) => cell.text()));

it("shows each field with its caption, before and after", () => {
  // A null or undefined value shows "—", while an empty text or an absent property shows "-".
  // "constructor" must keep its own name, though a plain object used for captions would inherit a
  // member so called.
  const changes = [
    { field: "preco", old: null, new: 10 },
    { field: "nome", old: "", new: "Ana" },
    { field: "ativo", old: true, new: false },
    { field: "itens", old: [1, "<b>"], new: undefined },
    { field: "constructor" },
  ];
  expect(cells(changes, { fieldLabel: fieldCaption })).toEqual([
    ["Preço", "—", "10"],
    ["Nome", "-", "Ana"],
    ["Ativo", "Sim", "Não"],
    ["Itens", `[1,"<b>"]`, "—"],
    ["constructor", "-", "-"],
  ]);
  // Without `fieldLabel` the raw name stands, and the formatter receives the empty text too.
  expect(cells(changes.slice(1, 2), { formatValue: (value: unknown) => `(${value})` })).toEqual([
    ["nome", "()", "(Ana)"],
  ]);
});

it.each([undefined, null, {}, { changes: "x" }])("says that %o holds nothing", (changes) => {
  expect(mount(AuditChangeTable, { props: { changes: changes as never } }).text()).toBe(
    "Nenhuma alteração registrada.",
  );
});
