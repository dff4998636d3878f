/*
 * Runs soldOf over a small history of batch A, in which sales, returns, a reversal and an
 * adjustment each move 1 or 2 units.
 */
import { expect, it } from "vitest";
import { soldOf } from "./buyers";

it("names who still has goods of a batch", () => {
  // Batch B's 9 units ride along in each movement, so counting the wrong batch would show at once.
  const lotes = (quantidade: number) => [
    { batchNumber: "A", quantidade },
    { batchNumber: "B", quantidade: 9 },
  ];
  const out = { tipo: "SAIDA", origem: "VENDA", lotes: lotes(2) };
  const sold = soldOf(
    [
      { ...out, id: "1", pessoaNome: "Marta", referencia: "Pedido nº 1" },
      { ...out, id: "2" },
      { ...out, id: "3", pessoaNome: "João" },
      { ...out, id: "4", estornadoPorId: "5" },
      { id: "5", tipo: "ENTRADA", estornoDeId: "4", lotes: lotes(2) },
      { id: "6", tipo: "ENTRADA", origem: "DEVOLUCAO", devolucaoDeId: "1", lotes: lotes(1) },
      { id: "7", tipo: "ENTRADA", origem: "DEVOLUCAO", devolucaoDeId: "3", lotes: lotes(2) },
      { ...out, id: "8", origem: "AJUSTE" },
    ],
    "A",
  );
  // Marta keeps 2 - 1 = 1 and João's 2 - 2 = 0 drops out. Sale 4 was reversed and movement 8 is no
  // sale, so neither shows.
  expect(sold.map(({ customer, quantity }) => [customer, quantity])).toEqual([
    ["Marta", 1],
    ["Consumidor", 2],
  ]);
});
