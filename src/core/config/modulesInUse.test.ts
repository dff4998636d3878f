import { expect, it } from "vitest";
import { usesModule } from "./modulesInUse";

it("shows what was made for one trade to that trade, and to whoever asks for it", () => {
  const uses = (config: Parameters<typeof usesModule>[0]) => ["otica", "vendas"].map((key) => usesModule(config, key));
  expect(uses({})).toEqual([false, true]);
  expect(uses({ ramoAtividade: "Alimentos e bebidas" })).toEqual([false, true]);
  expect(uses({ ramoAtividade: "Ótica" })).toEqual([true, true]);
  expect(uses({ ramoAtividade: " óticas e relojoaria" })).toEqual([true, true]);
  expect(
    ["Bar, restaurante e lanchonete", "Restaurante por quilo", "Barbearia"].map((ramoAtividade) =>
      usesModule({ ramoAtividade }, "mesas"),
    ),
  ).toEqual([true, true, false]);
  const own = ["Padaria e confeitaria", "Posto de combustível", "Farmácia"].map((ramoAtividade) =>
    ["mesas", "posto", "farmacia"].filter((key) => usesModule({ ramoAtividade }, key)),
  );
  expect(own).toEqual([["mesas"], ["posto"], ["farmacia"]]);
  expect(uses({ ramoAtividade: "Moda", modulosEmUso: { otica: true } })).toEqual([true, true]);
  expect(uses({ ramoAtividade: "Ótica", modulosEmUso: { otica: false, vendas: false } })).toEqual([false, false]);
});
