/** A driver is paid from the till, and the bill for it is entered days later. */
import "../../../core/zone.ts";
import { afterAll, expect, it, vi } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { AddPagamentoResponseJson } from "#schema/contas/operations_pb.js";
import { outcome } from "../../../core/testCompanies.ts";
import { isStanding } from "../../cash/shared/movements.ts";
import { makeShops } from "../../cash/testShop.ts";
import { makeTitles } from "./titles.ts";

const { makeShop, call, close } = makeShops();
afterAll(close);

it("pays a bill once whose cash had left the till before", async () => {
  const shop = makeShop("drinks");
  const { ana, lia } = shop.people;
  shop.sell("lia", 200);
  await call(lia, "POST", "/fechamento-caixa/sangria", { valor: 139.2, motivo: "Bebidas" });
  await shop.accept(await shop.count("lia", 60.8), "safe");
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }).id!;
  const bill = (key: string) =>
    makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: key }, [
      { key, descricao: "Cerveja", valor: 139.2 },
    ])[0]!.id;
  const pay = (id: string | undefined, more = {}) =>
    call<AddPagamentoResponseJson>(ana, "POST", "/contas/add-pagamento", {
      id,
      pagamento: { formaPagamentoId, valor: 139.2 },
      ...more,
    });

  const id = bill("first");
  expect(await outcome(pay(id))).toMatch(/139,20 saíram do caixa/);
  const paid = await pay(id, { withdrawnBefore: true });
  expect(paid.contas!.situacao).toBe("QUITADO");
  expect([shop.inSafe(), shop.inSales()]).toEqual([60.8, 0]);
  // Taken back, its cash is as far away as before.
  await call(ana, "POST", "/contas/delete-pagamento", { id, pagamentoId: paid.pagamento!.id });
  expect([shop.inSafe(), shop.inSales(), shop.mustHold()]).toEqual([60.8, 0, 0]);
  expect(await outcome(pay(id))).toMatch(/139,20 saíram do caixa/);
  await pay(id, { withdrawnBefore: true });
  expect([shop.inSafe(), shop.inSales(), shop.mustHold()]).toEqual([60.8, 0, 0]);
  // The withdrawal has paid that bill, and no other. Neither has what the owner takes home each evening.
  shop.sell("lia", 339.2);
  await call(lia, "POST", "/fechamento-caixa/sangria", { valor: 200, motivo: "Retirada" });
  expect((await pay(bill("second"))).contas!.situacao).toBe("QUITADO");
  expect(shop.inSales()).toBe(0);
});

it("pays the market's paper notes with the round sum that was taken out of the safe for them", async () => {
  const shop = makeShop("greens");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }).id!;
  const type = (operacao: string, valor: number) =>
    call(ana, "POST", "/movimento-caixa", {
      movimentoCaixa: { caixa: shop.safe, valor, operacao, tipoPagamento: "DINHEIRO", descricao: "Ceasa" },
    });
  const pay = (valor: number, more = {}) => {
    const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: `${valor}` }, [
      { key: "1", descricao: "Tomate", valor },
    ]);
    const pagamento = { formaPagamentoId, caixaId: shop.safe, valor };
    return call<AddPagamentoResponseJson>(ana, "POST", "/contas/add-pagamento", { id: bill!.id, pagamento, ...more });
  };
  await type("d", 500);
  expect(await outcome(pay(320))).toMatch(/500,00 saíram da conta Cofre/);
  const { contas, pagamento } = await pay(320, { withdrawnBefore: true });
  await pay(150, { withdrawnBefore: true });
  expect(shop.inSafe()).toBe(-500);
  await call(ana, "POST", "/contas/delete-pagamento", { id: contas!.id, pagamentoId: pagamento!.id });
  expect(shop.inSafe()).toBe(-500);
  // What is left of it was for something else.
  expect((await pay(10)).contas!.situacao).toBe("QUITADO");
  // The change that was entered is no income.
  await type("d", 400);
  await type("c", 128.8);
  await pay(271.2, { withdrawnBefore: true });
  const standing = ana.records(MovimentoCaixaSchema).list().filter(isStanding);
  expect([shop.inSafe(), standing.filter(({ valor }) => Number(valor) > 0)]).toEqual([-781.2, []]);
});

it("misses nothing in the drawer after change came back, or a payment with last month's cash was a mistake", async () => {
  const shop = makeShop("ice");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }).id!;
  const pay = async (valor: number) => {
    const [{ id } = {}] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: `${valor}` }, [
      { key: "1", descricao: "Gelo", valor },
    ]);
    const pagamento = { formaPagamentoId, valor };
    const request = { id, pagamento, withdrawnBefore: true };
    const paid = await call<AddPagamentoResponseJson>(ana, "POST", "/contas/add-pagamento", request);
    return { id, pagamentoId: paid.pagamento!.id };
  };
  shop.sell("lia", 300);
  await shop.pay("ana", 100, { tipoPagamento: "DINHEIRO" });
  await shop.pay("ana", 12, { tipoPagamento: "DINHEIRO", operacao: "c" });
  await pay(88);
  expect([shop.mustHold(), shop.inSales()]).toEqual([212, 212]);
  await shop.accept(await shop.count("lia", 212), "stays");
  await shop.pay("ana", 60, { tipoPagamento: "DINHEIRO" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 86_400_000 });
  await call(ana, "POST", "/contas/delete-pagamento", await pay(60));
  vi.useRealTimers();
  expect([shop.mustHold(), shop.inSales()]).toEqual([152, 152]);
});
