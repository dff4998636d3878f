// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { httpClient } from "@/core/services/http";
import { useConfirmStore } from "@/core/stores/confirm";
import ConsultaItem from "./ConsultaItem.vue";
import { allEntered, type Arrivals } from "./entryQueue";

const coffee: ProdutoJson = { id: "c", nome: "Café", valorUnitario: 20, un: "UN" };
const pane: ProdutoJson = { id: "v", nome: "Vidro", valorUnitario: 140, un: "M2" };
const shirt: ProdutoJson = {
  id: "s",
  nome: "Camiseta",
  valorUnitario: 50,
  un: "UN",
  variations: { m: { id: "s-m", displayName: "M", attributes: { Tamanho: "M" } } },
};
/** What the price table says; 0: nothing. */
let tablePrice: number;

beforeEach(() => {
  setActivePinia(createPinia());
  tablePrice = 0;
  vi.spyOn(httpClient, "request").mockImplementation(async ({ url = "", data }) => {
    const { filter } = (data ?? {}) as { filter?: { main?: string } };
    const produtoList = [coffee, shirt, pane].filter(({ nome = "" }) =>
      nome.toLowerCase().includes((filter?.main ?? "").toLowerCase()),
    );
    return {
      data: url.includes("tabelas-preco") ? { precos: [{ preco: tablePrice }] } : { produtoList },
      headers: {},
    } as never;
  });
});

async function show(props = {}) {
  const add = vi.fn(async (_item: object) => undefined);
  const entry = mount(ConsultaItem, { props: { kind: "note" as const, add, ...props }, attachTo: document.body });
  const field = entry.find<HTMLInputElement>(".item-entry__input");
  const wait = async () => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    await vi.dynamicImportSettled();
    await flushPromises();
  };
  /** Types each text, and presses Enter behind the last one. */
  const enter = async (...texts: string[]) => {
    for (const text of texts) await field.setValue(text);
    await field.trigger("keydown", { key: "Enter" });
    await wait();
  };
  const confirm = async (place = "quantity") => {
    await entry.find(`.item-entry__${place}`).trigger("keydown", { key: "Enter" });
    await wait();
  };
  return { add, entry, field, enter, confirm, wait };
}

it.each([
  [["5*", "café"], { quantidade: 5, valorUnitario: 20 }],
  [["18,50$", "2*", "café"], { quantidade: 2, valorUnitario: 18.5 }],
  [["50=", "café"], { quantidade: 2.5, valorUnitario: 20 }],
  [["café"], { quantidade: 1, valorUnitario: 20 }],
])("%j enters %j, and the next item starts anew", async (texts, expected) => {
  const { add, enter, confirm } = await show();
  await enter(...texts);
  await confirm();
  await enter("café");
  await confirm();
  expect(add.mock.calls.map(([item]) => item)).toMatchObject([
    { id: "c", ...expected },
    { id: "c", quantidade: 1, valorUnitario: 20 },
  ]);
});

it("keeps the price that was typed when the variation is chosen afterwards", async () => {
  const { add, entry, enter, confirm, wait } = await show();
  tablePrice = 45;
  await enter("39$", "camiseta");
  entry
    .findComponent({ name: "SelectVariationDialog" })
    .vm.$emit("selected", { id: "s-m", displayName: "M", valorUnitario: 50 });
  await wait();
  await confirm();
  expect(add.mock.calls[0]![0]).toMatchObject({ variationProductId: "s-m", valorUnitario: 39 });
});

it("an order takes a run of sizes at once, each at the customer's price; the till asks for one", async () => {
  const { add, entry, enter, wait } = await show({ kind: "sale", venda: { id: "v" } });
  tablePrice = 45;
  await enter("camiseta");
  await wait();
  entry.findComponent({ name: "VariationGridDialog" }).vm.$emit(
    "selected",
    [
      ["s-m", "M", 12],
      ["s-g", "G", 6],
    ].map(([id, displayName, quantity]) => ({ id, displayName, quantity, valorUnitario: 50 })),
  );
  await vi.waitFor(() => expect(add).toHaveBeenCalledTimes(2), 10_000);
  expect(add.mock.calls.map(([item]) => item)).toMatchObject([
    {
      id: "s",
      nome: "Camiseta - M",
      variationProductId: "s-m",
      quantidade: 12,
      valorUnitario: 45,
      valorUnitarioOriginal: 45,
    },
    { id: "s", nome: "Camiseta - G", variationProductId: "s-g", quantidade: 6 },
  ]);
  await entry.setProps({ kind: "till" });
  await enter("camiseta");
  expect(entry.findComponent({ name: "SelectVariationDialog" }).props("modelValue")).toBe(true);
});

it("a stock document takes each size at what that one has cost, also where the costs arrive late", async () => {
  const { add, entry, enter, wait } = await show({ kind: "purchase" });
  let answer = (_costs: unknown) => {};
  const run = [{ id: "s-m", displayName: "M", quantity: 2, valorUnitario: 50 }];
  const own = { ...shirt, precoCusto: 8 };
  vi.spyOn(httpClient, "request").mockImplementation(({ data }) => {
    const { ids } = (data ?? {}) as { ids?: string[] };
    if (!ids) return Promise.resolve({ data: { produtoList: [own] }, headers: {} } as never);
    return new Promise(
      (resolve) => (answer = (produtoList) => resolve({ data: { produtoList }, headers: {} } as never)),
    );
  });
  await enter("camiseta");
  entry.findComponent({ name: "VariationGridDialog" }).vm.$emit("selected", run);
  await wait();
  expect(add).not.toHaveBeenCalled();
  answer([{ id: "s-m", custoMedio: 12.5, precoCusto: 8 }]);
  await vi.waitFor(() => expect(add).toHaveBeenCalled());
  expect(add.mock.calls[0]![0]).toMatchObject({ variationProductId: "s-m", quantidade: 2, valorUnitario: 12.5 });
});

it("what is described at each sale is asked for one by one, also where it has sizes", async () => {
  const { entry, enter } = await show({ kind: "sale", venda: { id: "v" } });
  vi.spyOn(httpClient, "request").mockResolvedValue({
    data: { produtoList: [{ ...shirt, descricaoAdicionalVenda: true }] },
    headers: {},
  } as never);
  await enter("camiseta");
  expect(entry.findComponent({ name: "SelectVariationDialog" }).props("modelValue")).toBe(true);
});

it("Enter finds the word as it stands now, not what was listed for its beginning", async () => {
  const { entry, field, enter } = await show();
  await field.setValue("ca");
  await new Promise((resolve) => setTimeout(resolve, 200));
  await flushPromises();
  expect(entry.findAll("[role=option]")).toHaveLength(2);
  await enter("camiseta");
  expect(entry.emitted("consultaItem") ?? []).toHaveLength(0);
  expect(field.element.value).toBe("Camiseta");
});

it("at tables, the first item asks where it goes; a number with a plus chooses the table", async () => {
  const { add, entry, enter, confirm } = await show({ mesaMode: true });
  await enter("12+");
  await enter("café");
  // A weight or another quantity comes first, and takes no item past that question.
  await confirm();
  expect(add).not.toHaveBeenCalled();
  await entry.find(".item-entry__table input").setValue("7b");
  await confirm("table");
  expect([entry.emitted("update:mesaNumero"), add.mock.calls.length]).toEqual([[[12], [7]], 1]);
  await entry.setProps({ mesaNumero: 7 });
  await enter("café");
  expect(entry.find(".item-entry__table").exists()).toBe(false);
});

it("an item that waits for its table does not hold up the opening of that table", async () => {
  let opening: Promise<boolean> | undefined;
  const add = vi.fn(async () => void (await opening));
  const { entry, enter, confirm } = await show({
    kind: "till",
    mesaMode: true,
    add,
    "onUpdate:mesaNumero": () => (opening = allEntered(entry.vm as unknown as Arrivals, true)),
  });
  await enter("café");
  await entry.find(".item-entry__table input").setValue("7");
  await confirm("table");
  expect([add.mock.calls.length, entry.emitted("added")?.length]).toEqual([1, 1]);
});

it("a barcode scanned where the table is said sells both at the counter", async () => {
  const { add, entry, enter, confirm, wait } = await show({ kind: "till", mesaMode: true });
  await enter("2*", "café");
  await confirm();
  await entry.find<HTMLInputElement>(".item-entry__table input").setValue("7891000100103");
  await confirm("table");
  await wait();
  expect([entry.emitted("update:mesaNumero"), add.mock.calls.length]).toEqual([undefined, 1]);
  expect(entry.text()).toContain("7891000100103");
});

it("says nothing of services before the agreement is chosen", async () => {
  const { entry, field, enter } = await show({ kind: "service", partnershipLookup: true, lookupDisabled: true });
  await enter();
  expect([entry.emitted("concluido"), field.attributes("placeholder")]).toEqual([
    undefined,
    "Selecione o convênio antes de consultar serviços",
  ]);
});

/** A product with a code, found and added over a line that answers when it is told to. */
async function showOnSlowLine() {
  const answers: (() => void)[] = [];
  const answerAll = async () => {
    while (answers.length) await answer();
  };
  /** The last question first, or the one that waits longest. */
  const answer = async (isLast = false) => {
    (isLast ? answers.pop() : answers.shift())!();
    await new Promise((resolve) => setTimeout(resolve, 5));
    await flushPromises();
  };
  const add = vi.fn((_item: object) => new Promise<undefined>((resolve) => answers.push(() => resolve(undefined))));
  const shown = await show({ kind: "sale", add, venda: { id: "order" } });
  vi.spyOn(httpClient, "request").mockImplementation(async ({ url = "", data }) => {
    if (url.includes("tabelas-preco")) return { data: { precos: [] }, headers: {} } as never;
    const code = (data as { filter: { main: string } }).filter.main;
    await new Promise<void>((resolve) => answers.push(resolve));
    return {
      data: { produtoList: [{ id: code, nome: `Caixa ${code}`, codigoProduto: code, valorUnitario: 10, un: "UN" }] },
      headers: {},
    } as never;
  });
  const quantity = shown.entry.find<HTMLInputElement>(".item-entry__quantity input");
  return { ...shown, add, answer, answerAll, quantity };
}

it("on a slow line, code and quantity are typed without waiting for either", async () => {
  const shown = await showOnSlowLine();
  const { add, answer, answerAll, enter, confirm, quantity } = shown;
  await enter("1001");
  expect(document.activeElement).toBe(quantity.element);
  await quantity.setValue("12");
  await confirm();
  // The next one is typed before the first was found, and enters behind it.
  await enter("1002");
  await quantity.setValue("3");
  await confirm();
  expect([document.activeElement, add.mock.calls.length]).toEqual([shown.field.element, 0]);
  await answerAll();
  expect(add.mock.calls.map(([item]) => item)).toMatchObject([
    { id: "1001", quantidade: 12 },
    { id: "1002", quantidade: 3 },
  ]);
  // So does one that was found and confirmed while another is on its way: the entry is free for what is typed next.
  await enter("1004");
  await answerAll();
  await confirm();
  await enter("1005");
  await answer(true);
  await quantity.setValue("7");
  await confirm();
  expect([shown.field.element.value, document.activeElement]).toEqual(["", shown.field.element]);
  await answerAll();
  expect(add.mock.calls.slice(2).map(([item]) => item)).toMatchObject([
    { id: "1004", quantidade: 1 },
    { id: "1005", quantidade: 7 },
  ]);
  // Whoever waits finds one chosen, which the next digit replaces; whoever types already keeps what he has.
  for (const [typed, selected] of [
    ["", "1"],
    ["4", ""],
  ]) {
    await enter("1003");
    if (typed) await quantity.setValue(typed);
    quantity.element.setSelectionRange(typed.length, typed.length);
    await answerAll();
    const { value, selectionStart, selectionEnd } = quantity.element;
    expect([value, value.slice(selectionStart!, selectionEnd!)]).toEqual([typed || "1", selected]);
    shown.entry.vm.reset();
  }
});

it("the next item that is typed into the quantity never becomes one, and both enter", async () => {
  for (const isFound of [true, false]) {
    const { add, answerAll, enter, confirm, quantity, field } = await showOnSlowLine();
    await enter("B3");
    if (isFound) await answerAll();
    for (const data of "2*B1") {
      const at = document.activeElement as HTMLInputElement;
      if (at.dispatchEvent(new InputEvent("beforeinput", { data, bubbles: true, cancelable: true })))
        at.value = at === quantity.element ? data : at.value + data;
      at.dispatchEvent(new Event("input", { bubbles: true }));
      await flushPromises();
    }
    expect(document.activeElement).toBe(field.element);
    await enter();
    await answerAll();
    await confirm();
    await answerAll();
    expect(add.mock.calls.map(([item]) => item)).toMatchObject([
      { id: "B3", quantidade: 1 },
      { id: "B1", quantidade: 2 },
    ]);
  }
});

it("sends an item again whose answer was lost, as the same line", async () => {
  const add = vi.fn(async (_item: object) => undefined);
  add.mockRejectedValueOnce({ code: "NO_RESPONSE", message: "A conexão caiu" });
  const { enter, confirm } = await show({ add });
  await enter("café");
  await confirm();
  await vi.waitFor(() => expect(add).toHaveBeenCalledTimes(2), 10_000);
  const [first, second] = add.mock.calls.map(([item]) => (item as { lineId: string }).lineId);
  expect([add.mock.calls.length, first]).toEqual([2, second]);
});

it("pays nothing before what was confirmed is in, and gives back what was refused", async () => {
  const { add, entry, field, answerAll, enter, confirm, quantity } = await showOnSlowLine();
  const { vm } = entry;
  await enter("1001");
  await answerAll();
  await quantity.setValue("2");
  await confirm();
  let isIdle = false;
  void vm.idle().then(() => (isIdle = true));
  await flushPromises();
  expect([isIdle, field.element.value]).toEqual([false, ""]);
  await answerAll();
  expect([isIdle, vm.stuck.length]).toEqual([true, 0]);

  add.mockRejectedValueOnce({ message: "Estoque insuficiente" });
  await enter("1002");
  await answerAll();
  await quantity.setValue("50");
  await confirm();
  expect([field.element.value, quantity.element.value, vm.stuck.length]).toEqual(["Caixa 1002", "50", 1]);
  await quantity.setValue("5");
  await confirm();
  await answerAll();
  expect([vm.stuck.length, add.mock.calls.map(([item]) => (item as { quantidade: number }).quantidade)]).toEqual([
    0,
    [2, 50, 5],
  ]);
});

it("leaves the quantity of the next item alone, which is typed while the price of this one is being asked for", async () => {
  const { add, entry, field, enter, confirm, wait } = await show();
  const quantity = entry.find<HTMLInputElement>(".item-entry__quantity input");
  const answer = vi.mocked(httpClient.request).getMockImplementation()!;
  let tell = () => undefined as void;
  vi.mocked(httpClient.request).mockImplementation(async (request) => {
    if (request.url?.includes("tabelas-preco")) await new Promise<void>((resolve) => (tell = resolve));
    return answer(request);
  });
  await enter("café");
  await confirm();
  await field.setValue("1002");
  quantity.element.focus();
  await quantity.setValue("7");
  expect(add).not.toHaveBeenCalled();
  tell();
  await wait();
  expect([add.mock.calls.length, quantity.element.value, document.activeElement]).toEqual([1, "7", quantity.element]);
});

it("in an entry, the quantity comes before a cost that nobody knows, and goods may have cost nothing", async () => {
  const { add, entry, enter, confirm } = await show({ kind: "purchase" });
  const place = () => document.activeElement?.closest("[class^=item-entry__]")?.className;
  await enter("café");
  const quantity = entry.find<HTMLInputElement>(".item-entry__quantity input");
  expect(place()).toBe("item-entry__quantity");
  await quantity.setValue("7");
  await confirm();
  expect([place(), add.mock.calls.length]).toEqual(["item-entry__price", 0]);
  await confirm("price");
  expect(add.mock.calls[0]![0]).toMatchObject({ quantidade: 7, valorUnitario: 0 });
});

it("what a nozzle has given enters with its price; of one that was only chosen the quantity is typed", async () => {
  const { add, entry, confirm, wait } = await show({ kind: "till" });
  tablePrice = 5;
  await entry.vm.vendaPorBico({ produtoId: "c", numero: 3, preco: 6.19, quantidade: 20, abastecimentoIds: ["f1"] });
  expect(add.mock.calls[0]![0]).toMatchObject({
    id: "c",
    postoNumBico: 3,
    quantidade: 20,
    valorUnitario: 6.19,
    postoAbastecimentoIds: ["f1"],
  });
  await entry.vm.vendaPorBico({ produtoId: "c", numero: 4, preco: 6.19 });
  await wait();
  const quantity = entry.find<HTMLInputElement>(".item-entry__quantity input");
  expect([add.mock.calls.length, document.activeElement]).toEqual([1, quantity.element]);
  await quantity.setValue("10");
  await confirm();
  expect(add.mock.calls[1]![0]).toMatchObject({ postoNumBico: 4, quantidade: 10, valorUnitario: 6.19 });
});

it("a chosen item that lacks its Enter goes along when the sale is closed, if there is one to be sold", async () => {
  const { add, entry, enter, wait } = await show({ kind: "till" });
  await enter("café");
  expect([await entry.vm.enterChosen(false), await wait()]).toEqual([true, undefined]);
  expect(add.mock.calls.map(([item]) => item)).toMatchObject([{ id: "c", quantidade: 1 }]);
  expect(await entry.vm.enterChosen(false)).toBe(true);
  await enter("camiseta");
  expect(await entry.vm.enterChosen(false)).toBe(false);
  expect(add).toHaveBeenCalledOnce();
});

it("a document that is sold or sent with an item still in the field asks whether it belongs to it", async () => {
  const { add, entry, enter, wait } = await show({ kind: "offer" });
  await enter("vidro");
  await entry.findComponent({ name: "CalculaMetragem" }).vm.$emit("calculated", { quantidade: 2.25, medida: 2.25 });
  const isWhole = allEntered(entry.vm);
  await wait();
  useConfirmStore().settle("confirm");
  expect([await isWhole, add.mock.calls.length]).toEqual([true, 1]);
  // The product stays in hand for the next pane, and is no item yet.
  expect([await allEntered(entry.vm), add.mock.calls.length]).toEqual([true, 1]);
});
