/*
 * Checks what can be done with an open return: filling it from a sale, ignoring an answer that
 * comes too late, looking for the note of origin and taking over a customer. `open` sets up a real
 * service with a return in it and replaces only the question for the sale's items and the saving.
 * Warnings are read from the alert store.
 */
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { ItensPedidoResponseJson } from "#schema/devolucao/devolucao_pb.js";
import { useAlertStore } from "@/core/stores/alert";
import { NfeService } from "@/modules/nfe/shared/NfeService";
import { customerFrom, DevolucaoService } from "./DevolucaoService";
import { useReturnActions } from "./useReturnActions";

// The alert store needs an active Pinia outside a component, and a new one keeps a message of one
// test from reaching the next.
beforeEach(() => setActivePinia(createPinia()));

const line = { vendaItemId: "l1", produtoId: "p", produtoNome: "Café", quantidadeDisponivel: 2, valorUnitario: 16.5 };
/**
 * The second line has nothing left to return and must be left out. The empty key must not wipe the
 * one that was typed.
 */
const answer: ItensPedidoResponseJson = {
  itens: [line, { ...line, vendaItemId: "l2", quantidadeDisponivel: 0 }],
  vendaNumero: "12",
  chaveNfeOrigem: "",
  pessoa: { id: "ana", nome: "Ana" },
};

/**
 * A test can pass its own promise to decide when the answer arrives.
 */
function open(id: string, asked: Promise<ItensPedidoResponseJson> = Promise.resolve(answer)) {
  const service = new DevolucaoService();
  service.setRecord({ id, chaveNfeOrigem: "digitada", produtos: [{ id: "old", produtoNome: "Antigo" }] });
  vi.spyOn(service, "itensPedido").mockReturnValue(asked);
  const save = vi.fn(async () => undefined);
  return { service, save, ...useReturnActions(service, save) };
}

it("fills the return from its sale, in place of what stood there", async () => {
  const { service, save, importaPedido, lookup } = open("a");
  await importaPedido({ id: "o", numero: 12 });
  // Two pieces at 16.5 make 33. The old product is gone, the typed key is still there.
  expect(service.record).toMatchObject({
    vendaId: "o",
    vendaNumero: "12",
    chaveNfeOrigem: "digitada",
    pessoa: { id: "ana" },
    produtos: [{ vendaItemId: "l1", quantidade: 2, total: 33 }],
  });
  expect([service.record.produtos!.length, save.mock.calls.length, service.loadingMessage]).toEqual([1, 1, ""]);
  // Choosing no order clears only the lookup; the imported line stays.
  await importaPedido(null);
  expect([lookup.value, service.record.produtos!.length]).toEqual([{ id: "", numero: "" }, 1]);
});

it("takes from the sale only what was entered, and names what is not of it", async () => {
  const { service, importaPedido } = open("a");
  // One of the two available Café is taken, at 16.5. No line of the sale has Mel, so all 2 of it
  // are named in the warning.
  await importaPedido({ id: "o", numero: 12 }, [
    { produtoId: "p", produtoNome: "Café", un: "UN", quantidade: 1 },
    { produtoId: "q", produtoNome: "Mel", un: "UN", quantidade: 2 },
  ]);
  expect(service.record.produtos).toMatchObject([{ vendaItemId: "l1", quantidade: 1, total: 16.5 }]);
  expect(useAlertStore().message).toMatch("2 UN Mel");
});

it("leaves another return alone that was opened before the answer came", async () => {
  // The promise runs its callback at once, so `arrive` is already the real resolver when the
  // import starts.
  let arrive = (_answer: ItensPedidoResponseJson) => {};
  const { service, save, importaPedido } = open("a", new Promise((resolve) => (arrive = resolve)));
  // Not awaited yet: the other return has to be opened while the import is still waiting.
  const running = importaPedido({ id: "o", numero: 12 });
  service.setRecord({ id: "b", produtos: [{ id: "x", produtoNome: "Mel" }] });
  arrive(answer);
  await running;
  expect([service.record.produtos![0]!.produtoNome, save.mock.calls.length]).toEqual(["Mel", 0]);
});

// Dots, slashes and spaces do not count, and letters are accepted. Characters 21 and 22 decide
// which kind is searched first: 55 starts with nfe, 65 with nfce. The last key has 43 characters,
// so nothing is searched.
it.each<[string, string[]]>([
  ["3126.0112/3456 7800 0195 5500 1000 0000 3216 3402 3966", ["nfe", "nfce"]],
  ["312601123456780001956500100000003216340239 66", ["nfce", "nfe"]],
  ["31260112ABC678000195550010000000321634023966", ["nfe", "nfce"]],
  ["3126011234567800019555001000000032163402396", []],
])("looks for the note of %s", async (chaveNfeOrigem, kinds) => {
  // The spy sits on the prototype because the code under test makes its own service for each kind.
  // The empty answer makes it go through both.
  const search = vi.spyOn(NfeService.prototype, "listByChaves").mockResolvedValue([]);
  const { service, abreNotaOrigem } = open("a");
  service.record.chaveNfeOrigem = chaveNfeOrigem;
  await abreNotaOrigem();
  expect(search.mock.calls.map(([kind]) => kind)).toEqual(kinds);
  expect(useAlertStore().message).toBe(
    kinds.length
      ? "Nota não encontrada no sistema para esta chave de acesso."
      : "Informe uma chave de acesso válida com 44 dígitos.",
  );
  // The prototype is shared, so the spy would otherwise stay in place for later tests.
  search.mockRestore();
});

it("takes over a customer without anything of the one before", () => {
  // Fields the new customer lacks come out as empty strings, so that merging them over the old
  // customer overwrites his values.
  expect(customerFrom({ id: "b", nome: "Bia" } as object)).toMatchObject({
    id: "b",
    nome: "Bia",
    endCidade: "",
    telefone: "",
    ie: "",
  });
});
