/*
 * Runs the income statement against whole test companies, by accrual and by cash, and checks that
 * each sale, title, cost and charge counts once in each view. The tests share one database and run
 * in order: the first expects absolute totals of empty books and creates the sales account that a
 * later one looks up. Those that follow mostly take the results before they act and compare only
 * the growth, so records left by earlier tests don't disturb them.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import type { CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { ReportResponseJson } from "#schema/financial/financial_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PlanoContaSchema, type PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { OUTSIDE, statementCsv } from "../../../src/modules/cash/shared/incomeStatement.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { round } from "../../../src/core/money/money.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { takenOff } from "../titles/shared/advances.ts";
import { creditCashback } from "../titles/shared/cashback.ts";
import { setOff } from "../titles/shared/owedBack.ts";
import { bookPayment, cancelPayment, lowerPayable, makeTitles } from "../titles/shared/titles.ts";
import { balanceOf } from "./shared/balances.ts";
import { postMovement, transferMoney } from "./shared/movements.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([
    { id: "loja", name: "Loja" },
    { id: "outra", name: "Outra" },
  ]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

/**
 * Asks for yesterday and today. The default user is read at each call, so it is there although it
 * is assigned only in beforeAll, and members of the last spread replace those above, such as a
 * list of companies.
 */
const report = (regime: string, more = {}, who = ana) =>
  shop.call<ReportResponseJson>(who, "POST", "/financial/report", {
    reportType: "REPORT_TYPE_DRE",
    filter: {
      conditions: [
        { fieldName: "periodo", operator: "GTE", value: dayOf(new Date(Date.now() - 86_400_000)) },
        { fieldName: "periodo", operator: "LTE", value: today() },
        { fieldName: "regime", value: regime },
      ],
    },
    ...more,
  });

it("counts each sale, title and cost once, under either regime, and no money that only moved", async () => {
  const plan = ana.records(PlanoContaSchema);
  const account = (codigo: string, nome: string, tipo: string, parentId = "") =>
    plan.create({ codigo, nome, tipo, parentId }).id!;
  const [income, costs] = [account("1", "Receitas", "R"), account("2", "Despesas", "D")];
  // The equals sign in a name is deliberate: the CSV check below expects an apostrophe before it,
  // which keeps a spreadsheet from reading the name as a formula.
  const places = {
    sales: account("1.01", "Vendas", "R", income),
    rent: account("2.1", "Aluguel", "D", costs),
    energy: account("2.2", "=Energia", "D", costs),
  };
  const bank = ana.records(CaixaSchema).create({ nome: "Banco", tipoMoeda: "BRL" }).id!;
  postMovement(ana, {
    amount: 10_000_00,
    source: "PEDIDO",
    sourceId: "s",
    key: "s",
    descricao: "Vendas",
    planoContaId: places.sales,
  });
  // Both bills count by accrual from the start. Only the rent is paid below, so the 350.50 for
  // energy makes a difference between the two views.
  const bills = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: "1" }, [
    { key: "1", descricao: "Aluguel", valor: 2000, planoContaId: places.rent },
    { key: "2", descricao: "Energia", valor: 350.5, planoContaId: places.energy },
  ]);
  // This fee names no account and has to show up in the line without a category.
  postMovement(ana, { account: bank, amount: -35_90, source: "EXTRATO", sourceId: "f", key: "f", descricao: "Tarifa" });
  // Money that changes place within the company: the 900 must appear in neither result.
  transferMoney(ana, { from: "", to: bank, items: [{ amount: 900_00 }], source: "TRANSFERENCIA", sourceId: "t" });
  // The payment counts by cash only; by accrual the title has counted already, and the rent would
  // cost 4000.
  bookPayment(ana, bills[0].id!, { caixaId: bank });

  // A loan is neither earned nor spent.
  const loans = account("3", "Empréstimos", OUTSIDE);
  postMovement(ana, {
    account: bank,
    amount: 5000_00,
    source: "MANUAL",
    sourceId: "l",
    key: "l",
    descricao: "Empréstimo",
    planoContaId: loans,
  });
  // The instalment lies outside the result just as the loan does, or the accrual result would be
  // 500 lower.
  makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: "l" }, [
    { key: "1", descricao: "Parcela do empréstimo", valor: 500, planoContaId: loans },
  ]);

  const { dre } = await report("COMPETENCIA");
  // 10000 - 2000 - 350.50 - 35.90 = 7613.60. By cash the unpaid energy bill is missing, which
  // gives 7964.10.
  expect(dre).toMatchObject({ income: 10_000, result: 7613.6 });
  expect(dre!.items!.map(({ chartOfAccountName, realized }) => [chartOfAccountName, realized])).toEqual([
    ["Receitas", 10_000],
    ["Vendas", 10_000],
    ["Despesas", -2350.5],
    ["Aluguel", -2000],
    ["=Energia", -350.5],
    ["Sem categoria", -35.9],
  ]);
  expect(statementCsv(dre!)).toContain('"2.1";"Aluguel";"1";"-20,00%";"-2000,00"\n"2.2";"\'=Energia"');
  expect((await report("CAIXA")).dre).toMatchObject({ result: 7964.1 });
  // The heading has no postings of its own, so this shows that those of the accounts below it are
  // found. Without a comparator the numbers sort as text, which puts -2000 before -350.5; later
  // checks sort the same way.
  expect(
    (await report("COMPETENCIA", { chartOfAccountId: costs })).entries!.map(({ value }) => value).toSorted(),
  ).toEqual([-2000, -350.5]);
  const move = (id: string, parentId = "", afterId = "") =>
    shop
      .call<{ changed: PlanoContaJson[] }>(ana, "POST", "/plano-contas/move", { id, parentId, afterId })
      .then(({ changed }) => changed);
  // A heading can't go below its own child, since the chart would then have a loop.
  expect(await outcome(move(costs, places.rent))).toContain("abaixo de si mesma");
  // Without an account to follow, the moved one comes first, and its siblings are numbered anew.
  expect((await move(places.energy, costs)).map(({ codigo, nome }) => [codigo, nome])).toEqual([
    ["2.01", "=Energia"],
    ["2.02", "Aluguel"],
  ]);
  // Postings refer to accounts by id, so new codes leave the result as it was.
  expect((await report("COMPETENCIA")).dre).toMatchObject({ income: 10_000, result: 7613.6 });
  expect(await outcome(shop.call(ana, "DELETE", `/plano-contas/${places.rent}`))).toContain("tem lançamentos");
  // The default user belongs to one company only, and asking for both fails as a whole instead of
  // leaving one out.
  expect(await outcome(report("CAIXA", { orgIds: ["loja", "outra"] }))).toContain("acesso a esta empresa");
});

// The same code and name in two companies make one line in the joined statement, though the two
// accounts have different ids.
it("prints and opens the books of the companies that it shows, in whatever order they were chosen", async () => {
  shop.system.users.create(
    {
      name: "Bia",
      username: "bia",
      email: "bia@x.example",
      defaultOrgId: "loja",
      orgs: { loja: memberOf("loja", "admin"), outra: memberOf("outra", "admin") },
    },
    "bia",
  );
  const other = shop.as("outra.admin");
  const here = ana.records(PlanoContaSchema).create({ codigo: "7", nome: "Brindes", tipo: "D" }).id!;
  const there = other.records(PlanoContaSchema).create({ codigo: "7", nome: "Brindes", tipo: "D" }).id!;
  // Different amounts show which company a posting came from: 11 here, 70 there, 81 together.
  for (const [context, planoContaId, valor] of [
    [ana, here, 11],
    [other, there, 70],
  ] as const)
    makeTitles(context, { tipo: "pag", origem: "ENTRADA", origemId: "gifts" }, [
      { key: "1", descricao: "Canecas", valor, planoContaId },
    ]);
  // She works in the first company while asking for the books of the second, so the next checks
  // fail if the report falls back to the company of the call.
  const bia = shop.as("bia", "loja");
  const ask = (orgIds: string[], chartOfAccountId = "") => report("COMPETENCIA", { orgIds, chartOfAccountId }, bia);
  const alone = await ask(["outra"]);
  expect(alone.dre!.result).toBe(-70);
  // The pattern matches across line breaks: the name of the company shown has to come before its
  // amount.
  expect(alone.response!.htmlContent).toMatch(/Outra[^]*70,00/);
  expect((await ask(["outra"], there)).entries!.map(({ value }) => value)).toEqual([-70]);
  // The merged line takes its id from the company named first, so both orders are tried, and each
  // time that id has to open the postings of both.
  for (const orgIds of [
    ["loja", "outra"],
    ["outra", "loja"],
  ]) {
    const { dre } = await ask(orgIds);
    const line = dre!.items!.find(({ chartOfAccountName }) => chartOfAccountName === "Brindes")!;
    const { entries } = await ask(orgIds, line.chartOfAccountId);
    expect([line.realized, entries!.map(({ value }) => value).toSorted()]).toEqual([-81, [-11, -70]]);
  }
});

it("counts what was bought with the till's cash once somebody has said what it was", async () => {
  const results = () => Promise.all(["COMPETENCIA", "CAIXA"].map(async (regime) => (await report(regime)).dre!));
  // Taken before the till is opened, so that the opening cash is proven to leave the result alone
  // as well.
  const before = (await results()).map(({ result }) => result!);
  const till = (path: string, more: object) => shop.call(ana, "POST", `/fechamento-caixa/${path}`, more);
  await till("abertura", { valor: 100 });
  await till("sangria", { valor: 12, motivo: "Gelo" });
  // Change for another till is no expense.
  await till("sangria", { valor: 50, motivo: "Troco do caixa 2" });
  // As much comes in as went out on the same day, so the pair cancels and the notice names only
  // the 12 for ice.
  await till("suprimento", { valor: 50, motivo: "Troco do caixa 1" });
  // The dot after the currency sign accepts whatever kind of space the formatter puts there.
  for (const { warnings } of await results()) expect(warnings!.join()).toMatch(/R\$.12,00 saíram da empresa/);
  const planoContaId = ana.records(PlanoContaSchema).create({ codigo: "8", nome: "Gelo", tipo: "D" }).id!;
  // Movements out of a drawer are stored with a negative amount, which tells the ice from the
  // withdrawal of 50.
  const [ice] = ana.records(MovimentoCaixaSchema).list({ match: { source: "SANGRIA", valor: -12 } });
  await shop.call(ana, "POST", "/movimento-caixa/batch-update", { origemIds: [ice!.id], planoContaId });
  // Once it has an account, the 12 lowers both results and its notice goes. Other notices may
  // stay, so only the word for withdrawals is looked for.
  expect((await results()).map(({ result, warnings = [] }) => [result, warnings.join().includes("sangrias")])).toEqual(
    before.map((result) => [round(result - 12), false]),
  );
  expect(moneyFaults(ana)).toEqual([]);
});

// An opening balance says what was there already. It has to change the balance of the account
// without being earned in either view.
it("keeps what an account held before out of the result, also when it is corrected", async () => {
  const results = () => Promise.all(["COMPETENCIA", "CAIXA"].map(async (regime) => (await report(regime)).dre!.result));
  const before = await results();
  const save = (verb: string, path: string, caixa: CaixaJson) =>
    shop.call<{ caixa: CaixaJson }>(ana, verb, `/caixas${path}`, { caixa }).then((answer) => answer.caixa);
  const data = startOf(today());
  const { id, ...account } = await save("POST", "", {
    nome: "Banco novo",
    tipo: "TIPO_CAIXA_BANCO",
    tipoMoeda: "BRL",
    saldoInicial: 1234.56,
    dataSaldoInicial: data,
  });
  expect(account.saldo).toBe(1234.56);
  // A change without this member keeps it.
  expect(
    await save("PUT", `/${id}`, { id, nome: "Banco de hoje", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }),
  ).toMatchObject({ saldo: 1234.56, saldoInicial: 1234.56 });
  // Reads the balance one millisecond before a day begins. The opening amount is there already
  // just before its own day starts, but not a day earlier.
  const standing = (day: string) => balanceOf(ana, id!, new Date(Date.parse(startOf(day)) - 1));
  expect([standing(addDays(today(), -1)), standing(today())]).toEqual([0, 1234_56]);
  const other = { ...account, id, saldoInicial: -100, dataSaldoInicial: startOf("2020-01-01") };
  // Saving the same correction twice must end at the same balance; one that added its difference
  // again would move it further.
  for (let i = 0; i < 2; i++) expect(await save("PUT", `/${id}`, other)).toMatchObject({ saldo: -100 });
  expect([standing("2019-12-31"), standing("2020-01-01"), standing(today())]).toEqual([0, -100_00, -100_00]);
  // Neither the opening amount nor what corrected it may be left in the result, although the
  // account was created within the period.
  expect(await results()).toEqual(before);
});

// A title counts at its plain price by accrual; what a late or early payment adds or takes off
// joins it only when the payment is booked.
it("counts fines, interest and discounts once, when they are paid, under either regime", async () => {
  const results = () =>
    Promise.all(["COMPETENCIA", "CAIXA"].map(async (regime) => (await report(regime)).dre!.result!));
  const before = await results();
  // This account was created by the first test, so this one can't run alone.
  const account = ana.records(PlanoContaSchema).first({ match: { nome: "Vendas" } })!.id!;
  const day = (days: number) => startOf(addDays(today(), days));
  // All three count in the period of the report although two fell due 40 days ago: titles that
  // don't recur count by accrual on the day they were created.
  const [late, early, bill] = [
    ...makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "2" }, [
      {
        key: "1",
        descricao: "Fiado",
        valor: 1000,
        vencimento: day(-40),
        multaPercentual: 2,
        jurosDiaValor: 0.5,
        planoContaId: account,
      },
      {
        key: "2",
        descricao: "Mensalidade",
        valor: 100,
        vencimento: day(20),
        descontoDiaPercentual: 5,
        planoContaId: account,
      },
    ]),
    ...makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: "3" }, [
      { key: "1", descricao: "Fornecedor", valor: 300, vencimento: day(-40), multaPercentual: 10 },
    ]),
  ];
  // A cancelled payment must leave nothing behind, neither its 10 nor a share of the charges, or
  // the sum below would not come out.
  bookPayment(ana, late.id!, { id: "wrong", valor: 10 });
  cancelPayment(ana, late.id!, "wrong", "Engano");
  // Without an amount, the payment settles all that is due today, with charges or discount.
  for (const { id } of [late, early, bill]) bookPayment(ana, id!, {});
  // 1000 + 20 + 20, 100 - 5 and 300 + 30
  expect((await results()).map((result, index) => round(result - before[index]))).toEqual([805, 805]);
  // The 40 is the fine of 20 and 40 days of interest at 0.50; the -5 is the discount for paying
  // early. The supplier's 30 is missing, as that bill has no account.
  const { entries = [] } = await report("COMPETENCIA", { chartOfAccountId: account });
  expect(
    entries
      .filter(({ description }) => description!.startsWith("Multa"))
      .map(({ value }) => value)
      .toSorted(),
  ).toEqual([-5, 40]);
});

// Merging and cloning make new titles for a debt that has been earned already. Neither may earn
// its price or its fine a second time.
it("earns late charges once where a debt is renegotiated: merged, and paid in new instalments", async () => {
  const results = () =>
    Promise.all(["COMPETENCIA", "CAIXA"].map(async (regime) => (await report(regime)).dre!.result!));
  const before = await results();
  const grown = async () => (await results()).map((result, index) => round(result - before[index]));
  const terms = { valor: 100, vencimento: startOf(addDays(today(), -40)), multaPercentual: 2, pessoaNome: "Rosa" };
  const parts = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "5" }, [
    { ...terms, key: "1", descricao: "Mesa 1/2" },
    { ...terms, key: "2", descricao: "Mesa 2/2" },
  ]);
  // With the fine of 2% each part owes 102. The 52 include the first fine, so 202 are earned and
  // 52 have come in.
  bookPayment(ana, parts[0].id!, { valor: 52 });
  expect(await grown()).toEqual([202, 52]);
  const post = (path: string, body: object) => shop.call<{ contas: ContasJson }>(ana, "POST", `/contas${path}`, body);
  await post("/mescla", { ids: parts.map(({ id }) => id) });
  const merged = ana.records(ContasSchema).first({ match: { origem: "MESCLAGEM" } })!;
  // The new title carries what is left, 50 and 102. The merge puts the second fine into its price,
  // which brings what is earned to 204.
  expect([merged.valor, await grown()]).toEqual([152, [204, 52]]);
  // Half is paid now, the other half by a new title.
  await shop.call(ana, "PUT", `/contas/${merged.id}`, {
    id: merged.id,
    contas: { valor: 76 },
    updateMask: { paths: ["valor"] },
  });
  // The clone is made after the price was halved, so two titles of 76 replace the one of 152 and
  // nothing new is earned.
  const { contas: further } = await post("/clone", { id: merged.id });
  expect(await grown()).toEqual([204, 52]);
  // By cash the last payments add 76 twice to the 52, and both views end at 204.
  for (const { id } of [merged, further]) bookPayment(ana, id!, {});
  expect(await grown()).toEqual([204, 204]);
});

// The credit of 150 is followed to its end: 90 buy a vase and 60 pay an instalment. Cash counts it
// once, when it is sold, and accrual only through what it pays for.
it("counts a sold credit by cash when it is paid for, and by accrual when something is bought with it; deleted, its price goes back", async () => {
  const results = () =>
    Promise.all(["COMPETENCIA", "CAIXA"].map(async (regime) => (await report(regime)).dre!.result!));
  const before = await results();
  const grown = async () => (await results()).map((result, index) => round(result - before[index]));
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  methods.create({ nome: "Carta de crédito", tipoPagamento: "CARTA CREDITO" }, "letter");
  ana.records(ProdutoSchema).create({ nome: "Vaso", un: "UN", valorUnitario: 90, situacao: "ATIVO" }, "vaso");
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Rita Prado" }).id, nome: "Rita Prado" };
  const letter = async (valor: number, formaPagamentoId = "") =>
    (
      await shop.call<{ cartaCredito: CartaCreditoJson }>(ana, "POST", "/cartas-credito", {
        cartaCredito: { pessoa, valor, formaPagamentoId },
      })
    ).cartaCredito;
  // A credit can't be paid for with another credit, as selling one has to bring in money.
  expect(await outcome(letter(10, "letter"))).toContain("traz dinheiro");
  const sold = await letter(150, "cash");
  expect(await grown()).toEqual([0, 150]);

  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa, produtos: [{ produtoId: "vaso", quantidade: 1 }] },
  });
  await shop.call(ana, "POST", `/pedidos/${pedido.id}/payments`, {
    payments: [{ formaPagamentoId: "letter", valorPago: 90, cartaCreditoId: sold.id }],
  });
  // The sale is earned now, but its payment brings no new money: the cash came when the credit was
  // sold.
  expect(await grown()).toEqual([90, 150]);
  // An instalment that it pays was earned with the sale on credit.
  const [instalment] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "4" }, [
    { key: "1", descricao: "Mesa 1/2", valor: 60, pessoaId: pessoa.id },
  ]);
  // The instalment counts by accrual as soon as it exists, so paying it with the last 60 of the
  // credit changes neither view.
  expect(await grown()).toEqual([150, 150]);
  bookPayment(ana, instalment.id!, { formaPagamentoId: "letter", cartaCreditoId: sold.id });
  expect(await grown()).toEqual([150, 150]);

  // Cashback was given away, so what it pays is not earned.
  methods.create({ nome: "Cashback", tipoPagamento: "CARTEIRA DIGITAL", usarCarteiraCashback: true }, "wallet");
  creditCashback(ana, { personId: pessoa.id! }, { originId: "x", amount: 25_00 });
  const [other] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "6" }, [
    { key: "1", descricao: "Mesa 2/2", valor: 25, pessoaId: pessoa.id },
  ]);
  // The title added 25 by accrual when it was made; paying it from the wallet takes them out
  // again, and no cash comes in.
  bookPayment(ana, other.id!, { formaPagamentoId: "wallet" });
  expect(await grown()).toEqual([150, 150]);

  // A credit without a payment method was given, not sold, so of these two only the 40 reach the
  // cash view.
  await letter(30);
  const unused = await letter(40, "cash");
  expect(await grown()).toEqual([150, 190]);
  // Deleting the unused credit hands back its price, so the 40 leave the cash view again.
  await shop.call(ana, "DELETE", `/cartas-credito/${unused.id}`);
  expect(await grown()).toEqual([150, 150]);
  expect(moneyFaults(ana)).toEqual([]);
});

// The caller chooses the id of the payment, so the test runs with both forms, 24 hexadecimal
// digits and a UUID.
it.each(["6b2cca5e509b61e4d703336c", "a016d647-a7e3-42d5-aee5-463699327083"])(
  "counts a sale on credit once, whatever the id of its payment (%s)",
  async (id) => {
    const results = () =>
      Promise.all(["COMPETENCIA", "CAIXA"].map(async (regime) => (await report(regime)).dre!.result!));
    const before = await results();
    const produtoId = ana
      .records(ProdutoSchema)
      .create({ nome: "Filtro", un: "UN", valorUnitario: 173.58, situacao: "ATIVO" }).id;
    const formaPagamentoId = ana.records(PaymentMethodSchema).create({
      nome: "Boleto 28/56",
      tipoPagamento: "BOLETO",
      lancarContasReceber: true,
      parcelas: [
        { numeroParcela: 1, dias: 28 },
        { numeroParcela: 2, dias: 56 },
      ],
    }).id;
    const pessoa = { id: ana.records(PersonSchema).create({ name: "Oficina" }).id, nome: "Oficina" };
    const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
      pedido: { tipo: "ped", pessoa, produtos: [{ produtoId, quantidade: 1 }] },
    });
    await shop.call(ana, "POST", `/pedidos/${pedido.id}/payments`, {
      payments: [{ id, formaPagamentoId, valorPago: 173.58, numeroParcelas: 2 }],
    });
    // The whole price is earned with the sale, while no cash has come in yet. The two titles stand
    // for the same money and must not add to it.
    expect((await results()).map((result, index) => round(result - before[index]))).toEqual([173.58, 0]);
    // Each instalment is half of 173.58. Those of the first run are paid by the time the second
    // one looks, so it finds only its own.
    for (const title of ana
      .records(ContasSchema)
      .list({ match: { origem: "PEDIDO", valor: 86.79, situacao: "PENDENTE" } }))
      bookPayment(ana, title.id!, {});
    expect((await results()).map((result, index) => round(result - before[index]))).toEqual([173.58, 173.58]);
  },
);

// Only 1800 leave the company, 300 in advance and 1500 at the end, and 200 are kept for the loan.
// The wage line still has to show 2000 in both views.
it("a wage costs all of it, though an advance and an instalment of his loan were taken off", async () => {
  const plan = ana.records(PlanoContaSchema);
  const [wages, loans] = [
    ["Salários", "D"],
    ["Adiantamentos e empréstimos", OUTSIDE],
  ].map(([nome, tipo]) => plan.create({ codigo: `8${tipo}`, nome, tipo }).id!);
  const pessoaId = ana.records(PersonSchema).create({ name: "Ivo Reis" }).id;
  // The amount is part of the source id, which keeps the three titles apart.
  const title = (tipo: "pag" | "rec", valor: number, planoContaId?: string) =>
    makeTitles(ana, { tipo, origem: "ENTRADA", origemId: `ivo ${valor}` }, [
      { key: "1", descricao: "Ivo", valor, planoContaId, pessoaId },
    ])[0]!.id!;
  // The loan and the advance go to an account outside the result; only the wage itself is a cost.
  const [wage, loan, advance] = [title("pag", 2000, wages), title("rec", 200, loans), title("pag", 300, loans)];
  bookPayment(ana, advance, {});
  // The set-off settles 200 of the wage against what he owes, with no money moving; amounts here
  // are in cents.
  setOff(ana, wage, loan, 200_00);
  // The advance was paid above, so the wage payable falls by 300, under an id made from that of
  // the advance. The last payment then covers the remaining 1500.
  lowerPayable(ana, wage, { id: takenOff(advance), amount: 300_00, reason: "Pago adiantado" });
  bookPayment(ana, wage, {});
  for (const regime of ["COMPETENCIA", "CAIXA"]) {
    const { dre } = await report(regime);
    expect(dre!.items!.find(({ chartOfAccountName }) => chartOfAccountName === "Salários")?.realized).toBe(-2000);
  }
});
