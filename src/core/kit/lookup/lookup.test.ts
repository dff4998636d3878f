// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { h } from "vue";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { registerScreen } from "@/core/screens";
import { useAppStore } from "@/core/stores/app";
import type { AnyRecord, AnyService } from "@/core/services/BaseService";
import AppButton from "../AppButton.vue";
import Dialog from "../dialog/Dialog.vue";
import FForm from "../form/FForm.vue";
import Lookup from "./Lookup.vue";
import { columnsOf, textOf, toRow } from "./rows";

const people = [
  { id: "1", codigo: "10", nome: "Ana Lima", cidade: "Santos" },
  { id: "2", codigo: "20", nome: "Ana Souza", cidade: "Campinas" },
  { id: "3", codigo: "30", nome: "Bruno", cidade: "Santos" },
];
/**
 * Matches the text in any value of a person, without regard to case, and ignores the other
 * filters. So "ana" gives two people, "20" only the one with that code, and an empty text all
 * three.
 */
const find = vi.fn(async ({ main = "" }: AnyRecord) =>
  people.filter((person) => Object.values(person).some((value) => value.toLowerCase().includes(main.toLowerCase()))),
);
/**
 * Of these columns only `cidade` is left for the list by default: `nome` is already the shown
 * text, and `total` is no plain text.
 */
const service = { find, findGridColumns: [{ name: "nome" }, { name: "cidade" }, { name: "total", type: "number" }] };
registerScreen("Pessoa", async () => ({
  default: { render: () => null },
  lookupService: () => service as unknown as AnyService,
}));

beforeEach(() => {
  setActivePinia(createPinia());
  // The mock is shared by all tests. This empties its recorded calls but keeps the function that
  // filters the people.
  find.mockClear();
});

const open = (props = {}) => {
  // Focus only works for elements that are in the document, hence `attachTo`.
  const field = mount(Lookup, { props: { component: "Pessoa", ...props }, attachTo: document.body });
  const input = field.find("input");
  const leave = async (text: string) => {
    await input.trigger("focus");
    await input.setValue(text);
    await input.trigger("blur");
    // This doesn't last the 250 ms of the typing delay, so what a test sees after leaving can't
    // come from the delayed search.
    await flushPromises();
  };
  return { field, input, leave };
};

describe("lookup", () => {
  it.each([
    ["bruno", "Bruno"],
    ["20", "Ana Souza"],
    ["ana lima", "Ana Lima"],
  ])("takes the one record that %o names, when the user goes on", async (text, name) => {
    const { field, leave } = open({ filters: { type: "customer" } });
    await leave(text);
    // Without `firstFilters` a search asks the service once. The limit is sent along too, which
    // `objectContaining` lets pass.
    expect(find).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ main: text, type: "customer" }));
    expect(field.emitted("update:modelValue")).toEqual([[name]]);
    expect(field.emitted("value")).toEqual([[expect.objectContaining({ nome: name })]]);
  });

  // The number is how often the action may run: a text that matches nobody holds it back, while a
  // single match or an empty field lets it through.
  it.each([
    ["Xyzabc", 0],
    ["Bruno", 1],
    ["", 1],
  ])("keeps a dialog's action waiting while %o names nothing", async (text, done) => {
    const act = vi.fn();
    const page = mount(
      () =>
        h(
          Dialog,
          { modelValue: true, title: "Alterar preços" },
          {
            default: () => h(Lookup, { component: "Pessoa" }),
            footer: () => h(AppButton, { text: "Alterar", type: "primary", onClick: act }),
          },
        ),
      { attachTo: document.body, global: { stubs: { transition: false } } },
    );
    // The dialog is looked for in the whole document, and only once its footer has been drawn.
    await vi.waitFor(() => expect(document.querySelector(".f-dialog__footer button")).toBeTruthy());
    const input = document.querySelector<HTMLInputElement>(".f-dialog__content input")!;
    input.focus();
    input.value = text;
    // Setting `value` by script fires no event, so the field learns of the text only through this
    // one.
    input.dispatchEvent(new Event("input", { bubbles: true }));
    // A click by script doesn't move the focus, so the field is left by hand first, as a real
    // press on the button would do. The click then comes before the search has been answered.
    input.blur();
    document.querySelector<HTMLElement>(".f-dialog__footer button")!.click();
    await flushPromises();
    await flushPromises();
    expect(act).toHaveBeenCalledTimes(done);
    page.unmount();
  });

  // The columns are the ids that the search with `firstFilters` finds, those found without it, and
  // the expected order. In the first case both names are equally near to "ana", so the preferred
  // record stays ahead. In the second, Bruno is preferred but his name lacks the word, so Ana Lima
  // overtakes him.
  it.each([
    ["everybody who is typed, and first those who are looked for most", ["2"], ["1", "2"], ["Ana Souza", "Ana Lima"]],
    ["whoever is named so before a customer who has the word in his e-mail", ["3"], ["1", "3"], ["Ana Lima", "Bruno"]],
  ])("offers %s", async (_, first, all, offered) => {
    const named = (ids: string[]) => people.filter(({ id }) => ids.includes(id));
    // `query` asks with `firstFilters` first and without them second, so the answers must be
    // queued in that order. Any other call of `find` before that would use them up.
    find.mockResolvedValueOnce(named(first)).mockResolvedValueOnce(named(all));
    const { input, field } = open({ firstFilters: { type: "customer" } });
    await input.trigger("focus");
    await input.setValue("ana");
    await input.trigger("keydown", { key: "Enter" });
    await flushPromises();
    const rows = [...document.querySelectorAll(".f-lookup__row > :first-child")];
    expect(rows.map(({ textContent }) => textContent)).toEqual(offered);
    field.unmount();
  });

  it("keeps a text that names no single record, says so, and lets go of the old one", async () => {
    // Starts with a chosen record, since only then is there something to let go of. Two people
    // match "ana", so neither may be taken.
    const { field, input, leave } = open({ modelValue: "Bruno", valueId: "3" });
    await leave("ana");
    expect(input.element.value).toBe("ana");
    expect(field.find(".f-field__error").text()).toBe("Escolha um registro da lista");
    expect(field.emitted("value")).toEqual([[null]]);
  });

  it("says nothing to an owner that stores each change while somebody types, and lets go as soon as he leaves", async () => {
    const { field, input } = open({ modelValue: "Bruno", valueId: "3" });
    await input.trigger("focus");
    // The empty text in the middle matters: passing through it while typing must not count as
    // clearing the choice.
    for (const text of ["a", "", "an"]) await input.setValue(text);
    expect([field.emitted("value"), field.emitted("update:modelValue"), input.element.value]).toEqual([
      undefined,
      undefined,
      "an",
    ]);
    // Before any answer: whoever goes on must not go on with the record that stood here.
    void input.trigger("blur");
    // `trigger` dispatches the event before it returns its promise. As that isn't awaited, only
    // what the field does synchronously on leaving can have happened by now.
    expect(field.emitted("value")).toEqual([[null]]);
    await flushPromises();
    field.unmount();
  });

  describe("with something to type next", () => {
    async function enter(text: string) {
      const next = document.body.appendChild(document.createElement("input"));
      const { field, input } = open({ goOn: () => next.focus() });
      // Really moves the focus, unlike a triggered event, because these tests compare
      // `document.activeElement`.
      input.element.focus();
      await input.setValue(text);
      await input.trigger("keydown", { key: "Enter" });
      return { field, input, next };
    }

    it("goes on at once, and the record comes with the answer", async () => {
      const { field, next } = await enter("bruno");
      // The cursor has moved on although the service's answer hasn't been handled yet.
      expect([document.activeElement === next, field.emitted("value")]).toEqual([true, undefined]);
      // Typed before the answer arrives; neither this text nor the cursor may be disturbed by it.
      next.value = "1539";
      await flushPromises();
      expect(field.emitted("value")).toEqual([[expect.objectContaining({ nome: "Bruno" })]]);
      expect([document.activeElement === next, next.value]).toEqual([true, "1539"]);
      field.unmount();
    });

    // Two people match "ana", so the user has to choose. What stands in the next field decides: if
    // it is empty, the cursor returns and the list opens; with "15" in it the cursor stays and the
    // lookup shows its error instead.
    it.each([
      ["comes back to choose among several", "", true],
      ["takes the cursor from nobody who has typed on, and shows what is missing", "15", false],
    ])("%s", async (_name, typedOn, isBack) => {
      const { field, input, next } = await enter("ana");
      next.value = typedOn;
      await flushPromises();
      expect([document.activeElement === input.element, input.attributes("aria-expanded")]).toEqual([
        isBack,
        String(isBack),
      ]);
      expect(field.find(".f-field__error").text()).toBe(isBack ? "" : "Escolha um registro da lista");
      field.unmount();
    });
  });

  it("selects the chosen name where nothing follows, so that typing replaces it", async () => {
    const { field, input } = open();
    input.element.focus();
    await input.setValue("bruno");
    await input.trigger("keydown", { key: "Enter" });
    await flushPromises();
    const { value, selectionStart, selectionEnd } = input.element;
    // The selected part must be the whole name, not merely the end added to what was typed.
    expect(value.slice(selectionStart!, selectionEnd!)).toBe("Bruno");
    field.unmount();
  });

  it("leaves the check of a free text to its owner", async () => {
    const { field, leave } = open({ disableInternalValidation: true });
    // No person has this text in any value, yet it is handed over unchanged and without an error.
    await leave("5102");
    expect(field.emitted("update:modelValue")).toEqual([["5102"]]);
    expect(field.find(".f-field__error").text()).toBe("");
  });

  it("takes a free text with Enter", async () => {
    const { field, input } = open({ disableInternalValidation: true, disableDetailPage: true });
    input.element.focus();
    await input.setValue("42010090");
    await input.trigger("keydown", { key: "Enter" });
    await flushPromises();
    expect(field.emitted("update:modelValue")).toEqual([["42010090"]]);
    field.unmount();
  });

  it("lets go of the chosen record before it hands over a free text, and of none where there was none", async () => {
    const order: unknown[] = [];
    const { leave } = open({
      disableInternalValidation: true,
      // Keeps null as null, so that letting go shows up in the order beside ids and texts.
      onValue: (record: AnyRecord | null) => order.push(record && record.id),
      "onUpdate:modelValue": (text: string) => order.push(text),
    });
    await leave("Carla");
    await leave("bruno");
    await leave("Davi");
    // "Carla" matches nobody and replaces no record, so only the text comes. "bruno" gives the
    // name and then the id. "Davi" first lets go of that record with null, then comes as text.
    expect(order).toEqual(["Carla", "Bruno", "3", null, "Davi"]);
  });

  it("is ready for a save as soon as its search has ended, though nobody left the field", async () => {
    const form = mount(FForm, {
      slots: { default: () => h(Lookup, { component: "Pessoa", caption: "Cliente" }) },
      attachTo: document.body,
    });
    await form.find("input").trigger("focus");
    await form.find("input").setValue("bruno");
    // Must wait for the search, as the field is never left here. The full name in the field
    // afterwards proves that the record was taken.
    await form.vm.settle();
    expect([form.vm.validateWithErrors().isValid, form.find("input").element.value]).toEqual([true, "Bruno"]);
    form.unmount();
  });

  it("asks again once the filters or the register have changed", async () => {
    registerScreen("Grupo", async () => ({
      default: { render: () => null },
      lookupService: () => ({ find: async () => [{ id: "9", nome: "Bares" }] }) as unknown as AnyService,
    }));
    const { field, input } = open({ filters: { type: "customer" } });
    // Escape closes the list again, so that the next arrow key opens it anew and searches.
    const list = async () => {
      await input.trigger("keydown", { key: "ArrowDown" });
      await flushPromises();
      await input.trigger("keydown", { key: "Escape" });
    };
    await list();
    await field.setProps({ filters: { type: "salesman" } });
    await list();
    // The text is empty both times, so only the changed filters keep `search` from reusing its
    // cached answer.
    expect(find.mock.calls.map(([filter]) => filter.type)).toEqual(["customer", "salesman"]);
    // A new register drops both the cached answer and the service, so the next search loads the
    // one of "Grupo".
    await field.setProps({ component: "Grupo" });
    await input.trigger("keydown", { key: "ArrowDown" });
    await flushPromises();
    expect(document.querySelector(".f-options")!.textContent).toContain("Bares");
    field.unmount();
  });

  it("finds what was registered since the same text led nowhere", async () => {
    const { field, leave } = open();
    await leave("carla");
    expect(field.emitted("value")).toBeUndefined();
    find.mockResolvedValueOnce([{ id: "4", codigo: "40", nome: "Carla", cidade: "Santos" }]);
    // `search` keeps the answer for an unchanged text, so the new record is only found if the
    // empty result has been forgotten in between.
    await leave("carla");
    expect(field.emitted("value")).toEqual([[expect.objectContaining({ nome: "Carla" })]]);
  });

  it("clears the choice with its text", async () => {
    const { field, input } = open({ modelValue: "Bruno", valueId: "3" });
    await input.setValue("");
    await input.trigger("blur");
    expect([field.emitted("update:modelValue"), field.emitted("value")]).toEqual([[[""]], [[null]]]);
  });

  it("waits for the answer when Enter follows the text at once", async () => {
    const { field, input } = open();
    await input.trigger("focus");
    await input.setValue("bru");
    await input.trigger("keydown", { key: "Enter" });
    await flushPromises();
    expect(field.emitted("update:modelValue")).toEqual([["Bruno"]]);
  });

  it("opens the register on F3, with the typed text as its search", async () => {
    const { field, input } = open({ modelValue: "Bruno", valueId: "3" });
    const store = useAppStore();
    await input.trigger("keydown", { key: "F3", shiftKey: true });
    await flushPromises();
    // With Shift the chosen record's id is passed on; without it, below, the typed text goes along
    // as a filter.
    expect(store.takeCrudFormLookup()).toBe("3");
    await input.setValue("ana");
    await input.trigger("keydown", { key: "F3" });
    await flushPromises();
    expect(store.crudFormFindInitialFilter).toEqual({ main: "ana" });
    field.unmount();
  });

  it("leaves nothing to other registers when its own is missing", async () => {
    const { field, input } = open({ component: "Faltando", modelValue: "Bruno", valueId: "3" });
    await input.trigger("keydown", { key: "F3", shiftKey: true });
    await flushPromises();
    // An id left in the store would be picked up by the next register that opens.
    expect(useAppStore().takeCrudFormLookup()).toBe("");
    expect(document.body.textContent).toContain("Este cadastro não está disponível aqui.");
    field.unmount();
  });

  it("belongs to its form, the fields of its search screen don't", async () => {
    registerScreen("ComCampo", async () => ({
      default: { render: () => h(Lookup, { validations: [{ required: true }] }) },
    }));
    const form = mount(FForm, {
      slots: {
        default: () => h(Lookup, { component: "ComCampo", caption: "Cliente", validations: [{ required: true }] }),
      },
    });
    // Opens the search screen, whose own required field is now drawn too. If it signed on with the
    // form, there would be two errors.
    await form.find("[aria-label='Procurar no cadastro']").trigger("click");
    await flushPromises();
    vi.spyOn(console, "log").mockImplementation(() => {});
    expect(form.vm.validateWithErrors().errors).toHaveLength(1);
  });
});

it("shows the columns asked for, else the register's first plain ones", () => {
  expect(columnsOf(["codigo", { dataField: "uf" }] as never)).toMatchObject([{ name: "codigo" }, { name: "uf" }]);
  // `nome` is left out as the shown text and `total` for its type.
  expect(columnsOf(undefined, service.findGridColumns)).toMatchObject([{ name: "cidade" }]);
  expect([textOf({ name: "B" }), textOf({ nome: "A", codigo: "1" }, "codigo")]).toEqual(["B", "1"]);
});

it("a row says what the register's list says, and no name from inside", () => {
  const register = [{ name: "status" }, { name: "number" }, { name: "kind" }, { name: "title" }, { name: "state" }];
  const columns = columnsOf(undefined, register, "number");
  // `number` is what the field shows, so it is left out. `title` moves ahead as a name, `status`
  // follows in the register's order, and the limit of two cuts off the rest.
  expect(columns.map(({ name }) => name)).toEqual(["title", "status"]);
  const record = { number: 3, title: "Locação", status: "STATUS_DRAFT", state: "STATE_OPEN" };
  const styleCell = (field: string) => (field === "status" ? "<b><i></i> Rascunho &amp; novo</b>" : undefined);
  // The drawn status loses its tags and outer blank, and its entity is decoded. `state` isn't
  // drawn, and its plain value looks like an internal code, so its cell stays empty.
  expect(toRow(record, [...columns, { name: "state" }], "number", styleCell)).toMatchObject({
    text: "3",
    cells: ["Locação", "Rascunho & novo", ""],
  });
});
