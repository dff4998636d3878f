// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it } from "vitest";
import { useConfirmStore } from "@/core/stores/confirm";
import { areGiftsOfOnce, linesToFollowList } from "./newPrices";

const line = (produtoId: string, valorUnitario: number, valorUnitarioOriginal: number, quantidade = 4) => ({
  produtoId,
  quantidade,
  valorUnitario,
  valorUnitarioOriginal,
});

const visit = (valorUnitarioOriginal: number) => ({
  servicoId: "visit",
  valorUnitario: 30,
  valorUnitarioOriginal,
  quantidade: 1,
});

it("a weekly order that is copied follows a list that has risen, but for prices that were agreed", async () => {
  setActivePinia(createPinia());
  const first = {
    produtos: [line("cups", 5.7, 5.7), line("boxes", 36.1, 36.1), line("film", 30, 34)],
    servicos: [visit(30)],
  };
  const copy = {
    produtos: [line("cups", 5.7, 5.7), line("boxes", 36.1, 38), line("film", 30, 36)],
    servicos: [visit(35)],
  };
  expect(await linesToFollowList(first, { ...first })).toEqual([]);
  const chosen = linesToFollowList(first, copy);
  expect(useConfirmStore().message).toMatch(/R\$\s12,60 a mais/);
  useConfirmStore().settle("confirm");
  expect(await chosen).toEqual([copy.produtos[1], copy.servicos[0]]);
});

it("says how much a copy would give away and add again", async () => {
  setActivePinia(createPinia());
  const produtos = [line("cups", 5, 5), line("cups", 0, 5, 2)].map((one, place) => ({ ...one, id: String(place) }));
  const asked = areGiftsOfOnce({ descontoValor: 6, acrescimoValor: 30, produtos }, [
    "descontoValor",
    "acrescimoValor",
    "1",
  ]);
  expect(useConfirmStore().message).toMatch(/R\$\s6,00 de desconto, R\$\s10,00 em itens de graça e R\$\s30,00/);
  useConfirmStore().settle("confirm");
  expect(await asked).toBe(true);
});
