import { afterAll, beforeAll, expect, it } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { CupomSchema, SorteioSchema } from "#schema/sorteio/sorteio_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let shop: TestCompanies;
let ana: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  ana.records(PersonSchema).create({ name: "Rita" }, "rita");
  ana.records(ProdutoSchema).create({ nome: "Cesta", un: "UN", valorUnitario: 70, situacao: "ATIVO" }, "cesta");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  ana.records(SorteioSchema).create({ nome: "Natal", aCada: 50 }, "natal");
});
afterAll(() => shop.close());

const post = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", path, body);

it("takes the coupons of goods that came back, and no others", async () => {
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { id: "rita", nome: "Rita" },
      produtos: [{ id: "m", produtoId: "cesta", quantidade: 3 }],
    },
  });
  await post(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 210 }] });
  const valid = () =>
    ana
      .records(CupomSchema)
      .list()
      .filter(({ anuladoEm }) => !anuladoEm)
      .map(({ numero }) => numero)
      .toSorted();
  expect(valid()).toEqual([1, 2, 3, 4]);
  ana.records(SorteioSchema).update("natal", { ...ana.records(SorteioSchema).get("natal"), aCada: 100 });
  const { devolucao } = await post<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", {
    pedidoId: pedido.id,
    itens: [{ vendaItemId: "m", quantidade: 1 }],
  });
  expect(valid()).toHaveLength(4);
  await post(`/devolucao/${devolucao.id}/finaliza`);
  // After the return 140 of 210 are left.
  expect(valid()).toEqual([1, 2]);
  expect(await outcome(shop.call(ana, "DELETE", "/sorteios/natal"))).toContain("2 cupons deste sorteio estão com");
});
