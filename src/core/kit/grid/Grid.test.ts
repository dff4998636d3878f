// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { afterEach, describe, expect, it, vi } from "vitest";
import { h, reactive, type Component } from "vue";
import Grid from "./Grid.vue";
import type { CellEvent, GridHandle } from "./types";

// The sanitiser needs a real browser (e2e/html.test.ts); here it is enough that markup goes through it.
vi.mock("dompurify", () => ({ default: { sanitize: (html: string) => html.replace(/<script.*<\/script>/, "") } }));

/**
 * Only `nome` is mandatory: one test shows a record that has no id, another adds a row without a
 * total.
 */
interface Row {
  id?: string;
  nome: string;
  total?: number;
}

/**
 * Shared by `show` and `emitted`. The helpers below search the whole document, so a grid left
 * mounted would answer the selectors of the next test too.
 */
let wrapper: ReturnType<typeof mount> | undefined;
afterEach(() => wrapper?.unmount());

const columns = [
  { field: "nome", title: "Nome" },
  { field: "total", title: "Total", type: "currency" },
];
/**
 * Builds new objects at each call, because the editing tests write into the rows; a shared array
 * would carry a changed total into later tests.
 */
const rows = (): Row[] => [
  { id: "1", nome: "Bia", total: 10 },
  { id: "2", nome: "Ana", total: 1234.5 },
];

/**
 * Resolves once the handle offers its `dataGrid` and the data is bound, so that tests can query
 * cells at once. The grid is attached to the document because the keyboard tests depend on real
 * focus. The given props come last and may replace columns and data.
 */
async function show(props: Record<string, unknown> = {}, slots = {}) {
  wrapper = mount(Grid as Component, { attachTo: document.body, props: { columns, data: rows(), ...props }, slots });
  await vi.waitFor(() => expect((wrapper!.vm as unknown as GridHandle).dataGrid).toBeTruthy());
  await vi.waitFor(() => expect(wrapper!.emitted("dataBound")).toBeTruthy());
  return wrapper;
}
const cell = (key: string, column: string) =>
  document.querySelector<HTMLElement>(`.ag-row[row-id="${key}"] [col-id="${column}"]`)!;
const header = (column: string) =>
  document.querySelector<HTMLElement>(`.ag-header-cell[col-id="${column}"] .ag-header-cell-label`)!;
/**
 * Keeps the first argument of each emission. An event sent without one counts as `undefined`, and
 * an event never sent gives an empty list.
 */
const emitted = (event: string) => (wrapper!.emitted(event) ?? []).map(([payload]) => payload);

describe("cells", () => {
  it("shows formatted values, the screen's clean markup and its styles", async () => {
    // Covers the three answers of the callback: a style object for totals, markup for the name of
    // row 1, and an empty object that leaves "Ana" as plain text.
    const styleCell = (field: string, row: Row) =>
      field === "total"
        ? { color: "red", fontWeight: 600 }
        : row.id === "1"
          ? `<b>${row.nome}</b><script>y()</script>`
          : {};
    await show({ styleCell });
    expect(cell("2", "total").textContent).toBe("R$ 1.234,50");
    expect(cell("2", "total").style).toMatchObject({ color: "red", fontWeight: "600" });
    expect(cell("1", "nome").querySelector(".f-cell")!.innerHTML).toBe("<b>Bia</b>");
    expect(cell("2", "nome").textContent).toBe("Ana");
  });

  it("links the record from its column, unless the row has no id or the markup a link of its own", async () => {
    // Row 2 gets the generated link, row 1 brings its own, and "Nova" has no id to link to. Hence
    // the single generated link in the whole document.
    const data = [...rows(), { nome: "Nova" }];
    const styleCell = (_field: string, row: Row) => (row.id === "1" ? `<a data-action="ver">Bia</a>` : {});
    await show({ data, styleCell, autoOpenLinkField: "nome" });
    expect(cell("2", "nome").querySelector("a")).toMatchObject({
      className: "open-record-link",
      dataset: { action: "open-record-link", id: "2" },
    });
    expect(cell("1", "nome").querySelectorAll("a")).toHaveLength(1);
    expect(cell("1", "nome").querySelector("a")!.dataset.action).toBe("ver");
    expect(document.querySelectorAll("a.open-record-link")).toHaveLength(1);
    cell("2", "nome").querySelector("a")!.click();
    await vi.waitFor(() => expect(emitted("cellClick")).toMatchObject([{ key: "2", field: "nome" }]));
    expect(((emitted("cellClick")[0] as CellEvent).event.target as HTMLElement).closest("a")!.dataset.id).toBe("2");
  });

  it("draws slots, and again when their row changes in place", async () => {
    // Reactive, since the name is later changed inside the same object and no new array is handed
    // over.
    const data = reactive(rows());
    await show(
      { data, columns: [...columns, { name: "acao", cellTemplate: "custom-column-acao" }] },
      { "custom-column-acao": ({ data: row }: { data: Row }) => h("em", row.nome) },
    );
    await vi.waitFor(() => expect(cell("1", "acao").querySelector("em")!.textContent).toBe("Bia"));
    // Lets the first drawing settle, so that the new name has to arrive by an update of cells
    // already drawn.
    await new Promise((resolve) => setTimeout(resolve, 200));
    data[0]!.nome = "Beatriz";
    await vi.waitFor(() =>
      expect([cell("1", "acao").textContent, cell("1", "nome").textContent]).toEqual(["Beatriz", "Beatriz"]),
    );
  });

  it("writes an edited value into the row", async () => {
    const data = rows();
    await show({ data, columns: [columns[0], { ...columns[1], editable: true }] });
    expect(cell("1", "nome").querySelector("input")).toBeNull();
    const input = cell("1", "total").querySelector("input")!;
    // Setting `value` from code fires no events, so change and blur are sent by hand. In
    // "1.500,25" the dot groups thousands and the comma marks decimals, which gives 1500.25.
    input.value = "1.500,25";
    input.dispatchEvent(new Event("change"));
    input.dispatchEvent(new Event("blur"));
    expect(data[0]!.total).toBe(1500.25);
    expect(emitted("cellChange")).toMatchObject([{ field: "total", value: 1500.25, oldValue: 10 }]);
    expect(input.value).toBe("R$ 1.500,25");
  });

  it("keeps what a column does not take in its field, and hands it to nobody", async () => {
    setActivePinia(createPinia());
    const data = rows();
    await show({ data, columns: [columns[0], { ...columns[1], editable: true, min: 0 }] });
    const input = cell("1", "total").querySelector("input")!;
    const type = (text: string) => {
      input.focus();
      input.value = text;
      input.dispatchEvent(new Event("input"));
      input.dispatchEvent(new Event("change"));
      input.dispatchEvent(new Event("blur"));
    };
    type("-5");
    // -5 is below the minimum of 0: the text stays in the field, the title carries the message,
    // and the row keeps 10.
    expect([input.value, input.title, data[0]!.total]).toEqual(["-5", "O campo Total deve ser maior ou igual a 0", 10]);
    input.dispatchEvent(new Event("focus"));
    expect(input.value).toBe("-5");
    type("5");
    // The one `cellChange` belongs to 5, which shows that the rejected -5 was never reported.
    expect([input.title, data[0]!.total, emitted("cellChange")]).toMatchObject(["", 5, [{ value: 5 }]]);
  });
});

describe("fields in cells", () => {
  const field = () => document.activeElement as HTMLInputElement;
  const place = () => [
    field().closest("[row-id]")?.getAttribute("row-id"),
    field().closest("[col-id]")?.getAttribute("col-id"),
  ];
  // A synthetic key has no default action of its own, so any move of the focus comes from the
  // grid's handler. The result tells whether that handler claimed the key.
  const press = (key: string, init: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...init });
    field().dispatchEvent(event);
    return event.defaultPrevented;
  };

  it("goes from field to field across the rows, to a new one behind the last, and on when a row is gone", async () => {
    const data = reactive(rows());
    await show({
      data,
      allowEdit: true,
      allowAdding: true,
      allowDeleting: true,
      // The owner of the data adds and removes rows in response to the grid's events; the array is
      // reactive so that the grid sees these changes in place.
      onRowAdd: () => data.push({ id: "3", nome: "" }),
      onRowDelete: (row: Row) =>
        data.splice(
          data.findIndex(({ id }) => id === row.id),
          1,
        ),
    });
    cell("1", "total").querySelector("input")!.focus();
    press("Tab");
    expect(place()).toEqual(["2", "nome"]);
    press("Tab", { shiftKey: true });
    expect(place()).toEqual(["1", "total"]);
    press("ArrowDown");
    expect(place()).toEqual(["2", "total"]);
    press("Enter");
    await vi.waitFor(() => expect(place()).toEqual(["3", "nome"]));
    // Row 3 is still empty: Down adds no further row behind it, and Up removes it again, which
    // leaves two rows.
    press("ArrowDown");
    press("ArrowUp");
    await vi.waitFor(() => expect(place()).toEqual(["2", "nome"]));
    expect(data).toHaveLength(2);
    press("ArrowDown");
    await vi.waitFor(() => expect(place()).toEqual(["3", "nome"]));
    // Once it has a name, the new row survives being left, and the typed text is written although
    // no change event was sent.
    field().value = "Caio";
    press("ArrowUp");
    expect([place(), data[2]]).toEqual([["2", "nome"], { id: "3", nome: "Caio" }]);
    // Deletes row 2, where the focus stands; the focus then moves to row 3, which follows it.
    press("Delete", { ctrlKey: true });
    await vi.waitFor(() => expect(place()).toEqual(["3", "nome"]));
    expect(data).toHaveLength(2);
  });

  it("brings the old value back with Escape, and keeps that key from the dialog around", async () => {
    const data = rows();
    await show({ data, allowEdit: true });
    cell("1", "total").querySelector("input")!.focus();
    field().value = "99";
    // The elements are evaluated in order: the first Escape restores the text and is claimed, the
    // second finds nothing to undo and is left to the surroundings.
    expect([press("Escape"), field().value, press("Escape")]).toEqual([true, "R$ 10", false]);
    field().value = "99";
    // Ctrl+S commits the typed 99 while the focus stays in the field.
    press("s", { ctrlKey: true });
    expect(data[0]!.total).toBe(99);
  });
});

describe("order, selection and pages", () => {
  it("reports each change of the order once", async () => {
    await show({ columns: [columns[0], { ...columns[1], allowSorting: false }] });
    const click = async (column: string) => {
      header(column).click();
      await new Promise((resolve) => setTimeout(resolve, 20));
    };
    // This column does not sort, so its click must leave no entry ahead of those for `nome`.
    await click("total");
    for (let turn = 0; turn < 3; turn++) await click("nome");
    expect(emitted("grid-sort")).toEqual([
      { field: "nome", direction: "ASC" },
      { field: "nome", direction: "DESC" },
      undefined,
    ]);
  });

  it("selects by key, and reports what the user selects", async () => {
    const { vm } = await show({ selecionSingle: true });
    const grid = vm as unknown as GridHandle<Row>;
    // The number 2 finds the row with the id "2", while "99" matches no row and is passed over.
    // Selecting from code emits no `change`; only the click below does.
    grid.selectRowsByKeys([2, "99"]);
    expect(grid.getSelectedRowsData().map(({ nome }) => nome)).toEqual(["Ana"]);
    expect(emitted("change")).toEqual([]);
    cell("1", "nome").click();
    await vi.waitFor(() => expect(emitted("change")).toMatchObject([[{ id: "1" }]]));
  });

  it.each([true, false, undefined])(
    "folds groups, whose lines are no rows (single selection: %s)",
    async (selecionSingle) => {
      const styleRow = vi.fn();
      const list = await show({ data: [...rows(), { id: "3", nome: "Ana", total: 5 }], selecionSingle, styleRow });
      const grid = list.vm as unknown as GridHandle<Row>;
      // Sorts by the row index as a number, so the result does not depend on the order of elements
      // in the document. Group lines appear as their text, records as their key.
      const order = () =>
        [...document.querySelectorAll<HTMLElement>(".ag-row[row-id]")]
          .toSorted((a, b) => Number(a.getAttribute("row-index")) - Number(b.getAttribute("row-index")))
          .map((row) => (row.matches(".ag-full-width-row") ? row.textContent : row.getAttribute("row-id")));
      await list.setProps({ columns: [{ ...columns[0], groupIndex: 0 }, columns[1]] });
      await vi.waitFor(() => expect(order()).toEqual(["Nome: Ana (2)", "2", "3", "Nome: Bia (1)", "1"]));
      expect(header("nome")).toBeNull();
      // Sorting works within the groups: in "Ana" the total 5 of row 3 comes before the 1234.5 of
      // row 2, and the groups keep their places.
      header("total").click();
      await vi.waitFor(() => expect(order()).toEqual(["Nome: Ana (2)", "3", "2", "Nome: Bia (1)", "1"]));

      // Row 2 stays selected although folding hides it, and the click on the group line counts
      // neither as a selection nor as a row click.
      grid.selectRowsByKeys(["2"]);
      document.querySelector<HTMLElement>(".ag-full-width-row")!.click();
      await vi.waitFor(() => expect(order()).toEqual(["Nome: Ana (2)", "Nome: Bia (1)", "1"]));
      expect(grid.getSelectedRowsData()).toMatchObject([{ id: "2" }]);
      expect([emitted("change"), emitted("rowClick")]).toEqual([[], []]);
      expect(styleRow.mock.calls.every(([row]) => "nome" in row)).toBe(true);
      // Without the grouping the folded rows return, and the order by total now spans the whole
      // list: 5, 10, 1234.5.
      await list.setProps({ columns });
      await vi.waitFor(() => expect(order()).toEqual(["3", "1", "2"]));
    },
  );

  it("asks for more rows near the end of the list", async () => {
    await show({ data: Array.from({ length: 50 }, (_, index) => ({ id: String(index), nome: "x" })), height: 300 });
    const view = document.querySelector<HTMLElement>(".ag-grid-viewport")!;
    const hasAsked = () => emitted("scroll-to-end").length > 0;
    const scrollTo = async (top: number) => {
      // The simulated DOM computes no layout, so the sizes are set by hand; `configurable` allows
      // the second call to define them again.
      Object.defineProperties(view, {
        clientHeight: { value: 300, configurable: true },
        scrollHeight: { value: 1500, configurable: true },
      });
      view.scrollTop = top;
      view.dispatchEvent(new Event("scroll"));
      await new Promise((resolve) => setTimeout(resolve, 260));
    };
    // At 1100 there are 1500 - 300 - 1100 = 100 pixels left below the view, which is too far from
    // the end; at 1160 there are 40, and the grid asks.
    await scrollTo(1100);
    expect(hasAsked()).toBe(false);
    await scrollTo(1160);
    expect(hasAsked()).toBe(true);
  });
});
