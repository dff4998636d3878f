/*
 * Plays sales, debts, tills, letters of credit and card payments through one made-up company,
 * partly by its routes and partly by the functions behind them, and then reads balances, states
 * and printed papers. The company is made once, and what a test books stays for those after it. So
 * tests measure how far a balance has grown since they began, or find their records by payment ids
 * and names of their own. Some depend on the order: the first counts the settled titles of the
 * whole company, and another takes the first pending debt of the acquirer for its own. After each
 * test moneyFaults has to find nothing.
 */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, expect, it } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type {
  FechamentoCaixaJson,
  ResumoGeralResponseJson,
  TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import type { ReportResponseJson } from "#schema/financial/financial_pb.js";
import { ConvenioSchema, type FaturaResponseJson } from "#schema/convenio/convenio_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { memberOf } from "../../core/access/companies.ts";
import { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { mailsTo } from "../../core/outbox.ts";
import { accountOf } from "../cash/shared/accounts.ts";
import { balanceOf } from "../cash/shared/balances.ts";
import { findMovement } from "../cash/shared/movements.ts";
import { readSource } from "../reports/shared/sources.ts";
import { findCharge, payAtBank, pixOf, withCheckout } from "./checkout.ts";
import { settleAutomatically } from "./daily.rules.ts";
import { cancelLetter, issueLetter, raiseLetter, returnToLetter, spendLetter } from "./shared/creditLetters.ts";
import { cancelPayment, cancelTitle, keepTitle, makeTitles, titles, titlesOf } from "./shared/titles.ts";

/**
 * Two users of the same company are needed where each has a till, or where one undoes what the
 * other did. They are set in beforeAll, so code outside the tests and hooks may use them only
 * inside functions.
 */
let shop: TestCompanies;
let ana: Context;
let bia: Context;
beforeAll(async () => {
  // The second company exists for its CNPJ with letters, which a Pix code has to carry when no key
  // is set.
  shop = await makeWholeCompanies([
    { id: "loja", name: "Loja" },
    { id: "nova", name: "Nova", cpfCnpj: "12ABC34501DE35" },
  ]);
  shop.system.users.create(
    {
      name: "Bia",
      username: "bia",
      email: "bia@x.example",
      defaultOrgId: "loja",
      orgs: { loja: memberOf("loja", "admin") },
    },
    "bia",
  );
  [ana, bia] = [shop.as("loja.admin"), shop.as("bia")];
  const config = newConfig() as ConfigJson;
  // With caixaPorUsuario each user has a till, so that ana and bia can both have one open in the
  // first test.
  ana
    .records(ConfigSchema)
    .create({ ...config, nome: "Loja", vendas: { ...config.vendas, caixaPorUsuario: true } }, "loja");
  // One bottle costs 50, which is why each sale made by sell, and each full payment of one, is 50
  // in the sums below.
  ana.records(ProdutoSchema).create({ nome: "Vinho", un: "UN", valorUnitario: 50, situacao: "ATIVO" }, "vinho");
  ana.records(PersonSchema).create({ name: "Rita Prado" }, "rita");
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  // This key belongs to the first company's method. The second company gets no payment methods
  // here.
  methods.create(
    { nome: "Pix", tipoPagamento: "PIX", integration: { gatewayPix: { chavePix: "loja@x.example" } } },
    "pix",
  );
  // A fee of 2.89 % on 50 leaves 48.555, and the tests expect the acquirer to owe 48.55. The name
  // of the acquirer is what his debts are found by.
  methods.create(
    {
      nome: "Crédito",
      tipoPagamento: "CARTAO CREDITO",
      lancarContasReceber: true,
      taxaAdm: 2.89,
      adquirenteNome: "Serra Pagamentos",
      adquirenteDiasRecebimentoTotal: 30,
    },
    "card",
  );
  methods.create({ nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true }, "house");
});
// Books that do not agree fail the test that has made them, even where its own expectations hold.
afterEach(() => expect(moneyFaults(ana)).toEqual([]));
afterAll(() => shop.close());

const open = (who: Context, valor: number) =>
  shop.call<{ turno: TurnoCaixaJson }>(who, "POST", "/fechamento-caixa/abertura", { valor });
/**
 * Only cash is counted unless more names other kinds, such as duplicata for the papers of sales on
 * credit. What is left out counts as nothing, and shows as a difference if the till expects it.
 */
const close = (who: Context, dinheiro: number, more = {}) =>
  shop
    .call<{ fechamentoCaixa: FechamentoCaixaJson }>(who, "POST", "/fechamento-caixa/rapido", { dinheiro, ...more })
    .then(({ fechamentoCaixa }) => fechamentoCaixa);
/**
 * The random key keeps several debts of one test apart, as all have the same empty origemId.
 * Fields in more come last and win over the defaults. No request is sent, so the title is there at
 * once.
 */
const debt = (valor: number, more = {}) =>
  makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: "" }, [
    {
      key: `${Math.random()}`,
      descricao: "Conserto",
      valor,
      vencimento: startOf(today()),
      pessoaId: "rita",
      pessoaNome: "Rita Prado",
      ...more,
    },
  ])[0]!;
/**
 * An order is opened, gets one bottle and is paid in full, in three requests that need this
 * sequence because the later two use its id. The line is named after the order with "-1", which
 * the test of returned goods relies on. The title is looked up by the payment's id with "-1" at
 * its end, so callers choose the payment id to find their own sale again.
 */
const sell = async (who: Context, formaPagamentoId: string, payment: string) => {
  const send = (path: string, body: object) =>
    shop.call<{ pedido: PedidoJson }>(who, "POST", `/pedidos${path}`, body).then(({ pedido }) => pedido);
  const { id = "" } = await send("", { pedido: { tipo: "ped", pessoa: { id: "rita", nome: "Rita Prado" } } });
  await send(`/${id}/produtos`, { productId: `${id}-1`, product: { produtoId: "vinho", quantidade: 1 } });
  await send(`/${id}/payments`, { payments: [{ id: payment, formaPagamentoId, valorPago: 50 }] });
  return ana.records(ContasSchema).first({ match: { origemId: `${payment}-1` } });
};
/**
 * The id may be undefined because ids are optional in the message types. A pagamento without an id
 * of its own is accepted too, but then a test cannot name it later to take it back.
 */
const pay = (who: Context, id: string | undefined, pagamento: object) =>
  shop.call(who, "POST", "/contas/add-pagamento", { id, pagamento });

it("opens no till for what a customer pays at his bank, or what falls due by itself", async () => {
  const title = withCheckout(ana, debt(88));
  // The bank knows a charge by its code and not by the title's id, so the code is taken out of the
  // checkout link first.
  payAtBank(findCharge(shop.store, /conta=(\w+)/.exec(title.checkoutUrl!)![1]!)!, "PIX");
  debt(30, { baixaAutomatica: true, formaPagamentoPadrao: { formaPagamentoId: "pix" } });
  // This context has a company and no user, as nobody is at a till when debts fall due by
  // themselves.
  await settleAutomatically(new Context(shop.store, { orgId: "loja" }));
  expect(titles(ana).count({ match: { situacao: "QUITADO" } })).toBe(2);
  await open(ana, 100);
  await open(bia, 50);
  // Were the 88 or the 30 booked in a till, one of them would expect more than the 100 and 50 it
  // was opened with.
  expect([await close(ana, 100), await close(bia, 50)]).toMatchObject([
    { apurado: 100, diferenca: 0 },
    { apurado: 50, diferenca: 0 },
  ]);
  // Nor does it leave one when it goes back.
  await open(ana, 0);
  // The title is read again, because the copy from before the payment has no pagamentos whose id
  // could be cancelled. The till has to stay at 0 and not fall to -88.
  const paid = titles(ana).get(title.id!);
  cancelPayment(ana, paid.id!, paid.pagamentos![0]!.id!, "Pago em dobro");
  expect(await close(ana, 0)).toMatchObject({ apurado: 0, diferenca: 0 });
});

it("a Pix code without a key of its own pays to the company's CNPJ, with its letters", () => {
  // The title was made in the first company and only the context is of the second, so the key in
  // the code follows the context.
  expect(pixOf(shop.as("nova.admin"), withCheckout(ana, debt(5)))).toContain("12ABC34501DE35");
});

it("a Pix code ends once another amount is owed", () => {
  const title = withCheckout(ana, debt(500));
  const code = pixOf(ana, title);
  expect(findCharge(shop.store, code)?.title.id).toBe(title.id);
  // keepTitle gets the new state and the one before it. The amount goes from 500 to 600, which
  // must make the first code unknown, or somebody could pay 500 with it and have the debt taken
  // for settled.
  const changed = keepTitle(ana, { ...title, valor: 600 }, title);
  expect(findCharge(shop.store, code)).toBeUndefined();
  // A new code for the changed title is found again, and paying it brings the whole 600.
  payAtBank(findCharge(shop.store, pixOf(ana, changed))!, "PIX");
  expect(titles(ana).get(title.id!)).toMatchObject({ situacao: "QUITADO", totalPago: 600 });
});

it.each(["same", "later"])("counts a sale on credit once that is paid in the %s turn", async (turn) => {
  // The moment is taken before the till opens, so that the summary below covers this test's turn
  // and leaves out the turns of earlier tests.
  const start = new Date().toISOString();
  await open(ana, 0);
  const title = await sell(ana, "house", `p_${turn}`);
  if (turn === "later") {
    // The first turn ends with the unpaid paper of 50 counted as duplicata. What is paid later
    // belongs to the next turn.
    expect(await close(ana, 0, { duplicata: 50 })).toMatchObject({ apurado: 50, diferenca: 0 });
    await open(ana, 0);
  }
  // Paid in two parts, so that one of them can be taken back while the other stays.
  await pay(ana, title!.id, { id: `a-${turn}`, formaPagamentoId: "cash", valor: 20 });
  await pay(ana, title!.id, { id: `b-${turn}`, formaPagamentoId: "cash", valor: 30 });
  // Taken back, the paper lies in the drawer again.
  await shop.call(ana, "POST", "/contas/delete-pagamento", {
    id: title!.id,
    pagamentoId: `a-${turn}`,
    motivo: "Engano",
  });
  const isSame = turn === "same";
  // In the same turn 30 in cash and the paper for the remaining 20 make up the 50 sold. In a later
  // turn the paper was counted at the first closing, so only the 30 in cash are expected.
  const closing = await close(ana, 30, isSame ? { duplicata: 20 } : {});
  expect(closing).toMatchObject({ apurado: isSame ? 50 : 30, diferenca: 0 });
  if (!isSame) return;
  const general = await shop.call<ResumoGeralResponseJson>(ana, "POST", "/fechamento-caixa/resumo-geral", {
    dataHoraInicial: start,
    dataHoraFinal: new Date().toISOString(),
  });
  // The sale counts once: 50 sold, plus 30 received, less the same 30 as other income, is 50.
  // Without the negative entry the total would be 80.
  expect(general).toMatchObject({ vendas: 50, totalEntradas: 50, totalSaidas: 0, saldo: 50 });
  // What had been sold on credit came in with its sale: it is taken off beside what was received.
  expect(general).toMatchObject({ recebimentos: 30, outrasEntradas: -30 });
});

it.each([
  ["no paper for goods on credit that came back in the same turn", false],
  ["the paper again once their return is cancelled", true],
])("counts %s", async (_, isCancelled) => {
  await open(ana, 0);
  // The flag makes the payment id differ between the two rows, so that findMovement meets the sale
  // of this one.
  const payment = `back${isCancelled}`;
  await sell(ana, "house", payment);
  const pedidoId = findMovement(ana, "PEDIDO", payment)!.sourceId;
  // The item is named as sell has named it, by the order's id and "-1".
  const itens = [{ vendaItemId: `${pedidoId}-1`, quantidade: 1 }];
  const send = (path: string, body = {}, who = ana) =>
    shop.call<{ devolucao: DevolucaoJson }>(who, "POST", `/devolucao/${path}`, body);
  const { devolucao } = await send("gera-from-pedido", { pedidoId, itens });
  await send(`${devolucao.id}/finaliza`);
  // Another user cancels the return, and the paper has still to come back into the till of the one
  // who sold.
  if (isCancelled) await send(`${devolucao.id}/cancela`, { motivo: "Engano" }, bia);
  // Nobody counts the paper here, so once it is back the till expects 50 and lacks 50. Written as
  // 0 - apurado the other row gives 0, where a plain minus sign would give -0, which the matcher
  // tells apart from 0.
  const apurado = isCancelled ? 50 : 0;
  expect(await close(ana, 0)).toMatchObject({ apurado, diferenca: 0 - apurado });
});

it("still counts a sale whose payment was cancelled, and made again by other means", async () => {
  const start = new Date().toISOString();
  await open(ana, 0);
  await sell(ana, "card", "wrong");
  const sale = `/pedidos/${findMovement(ana, "PEDIDO", "wrong")!.sourceId}/payments`;
  // Only the payment is cancelled and the order stays, so the cash payment goes to the same order.
  await shop.call(ana, "POST", `${sale}/wrong/cancel`, { reason: "Pagou em dinheiro" });
  await shop.call(ana, "POST", sale, { payments: [{ id: "right", formaPagamentoId: "cash", valorPago: 50 }] });
  await close(ana, 50);
  // The end lies a second ahead, so that what was booked in the last instant still falls inside.
  // The sale must be counted once, neither dropped with its first payment nor doubled by the
  // second.
  const general = await shop.call<ResumoGeralResponseJson>(ana, "POST", "/fechamento-caixa/resumo-geral", {
    dataHoraInicial: start,
    dataHoraFinal: new Date(Date.now() + 1000).toISOString(),
  });
  expect(general).toMatchObject({ vendas: 50, quantidadeVendas: 1 });
});

it("counts what a letter pays of a merged debt like money, and its cancellation too", async () => {
  await open(ana, 0);
  const ids = [(await sell(ana, "house", "m1"))!.id, (await sell(ana, "house", "m2"))!.id];
  await shop.call(ana, "POST", "/contas/mescla", { ids });
  // Each merged title keeps the id of the one that replaced it in faturaId, and the payments have
  // to go to that one.
  const merged = titles(ana).get(titles(ana).get(ids[0]!).faturaId!);
  const { id: cartaCreditoId } = issueLetter(ana, { pessoa: { id: "rita" }, valor: 50 });
  // Two sales of 50 make a debt of 100. The letter pays 30 and 20, and the 30 are taken back, so
  // papers for 80 have to be in the till.
  for (const id of ["l1", "l2"]) await pay(ana, merged.id, { id, cartaCreditoId, valor: id === "l1" ? 30 : 20 });
  await shop.call(ana, "POST", "/contas/delete-pagamento", { id: merged.id, pagamentoId: "l1" });
  expect(await close(ana, 0, { duplicata: 80 })).toMatchObject({ apurado: 80, diferenca: 0 });
});

it("lets the acquirer owe a debt that was paid by card, less his fee, until his money comes", async () => {
  // The same day is asked for twice, by accrual and by cash. The result is turned into cents, so
  // that differences between two readings are exact.
  const result = (regime: string) =>
    shop
      .call<ReportResponseJson>(ana, "POST", "/financial/report", {
        reportType: "REPORT_TYPE_DRE",
        filter: {
          conditions: [
            { fieldName: "periodo", operator: "GTE", value: today() },
            { fieldName: "periodo", operator: "LTE", value: today() },
            { fieldName: "regime", value: regime },
          ],
        },
      })
      .then(({ dre }) => toCents(dre!.result));
  // Three figures are read together: the result by accrual, the result by cash, and what stands in
  // the account of the till. The last is in cents already.
  const figures = async () => [await result("COMPETENCIA"), await result("CAIXA"), balanceOf(ana, accountOf(ana).id!)];
  const before = await figures();
  // Earlier tests have left money and sales in the company, so only the growth since this test
  // began says anything.
  const grown = async () => (await figures()).map((cents, index) => fromCents(cents - before[index]!));

  const title = (await sell(ana, "house", "c"))!;
  // outcome turns a refused request into its message, and gives "done" for one that went through.
  // Credit is refused because it would only put one debt in the place of another.
  expect(await outcome(pay(ana, title.id, { formaPagamentoId: "house", valor: 50 }))).toMatch(
    "Crediário não quita uma conta",
  );
  // Cancelled titles are left out, as the acquirer's debt has to vanish from this list once the
  // card payment is taken back.
  const owed = () => titles(ana).list({ match: { pessoaNome: "Serra Pagamentos", situacao: ["PENDENTE", "QUITADO"] } });
  // Many ids end in digits, as the number of an instalment does.
  const byCard = { id: "a016d647-a7e3-42d5-aee5-463699327083", formaPagamentoId: "card", valor: 50 };
  await pay(ana, title.id, byCard);
  expect(owed()).toMatchObject([
    { valor: 48.55, valorVendido: 50, pessoaReferenciaNome: "Rita Prado", tipoPagamento: "CARTAO CREDITO" },
  ]);
  // By accrual the sale has brought 50 less the fee of 1.45, by cash nothing yet, while the
  // account shows the full 50 of the card.
  expect(await grown()).toEqual([48.55, 0, 50]);
  await shop.call(ana, "POST", "/contas/delete-pagamento", { id: title.id, pagamentoId: byCard.id });
  // The fee is gone with the card payment and the customer owes his 50 again. The account still
  // shows 50, now for the paper in place of the card.
  expect([owed(), titles(ana).get(title.id!).valorAberto, await grown()]).toEqual([[], 50, [50, 0, 50]]);

  await pay(ana, title.id, { ...byCard, id: "again" });
  // The acquirer's own debt ends with his money, also where somebody leaves the card as the way to receive it.
  const bank = ana.records(CaixaSchema).create({ nome: "Banco", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }).id;
  await pay(ana, owed()[0]!.id, { formaPagamentoId: "card", caixaId: bank, valor: 48.55 });
  // The bank got 48.55, which is now the result by cash too. The till gives up the whole 50 that
  // it held for the card, and not just the 48.55 that arrived, or 1.45 would stay in it for good.
  expect([owed().length, await grown()]).toEqual([1, [48.55, 48.55, 0]]);
  // Once the acquirer has paid his debt, the customer's card payment can no longer be taken back.
  expect(
    await outcome(shop.call(ana, "POST", "/contas/delete-pagamento", { id: title.id, pagamentoId: "again" })),
  ).toMatch("tem pagamentos");
});

it("leaves nothing of a card sale in the till whose acquirer has paid less, once its title is corrected", async () => {
  // Only card money is looked at, so that the cash and papers of other tests do not blur the
  // figure.
  const cards = () => balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "CARTAO CREDITO" });
  const before = cards();
  const { id } = (await sell(ana, "card", "short"))!;
  const caixaId = ana.records(CaixaSchema).create({ nome: "Banco da adquirente", tipoMoeda: "BRL" }).id;
  await pay(ana, id, { id: "less", formaPagamentoId: "card", caixaId, valor: 45 });
  // The acquirer owed 48.55 and sent 45. Lowering the title to 45 settles it, and the full 50 of
  // the sale has to leave the till then. The mask names valor as the one field to change.
  await shop.call(ana, "PUT", `/contas/${id}`, { id, contas: { valor: 45 }, updateMask: { paths: ["valor"] } });
  expect([titles(ana).get(id!).situacao, cards() - before]).toEqual(["QUITADO", 0]);
  // It was not the acquirer's last word.
  cancelPayment(ana, id!, "less", "Engano");
  // With the payment cancelled, the till holds the card's 50 again, although the title still
  // stands at 45.
  expect(cards() - before).toBe(50_00);
  // Nor does more leave the till than was sold, when the title is raised after a part was paid.
  await pay(ana, id, { id: "part", formaPagamentoId: "card", caixaId, valor: 20 });
  await shop.call(ana, "PUT", `/contas/${id}`, { id, contas: { valor: 48.55 }, updateMask: { paths: ["valor"] } });
  // The parts of 20 and 28.55 make up the raised title of 48.55. Together they have to take out 50
  // exactly, whatever share the first part took while the title was smaller.
  await pay(ana, id, { id: "rest", formaPagamentoId: "card", caixaId, valor: 28.55 });
  expect(cards() - before).toBe(0);
});

it.each(["sale", "debt"])(
  "takes a contested card payment of a %s out of the till once, whatever is cancelled first",
  async (what) => {
    const cards = () => balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "CARTAO CREDITO" });
    const before = cards();
    // The three ways are to cancel the acquirer's title first, to delete it as well, or to begin
    // with the payment. They run in one test, and each has to leave the balance where it started.
    for (const order of ["title", "title, deleted", "payment"]) {
      const key = `${what}_${order.replace(", ", "_")}`;
      const debtId = what === "debt" ? debt(50).id : undefined;
      if (debtId) await pay(ana, debtId, { id: key, formaPagamentoId: "card", valor: 50 });
      else await sell(ana, "card", key);
      // The first pending debt of the acquirer is the one just made only as long as no earlier
      // test, or earlier turn of this loop, leaves one open.
      const { id } = titles(ana).first({ match: { pessoaNome: "Serra Pagamentos", situacao: "PENDENTE" } })!;
      expect(cards() - before).toBe(50_00);
      if (order !== "payment") {
        // The 50 leave the till here already. The cancellation of the payment or the sale below
        // must not take them out again, which would leave -50.
        await shop.call(ana, "POST", "/contas/cancelar", { id, motivo: "Contestada pelo portador" });
        expect(cards() - before).toBe(0);
      }
      if (order.endsWith("deleted")) await shop.call(ana, "DELETE", `/contas/${id}`);
      if (debtId) await shop.call(ana, "POST", "/contas/delete-pagamento", { id: debtId, pagamentoId: key });
      else {
        const sale = findMovement(ana, "PEDIDO", key)!.sourceId;
        await shop.call(ana, "POST", `/pedidos/${sale}/cancel`, { reason: "Compra contestada" });
      }
      // The order stands in the compared value so that a failure tells which of the three ways
      // went wrong.
      expect([order, cards() - before]).toEqual([order, 0]);
    }
  },
);

it("keeps cash out of the bank to which the customer's boleto would have brought it", async () => {
  const bank = ana
    .records(CaixaSchema)
    .create({ nome: "Banco dos boletos", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" });
  // Each debt names a bank as the place where its money would usually arrive.
  const usual = { formaPagamentoId: "boleto", caixaId: bank.id, caixaNome: bank.nome };
  const owed = [debt(30, { formaPagamentoPadrao: usual }), debt(20, { formaPagamentoPadrao: usual })];
  // The request names the cash method and no caixa, so the bank of the debts' usual way could slip
  // in. The payments have to stand in VENDAS.
  await shop.call(ana, "POST", "/contas/faturamento-conjunto", {
    ids: owed.map(({ id }) => id),
    formaPagamentoId: "cash",
  });
  expect(
    owed.map(({ id }) =>
      titles(ana)
        .get(id!)
        .pagamentos?.map(({ caixaNome }) => caixaNome),
    ),
  ).toEqual([["VENDAS"], ["VENDAS"]]);
});

it("takes the fixed fee of a card once, however many titles it pays", async () => {
  // An acquirer with a name of his own keeps his two titles apart from those of the other tests.
  const card = ana.records(PaymentMethodSchema).create({
    nome: "Crédito 2",
    tipoPagamento: "CARTAO CREDITO",
    lancarContasReceber: true,
    taxaAdm: 3,
    taxaValorFixo: 0.4,
    adquirenteNome: "Lago Cartões",
  }).id;
  await shop.call(ana, "POST", "/contas/faturamento-conjunto", {
    ids: [debt(100).id, debt(50).id],
    formaPagamentoId: card,
    tipo: "rec",
  });
  // From 100 the 3 % and the fixed 0.40 are taken, which leaves 96.60, and from 50 only the 3 %,
  // which leaves 48.50. Taken from both, the second would be 48.10. Sorting without a comparison
  // goes by text, which is enough for two amounts with as many digits before the point.
  expect(
    titles(ana)
      .list({ match: { pessoaNome: "Lago Cartões" } })
      .map(({ valor }) => valor)
      .toSorted(),
  ).toEqual([48.5, 96.6]);
});

it("moves the money of each payment, whatever other documents call theirs", async () => {
  const letter = issueLetter(ana, { pessoa: { id: "rita", nome: "Rita Prado" }, valor: 100 });
  // Each row has the method, further fields of the payment, and how much the account should grow
  // by. A letter of credit moves no money, hence 0.
  const ways = [
    ["cash", {}, 30],
    ["card", {}, 30],
    ["", { cartaCreditoId: letter.id }, 0],
  ] as const;
  const inAccount = () => balanceOf(ana, accountOf(ana).id!);
  for (const [formaPagamentoId, more, moved] of ways) {
    const before = inAccount();
    // Both debts get a payment with this same id on purpose.
    const payment = { id: `1${formaPagamentoId}`, formaPagamentoId, ...more };
    const [first, second] = [debt(10), debt(20)];
    // The second debt is paid twice with the same id, as when a request is sent again. The account
    // has to grow by 10 and 20, and not by 50.
    for (const { id, valor } of [first, second, second]) await pay(ana, id, { ...payment, valor });
    expect(inAccount() - before).toBe(toCents(moved));
    // The payment that goes back is the one of its own debt.
    await shop.call(ana, "POST", "/contas/delete-pagamento", { id: second.id, pagamentoId: payment.id });
    expect([titles(ana).get(first.id!).situacao, titles(ana).get(second.id!).situacao]).toEqual([
      "QUITADO",
      "PENDENTE",
    ]);
    // The 20 of the second debt went back and the 10 of the first stay. For the letter, moved is 0
    // and so is the expected growth.
    expect(inAccount() - before).toBe(toCents(moved && 10));
  }
  const { saldo } = ana.records(CartaCreditoSchema).get(letter.id!);
  // Of the 100 in the letter 30 were spent and 20 came back. The repeated payment must not have
  // been taken from it.
  expect(saldo).toBe(90);
  // Sales as well, at once or on credit.
  const before = inAccount();
  // The sales of each kind share a payment id. All four count 50, as a paper for goods on credit
  // stands in the account like cash, and the two on credit need a title each.
  for (const way of ["cash", "cash", "house", "house"]) await sell(ana, way, `n_${way}`);
  expect(inAccount() - before).toBe(200_00);
  expect(
    titles(ana).count({
      match: { origem: "PEDIDO" },
      conditions: [{ fieldName: "origemId", operator: "CONTAINS", value: "n_house" }],
    }),
  ).toBe(2);
});

it("a letter's price is given back only with the letter, and as far as nothing was bought with it", async () => {
  const sold = async () => {
    const { cartaCredito } = await shop.call<{ cartaCredito: CartaCreditoJson }>(ana, "POST", "/cartas-credito", {
      cartaCredito: { pessoa: { id: "rita", nome: "Rita Prado" }, valor: 250, formaPagamentoId: "cash" },
    });
    // Selling a letter makes a title for its price, which is found by the letter's id as its
    // origin.
    const price = titles(ana).first({ match: { origem: "CARTA_CREDITO", origemId: cartaCredito.id } })!;
    return { letter: cartaCredito, price };
  };
  const cancel = ({ id }: ContasJson) =>
    outcome(shop.call(ana, "POST", "/contas/cancelar", { id, motivo: "O cliente desistiu da carta" }));
  const used = await sold();
  const remove = ({ letter }: typeof used) => outcome(shop.call(ana, "DELETE", `/cartas-credito/${letter.id}`));
  // The key names what was bought, and returnToLetter needs the same one further down to give back
  // exactly this spending.
  spendLetter(ana, { reference: used.letter.id!, amount: 100_00, key: "basket" });
  expect(() => cancelPayment(ana, used.price.id!, used.price.pagamentos![0]!.id!, "Engano")).toThrow("já foi usada");
  // A function, because the list is read anew after each step. Cancelled debts drop out of it.
  const rest = () => titles(ana).list({ match: { origemId: used.letter.id, tipo: "pag", situacao: "PENDENTE" } });
  await remove(used);
  // The letter cost 250 and 100 were spent, so deleting it leaves 150 to be paid to the customer.
  // It is marked as used instead of vanishing.
  expect([rest()[0]!.valor, ana.records(CartaCreditoSchema).get(used.letter.id!).situacao]).toEqual([150, "UTILIZADA"]);
  // The customer would rather keep it.
  await cancel(rest()[0]!);
  expect(ana.records(CartaCreditoSchema).get(used.letter.id!)).toMatchObject({ valor: 250, saldo: 150 });
  // So does what an earlier version has owed him, which had made the letter smaller.
  raiseLetter(ana, used.letter.id!, -150_00);
  const origin = { tipo: "pag", origem: "CARTA_CREDITO", origemId: used.letter.id! } as const;
  const [older] = makeTitles(ana, origin, [{ key: "older", descricao: "Saldo", valor: 150, pessoaId: "rita" }]);
  await cancel(older!);
  expect(ana.records(CartaCreditoSchema).get(used.letter.id!)).toMatchObject({ valor: 250, saldo: 150 });
  // What it had paid is cancelled: it is whole again.
  returnToLetter(ana, used.letter.id!, "basket");
  // Nothing is spent now, so the letter can go and its price is cancelled entirely, unlike the
  // first time, when 150 were left to pay.
  await remove(used);
  expect(titles(ana).get(used.price.id!).situacao).toBe("CANCELADO");
  const unused = await sold();
  // An unused letter lets the payment of its price be cancelled, but not the title: that has to go
  // by deleting the letter, or he would keep a letter that nobody paid for.
  cancelPayment(ana, unused.price.id!, unused.price.pagamentos![0]!.id!, "Engano");
  expect(await cancel(unused.price)).toContain("Exclua a carta");
  await remove(unused);
  expect(titles(ana).get(unused.price.id!).situacao).toBe("CANCELADO");
});

it("books no less than what was handed over for several debts, and leaves paid ones with their payer and currency", async () => {
  const list = [debt(200), debt(100)];
  // divida is the sum that the sender believes to be owed, and the route compares it with what is
  // owed now.
  const settle = (divida: number) =>
    outcome(
      shop.call(ana, "POST", "/contas/faturamento-conjunto", {
        ids: list.map(({ id }) => id),
        formaPagamentoId: "cash",
        divida,
      }),
    );
  // A colleague takes 40 meanwhile, so 300 is refused and 200 - 40 + 100 = 260 is named.
  await pay(bia, list[0]!.id, { formaPagamentoId: "cash", valor: 40 });
  expect(await settle(300)).toContain("agora soma R$ 260,00");
  const change = (changes: ContasJson) => {
    // The whole title is sent back with one change, as a form would do, without the fields entry
    // that was read with it.
    const { fields: _, ...title } = titles(ana).get(list[0]!.id!) as ContasJson & { fields?: unknown };
    return outcome(shop.call(ana, "PUT", `/contas/${title.id}`, { id: title.id, contas: { ...title, ...changes } }));
  };
  // The first debt has a payment already, so its currency may no longer change.
  expect(await change({ tipoMoeda: "USD" })).toContain("mantém a moeda");
  // What a colleague has deleted meanwhile would be taken for cash.
  expect(await outcome(pay(ana, list[1]!.id, { formaPagamentoId: "gone", valor: 100 }))).toContain("não está mais");
  expect(await settle(260)).toBe("done");
});

it("a customer has one agreement, and no duplicata of what was cancelled", async () => {
  const agreements = ana.records(ConvenioSchema);
  agreements.create({ pessoaId: "rita", pessoaNome: "Rita Prado", formaPagamentoId: "house" });
  const { id } = agreements.create({ pessoaId: "davi", pessoaNome: "Davi Luz", formaPagamentoId: "house" });
  const change = (pessoaId: string) =>
    outcome(shop.call(ana, "PUT", `/convenios-frota/${id}`, { id, convenio: { ...agreements.get(id!), pessoaId } }));
  // The refusal comes from the agreement that the first customer already has. Sending the
  // agreement's own customer again has to pass, as it is no second one.
  expect(await change("rita")).toContain("já tem um convênio");
  expect([agreements.get(id!).pessoaId, await change("davi")]).toEqual(["davi", "done"]);
  // What he took would be on the next customer's invoice.
  const taken = titles(ana).create({ tipo: "rec", situacao: "PENDENTE", valorAberto: 10, convenioId: id });
  expect(await change("bia")).toContain("R$ 10,00 esperam");
  titles(ana).remove(taken.id!);
  const gone = debt(10);
  cancelTitle(ana, gone, "Engano");
  expect(await outcome(shop.call(ana, "POST", "/contas/duplicata", { ids: [gone.id] }))).toContain("foi cancelada");
});

it("no paper or list says that a debt is paid, or is not, that only was gathered with others", async () => {
  const ids = [debt(10).id, debt(20).id];
  await shop.call(ana, "POST", "/contas/mescla", { ids });
  // The request names only the second of the merged debts, and has to be refused with the number
  // of the title that took its place.
  for (const paper of ["duplicata", "imprimir-recibo"])
    expect(await outcome(shop.call(ana, "POST", `/contas/${paper}`, { ids: ids.slice(1) }))).toMatch(
      /faz parte de uma fatura \(conta nº \d+\)\. Imprima/,
    );
  expect(titles(ana).get(ids[0]!).situacaoDias).toBe("Substituída");
  const filter = { ids: [ids[0]!] };
  expect(await readSource(ana, "contasreceber", filter)).toMatchObject([{ situacao: "Substituído" }]);
  expect(await outcome(shop.call(ana, "POST", "/contas/mescla", { ids }))).toContain("foi substituída por outra");
});

it("invoices and notes what was sold by an agreement, whatever became of the debt or the agreement since", async () => {
  const agreements = ana.records(ConvenioSchema);
  const { id = "" } = agreements.create({
    pessoaId: "rita",
    pessoaNome: "Rita Prado",
    ativo: true,
    formaPagamentoId: "house",
    nfeNaFatura: true,
  });
  const parts = [];
  for (const payment of ["fleet1", "fleet2", "fleet3", "fleet4"]) parts.push(await sell(ana, "house", payment));
  // The fourth sale is left alone. The first is paid and the next two are merged, so each has gone
  // another way before the invoice is made.
  const [early, one, other] = parts;
  await pay(ana, early!.id, { formaPagamentoId: "cash", valor: 50 });
  await shop.call(ana, "POST", "/contas/mescla", { ids: [one!.id, other!.id] });
  // Neither the new method nor the switched-off note may change what becomes of sales made before.
  agreements.update(id, { ...agreements.get(id), formaPagamentoId: "pix", nfeNaFatura: false });
  const remove = () => outcome(shop.call(ana, "DELETE", `/convenios-frota/${id}`, {}));
  expect(await remove()).toContain("esperam pela fatura");
  const invoice = () =>
    shop.call<FaturaResponseJson>(ana, "POST", `/convenios-frota/${id}/fatura`, {}).then(({ valor }) => valor);
  // Only the fourth sale is still open by itself, so the invoice is for 50. A second one straight
  // after finds nothing and is 0, as the two calls run one after the other.
  expect([await invoice(), await invoice()]).toEqual([50, 0]);
  const notes = ana.records(NfeSchema).list({ match: { "pessoa.nome": "Rita Prado" } });
  const sold = ana
    .records(PedidoSchema)
    .list({ match: { "pagamentos[*].id": ["fleet1", "fleet2", "fleet3", "fleet4"] } });
  // The note covers more than the invoice: one note has all four sales, also the paid and the
  // merged ones.
  expect([notes.length, sold.length, sold.filter(({ nfeId }) => nfeId !== notes[0]!.id)]).toEqual([1, 4, []]);
  expect(await remove()).toBe("done");
});

it("a cancelled month leaves the rent going on, unless all that follow are meant", async () => {
  const { contas } = await shop.call<{ contas: ContasJson }>(ana, "POST", "/contas", {
    tipo: "pag",
    contas: {
      descricao: "Aluguel da loja",
      valor: 1000,
      vencimento: startOf(today()),
      periodicidade: "ANUAL",
      periodicidadeIndeterminada: true,
    },
  });
  // Only pending titles are read, so cancelled ones do not count as part of the row.
  const row = () => titles(ana).list({ match: { descricao: "Aluguel da loja", situacao: "PENDENTE" } });
  const cancel = (id = "", seguintes = false) =>
    shop.call(ana, "POST", "/contas/cancelar", { id, motivo: "Isento neste vencimento", seguintes });
  await cancel(contas.id);
  const [next, ...more] = row();
  // Cancelling the first made one follower and no more, with a later due date. The dates are
  // compared as text.
  expect([more.length, next!.vencimento! > contas.vencimento!]).toEqual([0, true]);
  await cancel(next!.id);
  const [third] = row();
  // The second one is there again, and ends the row with what follows it.
  keepTitle(ana, { ...titles(ana).get(next!.id!), situacao: "PENDENTE" }, titles(ana).get(next!.id!));
  await cancel(next!.id, true);
  // The third was read before the cancellation, so its place in the row can still be checked.
  // Nothing is pending any more, neither the second nor the third.
  expect([third!.periodicidadeOrdem, row()]).toEqual([3, []]);
  // A title that was paid ahead makes no other one.
  keepTitle(ana, { ...next!, situacao: "PENDENTE" }, titles(ana).get(next!.id!));
  keepTitle(ana, { ...third!, situacao: "PENDENTE" }, titles(ana).get(third!.id!));
  await pay(ana, third!.id, { formaPagamentoId: "cash", valor: 1000 });
  await cancel(next!.id, true);
  // Cancelling all that follow leaves a paid title as it is, and marks its follower as made, so
  // that the row does not start again from it.
  expect(titles(ana).get(third!.id!)).toMatchObject({ situacao: "QUITADO", periodicidadeProximaGerada: true });
});

it("money stands where its debt does in the chart, and a receipt tells all that was paid", async () => {
  // Two payments by different means check that each movement changes its account in the chart, and
  // not just the first.
  const paid = debt(200);
  await pay(ana, paid.id, { formaPagamentoId: "cash", valor: 100 });
  await pay(ana, paid.id, { formaPagamentoId: "pix", valor: 100 });
  const other = debt(50);
  await pay(ana, other.id, { formaPagamentoId: "cash", valor: 50 });
  const account = ana.records(PlanoContaSchema).create({ nome: "Fretes cobrados", tipo: "R" });
  const listContasRequest = { ids: [paid.id] };
  const alteracao = { planoContaId: account.id, planoContaNome: account.nome };
  await shop.call(ana, "POST", "/contas/alteracao-conjunta", { tipo: "rec", listContasRequest, alteracao });
  const moved = ana.records(MovimentoCaixaSchema).list({ match: { source: "TITULO", sourceId: paid.id } });
  expect(moved.map(({ planoContaId }) => planoContaId)).toEqual([account.id, account.id]);
  const people = ana.records(PersonSchema);
  // The titles were made with the old name, so the new one on the receipt has to come from the
  // person's record. It is put back below because other tests look for the old one.
  people.update("rita", { ...people.get("rita"), name: "Rita Prado Lima" });
  const { response } = await shop.call<{ response: ReportResponseJson }>(ana, "POST", "/contas/imprimir-recibo", {
    ids: [paid.id, other.id],
  });
  people.update("rita", { ...people.get("rita"), name: "Rita Prado" });
  // The receipt adds up both payments of the first debt and the other debt: 100 + 100 + 50.
  expect(JSON.stringify(response)).toMatch(/Rita Prado Lima a importância de R\$.250/);
});

it("a receipt for a year tells once what was paid for a letter and with it", async () => {
  const { cartaCredito } = await shop.call<{ cartaCredito: CartaCreditoJson }>(ana, "POST", "/cartas-credito", {
    cartaCredito: { valor: 980, formaPagamentoId: "cash", pessoa: { id: "rita", nome: "Rita Prado" } },
  });
  const month = debt(1000);
  // The month of 1000 is paid with the 980 of the letter and 20 in cash, so in cash he has handed
  // over 980 for the letter and 20 here.
  await pay(ana, month.id, { cartaCreditoId: cartaCredito.id, tipoPagamento: "CARTA CREDITO", valor: 980 });
  await pay(ana, month.id, { formaPagamentoId: "cash", valor: 20 });
  const [price] = titlesOf(ana, "CARTA_CREDITO", cartaCredito.id!);
  const { response } = await shop.call<{ response: ReportResponseJson }>(ana, "POST", "/contas/imprimir-recibo", {
    ids: [price!.id, month.id],
  });
  // Adding the two titles would give 1980, with the 980 counted at the purchase of the letter and
  // again at its use.
  expect(JSON.stringify(response)).toMatch(/a importância de R\$.1\.000,00/);
});

it("a letter whose price or goods went back buys nothing when it is restored", async () => {
  const { cartaCredito } = await shop.call<{ cartaCredito: CartaCreditoJson }>(ana, "POST", "/cartas-credito", {
    cartaCredito: { valor: 100, formaPagamentoId: "cash", pessoa: { id: "rita", nome: "Rita Prado" } },
  });
  const letters = ana.records(CartaCreditoSchema);
  const returned = issueLetter(ana, { valor: 30, pessoa: { id: "rita" }, origem: "DEVOLUCAO", origemId: "d1" });
  for (const { id } of [cartaCredito, returned]) await shop.call(ana, "DELETE", `/cartas-credito/${id}`, {});
  // This letter came from a return and is cancelled while it is already deleted. Restoring it must
  // not bring its 30 back, nor the 100 of the other, whose price went back.
  cancelLetter(ana, returned.id!);
  expect([cartaCredito, returned].map(({ id }) => letters.restore(id!).saldo ?? 0)).toEqual([0, 0]);
});

it("who is reminded of a debt reads what credit he has for it", async () => {
  // A customer of his own is needed, as the first one has letters from other tests that would
  // change the credit named here.
  const other = ana.records(PersonSchema).create({ name: "Igor Sales" });
  const letter = issueLetter(ana, { pessoa: { id: other.id, nome: other.name }, valor: 300 });
  const customer = { pessoaId: other.id, pessoaNome: other.name };
  const order = {
    tipo: "TIPO_CONTRACT",
    pessoa: { id: other.id },
    servicos: [{ servicoNome: "Aulas", valorUnitario: 90 }],
  };
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: order });
  const ask = (path: string, id?: string) =>
    shop.call(ana, "POST", `/${path}/send-payment-link`, { ids: [id], channel: "email", email: "igor@x.example" });
  await ask("contas", debt(240, customer).id);
  await ask("pedidos", pedido.id);
  // The letter is cancelled between the second and the third message, so the last one must not
  // mention any credit.
  cancelLetter(ana, letter.id!);
  await ask("contas", debt(70, customer).id);
  // The pattern takes the first amount of each mail with the words in brackets after it, if there
  // are some. Sorting goes by text, which puts 240 before 70 and 90.
  const amounts = mailsTo(shop.store, "igor@x.example").map(({ text }) => /R\$.\d+,00( \(.*\))?/.exec(text)![0]);
  const credit = "(você tem R$ 300,00 em carta de crédito)";
  expect(amounts.toSorted()).toEqual([`R$ 240,00 ${credit}`, "R$ 70,00", `R$ 90,00 ${credit}`]);
});
