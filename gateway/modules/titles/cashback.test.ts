/*
 * Drives sales, returns, typed credits and bills through the gateway's own requests and checks
 * what is left in a customer's cashback wallet after them. One company is made for the whole run,
 * and the tests share its records, so they depend on their order: Rita's balance is carried from
 * one test to the next, and several read it first and compare with that. Nina and Caio have
 * wallets of their own, for cases that need to start from zero. The amounts follow from one
 * product at 33.33 and a rate of 7.5%, rounded to cents.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type CashbackJson, CashbackSchema } from "#schema/contacashback/conta_cashback_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { type PaymentMethodJson, PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { moneyFaults } from "../../checkMoney.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { findAccount } from "./shared/cashback.ts";
import { titlesOf } from "./shared/titles.ts";

let shop: TestCompanies;
let ana: Context;

// Products, people and payment methods are written straight into the records under fixed ids,
// which the tests then use in their requests. Only the rate goes through a request. Three coffees
// cost 99.99, and 7.5% of that is 7.49925, so a usual sale earns 7.50.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  methods.create({ nome: "Cashback", tipoPagamento: "CARTEIRA DIGITAL", usarCarteiraCashback: true }, "wallet");
  ana.records(ProdutoSchema).create({ nome: "Café", un: "UN", valorUnitario: 33.33, situacao: "ATIVO" }, "cafe");
  for (const id of ["rita", "caio", "davi"]) ana.records(PersonSchema).create({ name: id }, id);
  await send("POST", "/config", { config: { nome: "Loja", financeiro: { cashbackPercentual: 7.5 } } });
});
afterAll(() => shop.close());

const send = <T = { pedido: PedidoJson }>(verb: string, path: string, body: object = {}) =>
  shop.call<T>(ana, verb, path, body);
/**
 * A customer without an account counts as zero, so a balance can be asked for before anything was
 * earned.
 */
const balance = (person = "rita") => findAccount(ana, person)?.balance ?? 0;
/**
 * Makes the order first and pays it with a second request, whose answer is returned, so the status
 * and the cashback are those after payment. The line id "c" is what the returns refer to later.
 */
async function sell(payments: object[], quantidade = 3): Promise<PedidoJson> {
  const pessoa = { id: "rita", nome: "rita" };
  const produtos = [{ id: "c", produtoId: "cafe", quantidade }];
  const { pedido } = await send("POST", "/pedidos", { pedido: { tipo: "ped", pessoa, produtos } });
  return (await send("POST", `/pedidos/${pedido.id}/payments`, { payments })).pedido;
}

it("earns with a closed sale, less what came back, and nothing once it is open or cancelled", async () => {
  const sale = await sell([{ id: "a", formaPagamentoId: "cash", valorPago: 99.99 }]);
  expect([sale.cashbackValor, sale.cashbackAplicadosCaption, balance()]).toEqual([
    7.5,
    expect.stringMatching(/^R\$ 7,50 de cashback, para usar a partir de \d\d\/\d\d\/\d{4}$/),
    7.5,
  ]);
  // Cancelling the only payment opens the sale again, and the 7.50 leaves the wallet with it.
  const { pedido: open } = await send("POST", `/pedidos/${sale.id}/payments/a/cancel`, { reason: "Engano" });
  expect([open.situacao, open.cashbackValor ?? 0, balance()]).toEqual(["PENDENTE", 0, 0]);
  await send("POST", `/pedidos/${sale.id}/payments`, {
    payments: [{ id: "b", formaPagamentoId: "cash", valorPago: 100 }],
  });
  expect(balance()).toBe(7.5);
  // One of three coffees comes back: 66.66 stay sold, and 7.5% of them is 4.9995, so 5.00 remain.
  const { devolucao } = await send<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: sale.id,
    itens: [{ vendaItemId: "c", quantidade: 1 }],
  });
  await send("POST", `/devolucao/${devolucao.id}/finaliza`, {});
  expect(balance()).toBe(5);
  // The mask names only the customer, so the rest of the sale is left as it is while its cashback
  // moves to the other wallet.
  const sellTo = (id: string) =>
    send("PUT", `/pedidos/${sale.id}`, { pedido: { pessoa: { id, nome: id } }, updateMask: { paths: ["pessoa"] } });
  await sellTo("davi");
  expect([balance(), balance("davi")]).toEqual([0, 5]);
  // The sale has to end with Rita again, because the test that pays from the wallet spends these
  // 5.00.
  await sellTo("rita");
  expect([balance(), balance("davi")]).toEqual([5, 0]);
});

it("keeps what a sale has earned when its payment is corrected after the promotion", async () => {
  const before = balance();
  const sale = await sell([{ id: "a", formaPagamentoId: "cash", valorPago: 99.99 }]);
  // The rate drops to zero while the sale is still paid. Paying it anew must then earn 7.50 at the
  // old rate, not nothing at the current one.
  await send("POST", "/config", { config: { nome: "Loja", financeiro: { cashbackPercentual: 0 } } });
  await send("POST", `/pedidos/${sale.id}/payments/a/cancel`, { reason: "Engano" });
  expect(balance()).toBe(before);
  await send("POST", `/pedidos/${sale.id}/payments`, {
    payments: [{ id: "b", formaPagamentoId: "cash", valorPago: 99.99 }],
  });
  expect(balance()).toBe(before + 7.5);
  // Later tests count on 7.5%, and on Rita having 5.00 again, so both the rate and the sale are
  // undone here.
  await send("POST", "/config", { config: { nome: "Loja", financeiro: { cashbackPercentual: 7.5 } } });
  await send("POST", `/pedidos/${sale.id}/payments/b/cancel`, { reason: "Fim" });
});

it("earns nothing with what was paid from the wallet itself", async () => {
  const sale = await sell(
    [
      { id: "w", formaPagamentoId: "wallet", valorPago: 5 },
      { id: "m", formaPagamentoId: "cash", valorPago: 28.33 },
    ],
    1,
  );
  // Only the 28.33 in cash earn: 7.5% is 2.12475, so 2.12. The wallet goes from 5.00 to nothing by
  // the payment, and then to 2.12.
  expect([sale.situacao, sale.cashbackValor, balance()]).toEqual(["FECHADO", 2.12, 2.12]);
  expect(moneyFaults(ana)).toEqual([]);
});

it("brings no cashback back that was earned with a cancelled sale, or with goods that were returned", async () => {
  const before = balance();
  // Both ways of losing the first sale must end alike. From 2.12 the wallet rises to 9.62, all of
  // which goes into the second sale. Once the first is undone, cancelling the second may bring
  // back only the 2.12 that did not come from it.
  for (const isReturned of [false, true]) {
    // The flag is part of the payment id, so that the two rounds do not use the same one.
    const first = await sell([{ id: `first${isReturned}`, formaPagamentoId: "cash", valorPago: 99.99 }]);
    expect(balance()).toBeCloseTo(before + 7.5, 5);
    const second = await sell([{ id: `spent${isReturned}`, formaPagamentoId: "wallet", valorPago: balance() }], 1);
    if (isReturned) {
      const itens = [{ vendaItemId: "c", quantidade: 3 }];
      const request = { pedidoId: first.id, itens };
      const { devolucao } = await send<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", request);
      await send("POST", `/devolucao/${devolucao.id}/finaliza`, {});
    } else await send("POST", `/pedidos/${first.id}/cancel`, { reason: "Desistiu" });
    await send("POST", `/pedidos/${second.id}/cancel`, { reason: "Desistiu" });
    expect(balance()).toBe(before);
  }
  expect(moneyFaults(ana)).toEqual([]);
});

it("gives back once what a cancelled purchase had used, also when the sale that had earned it is paid anew", async () => {
  const before = balance();
  const first = await sell([{ id: "early", formaPagamentoId: "cash", valorPago: 99.99 }]);
  const second = await sell([{ id: "used", formaPagamentoId: "wallet", valorPago: balance() }], 1);
  // The 9.62 are back in the wallet at this point. Cancelling the early payment then takes 7.50
  // away, and paying again adds it once, which ends at 9.62. Giving the spent amount back a second
  // time would show here as a higher balance.
  await send("POST", `/pedidos/${second.id}/cancel`, { reason: "Desistiu" });
  await send("POST", `/pedidos/${first.id}/payments/early/cancel`, { reason: "Engano" });
  const payments = [{ id: "again", formaPagamentoId: "cash", valorPago: 99.99 }];
  await send("POST", `/pedidos/${first.id}/payments`, { payments });
  expect(balance()).toBeCloseTo(before + 7.5, 5);
  await send("POST", `/pedidos/${first.id}/cancel`, { reason: "Fim" });
  expect(balance()).toBeCloseTo(before, 5);
});

it("cashback that was spent before its goods came back is made up for by what the customer earns next", async () => {
  ana.records(PersonSchema).create({ name: "Nina" }, "nina");
  const buy = async (formaPagamentoId: string, quantidade: number, valorPago: number) => {
    const produtos = [{ id: "c", produtoId: "cafe", quantidade }];
    const order = { tipo: "ped", pessoa: { id: "nina", nome: "Nina" }, produtos };
    const { pedido } = await send("POST", "/pedidos", { pedido: order });
    await send("POST", `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId, valorPago }] });
    return pedido.id!;
  };
  // Six coffees cost 199.98 and earn 14.9985, rounded to 15.00, which the next purchase uses up
  // entirely.
  const first = await buy("cash", 6, 200);
  await buy("wallet", 1, 15);
  expect(balance("nina")).toBe(0);
  const itens = [{ vendaItemId: "c", quantidade: 6 }];
  const { devolucao } = await send<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: first,
    itens,
  });
  // The refund is asked for before the return is finished, since the warning is about cashback
  // that the return can no longer take from the wallet.
  const { avisos } = await send<{ avisos: string[] }>("GET", `/devolucao/${devolucao.id}/reembolso`);
  expect(avisos).toContainEqual(expect.stringMatching(/^R\$\s15,00 do cashback desta compra já foram usados/));
  await send("POST", `/devolucao/${devolucao.id}/finaliza`, {});
  // The return leaves 15.00 to make up for. This sale earns 7.50, which goes wholly towards it, so
  // the balance stays at zero. The following one earns 15.00: 7.50 settle the rest and 7.50 are
  // left to the customer.
  const next = await buy("cash", 3, 100);
  expect(balance("nina")).toBe(0);
  await buy("cash", 6, 200);
  expect(balance("nina")).toBe(7.5);
  // What stood for the debt may be undone as well.
  await send("POST", `/pedidos/${next}/cancel`, { reason: "Desistiu" });
  // Without this sale its 7.50 are owed again, and they take up what the customer had left.
  expect(balance("nina")).toBe(0);
});

it("takes back a typed credit once, by itself, and leaves no account behind that was deleted for good", async () => {
  const move = async (path: string, cashbackTransaction: object) =>
    (
      await send<{ cashback: CashbackJson }>("POST", path, {
        cashbackTransaction: { personId: "caio", ...cashbackTransaction },
      })
    ).cashback;
  await move("/cashback/register", { value: 500 });
  // The answer lists the older credit first: index 0 is the 500, typed by mistake, and index 1 is
  // the 5.
  const { id, credits = [] } = await move("/cashback/register", { value: 5 });
  const cancel = () => move("/cashback/cancel", { creditId: credits[0].id, description: "Valor errado" });
  expect(await cancel()).toMatchObject({ balance: 5, credits: [{ cancelReason: "Valor errado" }, {}] });
  // The same credit is cancelled a second time, and the balance must stay at 5 instead of losing
  // another 500.
  expect((await cancel()).balance).toBe(5);
  // Deleting for good is refused while 5 are left, so the remaining credit is cancelled before the
  // second attempt.
  expect(await outcome(send("DELETE", `/cashback/${id}`, { hard: true }))).toContain("ainda tem cashback");
  await move("/cashback/cancel", { creditId: credits[1].id, description: "Fim" });
  await send("DELETE", `/cashback/${id}`, { hard: true });
  expect([...ana.records(CashbackSchema).hidden({ match: { personId: "caio" } })]).toEqual([]);
});

it("pays no bill of the company with the cashback of whoever is to be paid, such as an employee who buys here", async () => {
  const { contas } = await send<{ contas: ContasJson }>("POST", "/contas", {
    contas: { tipo: "pag", descricao: "Salário", valor: 5, pessoaId: "rita", vencimento: "2027-04-05T03:00:00Z" },
  });
  const pagamento = { id: "wage", formaPagamentoId: "wallet", valor: 5 };
  // Rita has only 2.12 here, less than the bill, so the wording matters: the refusal must be about
  // paying such a bill with cashback, not about a low balance.
  expect(await outcome(send("POST", "/contas/add-pagamento", { id: contas.id, pagamento }))).toMatch(
    "Cashback não quita",
  );
});

it("gives no change for cashback, whatever its method was registered as", async () => {
  const cash = { nome: "Cashback no caixa", tipoPagamento: "DINHEIRO", usarCarteiraCashback: true };
  const { paymentMethod } = await send<{ paymentMethod: PaymentMethodJson }>("POST", "/payment-method", {
    paymentMethod: { ...cash, disponivelVenda: true },
  });
  // One coffee costs 33.33, so 40 would need 6.67 of change. The method is registered as cash, yet
  // the wallet flag must decide. The promise is not awaited here, so that its refusal reaches the
  // check below.
  const paid = sell([{ formaPagamentoId: paymentMethod.id, valorPago: 40 }], 1);
  expect(await outcome(paid)).toContain("Só dinheiro tem troco");
});

it("a debt that was paid with cashback brings no cash back, also after the company has ended its cashback", async () => {
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true }, "house");
  // Thirty coffees cost 999.90 and earn 74.99, enough for the wallet to pay the debt of 33.33
  // below.
  await sell([{ formaPagamentoId: "cash", valorPago: 1000 }], 30);
  const { id: pedidoId, pagamentos = [] } = await sell([{ formaPagamentoId: "house", valorPago: 33.33 }], 1);
  // The title of a sale on account is found by its payment's id followed by the instalment number,
  // here the first.
  const [debt] = titlesOf(ana, "PEDIDO", `${pagamentos[0]!.id}-1`);
  await send("POST", "/contas/add-pagamento", {
    id: debt!.id,
    pagamento: { formaPagamentoId: "wallet", valor: 33.33 },
  });
  // Hidden only after it has paid the debt: the return must still recognise cashback when its
  // method is no longer in use. No later test needs the wallet.
  methods.hide("wallet");
  const itens = [{ vendaItemId: "c", quantidade: 1 }];
  const { devolucao } = await send<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId,
    itens,
  });
  expect(await outcome(send("POST", `/devolucao/${devolucao.id}/finaliza`, { devolverDinheiro: true }))).toContain(
    "Devolva o valor em carta de crédito",
  );
});
