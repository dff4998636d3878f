/*
 * Checks what happens when money that moved by Pix was entered at the till as cash, and the bank
 * statement shows it later. Each test fills its own shop with cash sales, counts the till through
 * the closing calls, feeds statement lines to a test bank and launches them. The order of count
 * and launch differs between the tests, and at the end the booked sum must hold every amount just
 * once.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { moneyFaults } from "../../checkMoney.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { changeOrder, createOrder } from "../orders/shared/orders.ts";
import { bookPayment, makeTitles } from "../titles/shared/titles.ts";
import { newId } from "../../core/records.ts";
import { receivePayments } from "../orders/shared/receiving.ts";
import { testBank } from "./testBank.ts";

let shop: TestCompanies;
beforeAll(async () => {
  // One company for each test case, as the sums run over all movements of a company. The ids must
  // equal those given to makeShop, which signs in as the admin of that id.
  shop = await makeWholeCompanies(["pending", "accepted", "later", "bill"].map((id) => ({ id, name: id })));
});
afterAll(() => shop.close());

/** A shop that has sold all this for cash, as its cashier says. */
function makeShop(id: string, prices: readonly number[]) {
  const ana = shop.as(`${id}.admin`);
  const bank = testBank(shop, ana);
  const methods = ana.records(PaymentMethodSchema);
  const { id: formaPagamentoId = "" } = methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" });
  // No sale here is paid with this method; it ties Pix to the bank's account.
  methods.create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  for (const valorUnitario of prices) {
    const servicos = [{ id: "1", servicoNome: "Corte", quantidade: 1, valorUnitario }];
    const sale = createOrder(ana, { tipo: "ped", servicos });
    const payment = { id: `${valorUnitario}`, formaPagamentoId, valorPago: valorUnitario };
    changeOrder(ana, sale.id!, (order) => receivePayments(ana, order, [payment]));
  }
  const till = async (path: string, body: object) =>
    (await shop.call<{ fechamentoCaixa: FechamentoCaixaJson }>(ana, "POST", `/fechamento-caixa/${path}`, body))
      .fechamentoCaixa;
  return { ana, bank, till, booked: () => ana.records(MovimentoCaixaSchema).sum("valor", {}) };
}

it.each(["pending", "accepted"])(
  "sales whose Pix was typed as cash are paid once, in a closing that is %s",
  async (how) => {
    const { ana, bank, till, booked } = makeShop(how, [100, 40.5, 33, 12]);
    // The sales make 185.50, all booked as cash. The count finds 112 in cash (100 + 12) and 73.50
    // in Pix (40.50 + 33), so only the split between the two is wrong, not the total.
    const { id } = await till("rapido", { dinheiro: 112, pix: 73.5 });
    if (how === "accepted") await till("aceita", { id });
    await bank.says([0, 40.5, "PIX RECEBIDO JOSE SILVA"], [0, 33, "PIX RECEBIDO LIA REIS"]);
    for (const line of await bank.lines("PENDENTE")) {
      // The first call only answers with a question; the line is launched once it is called again
      // with SIM.
      expect(await bank.launches(line.id)).toMatch(/digitados por engano como dinheiro/);
      expect(await bank.launches(line.id, "SIM")).toBe("done");
    }
    if (how === "pending") expect(await till("aceita", { id })).toMatchObject({ diferenca: 0 });
    // The sum is still that of the four sales: launching the lines moved 73.50 to the bank and
    // added no income. The bank's balance is in cents.
    expect([booked(), bank.balance(), moneyFaults(ana)]).toEqual([185.5, 73_50, []]);
  },
);

it("a bill whose Pix was typed as cash is one expense, and the cash that is still there no surplus", async () => {
  const { ana, bank, till, booked } = makeShop("bill", [500]);
  const farinha = { key: "1", descricao: "Farinha", valor: 300.5, vencimento: new Date().toISOString() };
  const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [farinha]);
  bookPayment(ana, bill!.id!, { id: newId(), situacao: "EFETIVADO", valor: 300.5, tipoPagamento: "DINHEIRO" });
  // The books expect 199.50 in cash after the bill, but all 500 are counted, because the 300.50
  // left through the bank.
  const { id } = await till("rapido", { dinheiro: 500 });
  await bank.says([0, -300.5, "PIX ENVIADO FABRICA ZIMBO"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/digitados por engano como dinheiro.*saíram por esta linha/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect(await till("aceita", { id })).toMatchObject({ diferenca: 0 });
  const surplus = ana.records(MovimentoCaixaSchema).list({ match: { source: "ACERTO" } });
  // One expense gives 500 - 300.50 = 199.50; booked twice, the bill would leave -101. No ACERTO
  // movement may exist, since the 300.50 in the drawer is explained by the line.
  expect([booked(), bank.balance(), surplus]).toEqual([199.5, -300_50, []]);
});

it("a Pix that was launched before the count found it typed as cash is told of with the next statement", async () => {
  const { bank, till, booked } = makeShop("later", [100, 40.5]);
  await bank.says([0, 40.5, "PIX RECEBIDO JOSE SILVA"]);
  const [line] = await bank.lines("PENDENTE");
  // Done without a question, as no count has yet shown that 40.50 of the cash was Pix.
  expect(await bank.launches(line!.id)).toBe("done");
  await till("aceita", { id: (await till("rapido", { dinheiro: 100, pix: 40.5 })).id });
  // Only the date is faked, two days ahead, so real timers go on running for the awaited calls.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 86_400_000 });
  const { avisos } = await bank.says([0, 9, "PIX RECEBIDO ANA REIS"]);
  vi.useRealTimers();
  expect(avisos?.join()).toMatch(/Outra forma de pagamento.*desfaça essa linha e lance-a de novo/);
  await bank.call("desconciliar", { lancamentoIds: [line!.id] });
  // Once released, the line is launched anew, this time with SIM. That leaves 100 + 40.50; the 9
  // of the second statement is not in the sum, as its line was never launched.
  expect([await bank.launches(line!.id, "SIM"), booked()]).toEqual(["done", 140.5]);
});
