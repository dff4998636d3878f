import type { DescMessage } from "@bufbuild/protobuf";
import { expect, it } from "vitest";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { QuickRequestSchema, ProductionOrderSchema } from "#schema/productionorder/productionorder_pb.js";
import { checkLimits } from "./limits.ts";
import { readMessage, type JsonObject } from "./protoJson.ts";

it.each<[string, DescMessage, JsonObject, string, DescMessage?]>([
  ["a field of the record", ProdutoSchema, { nome: "Café", quantidadeMinima: -1 }, "Estoque mínimo"],
  ["one of a part of it", ProdutoSchema, { nome: "Café", dadosFiscais: { ipiAliquota: -1 } }, "IPI (%)"],
  ["one of a line", PedidoSchema, { produtos: [{ quantidade: -1 }] }, "Quantidade"],
  [
    "one of a request, which speaks of a record",
    QuickRequestSchema,
    { lostQuantity: -1 },
    "Qtd Perdida",
    ProductionOrderSchema,
  ],
])("a refusal names %s as people know it", (_what, desc, message, caption, record) => {
  expect(() => checkLimits(desc, message, { record })).toThrow(`O campo "${caption}" deve ser no mínimo 0.`);
});

it("a value of the wrong kind is refused by the same name", () => {
  expect(() => readMessage(ProdutoSchema, { quantidadeMinima: "muito" })).toThrow(
    'O campo "Estoque mínimo" deve ser um número.',
  );
});
