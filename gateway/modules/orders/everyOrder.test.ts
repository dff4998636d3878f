/** Whatever people do to sales on credit, and in whatever order: in the end the books tell of the money that came in. */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { DreJson } from "#schema/financial/financial_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { round, sum, toCents } from "../../../src/core/money/money.ts";
import { earningFaults, moneyFaults } from "../../checkMoney.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { earnings } from "../cash/earnings.ts";
import { openBooks } from "../cash/shared/standardChart.ts";
import { isReturn } from "../titles/shared/debt.ts";
import { bookPayment, cancelPayment } from "../titles/shared/titles.ts";
import { orders } from "./shared/orders.ts";

/**
 * Each name is a company with books of its own and, by its place here, a seed: norte rolls with 1,
 * sul with 2, leste with 3.
 */
const companies = ["norte", "sul", "leste"];
let shop: TestCompanies;
beforeAll(async () => {
  shop = await makeWholeCompanies(companies.map((id) => ({ id, name: id })));
});
afterEach(() => void vi.useRealTimers());
afterAll(() => shop.close());

/** The same numbers in each run. */
function dice(seed: number): (sides: number) => number {
  let last = seed;
  return (sides) => {
    // The state stays below 2^31. The product can pass 2^53 and is then rounded, but alike in each
    // run, so the sequence still repeats. Seed 1 gives 1,103,527,590, about 0.514 of the modulus,
    // and so a 2 on a roll of 4 sides.
    last = (last * 1_103_515_245 + 12_345) % 2_147_483_648;
    return Math.floor((last / 2_147_483_648) * sides);
  };
}

/**
 * Builds the steps that the test draws from. They look up their records when they run, not when
 * the list is made, so they meet the books as earlier steps have left them. Chance comes from roll
 * alone, which is why a seed repeats a whole run.
 */
function actions(context: Context, roll: (sides: number) => number): (() => unknown)[] {
  const titles = context.records(ContasSchema);
  const pick = <T>(list: readonly T[]): T => {
    // With nothing to pick from, the step counts as refused and the test's loop goes on; an
    // undefined record would raise a TypeError and end the run.
    if (!list.length) throw new Refusal(404, "NONE", "There is none yet.");
    return list[roll(list.length)]!;
  };
  const post = <T>(path: string, body: object, verb = "POST") => shop.call<T>(context, verb, path, body);
  const open = () => pick(titles.list({ match: { situacao: "PENDENTE" } }));
  // Pending titles without those of credit cards. Steps that change, merge, cancel or delete a
  // title draw from here, while open also yields card titles.
  const own = () =>
    pick(
      titles
        .list({ match: { situacao: "PENDENTE" } })
        .filter(({ tipoPagamento }) => tipoPagamento !== "CARTAO CREDITO"),
    );
  const pessoa = { id: "rita", nome: "Rita Prado" };
  const sell = async () => {
    // Up to 2.99 off and up to 4.99 on top, so that totals end in odd cents and splitting them
    // into instalments has something to round.
    const extra = { descontoValor: roll(300) / 100, acrescimoValor: roll(500) / 100, valorFrete: pick([0, 12.9]) };
    const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
      pedido: { tipo: "ped", pessoa, produtos: [{ produtoId: "vaso", quantidade: 1 + roll(4) }], ...extra },
    });
    // Often a part is paid at once, or with what came back earlier.
    const [letter] = context.records(CartaCreditoSchema).list({ match: { situacao: "ABERTA" } });
    // Without an open letter the last choice comes to 0, like the first one, and is filtered out
    // before posting.
    const first = pick([
      { valorPago: 0 },
      { formaPagamentoId: "cash", valorPago: 10 },
      { formaPagamentoId: "card", valorPago: 20.55 },
      { formaPagamentoId: "letter", cartaCreditoId: letter?.id, valorPago: Math.min(30, letter?.saldo ?? 0) },
    ]);
    // A vase costs 48.9 and at most 2.99 comes off, so even after a first part of 30 there is a
    // rest to pay.
    const rest = {
      formaPagamentoId: pick(["credit", "credit", "boleto", "card", "cash"]),
      valorPago: round(pedido.valorTotal! - first.valorPago),
      numeroParcelas: 1 + roll(3),
    };
    await post(`/pedidos/${pedido.id}/payments`, { payments: [first, rest].filter(({ valorPago }) => valorPago) });
  };
  // Puts the due date fifty days back, so that titles of the "credit" method, which carries juros
  // and multa, can be paid long overdue.
  const late = ({ id = "", ...title }: ContasJson) =>
    titles.update(id, { ...title, vencimento: new Date(Date.now() - 50 * 86_400_000).toISOString() });
  // sell stands here twice, which makes it 2 of 17 entries: the other steps need sales and titles
  // to work on.
  return [
    sell,
    sell,
    () => bookPayment(context, open().id!, { formaPagamentoId: "cash" }),
    () => {
      // Pays between one and nine tenths of what is open: of 48.90, a roll of 2 pays three tenths,
      // 14.67. The title stays partly open for later steps.
      const { id = "", valorAberto = 0, tipoPagamento } = open();
      bookPayment(context, id, {
        formaPagamentoId: tipoPagamento === "CARTAO CREDITO" ? "cash" : pick(["cash", "card"]),
        valor: round((valorAberto * (1 + roll(9))) / 10),
      });
    },
    () => bookPayment(context, own().id!, { formaPagamentoId: "card" }),
    () => late(open()),
    () => {
      // Returns are booked among a title's payments too, but this step leaves them alone; the step
      // that cancels a whole return is further down.
      const paymentsOf = ({ pagamentos = [] }: ContasJson) => pagamentos.filter((payment) => !isReturn(payment));
      const title = pick(titles.list().filter((one) => paymentsOf(one).length));
      cancelPayment(context, title.id!, pick(paymentsOf(title)).id!, "Engano");
    },
    () => {
      const { id, valor = 0 } = own();
      return post(
        `/contas/${id}`,
        { id, contas: { valor: round(valor - roll(500) / 100) }, updateMask: { paths: ["valor"] } },
        "PUT",
      );
    },
    () => post("/contas/cancelar", { id: own().id, motivo: "Cliente não vai pagar mais" }),
    () => post("/contas/mescla", { ids: [own().id, own().id] }),
    () =>
      post("/contas/mescla", {
        ids: [own().id, own().id],
        parcelas: 1 + roll(3),
        vencimento: new Date().toISOString(),
        valor: pick([0, 0, 55.5]),
      }),
    () => post(`/contas/${own().id}`, {}, "DELETE"),
    () => post(`/contas/${own().id}/boleto`, { formaPagamentoId: "boleto" }),
    () => post(`/pedidos/${pick(orders(context).list()).id}/cancel`, { reason: "Desistência" }),
    async () => {
      // Sends back one piece of the first product, as a letter or as money. An order that allows
      // no return is expected to answer with a Refusal.
      const { id: pedidoId, produtos } = pick(orders(context).list());
      const { devolucao } = await post<{ devolucao: { id: string } }>("/devolucao/gera-from-pedido", {
        pedidoId,
        itens: [{ vendaItemId: produtos![0]!.id, quantidade: 1 }],
      });
      await post(
        `/devolucao/${devolucao.id}/finaliza`,
        pick([{ gerarCartaCredito: true }, { devolverDinheiro: true }]),
      );
      // roll(4) is 0 once in four times on average, so some finished returns are undone again.
      if (!roll(4)) await post(`/devolucao/${devolucao.id}/cancela`, { motivo: "Engano" });
    },
    () => post("/cartas-credito", { cartaCredito: { pessoa, valor: 30, formaPagamentoId: "cash" } }),
    () => {
      const { id: cartaCreditoId, saldo = 0 } = pick(
        context.records(CartaCreditoSchema).list({ match: { situacao: "ABERTA" } }),
      );
      const { id = "", divida = 0 } = open();
      // Capped by what the letter still holds and by what is owed, so neither is overdrawn: a
      // letter of 30 pays 12 on a debt of 12 and keeps 18.
      bookPayment(context, id, { formaPagamentoId: "letter", cartaCreditoId, valor: Math.min(saldo, divida) });
    },
  ];
}

const MONTHS = ["2027-01", "2027-02", "2027-03"];

/** What the statement says by accrual of the months before this one. */
function pastMonths(context: Context, month: string): string {
  // In the first month nothing is left to compare and the result is "[]"; in the third, January
  // and February are.
  const sums = MONTHS.filter((one) => one < month).map((one) => {
    const start = new Date(`${one}-01T00:00:00-03:00`);
    // The last millisecond before the next month begins. The last of MONTHS has no next one, but
    // the filter above keeps it from getting here.
    const end = new Date(Date.parse(`${MONTHS[MONTHS.indexOf(one) + 1]}-01T00:00:00-03:00`) - 1);
    const accounts = Map.groupBy(
      earnings(context, { start, end, isCash: false, currency: "BRL" }),
      ({ accountId }) => accountId,
    );
    return [...accounts].map(([account, own]) => [account, own.reduce((cents, { amount }) => cents + amount, 0)]);
  });
  // Accounts that add up to zero are dropped and the rest sorted, so entries that cancel each
  // other within a month, or come in another order, do not count as a change.
  return JSON.stringify(sums.map((month) => month.filter(([, cents]) => cents).sort()));
}

it.each(companies)(
  "what was earned is what came in or is owed, and past months stay as they were read (%s)",
  async (id) => {
    const context = shop.as(`${id}.admin`);
    openBooks(context);
    const methods = context.records(PaymentMethodSchema);
    methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
    methods.create(
      { nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true, juros: 1, multa: 2 },
      "credit",
    );
    methods.create({ nome: "Boleto", tipoPagamento: "BOLETO", lancarContasReceber: true }, "boleto");
    methods.create({ nome: "Cartão", tipoPagamento: "CARTAO CREDITO", lancarContasReceber: true, taxaAdm: 3 }, "card");
    methods.create({ nome: "Carta de crédito", tipoPagamento: "CARTA CREDITO" }, "letter");
    context.records(ProdutoSchema).create({ nome: "Vaso", un: "UN", valorUnitario: 48.9, situacao: "ATIVO" }, "vaso");
    context.records(PersonSchema).create({ name: "Rita Prado" }, "rita");

    const roll = dice(companies.indexOf(id) + 1);
    const all = actions(context, roll);
    for (const month of MONTHS) {
      // Only Date is faked; real timers keep running, so awaited calls that depend on them can
      // still finish.
      vi.useFakeTimers({ toFake: ["Date"], now: new Date(`${month}-10T10:00:00-03:00`) });
      // Read once the clock stands in the new month and before its first step, so it holds the
      // closed months as they must remain.
      const past = pastMonths(context, month);
      for (let step = 0; step < 50; step++) {
        // Fifty steps of six hours take 12.5 days, from the 10th at 10:00 to the 22nd at 22:00, so
        // they stay within their month.
        vi.setSystemTime(Date.now() + 6 * 3_600_000);
        const action = all[roll(all.length)]!;
        try {
          await action();
        } catch (error) {
          // A refusal is a fair answer to a step that does not fit the books, which still have to
          // be right afterwards. Other errors fail the test.
          if (!(error instanceof Refusal)) throw error;
        }
        // Checked after each step, refused ones included, so that a failure points to the step
        // that caused it; the message prints that step's source.
        expect([earningFaults(context), pastMonths(context, month)], `${month}, step ${step}: ${action}`).toEqual([
          [],
          past,
        ]);
      }
    }
    // What is still pending is paid in cash, so that nothing stays owed and the two ways of
    // counting can be compared with the money in the till.
    for (const title of context.records(ContasSchema).list({ match: { situacao: "PENDENTE" } }))
      bookPayment(context, title.id!, { formaPagamentoId: "cash" });

    const moved = (isMeant: (movement: MovimentoCaixaJson) => boolean) =>
      sum(
        context
          .records(MovimentoCaixaSchema)
          .list()
          .filter(isMeant)
          .map(({ valor }) => valor),
      );
    const result = async (regime: string) => {
      const conditions = [
        { fieldName: "periodo", operator: "GTE", value: "2020-01-01" },
        { fieldName: "periodo", operator: "LTE", value: "2100-01-01" },
        { fieldName: "regime", value: regime },
      ];
      return (
        await shop.call<{ dre: DreJson }>(context, "POST", "/financial/report", {
          reportType: "REPORT_TYPE_DRE",
          filter: { conditions },
        })
      ).dre.result;
    };
    const cash = moved(({ tipoPagamento }) => tipoPagamento === "DINHEIRO");
    // Without any cash taken, the comparison below could hold as 0 = 0 and prove nothing.
    expect(toCents(cash)).toBeGreaterThan(0);
    // What letters hold is the customers' money, unless it was given away.
    const held = sum(
      context
        .records(CartaCreditoSchema)
        .list()
        .map(({ saldo }) => saldo),
    );
    // If 1,000 came in and letters still hold 30, accrual must say 970 and the cash view 1,000.
    // Movements that are not in cash must cancel out to 0.
    expect([
      await result("COMPETENCIA"),
      await result("CAIXA"),
      moved(({ tipoPagamento }) => tipoPagamento !== "DINHEIRO"),
    ]).toEqual([round(cash - held), cash, 0]);
    expect(moneyFaults(context)).toEqual([]);
  },
);
