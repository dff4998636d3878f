/*
 * Runs one test company through the gateway's own calls to check titles, sales, boletos and bank
 * lines in dollars, and what they leave in the accounts in reais and in dollars. The company is
 * built once and shared, so rates, balances and open debts carry over from test to test. Most
 * checks on balances therefore take `held()` first and compare with it. The order counts: the
 * first test needs a company without a rate, and the search by currency needs no other titles in
 * reais. `moneyFaults` ends several tests by checking the books as a whole.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { BoletoJson, RemessaJson } from "#schema/boleto/boleto_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type { ConfigJson } from "#schema/config/config_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { DashboardResponseJson } from "#schema/contas/summaries_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { moneyFaults } from "../../checkMoney.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { testBank } from "../cash/testBank.ts";
import { accountOf } from "../cash/shared/accounts.ts";
import { balanceOf } from "../cash/shared/balances.ts";
import { currentTurn, totalsOf } from "../cash/shared/turns.ts";
import { keyIn } from "./checkout.ts";
import { tellOldRates } from "./oldRates.rules.ts";
import { lowerPayable } from "./shared/titles.ts";

let shop: TestCompanies;
let ana: Context;
let dollars: string;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja", cpfCnpj: "11222333000181" }]);
  ana = shop.as("loja.admin");
  // Reais go to the account that `accountOf` gives, dollars to this one. `held` reads them in that
  // order.
  dollars = ana.records(CaixaSchema).create({ nome: "Cofre dólar", tipoMoeda: "USD" }).id!;
  const methods = ana.records(PaymentMethodSchema);
  // "cash" names no currency and takes reais. "notes" takes dollars and puts them in the dollar
  // account.
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  methods.create(
    { nome: "Dólar", tipoPagamento: "DINHEIRO", tipoMoedaBaixa: "USD", caixaId: dollars, caixaNome: "Cofre dólar" },
    "notes",
  );
  ana.records(ProdutoSchema).create({ nome: "Café", un: "UN", valorUnitario: 54.9, situacao: "ATIVO" }, "cafe");
  ana.records(PersonSchema).create({ name: "Rita", cpfCnpj: "52998224725" }, "rita");
});
afterAll(() => shop.close());

const send = <T = { contas: ContasJson }>(verb: string, path: string, body: object = {}) =>
  shop.call<T>(ana, verb, path, body);
/**
 * Sends a single rate, for today unless told otherwise. The test of payment days relies on rates
 * of other days staying in force after this call.
 */
async function rate(valor: number, dia = today()) {
  const { config } = await send<{ config: ConfigJson }>("GET", "/config");
  const geral = { usaMultiMoeda: true, cotacoes: [{ moeda: "USD", dia, valor }] };
  await send("POST", "/config", { config: { ...config, geral } });
}
/**
 * Makes a debt of 1000 dollars due today unless `members` says otherwise. The type is needed
 * twice, beside the title and, through the spread, inside it.
 */
const owe = async (members: ContasJson = {}) =>
  (
    await send("POST", "/contas", {
      tipo: members.tipo ?? "rec",
      contas: {
        descricao: "Consultoria",
        valor: 1000,
        tipoMoeda: "USD",
        pessoaId: "rita",
        pessoaCpfCnpj: "52998224725",
        vencimento: startOf(today()),
        ...members,
      },
    })
  ).contas;
/**
 * Reads the title again through the gateway, since its amounts in reais follow the rate at the
 * time of reading.
 */
const read = async ({ id }: ContasJson) => (await send("GET", `/contas/${id}`)).contas;
/**
 * Pays in reais unless the payment names another method or account.
 */
const pay = async ({ id }: ContasJson, pagamento: object) =>
  (await send("POST", "/contas/add-pagamento", { id, pagamento: { formaPagamentoId: "cash", ...pagamento } })).contas;
const held = () => [accountOf(ana).id!, dollars].map((id) => fromCents(balanceOf(ana, id)));
/**
 * An unpaid sale of one coffee, 54.90 reais.
 */
const sell = async () =>
  (
    await send<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: { tipo: "ped", produtos: [{ produtoId: "cafe", quantidade: 1 }] },
    })
  ).pedido;
const take = (order: PedidoJson, payment: object) =>
  send<{ pedido: PedidoJson; troco: number }>("POST", `/pedidos/${order.id}/payments`, {
    payments: [{ formaPagamentoId: "notes", ...payment }],
  });

it("takes no reais for dollars before there is a rate, and books dollars as dollars", async () => {
  const title = await owe({ valor: 10 });
  expect(await outcome(pay(title, { valor: 10 }))).toContain("Falta a cotação do dólar");
  expect(await outcome(take(await sell(), { valorPago: 54.9 }))).toContain("Falta a cotação do dólar");
  // Dollars paid into the dollar account need no conversion, so this works without a rate. The
  // balances below also show that the two refused payments left nothing behind.
  expect(await pay(title, { valor: 10, caixaId: dollars })).toMatchObject({ situacao: "QUITADO", totalPago: 10 });
  expect(held()).toEqual([0, 10]);
});

it("owes what the day's rate says, and is paid by that of each payment's day", async () => {
  // The older rate is for the payment made three days ago, today's is for what stays open.
  await rate(5, addDays(today(), -10));
  await rate(5.4321);
  const title = await owe({ vencimento: startOf(addDays(today(), 5)) });
  expect(title).toMatchObject({ cotacaoMoeda: 5.4321, valorCotacao: 5432.1, valorAberto: 5432.1 });
  const [before] = held();
  const late = { valor: 333.33, dataHora: startOf(addDays(today(), -3)) };
  // The payment brings 333.33 × 5 = 1666.65 reais, by the rate in force on its day. The 666.67
  // dollars left are worth 3621.42 at 5.4321.
  expect(await pay(title, late)).toMatchObject({ valorAberto: 3621.42 });
  expect(held()[0]).toBe(before + 1666.65);
  // What is still open follows a new rate; what was paid does not.
  await rate(5.5);
  const open = await read(title);
  // 666.67 × 5.5 is 3666.685, rounded up to 3666.69. The customer's debt shows the same amount, so
  // it follows the rate too.
  expect(open).toMatchObject({ divida: 666.67, valorAberto: 3666.69, cotacaoMoeda: 5.5 });
  expect(ana.records(PersonSchema).get("rita").cliente?.saldoDevedor).toBe(3666.69);
  const paid = await pay(title, { valor: 666.67 });
  await rate(6);
  expect(await read(title)).toMatchObject({ situacao: "QUITADO", cotacaoMoeda: 5.5 });
  // 1666.65 and 3666.69 make 5333.34. The rate of 6 came after the second payment and changes
  // neither.
  expect(held()[0]).toBe(before + 5333.34);
  // Takes back the second payment only, by what it brought in at 5.5. The reopened debt then
  // follows the current rate: 666.67 × 6 = 4000.02.
  await send("POST", "/contas/delete-pagamento", { id: title.id, pagamentoId: paid.pagamentos![1].id });
  expect(held()[0]).toBe(before + 1666.65);
  expect(await read(title)).toMatchObject({ divida: 666.67, valorAberto: 4000.02 });
  expect(moneyFaults(ana)).toEqual([]);
});

it("takes off a debt in dollars what went back in reais, at its rate", async () => {
  await rate(5);
  const { id = "" } = await owe({ valor: 100 });
  // The amount is in cents of reais, though the title is in dollars. Each call has a key of its
  // own, so the second counts as another reduction.
  const lowered = (amount: number, key: string) => lowerPayable(ana, id, { id: key, amount, reason: "Devolução" });
  // 100 reais at 5 are 20 dollars, which leaves 80 dollars or 400 reais. The second call takes off
  // exactly those 400.
  expect(lowered(100_00, "some")).toMatchObject({ situacao: "PENDENTE", divida: 80, valorAberto: 400 });
  expect(lowered(400_00, "rest")).toMatchObject({ situacao: "QUITADO" });
});

it("takes dollars for a sale, gives change, and gives them back, in the account and the till", async () => {
  await rate(5.4321);
  const [reais, before] = held();
  // A turn without cash has no entry for it and counts as 0.
  const till = () => totalsOf(ana, currentTurn(ana)!).get("DINHEIRO") ?? 0;
  const sale = await sell();
  // The payment names a rate of 5.4 while 5.4321 is in force, and is refused instead of being
  // converted at either.
  const stale = await outcome(take(sale, { valorPago: 54.9, moedaCotacao: 5.4 }));
  expect(stale).toContain("A cotação do dólar mudou para 5,4321");
  // In reais first, so that there is a turn; then a note of 20 dollars for the rest.
  await take(sale, { id: "a", formaPagamentoId: "cash", valorPago: 10 });
  const counted = till();
  // 20 × 5.4321 is 108.642, so the note is worth 108.64 reais. With 44.90 still to pay, the change
  // is 63.74.
  const note = { id: "b", valorPago: 108.64, valorTipoMoeda: 20, moedaCotacao: 5.4321 };
  const { pedido, troco } = await take(sale, note);
  expect([pedido.situacao, troco]).toEqual(["FECHADO", 63.74]);
  expect(pedido.pagamentos![1]).toMatchObject({
    moedaTipoRecebimento: "USD",
    moedaCotacao: 5.4321,
    valorTipoMoeda: 20,
    parcelas: [{ valorTipoMoeda: 20 }],
  });
  // The dollar account keeps only what the sale needed, 44.90 / 5.4321 = 8.27, and not the whole
  // note. The till stays as counted, since its cash is in reais.
  expect([held(), till()]).toEqual([[reais + 10, before + 8.27], counted]);
  // The new rate shows that cancelling takes out the 8.27 dollars that were booked, not 44.90
  // reais converted again. The 10 reais of the first payment stay.
  await rate(6);
  await send("POST", `/pedidos/${sale.id}/payments/b/cancel`, { reason: "Desistiu" });
  expect([held(), till()]).toEqual([[reais + 10, before], counted]);
  expect(moneyFaults(ana)).toEqual([]);
});

it("shares dollars out over several sales to the last cent", async () => {
  await rate(5.4321);
  const [, before] = held();
  const sales = [await sell(), await sell(), await sell()];
  // Three coffees cost 164.70, which is 30.32 dollars. Each sale rounded alone would take 10.11,
  // together 30.33, so the last cent has to be settled over the whole.
  const payments = [{ id: "c", formaPagamentoId: "notes", valorPago: 164.7, valorTipoMoeda: 30.32 }];
  await send("POST", "/pedidos/payments", { parentIds: sales.map(({ id }) => id), payments });
  expect(held()[1]).toBe(before + 30.32);
});

it("asks customers for reais at their bank, and says in the dashboard what is late in them", async () => {
  await rate(5.4321);
  const title = await owe({ vencimento: startOf(addDays(today(), -20)) });
  const { contasList } = await send<{ contasList: ContasJson[] }>("POST", "/contas/send-payment-link", {
    ids: [title.id],
    channel: "email",
    email: "rita@x.example",
  });
  const page = await send<{ emReais: string; pix: string }>(
    "GET",
    `/public/cobranca/${keyIn(contasList[0].checkoutUrl)}`,
  );
  // In a Pix code, field 54 is the amount and 07 its length, so this finds 5432.10 reais, which is
  // 1000 × 5.4321, and not 1000.
  expect([page.emReais, page.pix.includes("54075432.10")]).toEqual(["R$ 5.432,10", true]);
  const { maioresAtrasos } = await send<DashboardResponseJson>("POST", "/contas/dashboard");
  // The list of late debts has to give reais as well, or debts in dollars would be ranked by the
  // wrong amount.
  expect(maioresAtrasos?.find(({ id }) => id === title.id)?.valor).toBe(5432.1);
});

it("finds titles without a currency among those in reais", async () => {
  // An empty currency stands for reais. The list, the filter and the count of values must all
  // agree on it, so the same two titles are looked for in three ways.
  await owe({ tipoMoeda: "", descricao: "Sem moeda" });
  await owe({ tipoMoeda: "BRL", descricao: "Em reais" });
  const conditions = [{ fieldName: "tipoMoeda", operator: "IN", value: "BRL" }];
  const names = async (request: object) =>
    (await send<{ contasList: ContasJson[] }>("POST", "/contas/list", { tipo: "rec", ...request })).contasList
      .map(({ descricao }) => descricao)
      .toSorted();
  expect(await names({ tipoMoeda: ["BRL"] })).toEqual(["Em reais", "Sem moeda"]);
  expect(await names({ filter: { conditions } })).toEqual(["Em reais", "Sem moeda"]);
  const { fields } = await send<{ fields: { values: { value: string; count: string }[] }[] }>(
    "POST",
    "/filters/facets",
    {
      module: "contasreceber",
      facetFields: ["tipoMoeda"],
    },
  );
  // Two, and not one: the title without a currency is counted under BRL. A title in reais added by
  // an earlier test would change this number.
  expect(fields[0].values.find(({ value }) => value === "BRL")?.count).toBe("2");
});

it("asks with a boleto for reais, and books what the bank has received of them", async () => {
  await rate(5.4321);
  const title = await owe({ valor: 33.33, vencimento: startOf(addDays(today(), 5)) });
  await send("POST", "/carteiras", {
    carteira: { nome: "Banco", banco: "341", agencia: "1", conta: "2", numero: "109" },
  });
  const issue = async () =>
    (await send<{ boletoList: BoletoJson[] }>("POST", "/boletos/gerar", { contaIds: [title.id] })).boletoList[0];
  const boleto = await issue();
  // 33.33 × 5.4321 is 181.0519, rounded to 181.05.
  expect(boleto.valor).toBe(181.05);
  const { remessa } = await send<{ remessa: RemessaJson }>("POST", "/boletos/remessas");
  // The customer pays what his paper says, whatever a dollar costs by then.
  await rate(6);
  // Asking again after the rate has changed gives the same boleto, not a new one for the higher
  // amount.
  expect((await issue()).id).toBe(boleto.id);
  const [before] = held();
  const pagos = [boleto.nossoNumero];
  // Plays the bank: it takes the file sent to it and the numbers that were paid, and answers with
  // the return file read in the next step.
  const { conteudo } = await send<{ conteudo: string }>("POST", "/public/banco/remessa", {
    conteudo: remessa.conteudo,
    pagos,
  });
  expect(await send("POST", "/boletos/retorno", { nome: "x.ret", conteudo })).toMatchObject({
    pagos: 1,
    problemas: [],
  });
  // The debt is settled in full in dollars, while the account gets the 181.05 printed on the
  // boleto. At the new rate it would have been 199.98.
  expect(await read(title)).toMatchObject({ situacao: "QUITADO", totalPago: 33.33 });
  // Goes through cents, because adding the two decimals directly may leave a tiny remainder.
  expect(held()[0]).toBe(fromCents(toCents(before + 181.05)));
  expect(moneyFaults(ana)).toEqual([]);
});

it("a bill in dollars is paid by what the bank has taken in reais, at its own rate", async () => {
  await rate(5);
  const bank = testBank(shop, ana);
  const vendor = ana.records(PersonSchema).create({ name: "Woodtools Inc" });
  const bill = await owe({ tipo: "pag", valor: 200, pessoaId: vendor.id, pessoaNome: vendor.name });
  // The day's rate makes 200 dollars 1000 reais, but the bank took 1021.37. The bill has to be
  // recognised all the same, here with the supplier's name in the bank's text.
  await bank.says([0, -1021.37, "CAMBIO PRONTO WOODTOOLS INC"]);
  const [line] = await bank.lines("PENDENTE");
  // Without an answer the line only asks. The rate is worked out from the two amounts: 1021.37 /
  // 200 = 5.10685, shown as 5,1069.
  expect(await bank.launches(line!.id)).toMatch(/200,00 em aberto.* R\$.1\.021,37 pagam tudo, à cotação de 5,1069\./);
  // "SIM" books it, and the balance, in cents, falls by what the bank took and not by 1000 reais.
  expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", -1021_37]);
  expect(await read(bill)).toMatchObject({ situacao: "QUITADO" });
});

it("says once a week that debts fall due by an old rate, until somebody types the day's one", async () => {
  await rate(5);
  await owe({ vencimento: startOf(addDays(today(), 20)) });
  const first = today();
  const told = (days: number) => {
    // Only the date is faked, so timers and awaited calls go on working.
    vi.useFakeTimers({ toFake: ["Date"], now: new Date(startOf(addDays(first, days))) });
    tellOldRates(ana);
    return inboxOf(ana, "loja.admin").filter(({ title }) => title?.startsWith("A cotação do dólar")).length;
  };
  // The inbox keeps its notices, so these counts add up and the days must rise. A rate seven days
  // old is still accepted, the eighth day brings the first notice, the ninth does not repeat it,
  // and the sixteenth brings the second.
  expect([7, 8, 9, 16].map(told)).toEqual([0, 1, 1, 2]);
  // The clock still stands at day 16, so the new rate is for that day. On day 23 it is seven days
  // old, and the count stays at 2.
  await rate(5.8);
  expect(told(23)).toBe(2);
  vi.useRealTimers();
});

it("names no dollars for a sale on credit, whose debt is in reais", async () => {
  await rate(5);
  // The method names dollars, but it creates a debt to be received later, and no notes change
  // hands.
  const method = { nome: "Safra", tipoPagamento: "CREDIARIO", lancarContasReceber: true, tipoMoedaBaixa: "USD" };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(method);
  const produtos = [{ produtoId: "cafe", quantidade: 1 }];
  const { pedido: sale } = await send<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa: { id: "rita", nome: "Rita" }, produtos },
  });
  // 54.90 / 5 is 10.98, so the amount in dollars is correct and still must not make the payment
  // one in dollars.
  const { pedido } = await take(sale, { formaPagamentoId, valorPago: 54.9, valorTipoMoeda: 10.98 });
  expect(pedido).toMatchObject({ situacao: "FECHADO", pagamentos: [{ valorPago: 54.9 }] });
  expect(pedido.pagamentos![0]!.moedaTipoRecebimento ?? "").toBe("");
});

it("knows a bill in dollars by what the bank has taken for it, though nobody has typed a rate for months", async () => {
  // Moves the date on by 90 days, so that the last typed rate is long out of date.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(startOf(addDays(today(), 90))) });
  const bank = testBank(shop, ana);
  const vendor = ana.records(PersonSchema).create({ name: "Agrochem Inc" });
  await owe({ tipo: "pag", valor: 300, pessoaId: vendor.id, pessoaNome: vendor.name });
  // At the old rate of 5, 300 dollars would be 1500 reais. The bank took 2100, so a match by the
  // typed rate would miss the bill.
  await bank.says([0, -2100, "CAMBIO PRONTO AGROCHEM INC"]);
  const line = (await bank.lines("PENDENTE")).find(({ valor }) => valor === -2100);
  const asked = await bank.launches(line!.id);
  // The real clock comes back before the check, so that a failed expectation does not leave the
  // date faked.
  vi.useRealTimers();
  // 2100 / 300 gives the rate of 7,0000, taken from the bank's amount alone.
  expect(asked).toMatch(/300,00 em aberto.* pagam tudo, à cotação de 7,0000\./);
});
