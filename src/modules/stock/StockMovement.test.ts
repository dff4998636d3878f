// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { errorRecord } from "@/core/services/errors";
import { startOf, today } from "@/core/money/days";
import { addDays } from "@/core/money/dueDates";
import { StockMovement } from "./StockMovement";

it("after a quantity was typed in the list, its total and goods added later show", async () => {
  setActivePinia(createPinia());
  const service = new StockMovement();
  const screen = { id: "a", produtoId: "1", quantidade: 3, valorUnitario: 10, total: 30 };
  const battery = { id: "b", produtoId: "2", quantidade: 1, valorUnitario: 5, total: 5 };
  service.setRecord({ id: "1", obs: "", produtos: [screen] });
  // One answer for each call, in order: the first for the update, the second for the added
  // product. `shift` takes them off, so a further request would find no products.
  const answers = [[{ ...screen, quantidade: 2, total: 20 }], [{ ...screen, quantidade: 2, total: 20 }, battery]];
  service._executeRequest = vi.fn(
    async () => ({ data: { stockMovement: { id: "1", obs: "", produtos: answers.shift() } } }) as never,
  );

  // The line is changed inside the record itself, so its quantity is already 2 before the call,
  // while its total is still 30.
  const line = service.record.produtos![0];
  line.quantidade = 2;
  // Both answers carry an empty `obs`, so this text survives only if merging spares what was typed
  // and not saved.
  service.record.obs = "typed meanwhile";
  await service.updateProduto("", "a", line);
  // The total of 20 can come from nowhere but the answer, as nothing in the test works it out.
  expect(service.record.produtos).toMatchObject([{ quantidade: 2, total: 20 }]);
  await service.addProduto({ id: "2", nome: "Bateria", quantidade: 1, valorUnitario: 5 } as never);
  expect(service.record.produtos).toHaveLength(2);
  expect(service.record.obs).toBe("typed meanwhile");
});

it("an entry that was finished without an answer is no failure; one that was not, is", async () => {
  setActivePinia(createPinia());
  const service = new StockMovement();
  service.setRecord({ id: "1", situacao: "PENDENTE" });
  let situacao = "PENDENTE";
  // Finishing fails as if the connection had dropped; any other path is the read that follows. It
  // looks up `situacao` at each call, so the assignment further down changes what the second
  // attempt finds.
  service._executeRequest = vi.fn(async (path: string) => {
    if (path.includes("finaliza")) throw errorRecord("A conexão caiu.", { code: "NO_RESPONSE" });
    return { data: { stockMovement: { id: "1", situacao } } } as never;
  });
  // The read still says PENDENTE, so the first error has to come through unchanged.
  await expect(service.finalizaMovimento("1")).rejects.toMatchObject({ code: "NO_RESPONSE" });
  situacao = "FINALIZADA";
  expect(await service.finalizaMovimento("1")).toMatchObject({ record: { situacao } });
});

it("the copy of an older entry is due later, and not on the first one's past days", () => {
  const service = new StockMovement("entrada");
  const daysAgo = (days: number) => startOf(addDays(today(), -days));
  const parcelas = [{ numero: "1", valor: 90, vencimento: daysAgo(12), contaPagarId: "bill" }];
  // Created 40 days ago and due 12 days ago, the instalment had a term of 28 days. The copy is
  // made today, so it falls due 28 days from now, and the bill of the first entry must not come
  // along.
  service.setRecord({ id: "1", createdAt: daysAgo(40), parcelas });
  service.cloneRecord();
  expect(service.record.parcelas).toEqual([{ numero: "1", valor: 90, vencimento: daysAgo(-28) }]);
});
