// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { FilterDataJson } from "#schema/filter/filter_pb.js";
import { nextTick, reactive } from "vue";
import { useNoticeStore } from "@/core/stores/notice";
import type { ListConditions } from "./conditions";
import { filterService } from "./FilterService";
import { useFilterBar, type FilterBarProps } from "./useFilterBar";

/**
 * `etapa` alone has a default, so starting from defaults gives one chip. The constant is readonly,
 * which is why tests pass a copy of it.
 */
const conditions = [
  { fieldName: "nome", label: "Nome", fieldType: "STRING", operator: "CONTAINS" },
  { fieldName: "etapa", fieldType: "SELECT", operator: "IN", defaultValue: "A" },
] as const;
const preset: FilterDataJson = {
  id: "p",
  name: "Novas",
  padraoSistema: true,
  preset: true,
  conditions: [{ fieldName: "etapa", operator: "IN", value: "N" }],
};
/**
 * Its one condition names a field outside the catalog and could not be applied, so this preset
 * must not be offered.
 */
const tooWide: FilterDataJson = {
  ...preset,
  id: "q",
  conditions: [{ fieldName: "saiu", operator: "EQUALS", value: "1" }],
};
/**
 * Without `padraoSistema` this counts as a user's filter, so applying it replaces the typed text.
 * `saiu` is missing from the catalog and has a label for the warning to quote.
 */
const saved: FilterDataJson = {
  id: "s",
  name: "Anas",
  main: "loja",
  conditions: [
    { fieldName: "nome", value: "Ana" },
    { fieldName: "saiu", label: "Cor", value: "1" },
  ],
};

let bar: ReturnType<typeof useFilterBar>;
const events: [string, unknown][] = [];
const shown = () => bar.chips.value.map(({ field, displayValue }) => `${field}: ${displayValue}`);
const notices = () => useNoticeStore().notices.map(({ type, message }) => [type, message]);
/**
 * A timeout runs after the pending promises, so the mocked loads and the watchers they trigger are
 * done by then.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));

/**
 * Mounts the composable in a component, since its watchers and unmount hook need one. The props
 * are reactive and returned so that a test can change them later; `own` comes last so that even
 * `conditions: undefined` overrides the default.
 */
async function start(own: Partial<FilterBarProps> = {}) {
  const props: FilterBarProps = reactive({ module: "pedido", sessionKey: "k", conditions: [...conditions], ...own });
  const setup = () => {
    bar = useFilterBar(props, (event: string, value: unknown) => void events.push([event, value]));
    return () => null;
  };
  mount({ setup });
  await settle();
  return props;
}

beforeEach(() => {
  setActivePinia(createPinia());
  sessionStorage.clear();
  // Emptied in place, because the emit callback keeps pushing to this same array.
  events.length = 0;
  vi.spyOn(filterService, "getByModule").mockResolvedValue([preset, tooWide, saved]);
  vi.spyOn(filterService, "fetchFacets").mockResolvedValue({});
});
afterEach(() => vi.restoreAllMocks());

describe("the start", () => {
  const initialFilter = { main: "x", conditions: [{ fieldName: "nome", value: "Bia" }] };

  // The order is kept filter, initial filter, defaults. With both of the latter given, `etapa: A`
  // does not appear beside `nome: Bia`.
  it.each<[string, Partial<FilterBarProps>, string[], string]>([
    ["nothing", {}, [], ""],
    ["the catalog's defaults", { seedDefaults: true }, ["etapa: A"], ""],
    ["an initial filter before the defaults", { seedDefaults: true, initialFilter }, ["nome: Bia"], "x"],
  ])("is %s", async (_, props, chips, main) => {
    await start(props);
    expect(shown()).toEqual(chips);
    expect(bar.main.value).toBe(main);
    expect(events.at(-1)![0]).toBe("update:modelValue");
  });

  it("tells what is stored with periods by name, and the list their days", async () => {
    const criado = {
      fieldName: "criado",
      fieldType: "DATE",
      operator: "BETWEEN",
      defaultValue: "currentmonth",
    } as const;
    await start({ seedDefaults: true, conditions: [...conditions, criado] });
    const valuesOf = (event: string) =>
      (events.find(([name]) => name === event)![1] as ListConditions).conditions.map(({ value }) => value);
    // The stored form keeps the period as one condition by name, placed after the fixed ones, so
    // it can follow the calendar. The list gets two bounds instead.
    expect(valuesOf("update:lasting")).toEqual(["A", "currentmonth"]);
    expect(valuesOf("update:modelValue")).toEqual(["A", "2027-03-01", "2027-03-31"]);
  });

  it("is the kept filter before all others, also when the user emptied it", async () => {
    await start({ seedDefaults: true });
    bar.clear();
    // The session is written by a watcher, so the cleared state is not stored until this wait. The
    // second start then finds an empty list and uses neither the initial filter nor the defaults.
    await settle();
    await start({ seedDefaults: true, initialFilter });
    expect(shown()).toEqual([]);
  });

  it("waits for the fields and keeps what was typed meanwhile", async () => {
    const props = await start({ conditions: undefined, initialFilter });
    bar.setMain("digitado");
    // Before the fields arrive just the text is emitted; a request now would lack the initial
    // filter's conditions. When the bar starts, text already typed wins over the initial "x".
    expect(events).toEqual([["update:mainFilterValue", "digitado"]]);
    props.conditions = [...conditions];
    await nextTick();
    expect(bar.main.value).toBe("digitado");
    expect(shown()).toEqual(["nome: Bia"]);
  });
});

// The preset sets `etapa` alone, so adding `nome` leaves it marked. An entry for `etapa` without a
// value removes that field and the mark with it.
it("marks a preset while the fields that it sets are as it set them", async () => {
  await start();
  expect(bar.presets.value.map(({ id }) => id)).toEqual(["p"]);
  bar.apply(preset);
  bar.setEntry({ field: "nome", text: "Ana" });
  expect(bar.activeId.value).toBe("p");
  bar.setEntry({ field: "etapa" });
  expect(bar.activeId.value).toBeNull();
  expect(shown()).toEqual(["nome: Ana"]);
});

it("repeats the same filter while the user types, also when tags have joined the fields meanwhile", async () => {
  const props = await start();
  const before = events.at(-1)![1] as ListConditions;
  // A new array makes the computed filter a new object with equal content. Typing must still emit
  // the object sent before, which is why the last check compares identity and not content.
  props.conditions = [...conditions];
  await nextTick();
  bar.setMain("a");
  expect(events.slice(-2)).toEqual([
    ["update:mainFilterValue", "a"],
    ["update:modelValue", before],
  ]);
  expect(events.at(-1)![1]).toBe(before);
});

it("follows the calendar when a list stays open overnight", async () => {
  // Faking just these two leaves `setTimeout` real, so `settle` still ends. The month counts from
  // 0, so this is 31 May, one minute before midnight.
  vi.useFakeTimers({ now: new Date(2024, 4, 31, 23, 59), toFake: ["Date", "setInterval"] });
  await start({
    conditions: [{ fieldName: "dia", fieldType: "DATE", operator: "EQUALS", defaultValue: "2024-05-31" }],
    seedDefaults: true,
  });
  // A default equal to today's date is kept as the period "today", which lets it move on. Two
  // minutes later it is 1 June and both bounds must carry the new day.
  expect(shown()).toEqual(["dia: Hoje"]);
  vi.advanceTimersByTime(120_000);
  await nextTick();
  vi.useRealTimers();
  const { conditions: sent } = events.at(-1)![1] as ListConditions;
  expect(sent.map(({ value }) => value)).toEqual(["2024-06-01", "2024-06-01"]);
});

it("applies a saved filter with its text, and says which condition is gone", async () => {
  await start();
  bar.apply(saved);
  expect(bar.main.value).toBe("loja");
  expect(shown()).toEqual(["nome: Ana"]);
  // The condition that no longer fits is left out but named to the user, by its label rather than
  // its field name.
  expect(notices()).toEqual([["warning", expect.stringContaining('sem "Cor"')]]);
});

it("follows what a colleague makes of a shared filter, and keeps the list when he deletes it", async () => {
  const load = vi.mocked(filterService.getByModule);
  await start();
  bar.apply(saved);
  // The id stays the same while the content differs, so the reload finds the active filter changed
  // and applies it again. Once it is deleted there is nothing to apply, and the entries stay as
  // they were.
  load.mockResolvedValue([preset, { ...saved, conditions: [{ fieldName: "nome", value: "Bia" }] }]);
  await bar.reloadSaved();
  expect(shown()).toEqual(["nome: Bia"]);
  load.mockResolvedValue([preset]);
  await bar.reloadSaved();
  expect([shown(), bar.userFilters.value]).toEqual([["nome: Bia"], []]);
});

it("saves and removes filters, and keeps everything when the server refuses", async () => {
  await start();
  bar.setEntry({ field: "nome", text: "Ana" });
  // The first call fails and must leave the entries alone; the notice shows the server's text
  // without its rpc prefix.
  const save = vi
    .spyOn(filterService, "saveUserFilter")
    .mockRejectedValueOnce(new Error("rpc error: code = 3 desc = Nome repetido"));
  expect(await bar.save({ name: "Anas", shared: true })).toBe(false);
  expect(notices()).toEqual([["error", "Nome repetido"]]);
  expect(shown()).toEqual(["nome: Ana"]);

  save.mockResolvedValue(saved);
  expect(await bar.save({ name: "Anas", shared: true })).toBe(true);
  expect(save).toHaveBeenLastCalledWith(
    expect.objectContaining({ module: "pedido", name: "Anas", shared: true, main: "" }),
  );
  expect(notices().at(-1)).toEqual(["success", 'Filtro "Anas" salvo']);
  // The id comes from the record that the server returned, not from the name that was typed.
  expect(bar.activeId.value).toBe("s");

  // The rejection carries no message, so the notice uses its general text. The filter stays active
  // until a removal succeeds.
  const remove = vi.spyOn(filterService, "deleteUserFilter").mockRejectedValueOnce({});
  await bar.remove(saved);
  expect(notices().at(-1)).toEqual(["error", "Erro ao excluir o filtro"]);
  expect(bar.activeId.value).toBe("s");
  remove.mockResolvedValue();
  await bar.remove(saved);
  expect(bar.activeId.value).toBeNull();
});
