/*
 * Runs two sales through the posted routes of a test company and checks which raffle coupons
 * remain valid after a return and after corrected payments. The company, its customer and its
 * product are created once, and both tests write to the same records. The second test therefore
 * still finds the first raffle and its coupons, and looks only at those of its own sale and
 * raffle.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { CupomSchema, SorteioSchema } from "#schema/sorteio/sorteio_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { findAccount, spendCashback } from "../titles/shared/cashback.ts";

let shop: TestCompanies;
let ana: Context;

// The second argument of create is the record's id, by which the tests refer to these records
// later.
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
  // Voided coupons stay in the records with anuladoEm set, so they have to be filtered out here.
  const valid = () =>
    ana
      .records(CupomSchema)
      .list()
      .filter(({ anuladoEm }) => !anuladoEm)
      .map(({ numero }) => numero)
      .toSorted();
  // Three baskets at 70 make 210, and 210 / 50 gives four full steps; the remaining 10 earn
  // nothing.
  expect(valid()).toEqual([1, 2, 3, 4]);
  // Raising the step after the coupons were given shows which step the return counts with: 140
  // left makes two coupons at 50, but only one at 100.
  ana.records(SorteioSchema).update("natal", { ...ana.records(SorteioSchema).get("natal"), aCada: 100 });
  const { devolucao } = await post<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", {
    pedidoId: pedido.id,
    itens: [{ vendaItemId: "m", quantidade: 1 }],
  });
  // Registering the return voids nothing yet; only finishing it does.
  expect(valid()).toHaveLength(4);
  await post(`/devolucao/${devolucao.id}/finaliza`);
  // After the return 140 of 210 are left.
  expect(valid()).toEqual([1, 2]);
  // The refusal counts just the two coupons still valid, not the two voided ones.
  expect(await outcome(shop.call(ana, "DELETE", "/sorteios/natal"))).toContain("2 cupons deste sorteio estão com");
});

it("leaves a sale its day, its coupons and its cashback when its payment is corrected a month later", async () => {
  ana.records(ConfigSchema).create({ nome: "Loja", financeiro: { cashbackPercentual: 10 } }, "loja");
  ana.records(SorteioSchema).create({ nome: "Carnaval", aCada: 50, fim: "2027-02-28" }, "carnaval");
  const closedAt = "2027-02-10T15:00:00.000Z";
  const sold = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "ped", pessoa: { id: "rita", nome: "Rita" }, produtos: [{ produtoId: "cesta", quantidade: 2 }] },
  });
  const id = sold.pedido.id!;
  const pay = (payment: string) =>
    post(`/pedidos/${id}/payments`, { payments: [{ id: payment, formaPagamentoId: "cash", valorPago: 140 }] });
  const sales = ana.records(PedidoSchema);
  const cancel = (payment: string) => post(`/pedidos/${id}/payments/${payment}/cancel`, { reason: "Era Pix" });
  // Filters by raffle because the other raffle is still there and may give coupons for the same
  // sale.
  const own = () =>
    ana
      .records(CupomSchema)
      .list({ match: { pedidoId: id, sorteioId: "carnaval" } })
      .map(({ numero, anuladoEm }) => [numero, Boolean(anuladoEm)])
      .toSorted();
  await pay("a");
  // Moves the closing into the raffle's period, so that a later payment can be seen to keep this
  // day instead of its own.
  sales.update(id, { ...sales.get(id), dataHoraFechamento: closedAt });
  await cancel("a");
  expect(sales.get(id)).toMatchObject({ situacao: "PENDENTE", primeiroFechamento: closedAt });
  await pay("b");
  expect(own()).toEqual([
    [1, false],
    [2, false],
  ]);
  // The amount is in cents while the balance is not: 10% of 140 earns 14, and spending 500 cents
  // leaves the 9 expected at the end.
  spendCashback(ana, { personId: "rita" }, { originId: "toy", amount: 500 });
  await cancel("b");
  expect(own()).toEqual([
    [1, true],
    [2, true],
  ]);
  // A dearer coupon takes none from who has them.
  ana.records(SorteioSchema).update("carnaval", { ...ana.records(SorteioSchema).get("carnaval"), aCada: 100 });
  // At the new step 140 would earn one coupon, yet both old numbers become valid again.
  await pay("c");
  expect([sales.get(id).dataHoraFechamento, own(), findAccount(ana, "rita")?.balance]).toEqual([
    closedAt,
    [
      [1, false],
      [2, false],
    ],
    9,
  ]);
});
