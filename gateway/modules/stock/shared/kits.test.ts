/*
 * Sells kits in a throwaway company and checks that only what they are made of in the end leaves
 * the stock. Lines go through `inParts` first, whose pieces `moveStock` then books, and `stockOf`
 * tells how many of a kit the stock of its parts still allows. Both tests share the company, so
 * their product ids must differ.
 */
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { afterAll, expect, it } from "vitest";
import { findRoute } from "../../../core/routes.ts";
import { makeTestCompanies } from "../../../core/testCompanies.ts";
import { inParts } from "./kits.ts";
import { moveStock } from "./moveStock.ts";
import { stockOf } from "./sellable.ts";

const companies = makeTestCompanies([{ id: "doces", name: "Doces" }], findRoute);
afterAll(companies.close);

it("kits within kits are sold and moved as what they are made of in the end", () => {
  const context = companies.as("doces.admin");
  const products = context.records(ProdutoSchema);
  const made = (id: string, rendimento: number, parts: Record<string, number>) =>
    products.create(
      {
        nome: id,
        composto: true,
        rendimento,
        composicao: Object.entries(parts).map(([itemId, quantidade], index) => ({
          id: `${index + 1}`,
          itemId,
          quantidade,
        })),
      },
      id,
    );
  products.create({ nome: "Leite condensado", precoCusto: 6 }, "milk");
  products.create({ nome: "Caixa", precoCusto: 3 }, "box");
  made("praline", 50, { milk: 2 });
  // The recipe of `praline` yields 50, so one takes 0.04 tins, and a gift 0.48 tins and a box.
  made("gift", 1, { praline: 12, box: 1 });
  const opening = { origem: "AJUSTE" as const, origemId: "opening" };
  moveStock(context, opening, [
    { lineId: "1", produtoId: "milk", quantidade: 5 },
    { lineId: "2", produtoId: "box", quantidade: 80 },
  ]);
  // 5 tins make 125 pralines, which fill 10 boxes.
  expect(stockOf(context, products.get("gift"))).toBe(10);

  const note = { origem: "NFE" as const, origemId: "note" };
  // Ten gifts become 120 pralines and 10 boxes, and the pralines 4.8 tins. Praline and gift get no
  // movement and stay at 0.
  moveStock(context, note, inParts(context, note, { lineId: "1", produtoId: "gift", quantidade: -10 }));
  const left = (id: string) => products.get(id).quantidadeEstoqueTotal ?? 0;
  expect([left("milk"), left("box"), left("praline"), left("gift")]).toEqual([expect.closeTo(0.2, 6), 70, 0, 0]);
});

it("kilos out of a sack leave whole sacks", () => {
  const context = companies.as("doces.admin");
  const products = context.records(ProdutoSchema);
  products.create({ nome: "Saco de 15 kg" }, "sack");
  products.create(
    {
      nome: "A granel",
      un: "KG",
      composto: true,
      rendimento: 15,
      composicao: [{ id: "1", itemId: "sack", quantidade: 1 }],
    },
    "loose",
  );
  moveStock(context, { origem: "AJUSTE", origemId: "sacks" }, [{ lineId: "1", produtoId: "sack", quantidade: 2 }]);
  expect(stockOf(context, products.get("loose"))).toBe(30);
  for (let kilo = 1; kilo <= 15; kilo++) {
    // A new note for each kilo, since a line that is posted again under the same document and line
    // id would not move twice.
    const note = { origem: "NFE" as const, origemId: `kilo ${kilo}` };
    moveStock(context, note, inParts(context, note, { lineId: "1", produtoId: "loose", quantidade: -1 }));
  }
  // Each kilo takes a fifteenth of a sack, which no decimal holds exactly: rounded to 0.066667,
  // fifteen of them would leave 0.999995 sacks.
  expect([stockOf(context, products.get("sack")), stockOf(context, products.get("loose"))]).toEqual([1, 15]);
});
