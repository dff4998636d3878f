/*
 * Plays whole sales and returns through the gateway's routes and compares what the customer gets
 * back, what he still owes and what the notes, accounts and reports say. A scenario sells one
 * product line, takes pieces of it back and often cancels the return again, reading the records
 * between the steps. The shop is opened once and shared by all tests, so payment methods and
 * titles stay from one to the next; scenarios therefore look up their own sales, or measure
 * differences. Many end by asking for faults in the books, which would also show what an earlier
 * test had left behind.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { ConvenioJson, ExtratoResponseJson, FaturaResponseJson } from "#schema/convenio/convenio_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import type {
  CancelaDevolucaoResponseJson,
  DevolucaoJson,
  FinalizaDevolucaoResponseJson,
  ReembolsoResponseJson,
} from "#schema/devolucao/devolucao_pb.js";
import { FechamentoCaixaSchema } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { sum } from "../../../src/core/money/money.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { newId } from "../../core/records.ts";
import { outcome } from "../../core/testCompanies.ts";
import { ana, ask, closeShop, newProduct, openShop, order, rita } from "../logistics/testGoods.ts";
import { findMovement } from "../cash/shared/movements.ts";
import { testBank } from "../cash/testBank.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { notes } from "../nfe/shared/notes.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { issueLetter } from "../titles/shared/creditLetters.ts";
import { creditCashback } from "../titles/shared/cashback.ts";
import { settled } from "../titles/shared/debt.ts";
import { withSuccessors } from "../titles/shared/successors.ts";
import { readSource } from "../reports/shared/sources.ts";
import { returns, takenBack } from "./shared/returns.ts";
import { bookPayment, keepTitle, titles, titlesOf } from "../titles/shared/titles.ts";

beforeAll(async () => {
  await openShop();
  // The second argument of `create` is the id, which lets the scenarios name a method by a plain
  // word. "cash" is used as well but not made here, so it has to exist once the shop is open.
  const methods = ana.records(PaymentMethodSchema);
  // Three instalments, due after 30, 60 and 90 days. A payment that asks for fewer uses only some
  // of them; 441.00 in three makes 147.00 each.
  const parcelas = [30, 60, 90].map((dias, index) => ({ id: String(index), numeroParcela: index + 1, dias }));
  const owed = { lancarContasReceber: true, parcelas };
  methods.create({ nome: "Crediário", tipoPagamento: "CREDIARIO", ...owed, multa: 2, juros: 1 }, "credit");
  methods.create({ nome: "Pix", tipoPagamento: "PIX", integration: { gatewayPix: { chavePix: rita.cpfCnpj } } }, "pix");
  // This method moves no cash account, which is what the test of debts settled without money
  // relies on.
  methods.create({ nome: "Acerto de contas", tipoPagamento: "OUTROS", naoMovimentaCaixa: true }, "settled");
  methods.create({ nome: "Carta", tipoPagamento: "CARTA CREDITO" }, "letter");
  methods.create({ nome: "Cashback", tipoPagamento: "CARTEIRA DIGITAL", usarCarteiraCashback: true }, "wallet");
  // The fee of 3 percent is taken off the title at once, so a sale of 300.00 is owed by the card
  // company as 291.00.
  methods.create(
    { nome: "Crédito", tipoPagamento: "CARTAO CREDITO", ...owed, taxaAdm: 3, adquirenteNome: "Rede" },
    "card",
  );
  methods.create({ nome: "Vale-refeição", tipoPagamento: "VALE REFEICAO", ...owed }, "meal");
  // A pack for 44.10 whose note adds 3.175 of withheld ICMS.
  const icmsPorRegime = { SIMPLES: { cst: "202" } };
  // How the 3.175 comes about: 44.10 with the margin of 40 percent is 61.74, of which 18 percent
  // is 11.1132; less the 18 percent of 44.10 itself, 7.938, leaves 3.1752 for each piece.
  const icmsPorUf = { MG: { aliquota: 18, stAliquota: 18 } };
  ana
    .records(TributacaoSchema)
    .create({ nome: "Substituído", cfopSaida: "5405", icmsPorRegime, icmsPorUf, icmsStMargemValorAdicional: 40 }, "st");
});
afterAll(closeShop);

/**
 * How a return is settled. `back` turns each of the three words into one flag of the request that
 * finalises it; the empty one sets none of them.
 */
type Refund = "letter" | "cash" | "asPaid" | "";

/**
 * What `sell` takes besides the fields of a sale. These two are removed before the rest goes into
 * the request, so any other field given here overrides the defaults of the sale.
 */
interface Sold extends PedidoJson {
  payments?: object[];
  taxation?: string;
}

/** A sale of some pieces of one product, to a customer of its own unless it names one. */
async function sell(
  quantidade: number,
  valorUnitario: number,
  { payments = [], taxation: tributacaoId = "plain", ...more }: Sold = {},
): Promise<string> {
  // She sells on what she buys, so substituted taxes are hers.
  const person = { name: rita.nome, cpfCnpj: rita.cpfCnpj, resale: true };
  // A new person for each call keeps debts, letters and cashback of one scenario away from the
  // next. Sales that shall share a customer pass the `pessoa` of the first one.
  const pessoa = { ...rita, id: ana.records(PersonSchema).create(person).id };
  // The line is called "l" because `back` returns pieces of that line. A scenario that brings its
  // own products must give this id to the one that is to come back.
  const produtos = [{ id: "l", produtoId: newProduct(0, { valorUnitario, tributacaoId }), quantidade }];
  const { pedido } = await ask("POST", "/pedidos", { pedido: { tipo: "ped", pessoa, produtos, ...more } });
  // Without payments the sale stays open and owes its total, which lets a scenario issue the note
  // first and pay the taxes it adds as well.
  if (payments.length) await pay(pedido.id!, ...payments);
  return pedido.id!;
}
/**
 * Each payment gets a new id unless it brings one, since its own fields are spread last.
 */
const pay = (id: string, ...payments: object[]) =>
  ask("POST", `/pedidos/${id}/payments`, { payments: payments.map((one) => ({ id: newId(), ...one })) });
const credit = (valorPago: number, numeroParcelas = 1) => ({ formaPagamentoId: "credit", valorPago, numeroParcelas });
const cash = (valorPago: number) => ({ formaPagamentoId: "cash", valorPago });
const pix = (valorPago: number) => ({ formaPagamentoId: "pix", valorPago });

/** Takes pieces back, and answers what the customer has got: off his debt or not, as a letter, in money. */
async function back(pedidoId: string, quantidade: number, how: Refund = "letter") {
  // A return takes two requests: the first makes a draft from the sale, the second finalises it
  // with the way of settling. Tests that only want the notices shown beforehand stop after the
  // first and ask for the refund instead.
  const itens = [{ vendaItemId: "l", quantidade }];
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId,
    itens,
  });
  const answer = await ask<FinalizaDevolucaoResponseJson>("POST", `/devolucao/${devolucao.id}/finaliza`, {
    gerarCartaCredito: how === "letter",
    devolverDinheiro: how === "cash",
    devolverComoPagou: how === "asPaid",
  });
  const { id = "", cartaCreditoId = "", valorDinheiro = 0 } = answer.devolucao!;
  // Without a letter the id is empty and nothing is found, so the amount is 0. What came off the
  // customer's debt is not in the answer; scenarios read that with `owed`.
  const letter = ana.records(CartaCreditoSchema).find(cartaCreditoId)?.valor ?? 0;
  return { id, letter, money: valorDinheiro, avisos: answer.avisos ?? [] };
}
const cancel = (id: string) =>
  ask<CancelaDevolucaoResponseJson>("POST", `/devolucao/${id}/cancela`, { motivo: "Engano" });

/** The customer's open titles, in the order in which they are due. */
const openTitles = (id: string): ContasJson[] =>
  withSuccessors(ana, [...debtsOfSale(ana, order(id)), ...titlesOf(ana, "NFE", id)])
    .filter(({ situacao }) => situacao === "PENDENTE")
    .toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!));
/**
 * Open amounts, the earliest due first, and an empty list once nothing is pending. Successors are
 * followed, so after a join either sale shows the joined title: debts of 300 and 400 read as [700]
 * for both.
 */
const owed = (id: string) => openTitles(id).map(({ valorAberto }) => valorAberto);

/** The sale has a note that was authorised last week, and can't be cancelled any more. */
async function noteLastWeek(id: string): Promise<void> {
  // The note has to be issued through the route first, since only its date of authorisation is
  // then moved back, by seven days of 86,400,000 milliseconds, directly in the record.
  await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe" });
  const notes = ana.records(NfeSchema);
  const note = notes.get(order(id).nfeId!);
  notes.update(note.id!, { ...note, dataHoraAutorizacao: new Date(Date.now() - 7 * 86_400_000).toISOString() });
}
/**
 * Cancels the payment that was added last; a sale without payments would fail here.
 */
const cancelPayment = (id: string) =>
  ask("POST", `/pedidos/${id}/payments/${order(id).pagamentos!.at(-1)!.id}/cancel`, { reason: "Desistiu" });
/**
 * A missing debt reads as 0, so a closed sale compares as ["FECHADO", 0].
 */
const state = (id: string) => [order(id).situacao, order(id).divida ?? 0];

/** Sells on account of a monthly customer; `close` makes his invoice. */
async function onAccount() {
  // The first sale creates the customer, the agreement is then made for him, and the second sale
  // names him again. Both are paid only after the agreement exists, with its own payment method,
  // so 589.90 and 1002.83 land on one account of 1592.73.
  const first = await sell(1, 589.9);
  const { pessoa } = order(first);
  const formaPagamentoId = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Convênio", tipoPagamento: "CREDIARIO", lancarContasReceber: true }).id!;
  const agreement: ConvenioJson = { pessoaId: pessoa!.id, pessoaNome: pessoa!.nome, ativo: true, formaPagamentoId };
  const { id } = ana.records(ConvenioSchema).create({ ...agreement, fechamento: 3, diaFechamento: 25 });
  const other = await sell(1, 1002.83, { pessoa });
  for (const sale of [first, other]) await pay(sale, { formaPagamentoId, valorPago: order(sale).valorTotal });
  // Closing is left to the scenario, since returns before and after it take different ways. It
  // answers the id of the title that the invoice has made.
  const close = async () => (await ask<FaturaResponseJson>("POST", `/convenios-frota/${id}/fatura`)).contaId!;
  const invoice = (title: string) => titles(ana).get(title).valorAberto;
  return { first, close, invoice };
}
/**
 * Merges all open titles of the sales into one. The id is read again through the first sale, whose
 * titles lead on to their successor, so the sales must have something open.
 */
const join = async (...ids: string[]) => {
  const all = ids.flatMap(openTitles).map(({ id }) => id);
  await ask("POST", "/contas/mescla", { ids: all });
  return openTitles(ids[0]!)[0]!.id!;
};

// Each row holds the end of the test's name, the scenario and what it must answer. The scenarios
// collect their figures on the way and return them together, so one comparison covers all the
// steps.
it.each<[string, () => Promise<unknown>, unknown]>([
  [
    "comes off the account of a monthly customer before it is closed",
    async () => {
      // Goods that come back before closing are simply not invoiced: 1592.73 less 589.90 leaves
      // 1002.83, and no letter is given for what was never paid.
      const { first, close, invoice } = await onAccount();
      const { letter } = await back(first, 1);
      return [letter, invoice(await close())];
    },
    [0, 1002.83],
  ],
  [
    "comes off the invoice afterwards, and returns to it",
    async () => {
      // After closing the invoice itself is lowered, from 1592.73 to 1002.83, and cancelling the
      // return puts the 589.90 back on it.
      const { first, close, invoice } = await onAccount();
      const title = await close();
      const { id } = await back(first, 1);
      const lowered = invoice(title);
      await cancel(id);
      return [lowered, invoice(title)];
    },
    [1002.83, 1592.73],
  ],
  [
    "is the customer's once the invoice is paid",
    async () => {
      // Once the invoice is paid there is no debt left to lower, so the full 589.90 becomes a
      // letter.
      const { first, close } = await onAccount();
      bookPayment(ana, await close(), { formaPagamentoId: "cash" });
      return (await back(first, 1)).letter;
    },
    589.9,
  ],
  [
    "comes off the next instalments, and goes back the same way",
    async () => {
      // Three instalments of 147.00, the first of them paid. Five pieces are worth 220.50, which
      // clears one open instalment and leaves 73.50 of the other. The next five take those 73.50,
      // and the remaining 147.00, just what was paid, becomes a letter.
      const id = await sell(10, 44.1, { payments: [credit(441, 3)] });
      bookPayment(ana, openTitles(id)[0]!.id!, { formaPagamentoId: "cash" });
      const first = await back(id, 5);
      const afterFirst = owed(id);
      const second = await back(id, 5);
      const afterSecond = owed(id);
      // The returns are undone last first, so each step must bring back exactly the state that was
      // read before it: first 73.50, then twice 147.00.
      await cancel(second.id);
      const again = owed(id);
      await cancel(first.id);
      return [first.letter, afterFirst, second.letter, afterSecond, again, owed(id)];
    },
    [0, [73.5], 147, [], [73.5], [147, 147]],
  ],
  [
    "is paid out as far as it was paid",
    async () => {
      // Debt goes first: of the 70.00 that come back, 60.00 clear the title and 10.00 are paid
      // out. The last three pieces find no debt, so their 30.00 are money, and both payouts add up
      // to the 40.00 paid in cash.
      const id = await sell(10, 10, { payments: [credit(60), cash(40)] });
      const first = await back(id, 7, "cash");
      return [first.money, owed(id), (await back(id, 3, "cash")).money];
    },
    [10, [], 30],
  ],
  [
    "leaves the interest that has run, and none without a debt",
    async () => {
      const id = await sell(2, 100, { payments: [credit(200)] });
      const [title] = openTitles(id);
      // Thirty days late, the 200.00 bear a fine of 2 percent and interest of 1 percent for the
      // month: 4.00 and 2.00, hence 206.
      titles(ana).update(title!.id!, { ...title, vencimento: new Date(Date.now() - 30 * 86_400_000).toISOString() });
      const debt = () => settled(titles(ana).get(title!.id!)).divida;
      const late = debt();
      // Half the goods take 100.00 off the debt but leave the 6.00 that have run up, so 106 is
      // due. When the rest comes back there is no debt to carry them, and they go too.
      await back(id, 1);
      const half = debt();
      await back(id, 1);
      return [late, half, debt()];
    },
    [206, 106, 0],
  ],
  [
    "comes off all that is open of a joined debt",
    async () => {
      const first = await sell(1, 600, { payments: [credit(600)] });
      const second = await sell(1, 400, { pessoa: order(first).pessoa, payments: [credit(400)] });
      const joined = await join(first, second);
      // Of the joined 1000.00 there are 500.00 left open. The first sale's 600.00 take all of
      // that, whichever sale it stems from, and give a letter of 100.00; for the second nothing is
      // open, so its 400.00 are a letter in full.
      bookPayment(ana, joined, { formaPagamentoId: "cash", valor: 500 });
      const letters = [(await back(first, 1)).letter, owed(first), (await back(second, 1)).letter];
      return letters;
    },
    [100, [], 400],
  ],
  [
    "goes back into the title that bears the debt by now",
    async () => {
      const first = await sell(2, 300, { payments: [credit(600)] });
      const second = await sell(1, 400, { pessoa: order(first).pessoa, payments: [credit(400)] });
      const { id } = await back(first, 1);
      const before = [...owed(first), ...owed(second)];
      // The return came before the join, so the title that it had lowered has been replaced by
      // now. Cancelling must raise the joined title from 700.00 to 1000.00, which the second sale
      // shows as well.
      await join(first, second);
      const joined = owed(first);
      await cancel(id);
      return [before, joined, owed(second)];
    },
    [[300, 400], [700], [1000]],
  ],
  [
    "is owed no more where the money had gone back before",
    async () => {
      const id = await sell(1, 566.2, { payments: [pix(566.2)] });
      // The note is authorised before the payment is cancelled, so the sale is open again with a
      // note that stands.
      await noteLastWeek(id);
      await cancelPayment(id);
      const open = state(id);
      // The customer has had his 566.20 back with the cancelled payment. The return therefore only
      // wipes out the debt and closes the sale; a letter here would pay him twice. Cancelling the
      // return opens the sale again.
      const made = await back(id, 1);
      const closed = state(id);
      await cancel(made.id);
      return [open, made.letter, closed, state(id)];
    },
    [["PENDENTE", 566.2], 0, ["FECHADO", 0], ["PENDENTE", 566.2]],
  ],
  [
    "lowers an open sale, which then closes with less money",
    async () => {
      const id = await sell(5, 100, { payments: [cash(500)] });
      await noteLastWeek(id);
      await cancelPayment(id);
      const open = state(id);
      // Two of five pieces lower the open debt from 500 to 300, with no money involved, as none is
      // held at this moment.
      await back(id, 2);
      const lowered = state(id);
      // A copy is a sale of its own.
      const copy = await ask("POST", `/pedidos/${id}/clone`, { id });
      // The copy must owe all five pieces, since the return belongs to the first sale alone.
      expect(copy.pedido.divida).toBe(500);
      // Panels count it as sold and as returned on the day on which it is closed.
      const counted = () =>
        [...takenBack(ana, "2000-01-01T00:00:00Z", "2100-01-01T00:00:00Z")]
          .filter(({ sale }) => sale?.id === id)
          .map(({ cents, at }) => [cents, at === order(id).dataHoraFechamento]);
      // While the sale is open the return is not counted at all. Paying the 300 closes it, and
      // only then 200.00 appear, in cents and with the very time of closing. This has to be read
      // before the payment, or the empty state would go unchecked.
      const before = counted();
      await pay(id, cash(300));
      return [open, lowered, before, state(id), counted(), (await back(id, 1, "cash")).money];
    },
    [["PENDENTE", 500], ["PENDENTE", 300], [], ["FECHADO", 0], [[200_00, true]], 100],
  ],
  [
    "gives letters and cashback back as a letter",
    async () => {
      const id = await sell(4, 10);
      const { id: customer } = order(id).pessoa!;
      // Cashback is credited in cents, 10_00 for 10.00, while the letter below takes its value in
      // whole currency units.
      creditCashback(ana, { personId: customer! }, { originId: newId(), amount: 10_00 });
      const { id: cartaCreditoId } = issueLetter(ana, { pessoa: { id: customer }, valor: 12 });
      await pay(id, { formaPagamentoId: "letter", cartaCreditoId, valorPago: 12 });
      await pay(id, { formaPagamentoId: "wallet", valorPago: 10 });
      await pay(id, cash(18));
      // The 40.00 were paid with a letter of 12, cashback of 10 and 18 in cash. The first piece
      // gives 10 in cash; the next two are worth 20, of which only 8 are left in cash, so the
      // other 12 become a letter. Vouchers thus never turn into money, though cash was asked for.
      const [first, second] = [await back(id, 1, "cash"), await back(id, 2, "cash")];
      return [first.money, first.letter, second.money, second.letter];
    },
    [10, 0, 8, 12],
  ],
  [
    "goes back by Pix first, then in cash",
    async () => {
      // Each call makes a sale of its own, so both ways of refunding start from 30.00 in cash and
      // 70.00 by Pix.
      const sold = () => sell(10, 10, { payments: [cash(30), pix(70)] });
      const byKind = (id: string) =>
        ["PIX", "DINHEIRO"].map((tipoPagamento) =>
          ana.records(MovimentoCaixaSchema).sum("valor", { match: { sourceId: id, tipoPagamento } }),
        );
      // Of the 80.00, the way of payment gives up to 70.00 back by Pix and the missing 10.00 in
      // cash. Asked for in cash, all 80.00 leave the drawer, more than was paid into it. The sums
      // are negative as they are outgoing movements.
      const asPaid = await back(await sold(), 8, "asPaid");
      const inCash = await back(await sold(), 8, "cash");
      return [byKind(asPaid.id), asPaid.avisos, byKind(inCash.id)];
    },
    [
      [-70, -10],
      ["Devolva R$ 70,00 por Pix.", "Em dinheiro, entregue R$ 10,00."],
      [0, -80],
    ],
  ],
  [
    "goes back to the card whose company owes less now",
    async () => {
      const halves = ["card", "meal"].map((formaPagamentoId) => ({ id: newId(), formaPagamentoId, valorPago: 50 }));
      const { avisos } = await back(await sell(10, 10, { payments: halves }), 10, "asPaid");
      // Only what follows the words on the card machine is compared, and sorted, so the order of
      // the two notices is left open.
      return avisos.map((text) => text.split("na maquininha")[1]).toSorted();
    },
    [": Crédito.", ": Vale-refeição."],
  ],
  [
    "takes the taxes of its note along",
    async () => {
      // Two pieces cost 88.20 and their taxes 6.3504, so 94.55 is owed. The first return takes
      // 47.28 off and leaves 47.27; the second must take exactly that, or a cent of debt would
      // remain.
      const id = await sell(2, 44.1, { taxation: "st", payments: [credit(88.2)] });
      await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe" });
      const steps = [sum(owed(id))];
      for (const _ of [1, 2]) {
        await back(id, 1);
        steps.push(sum(owed(id)));
      }
      return steps;
    },
    [94.55, 47.27, 0],
  ],
  [
    "has notes that bear what it gives back, to the cent",
    async () => {
      // Here 132.30 plus 9.53 of tax make 141.83, which can't be split evenly by three. The notes
      // of the returns bear 47.28, 47.28 and 47.27, so the last one takes up the rounding and
      // nothing stays owed.
      const id = await sell(3, 44.1, { taxation: "st", payments: [credit(132.3)] });
      await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe" });
      const totals = [];
      for (const _ of [1, 2, 3]) {
        const { id: devolucaoId } = await back(id, 1);
        await ask("POST", `/devolucao/${devolucaoId}/nfe`);
        totals.push(ana.records(NfeSchema).get(returns(ana).get(devolucaoId).nfeId!).total);
      }
      return [...totals, owed(id)];
    },
    [47.28, 47.28, 47.27, []],
  ],
  [
    "after its note was cancelled has no taxes, and the next note asks for none of it",
    async () => {
      const id = await sell(7, 33.33, { taxation: "st" });
      await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe" });
      // The debt is read after the note was issued, so the customer pays the added taxes too. That
      // is why the second return can give taxes back without a further payment.
      await pay(id, cash(order(id).divida!));
      await ask("POST", `/nfe/${order(id).nfeId}/cancelar`, { motivoCancelamento: "Endereço errado na nota" });
      // With its note cancelled, two pieces come back at the bare price, 2 times 33.33. The next
      // note covers the five that are left and adds 12.00, so two more bring 66.66 plus 4.80,
      // which is 71.46.
      const without = await back(id, 2, "cash");
      await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe" });
      const taxed = await back(id, 2, "cash");
      return [without.money, taxed.money, owed(id)];
    },
    [66.66, 71.46, []],
  ],
  [
    "has a note that bears the service fee too",
    async () => {
      // The fee of 10 percent makes 110.00 of two pieces at 50.00. One piece comes back with its
      // half of the fee, so both the money and the note are 55.00.
      const id = await sell(2, 50, { payments: [cash(110)], acrescimoPercentual: 10, acrescimoValor: 10 });
      await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe" });
      const { id: devolucaoId, money } = await back(id, 1, "cash");
      await ask("POST", `/devolucao/${devolucaoId}/nfe`);
      const { total, situacao } = ana.records(NfeSchema).get(returns(ana).get(devolucaoId).nfeId!);
      return [money, total, situacao];
    },
    [55, 55, "AUTORIZADA"],
  ],
  [
    "is left out of a note that is issued later, and so is its instalment",
    async () => {
      const id = await sell(2, 38.9, { payments: [credit(77.8, 2)] });
      await back(id, 1);
      await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe" });
      // The note is issued after the return, so it lists one piece and one instalment of 38.90,
      // not the two of each that were sold.
      const { total, produtos, duplicatas } = ana.records(NfeSchema).get(order(id).nfeId!);
      return [owed(id), total, produtos!.map(({ quantidade }) => quantidade), duplicatas!.map(({ valor }) => valor)];
    },
    [[38.9], 38.9, [1], [38.9]],
  ],
])("what comes back %s", async (_, play, expected) => {
  expect(await play()).toEqual(expected);
  // Beyond the figures of the row, the shop's books as a whole must agree after each scenario.
  expect(moneyFaults(ana)).toEqual([]);
});

it("IPI comes back to the cent with its NF-e, and is on no consumer note and no return of one", async () => {
  const configs = ana.records(ConfigSchema);
  // The settings are kept here because the whole shop shares them. They are changed for this test
  // and put back at its end, along with the environment.
  const config = configs.get("loja");
  configs.update("loja", { ...config, dfe: { ...config.dfe, regimeTributario: "NORMAL" } });
  vi.stubEnv("ORBIVA_CBS", `${today().slice(0, 4)}=9`);
  const icms = { icmsPorRegime: { NORMAL: { cst: "10" } }, icmsStMargemValorAdicional: 40 };
  const industry = { nome: "Indústria", cfopSaida: "5401", ipiAliquota: 10, ...icms };
  const taxation = ana.records(TributacaoSchema).create(industry).id!;
  const noted = (id = "") => ana.records(NfeSchema).get(id).total;
  const play = async (tipo: "nfe" | "nfce") => {
    // A consumer note adds no tax, so the sale can be paid at 100.05 straight away. With an NF-e
    // the debt grows by the taxes, hence it is paid after the note, from the debt read then.
    const id = await sell(3, 33.35, { taxation, payments: tipo === "nfce" ? [cash(100.05)] : [] });
    await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo });
    if (tipo === "nfe") await pay(id, cash(order(id).divida!));
    // The type of note is also the start of the field that holds its id: `nfeId` or `nfceId`.
    const totals = [noted(order(id)[`${tipo}Id`])];
    // The pieces come back one at a time, as rounding shows only when a tax is split. For each,
    // the note of the return must bear exactly the money that was paid out.
    for (let piece = 0; piece < 3; piece++) {
      const { id: devolucaoId, money } = await back(id, 1, "cash");
      await ask("POST", `/devolucao/${devolucaoId}/nfe`);
      const { nfeId } = returns(ana).get(devolucaoId);
      const total = noted(nfeId);
      expect(total).toBe(money);
      // The others bear what came back with them all the same.
      if (!piece) await ask("POST", `/nfe/${nfeId}/cancelar`, { motivoCancelamento: "Endereço errado na nota" });
      totals.push(total);
    }
    return totals;
  };
  // Three times 33.35 and nothing else, though the taxation of the product has IPI and a margin
  // for ICMS-ST.
  expect(await play("nfce")).toEqual([100.05, 33.35, 33.35, 33.35]);
  // 10.01 of IPI and 9.72 of ICMS-ST.
  const [whole, ...parts] = await play("nfe");
  // 100.05 plus 10.01 plus 9.72 make 119.78. Only the sum of the three returns is compared, so a
  // cent may fall on any of them as long as none is lost.
  expect([whole, sum(parts)]).toEqual([119.78, 119.78]);
  // Without this the later tests would run under the other tax regime.
  configs.update("loja", config);
  vi.unstubAllEnvs();
});

it("a company gets a full note in place of its consumer note, at the same price", async () => {
  const id = await sell(1, 44.1, { taxation: "st", payments: [cash(44.1)] });
  await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfce" });
  const people = ana.records(PersonSchema);
  const cpfCnpj = "11222333000181";
  // The company is entered as a copy of the known customer with its own numbers, so that the
  // request below can find it by `pessoaCpfCnpj`.
  people.create({ ...people.get("rita"), cpfCnpj, ies: { MG: "0623079040081" } }, "company");
  const request = { ids: [order(id).nfceId], pessoaCpfCnpj: cpfCnpj };
  // The sale names another customer.
  const nfce = ana.records(NfeSchema);
  nfce.update(request.ids[0]!, { ...nfce.get(request.ids[0]!), pessoa: {} });
  const { nfe } = await ask<{ nfe: NfeJson }>("POST", "/nfce/reimpressao", request);
  // The consumer has paid 44.10 already, so the new note may not add substituted tax: its code is
  // 102 and not the 202 of the product's taxation.
  expect([nfe.total, nfe.produtos![0]!.impostos!.icms!.cst]).toEqual([44.1, "102"]);
});

/** A sale that its customer has paid from afar. */
async function paidOnline(valor: number, more: Sold = {}) {
  // The sale is made unpaid, then a Pix charge is opened for it, and the test bank's public route
  // plays the customer who pays. The value must match the total of the sale, as both come in
  // separately.
  const originId = await sell(1, valor, more);
  const { transactionId: id } = await ask<{ transactionId: string }>("POST", "/checkout/pix", {
    paymentMethodId: "pix",
    originId,
    value: valor,
  });
  await ask("POST", "/public/banco-pix", { id, action: "pay" });
  // A function rather than a value, so that each call reads the charge anew and shows what a
  // refund has changed.
  const charge = async () => (await ask<{ transaction: TransactionJson }>("GET", `/transactions/${id}`)).transaction;
  return { originId, charge };
}

it("a charge goes back through the gateway, in part or whole, and its sale stays closed", async () => {
  const { originId, charge } = await paidOnline(566.2);
  await noteLastWeek(originId);
  // The money returns by the charge itself, so the sale stays closed with no debt, unlike after a
  // cancelled payment, which opens it again.
  const { id, money, avisos } = await back(originId, 1, "asPaid");
  expect([money, avisos, state(originId), (await charge()).status]).toEqual([
    566.2,
    ["Por Pix voltam R$ 566,20."],
    ["FECHADO", 0],
    "TRANSACTION_STATUS_REFUNDED",
  ]);
  await ask("POST", `/devolucao/${id}/nfe`);
  expect(ana.records(NfeSchema).first({ match: { idDevolucao: id } })!.total).toBe(566.2);
  // The return has a note by now, and cancelling it must be refused with a message that names the
  // NF-e.
  expect(await outcome(cancel(id))).toContain("NF-e");

  const candle = { id: "v", produtoId: newProduct(0, { valorUnitario: 17.08 }), quantidade: 1 };
  const other = { id: "o", produtoId: newProduct(0, { valorUnitario: 220.8 }), quantidade: 1 };
  // The candle is renamed to line "l", the one that `back` returns; the other line stays. Together
  // they cost 17.08 plus 220.80, the 237.88 of the charge.
  const part = await paidOnline(237.88, { produtos: [{ ...candle, id: "l" }, other] });
  const refund = await back(part.originId, 1, "asPaid");
  expect(refund.avisos).toEqual(["Por Pix voltam R$ 17,08."]);
  // After a refund in part the charge keeps its authorised status and only records the 17.08; in
  // the full refund above the status itself changed.
  expect(await part.charge()).toMatchObject({ status: "TRANSACTION_STATUS_AUTHORIZED", valorEstornado: 17.08 });
  // Money that has left through the gateway can't be fetched back, so this return can't be
  // cancelled and the message asks for a new sale.
  expect(await outcome(cancel(refund.id))).toContain("faça uma nova venda");
  // By it the statement finds what the gateway takes off its next payout.
  const moved = ana.records(MovimentoCaixaSchema).first({ match: { source: "DEVOLUCAO", sourceId: refund.id } });
  expect(moved?.formaPagamentoId).toBe("pix");
  expect(moneyFaults(ana)).toEqual([]);
});

// In both rows one of three pieces comes back. Before the payout the title falls from 291 to 194,
// that is by 100 less the fee of 3; afterwards no title is open and the full 100 leaves the bank
// account.
it.each([
  ["before the acquirer has paid", false, [194], 0],
  ["after it", true, [], -100],
])("a part of an online card payment goes back %s", async (_, isPaid, left, fromBank) => {
  const originId = await sell(3, 100);
  const request = { paymentMethodId: "card", originId, cardData: { installments: 1 } };
  const made = await ask<{ url: string; transactionId: string }>("POST", "/checkout/card", request);
  // The address may be relative, which `URL` only accepts with a base; the base itself is thrown
  // away, as only the parameter `c` is read.
  const key = new URL(made.url, "http://x").searchParams.get("c");
  const card = { holderName: "RITA", lastFourDigits: "1111", expMonth: 12, expYear: 2099 };
  await ask("POST", "/public/gateway/cartao", { key, ...card });
  // This lists pending card titles of sales in the whole shop, not just of this one. It works
  // because nothing of the kind is open when a run starts.
  const owedBy = () =>
    titles(ana).list({ match: { origem: "PEDIDO", tipoPagamento: "CARTAO CREDITO", situacao: "PENDENTE" } });
  const [title] = owedBy();
  expect(title!.valor).toBe(291);
  const bank = ana.records(CaixaSchema).create({ nome: `Banco ${isPaid}` }).id!;
  if (isPaid) bookPayment(ana, title!.id!, { caixaId: bank, valor: 291 });
  const balance = () => ana.records(MovimentoCaixaSchema).sum("valor", { match: { caixa: bank } });
  // Read after the title was paid, so that the difference shows the refund alone and not the 291
  // that came in.
  const before = balance();
  expect((await back(originId, 1, "asPaid")).avisos).toEqual(["No cartão voltam R$ 100,00."]);
  const { transaction } = await ask<{ transaction: TransactionJson }>("GET", `/transactions/${made.transactionId}`);
  expect([owedBy().map(({ valor }) => valor), balance() - before, transaction.valorEstornado]).toEqual([
    left,
    fromBank,
    100,
  ]);
  expect(moneyFaults(ana)).toEqual([]);
  // Books what is still open as paid, since the 194 of the first row would otherwise turn up in
  // the list of the second.
  for (const { id: rest } of owedBy()) bookPayment(ana, rest!, { caixaId: bank });
});

it("a refund by card is taken from a later payout once its sale was due, though nobody has read the bank's statement since", async () => {
  const { id: caixaId = "" } = ana.records(CaixaSchema).create({ nome: "Banco dos cartões" });
  // Three pieces make 300, of which 291 is due after the fee. The title is found by the number of
  // the sale followed by "/1", its first instalment.
  const sellByCard = async () => {
    const id = await sell(3, 100, { payments: [{ formaPagamentoId: "card", valorPago: 300 }] });
    return { id, title: titles(ana).first({ match: { numDocumento: `${order(id).numero}/1` } })! };
  };
  bookPayment(ana, (await sellByCard()).title.id!, { caixaId, valor: 291 });
  const { id, title } = await sellByCard();
  // The title is due today but not paid. From then on its payout may already be on the way, so the
  // refund must leave the 291 untouched and take its 100 from the account: 291 of the first sale
  // less 100 is 191.
  keepTitle(ana, { ...title, vencimento: startOf(today()) }, title);
  await back(id, 1, "asPaid");
  expect(titles(ana).get(title.id!).valor).toBe(291);
  expect(ana.records(MovimentoCaixaSchema).sum("valor", { match: { caixa: caixaId } })).toBe(191);
  bookPayment(ana, title.id!, { caixaId });
  expect(moneyFaults(ana)).toEqual([]);
});

it("what the card company debits for a sale that came back is found, though it gives back the high fee of ten instalments paid at once", async () => {
  // The test bank passes a first argument that `ask` does not take, so the adapter drops it and
  // hands on the rest.
  const bank = testBank({ call: (_, ...asked) => ask(...asked) }, ana);
  const at = { nome: "Em 10x", tipoPagamento: "CARTAO CREDITO", lancarContasReceber: true, taxaAdm: 11 };
  const { id: formaPagamentoId = "" } = ana.records(PaymentMethodSchema).create(at);
  const id = await sell(1, 999, { payments: [{ formaPagamentoId, valorPago: 999, numeroParcelas: 10 }] });
  const paid = order(id).pagamentos![0]!.id!;
  // All ten instalments are paid into the bank before the goods come back. They are found by the
  // payment's id, which is a part of their `origemId`.
  for (const { id: part } of titles(ana)
    .list({ match: { origem: "PEDIDO" } })
    .filter((one) => one.origemId!.includes(paid)))
    bookPayment(ana, part!, { caixaId: bank.caixaId });
  await back(id, 1, "asPaid");
  // The company debits 999.00 less the fee of 11 percent, 109.89, which is 889.11.
  await bank.says([0, -889.11, "MAQUININHA CANCELAMENTO"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/889,11 que voltaram a clientes: Devolução/);
  // The balance is in cents. Each of the ten instalments was rounded to 88.91, so 889.10 came in
  // and 889.11 went out: one cent short, and this must not stop the line from being matched.
  expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", -1]);
});

it("a refund by a delivery app lowers what it owes, since its payout of the week has not come", async () => {
  const { id: caixaId = "" } = ana.records(CaixaSchema).create({ nome: "Banco do aplicativo" });
  const app = { nome: "Aplicativo", tipoPagamento: "CARTEIRA DIGITAL", lancarContasReceber: true, taxaAdm: 12 };
  ana.records(PaymentMethodSchema).create(app, "app");
  const sellByApp = async () => {
    const id = await sell(2, 50, { payments: [{ formaPagamentoId: "app", valorPago: 100 }] });
    return { id, titleId: titles(ana).first({ match: { numDocumento: `${order(id).numero}/1` } })!.id! };
  };
  bookPayment(ana, (await sellByApp()).titleId, { caixaId });
  const { id, titleId } = await sellByApp();
  // The fee is 12 percent, so a sale of 100 is owed as 88. A refund of 50 takes 44 off the open
  // title, and the account keeps the 88 of the sale before, as nothing is taken from it.
  await back(id, 1, "asPaid");
  expect(titles(ana).get(titleId).valor).toBe(44);
  expect(ana.records(MovimentoCaixaSchema).sum("valor", { match: { caixa: caixaId } })).toBe(88);
  bookPayment(ana, titleId, { caixaId });
  expect(moneyFaults(ana)).toEqual([]);
});

it("who has bought in the online store or by an app is offered his money first, and who stands at the counter a letter", async () => {
  const wallet = { nome: "Feirinha", tipoPagamento: "CARTEIRA DIGITAL", lancarContasReceber: true };
  ana.records(PaymentMethodSchema).create(wallet, "feirinha");
  // The return is only drafted and never finalised, since the question is what the till should
  // offer first. The device is written straight into the record because `sell` does not set it.
  const isDistant = async (formaPagamentoId: string, deviceInfo?: PedidoJson["deviceInfo"]) => {
    const pedidoId = await sell(1, 100, { payments: [{ formaPagamentoId, valorPago: 100 }] });
    if (deviceInfo) ana.records(PedidoSchema).update(pedidoId, { ...order(pedidoId), deviceInfo });
    const itens = [{ vendaItemId: "l", quantidade: 1 }];
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
      pedidoId,
      itens,
    });
    return (await ask<ReembolsoResponseJson>("GET", `/devolucao/${devolucao.id}/reembolso`)).compraADistancia;
  };
  const [store, till] = (["APP_TYPE_STORE", "APP_TYPE_PDV"] as const).map((appType) => ({ appType }));
  // Either sign is enough: a sale from the store's app though paid by Pix, or a wallet method like
  // this one with no device known.
  expect([await isDistant("pix", store), await isDistant("feirinha")]).toEqual([true, true]);
  // A sale made at the till counts as made at the counter whatever it was paid with, and cash with
  // no device known counts so too.
  expect([await isDistant("pix", till), await isDistant("feirinha", till), await isDistant("cash")]).toEqual([
    false,
    false,
    false,
  ]);
});

it("what a marketplace has paid for a sale that came back comes off its next payout, though that looks like one of fewer sales", async () => {
  const bank = testBank({ call: (_, ...asked) => ask(...asked) }, ana);
  const market = { nome: "Feira Feliz", tipoPagamento: "CARTEIRA DIGITAL", lancarContasReceber: true };
  const { id: formaPagamentoId = "" } = ana.records(PaymentMethodSchema).create(market);
  const sellThere = () => sell(1, 100, { payments: [{ formaPagamentoId, valorPago: 100 }] });
  // Each payout is 84 for a sale of 100. The line of the statement is matched and confirmed, and
  // both times that has to work.
  const passOn = async () => {
    await bank.says([0, 84, "REPASSE FEIRA FELIZ"]);
    const [line] = await bank.lines("PENDENTE");
    expect(await bank.launches(line!.id, "SIM")).toBe("done");
  };
  const sentBack = await sellThere();
  await passOn();
  await back(sentBack, 1, "asPaid");
  // Two new sales would bring 168, but the 84 of the returned one are kept back, so again only 84
  // arrive. Taken by itself that looks like the payout of one sale, and the other would stay open.
  await sellThere();
  await sellThere();
  // The second payout comes a day later. Only `Date` is replaced, so real timers go on and the
  // requests can finish.
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ["Date"] });
  await passOn();
  const owed = titles(ana).list({ match: { pessoaNome: "Feira Feliz" } });
  vi.useRealTimers();
  // The account holds both payouts, 168.00 in cents, and all three titles are settled, not just
  // the one that the amount would fit.
  expect([bank.balance(), owed.map(({ situacao }) => situacao)]).toEqual([168_00, Array(3).fill("QUITADO")]);
  expect(moneyFaults(ana)).toEqual([]);
});

it.each([
  ["a part", 11],
  ["all", 2],
])(
  "a refund of %s that the card company takes from another sale's payout leaves its instalments as they were",
  async (_, pieces) => {
    const bank = testBank({ call: (_, ...asked) => ask(...asked) }, ana);
    const id = await sell(pieces, 99, {
      payments: [{ formaPagamentoId: "card", valorPago: pieces * 99, numeroParcelas: 3 }],
    });
    const paid = order(id).pagamentos![0]!.id!;
    // A title that is no longer pending reads as 0 rather than being left out, so the three places
    // can be compared one by one before and after.
    const owed = () =>
      titles(ana)
        .list({ match: { origem: "PEDIDO", origemId: [1, 2, 3].map((part) => `${paid}-${part}`) } })
        .map(({ valor, situacao }) => (situacao === "PENDENTE" ? valor! : 0));
    const before = owed();
    await back(id, 2, "asPaid");
    const lowered = owed();
    const other = await sell(1, 200, { payments: [{ formaPagamentoId: "card", valorPago: 200 }] });
    const [title] = titles(ana).list({ match: { origemId: `${order(other).pagamentos![0]!.id}-1` } });
    // The other sale is made due today, which makes its 194.00 the payout that the statement can
    // refer to.
    keepTitle(ana, { ...title, vencimento: startOf(today()) }, title);
    // 194.00 less the refund of 198.00, of which the fee of 5.94 comes back.
    await bank.says([0, 1.94, "REDE CREDITO"]);
    const [line] = await bank.lines("PENDENTE");
    expect(await bank.launches(line!.id)).toMatch(/198,00 que voltaram a clientes: Devolução/);
    // First the refund had lowered each instalment, on the view that the company would pay less
    // for this sale.
    expect([lowered.every((one, place) => one < before[place]!), await bank.launches(line!.id, "SIM")]).toEqual([
      true,
      "done",
    ]);
    // The statement shows that the refund came out of the other sale's payout. So the instalments
    // return to their former amounts, and the other title counts as settled although only 1.94
    // arrived.
    expect([owed(), bank.balance(), titles(ana).get(title!.id!).situacao]).toEqual([before, 1_94, "QUITADO"]);
    expect(moneyFaults(ana)).toEqual([]);
  },
);

it("gives nothing back for what the holder of a card has contested, since his bank did", async () => {
  const id = await sell(3, 100, { payments: [{ formaPagamentoId: "card", valorPago: 300, numeroParcelas: 3 }] });
  expect((await back(id, 1, "asPaid")).money).toBe(100);
  // The refund of 100 was spread over three instalments of 100. The last one was sold for 66.66
  // after it, so it bore 33.34.
  const last = titles(ana).first({ match: { numDocumento: `${order(id).numero}/3` } });
  expect(last!.valorVendido).toBe(66.66);
  await ask("POST", "/contas/cancelar", { id: last!.id, motivo: "Contestada pelo portador" });
  // Without the contested 66.66 there are 133.34 left of the 200 that had remained. The second
  // piece still gets its full 100.
  expect((await back(id, 1, "asPaid")).money).toBe(100);
  // The third piece gets what is left, 33.34 and not 100: together with the two refunds and the
  // contested 66.66 that makes the 300 of the sale.
  expect(await back(id, 1)).toMatchObject({ letter: 33.34, money: 0 });
  // A letter that was given before stays.
  const other = await sell(2, 100, { payments: [{ formaPagamentoId: "card", valorPago: 200 }] });
  expect((await back(other, 1)).letter).toBe(100);
  const { id: title } = titles(ana).first({ match: { numDocumento: `${order(other).numero}/1` } })!;
  await ask("POST", "/contas/cancelar", { id: title, motivo: "Contestada pelo portador" });
  // Here the whole 200 was contested after a letter of 100 had been given, so nothing remains and
  // the second return is refused rather than finished with 0.
  expect(await outcome(back(other, 1))).toMatch("Não há valor a devolver");
  expect(moneyFaults(ana)).toEqual([]);
});

it("who brought goods back without a name is entered afterwards, and nothing else changes", async () => {
  const id = await sell(2, 38.9, { pessoa: { nome: "Balcão" }, payments: [cash(77.8)] });
  await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfce" });
  const made = await back(id, 1, "cash");
  // Issues the note of a return, by default the first one made here, and reads the note as it was
  // stored.
  const issue = async ({ id: returnId } = made) => {
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", `/devolucao/${returnId}/nfe`);
    return notes(ana).get(devolucao.nfeId!);
  };
  const drawer = () => ana.records(MovimentoCaixaSchema).sum("valor", { match: { tipoPagamento: "DINHEIRO" } });
  const before = drawer();
  // The mask lists just the fields that are passed, so a refusal can only stem from those.
  const change = (devolucao: DevolucaoJson) =>
    outcome(
      ask("PUT", `/devolucao/${made.id}`, { id: made.id, devolucao, updateMask: { paths: Object.keys(devolucao) } }),
    );
  // A finished return takes the missing person and nothing more. One further field makes the whole
  // request fail, so the person isn't entered either.
  expect(await change({ pessoa: rita, obs: "Outra" })).toContain("DEVOLUCAO_ENCERRADA");
  expect(await change({ pessoa: rita })).toBe("done");
  expect((await issue()).pessoa?.nome).toBe(rita.nome);
  expect(drawer()).toBe(before);
  // The name can be filled in once; after that another person is refused like any other change.
  expect(await change({ pessoa: { nome: "Outra", cpfCnpj: "52998224725" } })).toContain("DEVOLUCAO_ENCERRADA");
  // Who stays unknown, or has left no CPF, needs none: the company names itself.
  const ordered = { id: ana.records(PersonSchema).create({ name: "Do aplicativo" }).id, nome: "Do aplicativo" };
  const other = await sell(1, 38.9, { pessoa: ordered, payments: [cash(38.9)] });
  await ask("POST", "/pedidos/gera-nf", { ids: [other], tipo: "nfce" });
  // The second piece of the first sale comes back nameless again, because the name was entered in
  // the earlier return and not in the sale.
  for (const unknown of [id, other]) {
    const { situacao, pessoa } = await issue(await back(unknown, 1, "cash"));
    expect([situacao, pessoa?.cpfCnpj]).toEqual(["AUTORIZADA", issuerOf(ana).cnpj]);
  }
});

it("goods without a sale are worth their price of today at most", async () => {
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Caio Reis" }).id, nome: "Caio Reis" };
  const produtoId = newProduct(0, { valorUnitario: 4.9 });
  // Fields passed to `make` replace those of a valid item, so each of the two refusals has a
  // single cause.
  const make = (item: object) =>
    ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao", {
      devolucao: { pessoa, produtos: [{ id: "1", produtoId, quantidade: 1, valorUnitario: 4.9, ...item }] },
    });
  expect(await outcome(make({ valorUnitario: 7010 }))).toContain("custa R$ 4,90 hoje");
  expect(await outcome(make({ produtoId: "" }))).toContain("precisa de um produto");
});

it("names whoever else has paid, before money goes back to the buyer", async () => {
  const id = await sell(2, 450, { payments: [pix(300), credit(600)] });
  const insurer = ana.records(PersonSchema).create({ name: "Seguradora Vale" });
  const [title] = openTitles(id);
  // The title is moved to the insurer before it is paid, so the 600 count as paid by somebody
  // other than the buyer.
  const contas = { ...title, pessoaId: insurer.id, pessoaNome: insurer.name };
  await ask("PUT", `/contas/${title!.id}`, { id: title!.id, contas });
  bookPayment(ana, title!.id!, { formaPagamentoId: "pix" });
  const itens = [{ vendaItemId: "l", quantidade: 1 }];
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: id,
    itens,
  });
  const refund = await ask<ReembolsoResponseJson>("GET", `/devolucao/${devolucao.id}/reembolso`);
  expect(refund.avisos).toEqual([expect.stringContaining("Seguradora Vale pagou a conta")]);
});

it("takes off a health plan's bill only what it owes for the goods, and gives the buyer the rest back", async () => {
  const plan = ana.records(PersonSchema).create({ name: "Saúde Vale" });
  const sales = [1, 2].map(() => sell(2, 50, { payments: [cash(30), credit(70)] }));
  // Both sales are made at the same time, each with its own buyer. The empty defaults only satisfy
  // the types, as both ids are present.
  const [first = "", second = ""] = await Promise.all(sales);
  // Each title of 70 is made over to the plan before the join, so that the bill of 140 has one
  // debtor.
  for (const title of [first, second].flatMap(openTitles)) {
    const contas = { ...title, pessoaId: plan.id, pessoaNome: plan.name };
    await ask("PUT", `/contas/${title.id}`, { id: title.id, contas });
  }
  const bill = await join(first, second);
  const open = () => titles(ana).get(bill).valorAberto;
  // The first 50 come off the plan's bill alone, so 90 stay open and the buyer gets nothing yet.
  const half = await back(first, 1, "cash");
  expect([half.money, open()]).toEqual([0, 90]);
  // Of this sale the plan owes only 20 more. The bill falls to 70, which is the other sale's share
  // and must not be touched, and the remaining 30 are the buyer's own cash.
  const rest = await back(first, 1, "cash");
  expect([rest.money, open()]).toEqual([30, 70]);
  await cancel(rest.id);
  expect([open(), moneyFaults(ana)]).toEqual([90, []]);
});

it("who is late with another bill is told so before money goes back", async () => {
  const pedidoId = await sell(1, 150, { payments: [cash(150)] });
  const pessoaId = order(pedidoId).pessoa!.id;
  const bill = { tipo: "rec", pessoaId, descricao: "Fiado", valor: 240 };
  // Two bills of 240, of which just one may be overdue. This holds only while the shop's current
  // day lies between the two dates.
  for (const vencimento of ["2027-03-01T03:00:00Z", "2027-05-03T03:00:00Z"])
    await ask("POST", "/contas", { tipo: "rec", contas: { ...bill, vencimento } });
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId,
    itens: [{ vendaItemId: "l", quantidade: 1 }],
  });
  const { avisos } = await ask<ReembolsoResponseJson>("GET", `/devolucao/${devolucao.id}/reembolso`);
  // The dot stands for whatever kind of space the formatted amount has after the currency sign.
  expect(avisos).toEqual([expect.stringMatching(/tem R\$.240,00 em atraso/)]);
  // Goods that another system has sold may be what is still owed.
  const { id: produtoId } = ana.records(ProdutoSchema).create({ nome: "Vendido antes", valorUnitario: 90 });
  const produtos = [{ produtoId, quantidade: 1, valorUnitario: 90 }];
  const old = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao", {
    devolucao: { pessoa: order(pedidoId).pessoa, produtos },
  });
  // A return without a sale can't tell which debt its goods belong to, so the notice names all
  // that is open, 480, whether due or not.
  const refund = await ask<ReembolsoResponseJson>("GET", `/devolucao/${old.devolucao.id}/reembolso`);
  expect(refund.avisos).toEqual([expect.stringMatching(/tem R\$.480,00 em aberto/)]);
});

it("a sale whose money the till's count has missed may have been entered twice: that is told before somebody gets it back", async () => {
  const id = await sell(1, 39.8, { payments: [cash(39.8)] });
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: id,
    itens: [{ vendaItemId: "l", quantidade: 1 }],
  });
  const told = async () =>
    (await ask<ReembolsoResponseJson>("GET", `/devolucao/${devolucao.id}/reembolso`)).avisos ?? [];
  // Asked before the count exists, to show that it is the count that brings the notice.
  expect(await told()).toEqual([]);
  const [payment] = order(id).pagamentos!;
  // The closing is tied to the sale by the shift in which its cash movement was booked, and the
  // missing 39.80 is exactly the amount of the sale.
  const { turnoId } = findMovement(ana, "PEDIDO", payment!.id!)!;
  const apuracoes = [{ modalidade: "DINHEIRO", diferenca: -39.8 }];
  ana.records(FechamentoCaixaSchema).create({ numero: 7, situacao: "ACEITO", turnoId, apuracoes });
  expect(await told()).toEqual([expect.stringMatching(/fechamento de caixa nº 7 faltavam.*lançada duas vezes/)]);
});

it("who gives all goods back within a week is owed their freight as well, and a company is not", async () => {
  const told = async (quantidade: number, cpfCnpj: string) => {
    // Two pieces at 30 and a freight of 12 make the 72 paid. Each call sells anew, so the returns
    // don't add up.
    const pedidoId = await sell(2, 30, { valorFrete: 12, pessoa: { nome: "Lia", cpfCnpj }, payments: [cash(72)] });
    const itens = [{ vendaItemId: "l", quantidade }];
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
      pedidoId,
      itens,
    });
    return (await ask<ReembolsoResponseJson>("GET", `/devolucao/${devolucao.id}/reembolso`)).avisos ?? [];
  };
  expect(await told(2, "52998224725")).toEqual([expect.stringMatching(/frete de R\$.12,00 não está neste valor/)]);
  // One piece of two is not the whole order, and the other buyer is known as a company by the
  // number he gives; neither is told of the freight.
  expect([await told(1, "52998224725"), await told(2, "11222333000181")]).toEqual([[], []]);
});

it("an invoice's statement comes to what it asks for, whether goods came back before or since", async () => {
  const { first, close, invoice } = await onAccount();
  // Half a piece, worth 294.95, comes back before closing, so the invoice asks for 1592.73 less
  // that, 1297.78. The other half follows afterwards and lowers it to 1002.83.
  await back(first, 0.5);
  const faturaId = await close();
  const asked = async () => {
    const { response } = await ask<ExtratoResponseJson>("POST", "/convenios-frota/extrato", { faturaId });
    // The statement arrives as a JSON text inside the answer and has to be parsed. Its lines are
    // summed to be compared with the open amount of the invoice itself.
    const { titulos } = JSON.parse(response!.data!) as { titulos: ContasJson[] };
    return [sum(titulos.map(({ valor }) => valor)), invoice(faturaId)];
  };
  expect(await asked()).toEqual([1297.78, 1297.78]);
  await back(first, 0.5);
  expect(await asked()).toEqual([1002.83, 1002.83]);
});

it("what was settled without money takes none out of an account when the goods come back", async () => {
  // Counts the cash movements of returns in the whole shop; only the difference at the end
  // matters.
  const moved = () => ana.records(MovimentoCaixaSchema).list({ match: { source: "DEVOLUCAO" } }).length;
  const before = moved();
  // A farmer has paid a part of his debt with his harvest.
  const debt = await sell(1, 100, { payments: [credit(100)] });
  bookPayment(ana, openTitles(debt)[0]!.id!, { id: newId(), formaPagamentoId: "settled", valor: 70 });
  // Of the debt of 100, 70 were settled in kind and 30 are open. The return clears the 30 and
  // gives a letter for the 70, as no money was ever received.
  expect(await back(debt, 1, "asPaid")).toMatchObject({ letter: 70, money: 0 });
  const sale = await sell(1, 50, { payments: [{ formaPagamentoId: "settled", valorPago: 50 }] });
  const { id, ...refund } = await back(sale, 1, "asPaid");
  // The sale itself was paid this way, so the 50 go back the same way. They are reported as money,
  // yet no movement may be booked, neither now nor when the return is cancelled.
  expect(refund).toMatchObject({ letter: 0, money: 50, avisos: ["Devolva R$ 50,00 por Acerto de contas."] });
  await cancel(id);
  expect([moved() - before, moneyFaults(ana)]).toEqual([0, []]);
});

it("asks for another boleto of joined debts when goods come back, and when they don't after all", async () => {
  const first = await sell(2, 100, { payments: [credit(200)] });
  const second = await sell(1, 50, { pessoa: order(first).pessoa, payments: [credit(50)] });
  const { id: alone } = await back(first, 1);
  // One title now bears 100 of the first sale and 50 of the second. It is the same title
  // throughout, so its id can be kept while the amount changes.
  const title = titles(ana).get(await join(first, second));
  // Registers a boleto for the amount that is open at the moment, read afresh each time; any later
  // change of the title makes that boleto wrong.
  const issue = () => {
    const { id: contaId, pessoaId, valorAberto: valor, vencimento } = titles(ana).get(title.id!);
    const emissao = new Date().toISOString();
    ana.records(BoletoSchema).create({ contaId, pessoaId, valor, vencimento, emissao, situacao: "REGISTRADO" });
  };
  const again = (amount: number) => [expect.stringMatching(`${amount},00 em aberto. Gere o boleto de novo`)];
  issue();
  // The return takes 100 off the 150, so the boleto no longer fits the 50 that are left.
  const { id, avisos } = await back(first, 1);
  expect(avisos).toEqual(again(50));
  // One came back after the debts were joined, the other before.
  for (const [returned, amount] of [
    [id, 150],
    [alone, 250],
  ] as const) {
    // A new boleto is needed before each cancellation, so that the notice comes from this change
    // and not from the one before. The amount rises to 150 and then to 250, all that was sold.
    issue();
    expect((await cancel(returned)).avisos).toEqual(again(amount));
  }
});

/** What the report on payments tells of a sale for these days. */
async function received(id: string, value: string, until: string): Promise<number[]> {
  // Both limits of the period are conditions on the same field, next to the one that picks the
  // sale. A payment that went back appears as a negative value.
  const days = { fieldName: "createdAt", operator: "GTE" as const, value };
  const conditions = [{ fieldName: "id", value: id }, days, { ...days, operator: "LTE" as const, value: until }];
  return ((await readSource(ana, "vendasPagamentos", { conditions })) as { valor: number }[]).map(({ valor }) => valor);
}

it("reports a deposit on the day on which it was received, and not with its older sale", async () => {
  const id = await sell(1, 50);
  const data = { ...order(id), createdAt: "2027-02-10T15:00:00.000Z" };
  // Written past the record layer straight into the store, so that the sale bears a date in
  // February; the deposit is paid today.
  ana.store.put(PedidoSchema.typeName, ana.orgId, { id, data });
  await pay(id, cash(20));
  // The March period expects the deposit, so these report tests need the shop's current day to lie
  // within it.
  expect([await received(id, "2027-02-01", "2027-02-28"), await received(id, "2027-03-01", "2027-04-01")]).toEqual([
    [],
    [20],
  ]);
});

it("reports a payment that was planned last month on the day on which it was received", async () => {
  const id = await sell(1, 50);
  // The payment is entered without any posting, so no money has been received until the sale is
  // carried out further down.
  await ask("POST", `/pedidos/${id}/payments`, { payments: [cash(50)], skipFinancialPostings: true });
  const createdAt = "2027-02-10T15:00:00.000Z";
  const [planned] = order(id).pagamentos!;
  const data = { ...order(id), createdAt, pagamentos: [{ ...planned, createdAt }] };
  ana.store.put(PedidoSchema.typeName, ana.orgId, { id, data });
  // Both the sale and the planned payment date from February, but the money is received now. The
  // payment's own date must therefore not decide the month.
  await ask("POST", `/pedidos/${id}/effectuate`);
  expect([await received(id, "2027-02-01", "2027-02-28"), await received(id, "2027-03-01", "2027-04-01")]).toEqual([
    [],
    [50],
  ]);
});

/** As if the sale and its payment were of last month. */
function dateBack(id: string): void {
  const createdAt = "2027-02-10T15:00:00.000Z";
  const [payment] = order(id).pagamentos!;
  const data = { ...order(id), createdAt, pagamentos: [{ ...payment, createdAt }] };
  ana.store.put(PedidoSchema.typeName, ana.orgId, { id, data });
  const movement = findMovement(ana, "PEDIDO", payment!.id!);
  // A payment that was only planned has no cash movement, so there is nothing to date back for it.
  if (movement)
    ana.store.put(MovimentoCaixaSchema.typeName, ana.orgId, { id: movement.id!, data: { ...movement, createdAt } });
}
const inMonths = async (id: string) => [
  await received(id, "2027-02-01", "2027-02-28"),
  await received(id, "2027-03-01", "2027-04-01"),
];

it("reports a payment of last month that is corrected today in neither month twice", async () => {
  const id = await sell(1, 50, { payments: [pix(50)] });
  dateBack(id);
  await cancelPayment(id);
  await pay(id, pix(50));
  // February keeps its 50 as reported. The correction shows in the current month as 50 taken back
  // and 50 received, which come to nothing.
  expect(await inMonths(id)).toEqual([[50], [-50, 50]]);
});

it("reports last month's payments also of sales that are cancelled or joined today", async () => {
  const [cancelled, first] = [await sell(1, 50, { payments: [pix(50)] }), await sell(1, 50)];
  const second = await sell(1, 50, { pessoa: order(first).pessoa });
  await pay(first, pix(20));
  const planned = await sell(1, 50);
  await ask("POST", `/pedidos/${planned}/payments`, { payments: [cash(50)], skipFinancialPostings: true });
  // The dates are moved before anything is cancelled or joined, so these steps happen in the month
  // after the payments.
  for (const id of [cancelled, first, planned]) dateBack(id);
  for (const id of [cancelled, planned]) await ask("POST", `/pedidos/${id}/cancel`, { reason: "Cliente desistiu" });
  const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos/mescla", {
    tipo: "ped",
    ids: [first, second],
  });
  // The cancelled sale keeps its 50 in February and takes them back now. The 20 are found under
  // the joined document, in the month they were paid. The planned 50 were never received, so they
  // show in neither month.
  expect([await inMonths(cancelled), await inMonths(pedido.id!), await inMonths(planned)]).toEqual([
    [[50], [-50]],
    [[20], []],
    [[], []],
  ]);
});

it("reports what went back to a card as less received by card, and not as cash", async () => {
  const id = await sell(2, 50, { payments: [{ formaPagamentoId: "card", valorPago: 60 }, cash(40)] });
  await back(id, 1, "asPaid");
  const rows = await readSource(ana, "vendasPagamentos", { conditions: [{ fieldName: "id", value: id }] });
  // The sale was paid with 60 by card and 40 in cash, and the refund of 50 fits on the card. It
  // shows as a negative row of that method, and the cash row stays as it was.
  expect((rows as { forma: string; valor: number }[]).map(({ forma, valor }) => [forma, valor])).toEqual([
    ["Crédito", 60],
    ["Dinheiro", 40],
    ["Crédito", -50],
  ]);
});

it("gives back goods at the price that was left of them after something was let off", async () => {
  // Lowers the sale's first open title by an amount, through the route and with only `valor` in
  // the mask, as a shop would when it grants a reduction.
  const letOff = async (id: string, by: number) => {
    const [title] = openTitles(id);
    await ask("PUT", `/contas/${title!.id}`, {
      ...{ tipo: "rec", contas: { ...title, valor: title!.valor! - by }, updateMask: { paths: ["valor"] } },
    });
  };
  const worse = await sell(10, 100, { payments: [credit(1000)] });
  await letOff(worse, 100);
  // The 100 let off make ten pieces worth 90 each. Four of them take off 360 and leave 540; at the
  // old price the last pieces would have brought more than was owed.
  await back(worse, 4);
  const half = owed(worse);
  await back(worse, 6);
  const fewer = await sell(10, 100, { payments: [credit(1000)] });
  await back(fewer, 2);
  await letOff(fewer, 80);
  // After two pieces had gone back, 800 were owed for eight. Letting off 80 makes that 90 a piece,
  // so four more leave 360.
  await back(fewer, 4);
  // One piece was broken; the others cost what they cost.
  const broken = await sell(3, 100, { payments: [credit(300)] });
  await letOff(broken, 100);
  // Here the 100 are exactly the price of one of three pieces. The return therefore takes the full
  // 100 off the 200 and not a third of them, which leaves 100.
  await back(broken, 1);
  expect([half, owed(worse), owed(fewer), owed(broken), moneyFaults(ana)]).toEqual([[540], [], [360], [100], []]);
});
