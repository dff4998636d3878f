import { BatchSchema } from "#schema/batch/batch_pb.js";
import type { ItemRastroJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { afterAll, expect, it } from "vitest";
import { findRoute } from "../../../core/routes.ts";
import { makeTestCompanies } from "../../../core/testCompanies.ts";
import { moveStock, receiveStock, returnStock } from "./stock.ts";

const companies = makeTestCompanies([{ id: "emporio", name: "Empório" }], findRoute);
afterAll(companies.close);

it("the lots of a note become batches, in the unit of the stock, and leave with it", () => {
  const context = companies.as("emporio.admin");
  const { id: produtoId } = context.records(ProdutoSchema).create({ nome: "Iogurte", un: "UN", hasBatchControl: true });
  const held = () =>
    Object.fromEntries(
      context
        .records(BatchSchema)
        .list()
        .map(({ batchNumber = "", quantity }) => [batchNumber, quantity]),
    );
  const noteWith = (tipo: string, rastro: ItemRastroJson[], more: NfeJson = {}): NfeJson => ({
    id: tipo,
    tipo,
    produtos: [{ id: "1", produtoId, quantidade: 2, conversaoFator: 12, rastro }],
    ...more,
  });
  const bought = noteWith("nfeentrada", [
    { lote: "A1", quantidade: 1, validade: "2031-03-31T12:00:00.000Z" },
    { lote: "B2", quantidade: 0.5 },
  ]);
  const line = { lineId: "1", produtoId: produtoId!, quantidade: 24 };
  for (let i = 0; i < 2; i++) receiveStock(context, bought, [line]);
  expect(held()).toEqual({ A1: 12, B2: 6 });
  expect(context.records(ProdutoSchema).get(produtoId!).quantidadeEstoqueTotal).toBe(24);
  expect(
    new Date(context.records(BatchSchema).first({ match: { batchNumber: "A1" } })!.expirationDate!).getHours(),
  ).toBe(0);

  // It is authorised already: a lot that is unknown or too small must not stop it.
  const sold = noteWith(
    "nfe",
    [
      { lote: "B2", quantidade: 1 },
      { lote: "Z9", quantidade: 1 },
    ],
    { tipoOperacao: "s" },
  );
  moveStock(context, sold);
  expect(held()).toEqual({ A1: 0, B2: 0 });
  returnStock(context, sold);
  returnStock(context, bought);
  expect(held()).toEqual({ A1: 0, B2: 0 });
});

it("a bag that is also sold loose brings its kilos at what the note says, and takes them back", () => {
  const context = companies.as("emporio.admin");
  const products = context.records(ProdutoSchema);
  const { id: loose = "" } = products.create({ nome: "Ração a granel", un: "KG", precoCusto: 9 });
  const { id: bag = "" } = products.create({
    nome: "Ração 15 kg",
    un: "UN",
    composto: true,
    composicao: [{ id: "1", itemId: loose, quantidade: 15 }],
  });
  const held = () => [loose, bag].map((id) => products.get(id).quantidadeEstoqueTotal ?? 0);
  const bought: NfeJson = { id: "bags", tipo: "nfeentrada", produtos: [{ id: "1", produtoId: bag, quantidade: 4 }] };
  for (let i = 0; i < 2; i++)
    receiveStock(context, bought, [{ lineId: "1", produtoId: bag, quantidade: 4, custoUnitario: 150 }]);
  expect([held(), products.get(loose).custoMedio]).toEqual([[60, 0], 10]);

  const sold: NfeJson = {
    id: "bag",
    tipo: "nfe",
    tipoOperacao: "s",
    produtos: [{ id: "1", produtoId: bag, quantidade: 1 }],
  };
  for (let i = 0; i < 2; i++) moveStock(context, sold);
  expect(held()).toEqual([45, 0]);
  returnStock(context, sold);
  returnStock(context, bought);
  expect(held()).toEqual([0, 0]);
});
