import { createPinia, setActivePinia } from "pinia";
import { expect, it } from "vitest";
import { useConfigStore } from "@/core/stores/config";
import pos from "./module";

it("a restaurant sends its deliveries to the kitchen, also those that were paid before", () => {
  setActivePinia(createPinia());
  const kitchen = pos.guests!["Pedido:tabs"]!.find(({ key }) => key === "mesa")!;
  const isOffered = (tipo: string) => kitchen.suits!({ id: "1", tipo, situacao: "FECHADO", produtos: [{ id: "a" }] });
  expect(isOffered("ped")).toBe(false);
  useConfigStore().config = { vendas: { consumo: { sectors: [{ active: true }] } } };
  expect([isOffered("ped"), isOffered("orc")]).toEqual([true, false]);
});
