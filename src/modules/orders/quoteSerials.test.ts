import { expect, it, vi } from "vitest";
import type { TrackedResult } from "@/modules/stock/shared/TrackedChoice.vue";
import { coletaSeriaisConversao } from "./quoteSerials";

const quote = {
  estoqueId: "shop",
  produtos: [
    { id: "1", produtoId: "grinder", quantidade: 2.6 },
    { id: "2", produtoId: "coffee", quantidade: 5 },
    { id: "3", produtoId: "grinder" },
    { produtoId: "grinder", quantidade: 1 },
    { id: "5", nome: "Avulso", quantidade: 1 },
  ],
};

function asking(...answers: (TrackedResult | undefined)[]) {
  const products = vi.fn(async () => [{ id: "grinder", hasSerialControl: true }, { id: "coffee" }]);
  const choose = vi.fn(async () => answers.shift());
  return { products, choose };
}

it("each line of a unit with a number is asked for itself, and the product is read once", async () => {
  const access = asking({ serial: { ids: ["a", "b", "c"], serialNumbers: ["A", "B", "C"] } }, {});
  expect(await coletaSeriaisConversao(quote, access)).toEqual([
    { orcamentoProdutoId: "1", serial: { ids: ["a", "b", "c"], serialNumbers: ["A", "B", "C"] } },
  ]);
  expect(access.products.mock.calls).toEqual([[["grinder", "coffee"]]]);
  expect(access.choose.mock.calls).toMatchObject([
    [{ quantity: 3, stockId: "shop" }],
    [{ quantity: 1, taken: ["A", "B", "C"] }],
  ]);
});

it("a cancelled choice ends it", async () => {
  const access = asking(undefined, {});
  expect(await coletaSeriaisConversao(quote, access)).toBeUndefined();
  expect(access.choose).toHaveBeenCalledTimes(1);
});
