/*
 * Checks how the taxes of a sale's notes change what its customer owes, from single worked
 * examples to random sequences of steps. Sales, payments and merges mostly go through the
 * gateway's own requests, while notes are written straight to the records and then handed to
 * tellOrders or tellOfServices by the test. A Buyer carries the ids of his sales and notes from
 * step to step, and his now() condenses the outcome into debt, open titles and letter balance. The
 * tests share one company and its products and payment methods, so each makes buyers of its own
 * and measures by their ids. Amounts follow from the prices set up before the first test, so
 * changing a price there changes figures throughout.
 */
import "../../core/zone.ts";
import fc from "fast-check";
import { afterAll, beforeAll, expect, it } from "vitest";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { ConvenioSchema, type FaturaResponseJson } from "#schema/convenio/convenio_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { FinalizaDevolucaoResponseJson } from "#schema/devolucao/devolucao_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfseSchema, type NfseJson } from "#schema/nfse/nfse_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { AddPaymentResponseJson } from "#schema/pedido/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents } from "../../../src/core/money/money.ts";
import { isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { KEPT_FOR_TAXES } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { earnings } from "../cash/earnings.ts";
import { usualPlaces } from "../cash/shared/usualPlaces.ts";
import { tellOrders as tellOfServices } from "../nfse/shared/orders.ts";
import { orders } from "../orders/shared/orders.ts";
import { spendLetter } from "../titles/shared/creditLetters.ts";
import { isBooked } from "../titles/shared/debt.ts";
import { bookPayment, cancelPayment, titles, titlesOf } from "../titles/shared/titles.ts";
import { notes } from "./shared/notes.ts";
import { settleNoteDebts, unsettledBy } from "./shared/noteDebts.ts";
import { tellOrders } from "./shared/orders.ts";

let shop: TestCompanies;
let ana: Context;

// The ids given here ("pack", "cheese", "care", "cash", "boleto" and so on) are what the helpers
// and examples use as productId, servicoId and formaPagamentoId, so they have to stay as they are.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  const products = ana.records(ProdutoSchema);
  products.create({ nome: "Fardo", un: "UN", valorUnitario: 44.1, situacao: "ATIVO" }, "pack");
  products.create({ nome: "Queijo", un: "KG", valorUnitario: 38.9, situacao: "ATIVO" }, "cheese");
  ana.records(ServicoSchema).create({ nome: "Manutenção", un: "UN", valorUnitario: 960 }, "care");
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  methods.create({ nome: "Pix", tipoPagamento: "PIX" }, "pix");
  // Moves no cash. One example pays 28.80 with it on top of 931.20 to close a sale of 960, and
  // then expects no letter once the note withholds those 28.80.
  methods.create({ nome: KEPT_FOR_TAXES, tipoPagamento: "PIX", naoMovimentaCaixa: true }, "kept");
  // Three instalments at 30, 60 and 90 days. The tests ask for one to three of them, which is also
  // the range of part in the random test.
  const parcelas = [30, 60, 90].map((dias, index) => ({ id: String(index), numeroParcela: index + 1, dias }));
  methods.create({ nome: "Boleto", tipoPagamento: "BOLETO", lancarContasReceber: true, parcelas }, "boleto");
  // Has no instalments of its own, so a payment with it becomes a single title: 400 on "fleet" is
  // one open title of 400.
  methods.create({ nome: "Frota", tipoPagamento: "CREDIARIO", lancarContasReceber: true }, "fleet");
});
afterAll(() => shop.close());

/**
 * Each request is made as the same admin. Most answers carry a pedido, hence the default type;
 * other answers need theirs named.
 */
const ask = <T = { pedido: PedidoJson }>(verb: string, path: string, body: object = {}) =>
  shop.call<T>(ana, verb, path, body);

/** A buyer with his sales and notes. Of the goods, packs alone have a tax that the note adds: 7.2 %. */
class Buyer {
  readonly id = newId();
  readonly pessoa = { id: this.id, nome: "Mercearia Boa Esperança", cpfCnpj: "11444777000161" };
  /**
   * Kept in the order of buying. Several helpers mean the last entry, and the notes made below
   * cover every sale listed here, so tests that merge sales or want a note for just one of them
   * edit this list.
   */
  readonly sales: string[] = [];
  /**
   * Holds the ids of both kinds of notes in one list, so "the last note" can be either an NF-e or
   * an NFS-e.
   */
  readonly notes: string[] = [];

  constructor(more: object = {}) {
    ana.records(PersonSchema).create({ name: this.pessoa.nome, cpfCnpj: this.pessoa.cpfCnpj, ...more }, this.id);
  }

  /**
   * Reads the sale afresh on each call, because payments and notes change it between steps.
   * Without a place it is the latest sale; 0 is the first.
   */
  sale = (place = -1): PedidoJson => orders(ana).get(this.sales.at(place)!);

  /**
   * The keys of goods are product ids, the values quantities. A services amount of 0 leaves the
   * service line out, otherwise it is the price of one "care". What stands in more is spread last
   * and replaces the rest, which is how a test gets two service lines.
   */
  async buys(goods: Record<string, number>, services = 0, more: PedidoJson = {}): Promise<void> {
    const produtos = Object.entries(goods).map(([produtoId, quantidade]) => ({ produtoId, quantidade }));
    const servicos = services ? [{ servicoId: "care", quantidade: 1, valorUnitario: services }] : [];
    const pedido = { tipo: "ped", pessoa: this.pessoa, produtos, servicos, ...more };
    this.sales.push((await ask("POST", "/pedidos", { pedido })).pedido.id!);
  }

  /**
   * Pays on the latest sale only. The answer includes troco, the change, so paying 250 for 239.08
   * is allowed and gives 10.92 back.
   */
  pays = (valorPago: number, formaPagamentoId = "cash", more: object = {}) =>
    ask<AddPaymentResponseJson>("POST", `/pedidos/${this.sale().id}/payments`, {
      payments: [{ id: newId(), formaPagamentoId, valorPago, ...more }],
    });
  /**
   * Differs from pays in skipFinancialPostings: the payment is entered as a plan, and the sale
   * stays open until it is effectuated.
   */
  plans = (valorPago: number, formaPagamentoId: string, numeroParcelas = 1) =>
    ask("POST", `/pedidos/${this.sale().id}/payments`, {
      payments: [{ id: newId(), formaPagamentoId, valorPago, numeroParcelas }],
      skipFinancialPostings: true,
    });
  /**
   * Cancels the last payment in the list and needs one to be there. After two payments the first
   * one stands.
   */
  takesBack = () =>
    ask("POST", `/pedidos/${this.sale().id}/payments/${this.sale().pagamentos!.at(-1)!.id}/cancel`, {
      reason: "Engano",
    });

  /** An NF-e for all of his sales, as it looks once the authority has answered. */
  noted(more: NfeJson = {}): NfeJson {
    // Service lines are left out, since they belong to the other kind of note. A percentage of an
    // amount in reais is already a number of cents: 132.30 × 7.2 = 952.56, rounded to 953 cents,
    // so 9.53 for three packs.
    const produtos = this.sales.flatMap((id) =>
      (orders(ana).get(id).produtos ?? []).map((line: PedidoProdutoJson) => ({
        vendaItemId: line.id,
        produtoId: line.produtoId,
        quantidade: line.quantidade,
        total: line.valorTotal,
        impostos:
          line.produtoId === "pack" ? { icms: { stValor: fromCents(Math.round(Number(line.valorTotal) * 7.2)) } } : {},
      })),
    );
    // Because more is spread last, a test can replace any of this: situacao to have a note that
    // still waits, produtos to set its own taxes, or totalSeguro to add insurance.
    const note = notes(ana).create({
      tipo: "nfe",
      numero: this.notes.length + 1,
      situacao: "AUTORIZADA",
      finalidadeEmissao: "nor",
      origens: this.sales.map((id) => `pedido:${id}`),
      pessoa: this.pessoa,
      produtos,
      ...more,
    });
    this.notes.push(note.id!);
    // The sales learn of the note through this call. It answers with the note, and the last of its
    // eventos tells what became of the debt.
    return tellOrders(ana, note);
  }
  /**
   * The default is right only if the latest note is an NF-e. Where an NFS-e came after it, the id
   * has to be given, as the random steps do.
   */
  cancelsNote = (id = this.notes.at(-1)!) =>
    tellOrders(ana, notes(ana).update(id, { ...notes(ana).get(id), situacao: "CANCELADA" }));

  /** An NFS-e for all of his sales, or for one line of each. */
  served(valorRetido: number, replaced?: string, place?: number): NfseJson {
    const records = ana.records(NfseSchema);
    // Without a place each index equals itself and every service line stays. With place 0 only the
    // first line of each sale goes into the note.
    const servicos = this.sales.flatMap((id) =>
      (orders(ana).get(id).servicos ?? [])
        .filter((_, index) => index === (place ?? index))
        .map(({ id: vendaItemId, total }: PedidoServicoJson) => ({ vendaItemId, total })),
    );
    // The old note loses its authorised state before the sales hear of the new one, so the two
    // don't withhold from the same service at the same time.
    if (replaced) records.update(replaced, { ...records.get(replaced), situacao: "SITUACAO_SUBSTITUIDA" });
    // What is withheld stands once for the whole note, not by line, so with several sales it has
    // to be divided among them.
    const note = records.create({
      numero: String(this.notes.length + 1),
      situacao: "SITUACAO_AUTORIZADA",
      origens: this.sales.map((id) => `pedido:${id}`),
      servicos,
      impostos: { valorRetido },
      ...(replaced && { notaSubstituta: { eSubstituidora: true, nfseIdSubstituida: replaced } }),
    });
    this.notes.push(note.id!);
    return tellOfServices(ana, note);
  }
  cancelsService(id = this.notes.at(-1)!): NfseJson {
    const records = ana.records(NfseSchema);
    return tellOfServices(ana, records.update(id, { ...records.get(id), situacao: "SITUACAO_CANCELADA" }));
  }

  /**
   * Sorted by number so that the amounts can be compared as a list. Titles are found by customer:
   * one that is moved to somebody else's name drops out of this buyer's figures.
   */
  open = () =>
    titles(ana).list({ match: { pessoaId: this.id, situacao: "PENDENTE" }, orderBy: [{ fieldName: "numero" }] });
  /** Titles that exist because of his notes. */
  own = () => this.sales.flatMap((id) => titlesOf(ana, "NFE", id)).filter(({ situacao }) => situacao === "PENDENTE");
  /**
   * Finds the letter whatever its state, so a spent one is still there with a balance of 0 and a
   * cancelled one can be asked for its situacao.
   */
  letter = () => ana.records(CartaCreditoSchema).first({ match: { "pessoa.id": this.id } });

  /** What he owes, his open titles, and what his letter holds. */
  now(): [owed: number, titles: number[], letter: number] {
    // A part sold on credit has left the sale's own debt and stands as a title, so both are added
    // without counting anything twice: 400 still open on the sale and a title of 320 make 720.
    const sales = this.sales.map((id) => orders(ana).get(id).divida);
    const open = this.open().map(({ valorAberto = 0 }) => Number(valorAberto));
    return [sum([...sales, ...open]), open, Number(this.letter()?.saldo ?? 0)];
  }
}

/**
 * Three packs are 132.30 and 2.5 kg of cheese 97.25, together 229.55. Only the packs are taxed,
 * with 9.53, so sale and note come to 239.08.
 */
const A = { pack: 3, cheese: 2.5 };

type Step = (buyer: Buyer) => unknown;
const buys =
  (goods: Record<string, number>, services = 0): Step =>
  (buyer) =>
    buyer.buys(goods, services);
const pays =
  (amount: number, method = "cash", numeroParcelas = 1): Step =>
  (buyer) =>
    buyer.pays(amount, method, { numeroParcelas });
const noted: Step = (buyer) => buyer.noted();
const cancelled: Step = (buyer) => buyer.cancelsNote();
const served =
  (withheld: number): Step =>
  (buyer) =>
    buyer.served(withheld);
const servedNoMore: Step = (buyer) => buyer.cancelsService();
/**
 * Pays the first open title that came from a note, and fails if there is none. No amount is given,
 * and the examples expect nothing of the title to stay open.
 */
const paysOwn: Step = (buyer) => bookPayment(ana, buyer.own()[0]!.id!, { formaPagamentoId: "pix" });
/**
 * Uses up the whole balance at once, outside the sale, so a later note finds nothing left in the
 * letter to pay its taxes with.
 */
const spends: Step = (buyer) =>
  spendLetter(ana, { reference: buyer.letter()!.id!, amount: toCents(buyer.letter()!.saldo), personId: buyer.id });
/**
 * Turns all open titles of the buyer into one, so three instalments of 100 become a single 300.
 */
const joins: Step = (buyer) => ask("POST", "/contas/mescla", { ids: buyer.open().map(({ id }) => id) });

/** What is owed, and where it matters the open titles, and what the letter holds. */
type Owed = [owed: number, titles?: number[], letter?: number];

/** Steps, and what must stand after them. */
const examples: [name: string, ...[...Step[], Owed][]][] = [
  ["a tax that the note adds is asked for with the sale", [buys(A), [229.55]], [noted, [239.08]], [pays(250), [0]]],
  ["also once a part is paid", [buys(A), pays(100), [129.55]], [noted, [139.08]]],
  [
    "a cancelled note leaves the price, and the next one asks for its taxes again",
    [buys(A), noted, [239.08]],
    [cancelled, [229.55]],
    [noted, [239.08]],
  ],
  ["a note after the closing has a title of its own", [buys({ pack: 2 }), pays(88.2), [0]], [noted, [6.35, [6.35]]]],
  [
    "what was paid for a cancelled note pays for the next one",
    [buys({ pack: 2 }), pays(88.2), noted, paysOwn, cancelled, [0, [], 6.35]],
    [noted, [0, [], 0]],
  ],
  [
    "also where that is an NFC-e",
    [buys({ pack: 2 }), noted, pays(94.55), cancelled, [0, [], 6.35]],
    [(buyer) => buyer.noted({ tipo: "nfce" }), [0, [], 0]],
  ],
  [
    "unless he has used it in between",
    [buys({ pack: 2 }), pays(88.2), noted, paysOwn, cancelled, spends, [0, [], 0]],
    [noted, [6.35, [6.35], 0]],
  ],
  [
    "an unpaid title goes with its note",
    [buys({ pack: 2 }), pays(88.2), noted, cancelled, [0, [], 0]],
    [noted, [6.35, [6.35]]],
  ],
  [
    "a sale that opens again takes its letter back",
    [buys(A), noted, pays(239.08), cancelled, [0, [], 9.53]],
    [(buyer) => buyer.takesBack(), [229.55, [], 0]],
    [
      (buyer) => {
        // The sale is open again and can be changed: 1.5 kg of cheese cost 58.35, with the packs
        // 190.65. The next note brings the same 9.53 as before, because the packs stayed as they
        // were.
        const line = buyer.sale().produtos!.find(({ produtoId }) => produtoId === "cheese")!;
        return ask("PUT", `/pedidos/${buyer.sale().id}/produtos/${line.id}`, { product: { ...line, quantidade: 1.5 } });
      },
      [190.65],
    ],
    [noted, [200.18]],
  ],
  [
    "a sale never asks for less than was paid of it",
    [buys(A), noted, pays(235), [4.08]],
    [cancelled, [0, [], 5.45]],
    [noted, [4.08, [4.08], 0]],
  ],
  [
    "instalments stay, and the taxes are due with the first",
    [buys({ pack: 10 }), pays(441, "boleto", 2), [441, [220.5, 220.5]]],
    [noted, [472.75, [220.5, 220.5, 31.75]]],
  ],
  [
    "taxes that were sold on credit are a letter until the next note",
    [buys({ pack: 10 }), noted, pays(472.75, "boleto", 2), [472.75, [236.38, 236.37]]],
    [cancelled, [472.75, [236.38, 236.37], 31.75]],
    [noted, [472.75, [236.38, 236.37], 0]],
  ],
  ["withheld taxes are not asked for", [buys({}, 960), [960]], [served(28.8), [931.2]], [pays(931.2), [0]]],
  ["who paid the net amount before owes nothing", [buys({}, 960), pays(931.2), [28.8]], [served(28.8), [0]]],
  ["who paid the whole amount before has a letter", [buys({}, 960), pays(960), served(28.8), [0, [], 28.8]]],
  [
    "who had kept the taxes before the note said so has none",
    [buys({}, 960), pays(931.2), pays(28.8, "kept"), [0]],
    [served(28.8), [0, [], 0]],
    [servedNoMore, [0, [], 0]],
  ],
  [
    "without the note he owes what it withheld, until the next one",
    [buys({}, 960), served(28.8), pays(931.2), servedNoMore, [28.8, [28.8]]],
    [served(28.8), [0]],
  ],
  [
    "a note without withheld taxes takes the place of one with them",
    [buys({}, 960), served(28.8), [931.2]],
    [(buyer) => buyer.served(0, buyer.notes[0]), [960]],
  ],
  [
    "withheld taxes come off the instalments, and back to them",
    [buys({}, 300), pays(300, "boleto", 3), [300, [100, 100, 100]]],
    [served(15), [285, [95, 95, 95]]],
    [servedNoMore, [300, [100, 100, 100]]],
  ],
  [
    "but what was sold without them stays",
    [buys({}, 300), served(15), [285]],
    [pays(285, "boleto", 3), [285, [95, 95, 95]]],
    [servedNoMore, [300, [95, 95, 95, 15]]],
  ],
  [
    "also where the instalments were joined",
    [buys({}, 300), pays(300, "boleto", 3), joins, [300, [300]]],
    [served(15), [285, [285]]],
    [servedNoMore, [300, [300]]],
  ],
  ["goods and services have a note each", [buys({ pack: 3 }, 300), [432.3]], [noted, [441.83]], [served(9), [432.83]]],
  ["also paid between the two", [buys({ pack: 3 }, 300), noted, pays(441.83), served(9), [0, [], 9]]],
];

it.each(examples)("%s", async (_, ...parts) => {
  const buyer = new Buyer();
  // Each part runs on from the state the part before it left, with the same buyer. A failure in a
  // late part can therefore have its cause in an earlier one.
  for (const part of parts) {
    // The last entry of a part is what must stand, the entries before it are the steps. A letter
    // that isn't mentioned must be 0.
    const [owed, open, letter = 0] = part.at(-1) as Owed;
    for (const step of part.slice(0, -1) as Step[]) await step(buyer);
    const now = buyer.now();
    // Where an example names no titles, the actual ones are compared with themselves, so that
    // place isn't checked. Debt and letter are checked after each part.
    expect(now).toEqual([owed, open ?? now[1], letter]);
    // Whoever asks again changes nothing.
    expect([settleNoteDebts(ana, buyer.sale().id!), buyer.now()]).toEqual(["", now]);
  }
  expect(moneyFaults(ana)).toEqual([]);
});

// Two lines of 400, with 400 of the sale on credit. The note for the first line takes its 80 off
// the title, the one for the second off the open rest, so both end at 320. Cancelling the first
// note gives the 80 back to the title alone.
it("what the first half's note withholds comes off the half that was put on credit", async () => {
  const buyer = new Buyer();
  await buyer.buys({}, 0, { servicos: [1, 2].map(() => ({ servicoId: "care", quantidade: 1, valorUnitario: 400 })) });
  await buyer.pays(400, "fleet");
  const { id } = buyer.served(80, undefined, 0);
  expect([buyer.sale().divida, buyer.now()]).toEqual([400, [720, [320], 0]]);
  buyer.served(80, undefined, 1);
  expect([buyer.sale().divida, buyer.now()]).toEqual([320, [640, [320], 0]]);
  buyer.cancelsService(id);
  expect([buyer.sale().divida, buyer.now()]).toEqual([320, [720, [400], 0]]);
  // Without the credit the whole 800 is open again, less the 80 of the second note, which still
  // stands: 720. Noting the first line anew brings it to 640.
  await buyer.takesBack();
  expect(buyer.now()).toEqual([720, [], 0]);
  buyer.served(80, undefined, 0);
  expect(buyer.now()).toEqual([640, [], 0]);
  // Goods come to 389, more than the 344.50 on credit, so the service lies wholly in the open part
  // and its 15 come off there: 689 - 344.50 - 15 = 329.50. The title keeps its amount.
  const other = new Buyer();
  await other.buys({ cheese: 10 }, 300);
  await other.pays(344.5, "fleet");
  other.served(15);
  expect([other.sale().divida, other.now()]).toEqual([329.5, [674, [344.5], 0]]);
  expect(moneyFaults(ana)).toEqual([]);
});

it.each([true, false])(
  "taxes that an insurer withholds come off its part alone; the rest is charged: %s",
  async (isClosed) => {
    // The part on credit is 1200 and moves to the insurer, the other 600 stay with the buyer,
    // either still open on the sale or as a title of their own. Both cases must give the same
    // figures.
    const buyer = new Buyer();
    await buyer.buys({}, 1800);
    await buyer.pays(1200, "fleet");
    const part = buyer.open()[0]!;
    const insurer = ana.records(PersonSchema).create({ name: "Seguradora" });
    const updateMask = { paths: ["pessoaId"] };
    await ask("PUT", `/contas/${part.id}`, { id: part.id, contas: { pessoaId: insurer.id }, updateMask });
    if (isClosed) await buyer.pays(600, "fleet");
    // The note first exists without withheld taxes and in nobody else's name. It is then changed
    // and told again, so the 90 have to find the insurer's title: 1200 becomes 1110, while the
    // buyer's 600 stay.
    const note = buyer.served(0);
    const impostos = { valorRetido: 90 };
    tellOfServices(ana, ana.records(NfseSchema).update(note.id!, { ...note, tomador: insurer, impostos }));
    expect([buyer.now()[0], titles(ana).get(part.id!).valorAberto]).toEqual([600, 1110]);
    expect(moneyFaults(ana)).toEqual([]);
  },
);

it("says whose the debt is where somebody else withholds taxes from it", async () => {
  const buyer = new Buyer();
  await buyer.buys({}, 1800);
  await buyer.pays(1800, "fleet");
  const [{ pessoaNome }] = buyer.open() as [ContasJson];
  const changes = { tomador: { id: "insurer", nome: "Seguradora Vale" }, impostos: { valorRetido: 90 } };
  const served = buyer.served(0);
  const note = ana.records(NfseSchema).update(served.id!, { ...served, ...changes });
  // An empty answer means that there is nothing to say. Here the title is in the buyer's name
  // while the note names another payer, so the answer has to point that out.
  expect(settleNoteDebts(ana, buyer.sale().id!, note)).toContain(
    `está em nome de ${pessoaNome}: se quem paga é Seguradora Vale`,
  );
});

it("whose credit is taken back owes for the open sale what its note leaves", async () => {
  const buyer = new Buyer();
  await buyer.buys({}, 800);
  await buyer.pays(400, "fleet");
  buyer.served(80);
  // One service of 800 lies half on credit and half open, so the 80 are divided too: 360 in the
  // title and 360 on the sale. Once the credit is taken back, the sale owes the same 720 alone.
  expect(buyer.now()).toEqual([720, [360], 0]);
  await buyer.takesBack();
  expect(buyer.now()).toEqual([720, [], 0]);
});

it("a replaced note takes nothing more off what was charged without its taxes", async () => {
  const buyer = new Buyer();
  await buyer.buys({}, 800);
  const { id } = buyer.served(80);
  await buyer.pays(360, "fleet");
  buyer.served(80, id);
  // The 360 on credit were half of 720, the amount without the taxes. If the new note's 80 were
  // taken off once more, title and total would fall below these figures.
  expect(buyer.now()).toEqual([720, [360], 0]);
});

it("after a note was replaced because of a wrong customer, the sale can follow it, and no other", async () => {
  const buyer = new Buyer();
  await buyer.buys({}, 300);
  const { id = "" } = buyer.served(0);
  const owner = { nome: "Hotel do Dono", cpfCnpj: "45723174000110" };
  // Tries to move the latest sale to another customer, and answers "done" or the text of the
  // refusal, so that both can be compared in one line.
  const moves = (pessoa: object) =>
    outcome(ask("PUT", `/pedidos/${buyer.sale().id}`, { pedido: { pessoa }, updateMask: { paths: ["pessoa"] } }));
  expect(await moves(owner)).toContain("O cliente não pode mais mudar");
  // Only the note's customer changes here, the sale still has its old one. From now on the sale
  // may go to the customer the note names, but a third one is refused as before.
  ana.records(NfseSchema).update(id, { ...ana.records(NfseSchema).get(id), tomador: owner });
  expect(await moves({ nome: "Outro", cpfCnpj: "52998224725" })).toContain("O cliente não pode mais mudar");
  expect([await moves(owner), buyer.sale().pessoa?.nome]).toEqual(["done", owner.nome]);
});

it("what was noted already can be brought to another address of the same customer", async () => {
  const buyer = new Buyer();
  await buyer.buys({}, 300);
  buyer.served(0);
  // Name and cpfCnpj stay, only the address differs. The note therefore still names the right
  // customer, and the change isn't refused.
  const pessoa = { ...buyer.sale().pessoa, endEndereco: "Rua da Mãe", endNumero: "900" };
  const moved = { pedido: { pessoa }, updateMask: { paths: ["pessoa"] } };
  expect(await outcome(ask("PUT", `/pedidos/${buyer.sale().id}`, moved))).toBe("done");
  expect(buyer.sale().pessoa?.endEndereco).toBe("Rua da Mãe");
});

it("a contract's credit pays the taxes that a replaced note had withheld, before money goes back", async () => {
  const buyer = new Buyer();
  const contract = { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", recurrenceIncrement: 1 } as const;
  await buyer.buys({}, 3000, { tipo: "TIPO_CONTRACT", contract });
  buyer.served(510);
  await buyer.pays(2490, "fleet");
  const { id } = buyer.sale();
  await ask("POST", `/pedidos/${id}/contract-status`, { status: "CONTRACT_STATUS_SUSPENDED", reason: "Obra" });
  buyer.cancelsService();
  // The sale went on credit for 3000 - 510 = 2490. With the note gone, the 510 come as a second
  // title beside it. Settling the suspended contract must clear both and leave no letter.
  expect(buyer.now()).toEqual([3000, [2490, 510], 0]);
  await ask("POST", `/pedidos/${id}/contract-balance`);
  expect(buyer.now()).toEqual([0, [], 0]);
  expect(moneyFaults(ana)).toEqual([]);
});

it("what was paid for the taxes of a month that is served no more is the customer's", async () => {
  const buyer = new Buyer();
  const contract = { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", recurrenceIncrement: 1 } as const;
  await buyer.buys({}, 3000, { tipo: "TIPO_CONTRACT", contract });
  buyer.served(510);
  await buyer.pays(2490);
  buyer.cancelsService();
  // The 510 that fell due with the cancelled note are now paid with money. When the month isn't
  // served and the sale's own payment is taken back, they are all that is left of his, and they
  // stay as a letter even if the debts are settled again.
  await paysOwn(buyer);
  const { id } = buyer.sale();
  await ask("POST", `/pedidos/${id}/contract-status`, { status: "CONTRACT_STATUS_SUSPENDED", reason: "Obra" });
  await buyer.takesBack();
  expect(buyer.now()).toEqual([0, [], 510]);
  expect([settleNoteDebts(ana, id!), buyer.now()]).toEqual(["", [0, [], 510]]);
  expect(moneyFaults(ana)).toEqual([]);
});

it.each([true, false])("who leaves before a month keeps what he has paid for its taxes (open: %s)", async (isOpen) => {
  const buyer = new Buyer();
  const terms = { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", recurrenceIncrement: 1 } as const;
  // Starts in five days, so the customer leaves before anything of the month has been served.
  const contract = { ...terms, startDate: startOf(addDays(today(), 5)) };
  await buyer.buys({}, 3000, { tipo: "TIPO_CONTRACT", contract });
  buyer.served(510);
  await buyer.pays(2490, "fleet");
  buyer.cancelsService();
  await paysOwn(buyer);
  if (isOpen) await buyer.takesBack();
  const status = (wanted: string) =>
    ask("POST", `/pedidos/${buyer.sale().id}/contract-status`, { status: `CONTRACT_STATUS_${wanted}`, reason: "Saiu" });
  await status("CANCELED");
  if (isOpen) {
    // Cancelled, the contract owes him his 510 as a letter. Made active again, it uses that letter
    // up: 3000 - 510 = 2490.
    expect(buyer.now()).toEqual([0, [], 510]);
    await status("ACTIVE");
    expect(buyer.now()).toEqual([2490, [], 0]);
  } else {
    await ask("POST", `/pedidos/${buyer.sale().id}/contract-balance`);
    // The sale was closed, so the money goes back by way of a title to be paid out ("pag") and not
    // as a letter.
    expect(buyer.open().map(({ tipo, valorAberto }) => [tipo, valorAberto])).toEqual([["pag", 510]]);
  }
  expect(moneyFaults(ana)).toEqual([]);
});

it("relieved taxes come off what the note asks for", async () => {
  const buyer = new Buyer();
  await buyer.buys({ cheese: 2.5, pack: 3 });
  const [cheese, packs] = buyer.sale().produtos!;
  // These lines replace the usual ones of the note: 229.55 + 9.53 - 12 = 227.08. The relief of the
  // cheese lowers the debt although the tax belongs to the packs.
  buyer.noted({
    produtos: [
      { vendaItemId: cheese!.id, impostos: { icms: { desoneracaoValor: 12 } } },
      { vendaItemId: packs!.id, impostos: { icms: { stValor: 9.53 } } },
    ],
  });
  expect(buyer.now()[0]).toBe(227.08);
});

it("till, truck, payment page and its boleto ask for the note's taxes, and a former boleto ends", async () => {
  const buyer = new Buyer();
  await buyer.buys(A);
  const { id: originId = "" } = buyer.sale();
  const boleto = () => ask("POST", "/checkout/boleto", { paymentMethodId: "boleto", originId });
  // Gives each charge as the last word of its status and its value, sorted, so that the order in
  // which the page lists them doesn't matter.
  const charges = async () =>
    (
      await ask<{ transactionList: { status: string; value: number }[] }>("GET", `/checkout/documento/${originId}`)
    ).transactionList
      .map(({ status, value }) => `${status.split("_").at(-1)} ${value}`)
      .sort();
  await boleto();
  expect(await charges()).toEqual(["PENDING 229.55"]);
  const said = buyer.noted().eventos!.at(-1)!.descricao;
  // The pattern takes \s after R$ because formatted money may have a no-break space there. The
  // same sentence has to appear on the note and on the sale.
  expect(said).toMatch(/soma R\$\s9,53 de impostos: faltam R\$\s239,08. A cobrança de R\$\s229,55 não vale mais/);
  expect(buyer.sale().events!.at(-1)!.description).toBe(said);
  // Asking again after the note makes a second charge for 239.08, and the one for 229.55 must be
  // cancelled, or the customer could pay either.
  await boleto();
  expect(await charges()).toEqual(["CANCELED 229.55", "PENDING 239.08"]);
  const page = await ask<{ openValue: number }>("GET", `/public/checkout/loja/${originId}`);
  const { shipment } = await ask<{ shipment: { id: string } }>("POST", "/shipments", { shipment: {} });
  const items = buyer.sale().produtos!.map(({ id, quantidade }) => ({
    orderId: originId,
    orderItemId: id,
    quantity: quantidade,
  }));
  await ask("POST", `/shipments/${shipment.id}/orders`, { items });
  const { results } = await ask<{ results: { balance: number }[] }>("POST", `/shipments/${shipment.id}/invoice`);
  expect([page.openValue, results.map(({ balance }) => balance)]).toEqual([239.08, [239.08]]);
  const { troco, pedido } = await buyer.pays(250);
  // The change is counted from price and taxes, 250 - 239.08 = 10.92, but the sale's own total
  // stays at the price without taxes.
  expect([troco, pedido!.situacao, pedido!.valorTotal]).toEqual([10.92, "FECHADO", 229.55]);
});

it("a note that is answered after the payment has a title, due with the next instalment and on its terms", async () => {
  const [late, onCredit] = [new Buyer(), new Buyer()];
  await late.buys(A);
  // A note without an answer asks for nothing yet, so 229.55 closes the sale and leaves no debt.
  // Only its authorisation brings the 9.53.
  const waiting = late.noted({ situacao: "PENDENTE" });
  await late.pays(229.55);
  expect(late.now()[0]).toBe(0);
  const answered = tellOrders(ana, notes(ana).update(waiting.id!, { ...waiting, situacao: "AUTORIZADA" }));
  const [own] = late.own();
  // The sale was paid in cash and has no instalment to go by, so the title is due today. The sale
  // on credit below passes on the due date of its first instalment and its kind of payment.
  expect([own!.valor, dayOf(own!.vencimento!)]).toEqual([9.53, today()]);
  expect(answered.eventos!.at(-1)!.descricao).toMatch(`já estava fechada. A nota soma`);
  expect(answered.eventos!.at(-1)!.descricao).toMatch(`conta nº ${own!.numero}, sem boleto`);

  await onCredit.buys({ pack: 10 });
  await onCredit.pays(441, "boleto", { numeroParcelas: 2 });
  onCredit.noted();
  const [first] = onCredit.open();
  expect(onCredit.own()).toMatchObject([{ valor: 31.75, vencimento: first!.vencimento, tipoPagamento: "BOLETO" }]);
});

it("planned payments go on covering the sale", async () => {
  const buyer = new Buyer();
  await buyer.buys({ pack: 10 });
  await buyer.plans(441, "boleto", 2);
  const planned = () => buyer.sale().pagamentos!.flatMap(({ parcelas = [] }) => parcelas.map(({ valor }) => valor));
  const { id } = buyer.noted();
  // The taxes go into the first planned instalment, 220.50 + 31.75 = 252.25, and out of it again
  // with the note. Otherwise the plan would no longer cover the sale and effectuating it would
  // leave a rest.
  expect(planned()).toEqual([252.25, 220.5]);
  buyer.cancelsNote(id);
  expect(planned()).toEqual([220.5, 220.5]);
  buyer.noted();
  await ask("POST", `/pedidos/${buyer.sale().id}/effectuate`);
  expect([buyer.sale().situacao, buyer.now()[1]]).toEqual(["FECHADO", [252.25, 220.5]]);

  const atDoor = new Buyer();
  await atDoor.buys(A);
  await atDoor.plans(229.55, "cash");
  atDoor.noted();
  // planned() still reads the first buyer, whose instalments must not have changed. The plan in
  // cash has grown to 239.08 as a whole.
  expect([planned(), atDoor.sale().pagamentos![0]!.valorPago]).toEqual([[252.25, 220.5], 239.08]);
  const served = new Buyer();
  await served.buys({}, 300);
  await served.plans(300, "boleto", 3);
  served.served(15);
  expect(served.sale().pagamentos![0]).toMatchObject({
    valorPago: 285,
    parcelas: [95, 95, 95].map((valor) => ({ valor })),
  });
});

it("each sale of a note asks for its own part, and one receipt closes them", async () => {
  const debts = ({ sales }: Buyer) => sales.map((id) => orders(ana).get(id).divida ?? 0);
  const [buyer, insured, served] = [new Buyer(), new Buyer(), new Buyer()];
  for (const one of [buyer, insured]) for (const pack of [2, 4]) await one.buys({ pack });
  for (const price of [300, 200]) await served.buys({}, price);
  buyer.noted();
  insured.noted({ totalSeguro: 10 });
  served.served(15);
  // Taxes follow each sale's own packs, 6.35 and 12.70. The insurance of 10 is divided by value,
  // 3.33 and 6.67, and the 15 withheld from services by 300 to 200, so 9 and 6.
  expect([buyer, insured, served].map(debts)).toEqual([
    [94.55, 189.1],
    [97.88, 195.77],
    [291, 194],
  ]);
  // 283.65 is exactly 94.55 + 189.10. One payment for both sales has to cover their taxes too, or
  // one of them would stay open.
  await ask("POST", "/pedidos/payments", {
    parentIds: buyer.sales,
    payments: [{ id: newId(), formaPagamentoId: "pix", valorPago: 283.65 }],
  });
  expect([debts(buyer), buyer.sales.map((id) => orders(ana).get(id).situacao)]).toEqual([
    [0, 0],
    ["FECHADO", "FECHADO"],
  ]);
});

it("what comes back takes its taxes along, but no insurance, and leaves the note's other sales alone", async () => {
  /** Takes pieces of a sale back, and answers the letter for them. */
  const returned = async (order: PedidoJson, quantidade: number) => {
    const itens = [{ vendaItemId: order.produtos![0]!.id, quantidade }];
    const { devolucao } = await ask<FinalizaDevolucaoResponseJson>("POST", "/devolucao/gera-from-pedido", {
      pedidoId: order.id,
      itens,
    });
    const done = await ask<FinalizaDevolucaoResponseJson>("POST", `/devolucao/${devolucao!.id}/finaliza`, {
      gerarCartaCredito: true,
    });
    // The answer is 0 where the return made no letter, as with the sale on credit: there the open
    // title is reduced and no money is owed back.
    return ana.records(CartaCreditoSchema).find(done.devolucao!.cartaCreditoId ?? "")?.valor ?? 0;
  };
  const [paid, onCredit, joined, insured] = [new Buyer(), new Buyer(), new Buyer(), new Buyer()];
  for (const one of [paid, onCredit]) {
    await one.buys({ pack: 2 });
    one.noted();
  }
  await paid.pays(94.55);
  await onCredit.pays(94.55, "boleto");
  for (const one of [joined, insured]) {
    for (const pack of [2, 4]) await one.buys({ pack });
    one.noted({ totalSeguro: one === insured ? 10 : 0 });
    await ask("POST", "/pedidos/payments", {
      parentIds: one.sales,
      payments: [{ id: newId(), formaPagamentoId: "pix", valorPago: one.now()[0] }],
    });
  }
  // Half of 94.55 is 47.275. The first piece gets 47.28 and the last one the remaining 47.27, so
  // both together give back exactly what was paid.
  expect([await returned(paid.sale(), 1), await returned(paid.sale(), 1)]).toEqual([47.28, 47.27]);
  expect([await returned(onCredit.sale(), 2), onCredit.now()]).toEqual([0, [0, [], 0]]);
  // Returning all of one sale gives its goods and taxes, 189.10. The insured sale had paid 97.88,
  // but its 3.33 of insurance don't come back, which leaves 94.55.
  expect([await returned(joined.sale(1), 4), await returned(insured.sale(0), 2)]).toEqual([189.1, 94.55]);
  expect(moneyFaults(ana)).toEqual([]);
});

it("fine and interest follow what is asked for", async () => {
  const buyer = new Buyer();
  const dueDate = startOf(addDays(today(), -5));
  await buyer.buys({}, 960, {
    tipo: "TIPO_CONTRACT",
    contract: {
      type: "CONTRACT_TYPE_PRE_PAID",
      recurrenceType: "MONTHLY",
      recurrenceIncrement: 1,
      startDate: dueDate,
      dueDate,
      multaPercentual: 2,
      jurosMesPercentual: 1,
    },
  });
  // Five days late: 2 % fine is 19.20, and 1 % a month for 5 of 30 days is 1.60, so 980.80. With
  // 28.80 withheld both are taken from 931.20, 18.62 and 1.55, which makes 951.37.
  expect(buyer.now()[0]).toBe(980.8);
  buyer.served(28.8);
  expect(buyer.now()[0]).toBe(951.37);
});

it("who buys on account finds the taxes on his next invoice", async () => {
  // Invoices twice and answers both amounts. If the note comes early, its taxes are in the first
  // invoice and nothing is left for the second; if it comes late, the second holds just the 9.53.
  const agreement = async (buyer: Buyer, isEarly: boolean) => {
    const pessoaNome = buyer.pessoa.nome;
    const { id } = ana
      .records(ConvenioSchema)
      .create({ pessoaId: buyer.id, pessoaNome, ativo: true, formaPagamentoId: "fleet", fechamento: 3 });
    const invoice = async () => (await ask<FaturaResponseJson>("POST", `/convenios-frota/${id}/fatura`)).valor;
    await buyer.buys(A);
    await buyer.pays(229.55, "fleet");
    if (isEarly) buyer.noted();
    const first = await invoice();
    if (!isEarly) buyer.noted();
    return [first, await invoice()];
  };
  expect([await agreement(new Buyer(), true), await agreement(new Buyer(), false)]).toEqual([
    [239.08, 0],
    [229.55, 9.53],
  ]);
});

it("a limit counts the taxes with which he buys, and refuses none that come later", async () => {
  // The limit of 235 lies between the price, 229.55, and the price with taxes, 239.08. Thus the
  // early note makes the purchase too large, while the late one may go past the limit, because the
  // purchase has already been made.
  const [early, late] = [0, 1].map(() => new Buyer({ cliente: { limiteCredito: 235 } })) as [Buyer, Buyer];
  await early.buys(A);
  early.noted();
  expect(await outcome(early.pays(239.08, "boleto"))).toMatch(/esta venda pede R\$\s239,08/);
  await late.buys(A);
  await late.pays(229.55, "boleto");
  late.noted();
  expect(late.now()[0]).toBe(239.08);
});

it("a cancelled sale takes its letter and its own titles along, with the money", async () => {
  const [buyer, spent] = [new Buyer(), new Buyer()];
  const moved = ({ id }: Buyer) => ana.records(MovimentoCaixaSchema).sum("valor", { match: { pessoaId: id } });
  const cancel = ({ sales: [id] }: Buyer) => outcome(ask("POST", `/pedidos/${id}/cancel`, { reason: "Desistiu" }));
  for (const one of [buyer, spent]) {
    await one.buys({ pack: 2 });
    await one.pays(88.2);
    one.noted();
    await paysOwn(one);
    one.cancelsNote();
  }
  // Both buyers paid 88.20 for the sale and 6.35 for the note, whose cancelling turned the latter
  // into a letter. Cancelling the sale must bring the cash movements back to 0 and end the letter.
  expect([buyer.letter()!.saldo, moved(buyer)]).toEqual([6.35, 94.55]);
  expect([await cancel(buyer), buyer.letter()!.situacao, moved(buyer)]).toEqual(["done", "CANCELADA", 0]);
  await spends(spent);
  // Once the letter is spent its value can't be taken back, so the sale can't be cancelled either.
  expect(await cancel(spent)).toMatch("já foi usada");
  expect(moneyFaults(ana)).toEqual([]);
});

it("merged sales keep what was paid because of their notes, and have it again when the merge is undone", async () => {
  const buyer = new Buyer();
  await buyer.buys({ pack: 2 });
  await buyer.pays(88.2);
  buyer.noted();
  await paysOwn(buyer);
  buyer.cancelsNote();
  await buyer.takesBack();
  // 6.35 of the 88.20 are here already.
  expect(buyer.now()).toEqual([81.85, [], 0]);
  await buyer.buys({ pack: 1 });
  const ids = [...buyer.sales];
  const moved = () => ana.records(MovimentoCaixaSchema).sum("valor", { match: { pessoaId: buyer.id } });
  // The same two sales are merged three times. The first two merges are undone, once by cancelling
  // and once by deleting, and the last one stays for the note at the end.
  for (const end of ["cancel", "delete", ""]) {
    const { id } = (await ask("POST", "/pedidos/mescla", { tipo: "ped", ids })).pedido;
    // The merged sale takes the place of both in the buyer's list, otherwise now() would go on
    // reading the old ones. After each undoing they are put back in the same order.
    buyer.sales.splice(0, 2, id!);
    // 81.85 and the new pack's 44.10 make 125.95. The 6.35 paid before must neither get lost nor
    // count twice on the way, so debt and cash are the same merged and apart.
    expect([buyer.now()[0], unsettledBy(ana, buyer.sale()), moved()]).toEqual([125.95, 0, 6.35]);
    if (!end) continue;
    await (end === "cancel"
      ? ask("POST", `/pedidos/${id}/cancel`, { reason: "Engano" })
      : ask("DELETE", `/pedidos/${id}`));
    buyer.sales.splice(0, 1, ...ids);
    expect([buyer.now()[0], unsettledBy(ana, buyer.sale(0)), moved()]).toEqual([125.95, 0, 6.35]);
  }
  buyer.noted();
  expect(buyer.now()[0]).toBe(135.48);
});

it("sales are merged also if each had a letter because of its note", async () => {
  const ids: string[] = [];
  const [first, second] = [new Buyer(), new Buyer()];
  // Gives the second buyer the id and person of the first but a list of sales of his own, so each
  // sale gets its own note and letter for the same customer.
  for (const buyer of [first, Object.assign(second, { id: first.id, pessoa: first.pessoa })]) {
    await buyer.buys({ pack: 2 });
    await buyer.pays(88.2);
    buyer.noted();
    await paysOwn(buyer);
    buyer.cancelsNote();
    await buyer.takesBack();
    ids.push(...buyer.sales);
  }
  // Twice 88.20 less twice 6.35, so both letters count for the merged sale.
  expect((await ask("POST", "/pedidos/mescla", { tipo: "ped", ids })).pedido.divida).toBe(163.7);
});

it("sales and commissions don't grow with a tax, money and income do", async () => {
  const income = () => {
    const ever = { start: new Date(0), end: new Date("2200-01-01"), isCash: false, currency: "BRL" };
    const { planoContaId = "" } = usualPlaces(ana, true);
    // Adds up, in cents, only the entries of the one account that usualPlaces names for income.
    // Other tests post there as well, hence the difference to an earlier reading.
    return [...earnings(ana, ever)].reduce(
      (cents, { accountId, amount }) => cents + (accountId === planoContaId ? amount : 0),
      0,
    );
  };
  const earned = income();
  const { id } = ana.records(PersonSchema).create({ name: "Davi", vendedor: { comissao: 3 } });
  const buyer = new Buyer();
  const since = Number(ana.records(MovimentoCaixaSchema).sum("valor"));
  await buyer.buys(A, 0, { vendedor: { id, nome: "Davi" } });
  buyer.noted();
  await buyer.pays(239.08);
  await buyer.buys({}, 960, { vendedor: { id, nome: "Davi" } });
  // Drops the first sale from the list, so that the NFS-e covers the service sale alone.
  buyer.sales.shift();
  buyer.served(28.8);
  await buyer.pays(931.2);
  const { comissaoValor, valorTotal } = buyer.sale();
  // The commission is 3 % of the full 960. That it equals the 28.80 withheld is a coincidence of
  // the figures; 3 % of the net 931.20 would be 27.94.
  expect([comissaoValor, valorTotal]).toEqual([28.8, 960]);
  // Cash and income both grow by 239.08 + 931.20 = 1170.28: with the tax that was added, and
  // without the one withheld.
  expect(toCents(ana.records(MovimentoCaixaSchema).sum("valor")) - toCents(since)).toBe(1_170_28);
  expect(income() - earned).toBe(1_170_28);
});

/**
 * Reads the amount from the note that the sale currently names, because the random steps make
 * notes with different amounts.
 */
const withheldBy = ({ nfseId = "" }: PedidoJson) => toCents(ana.records(NfseSchema).get(nfseId).impostos?.valorRetido);

/** Steps of people. One that isn't possible at the moment answers nothing. */
const moves: ((buyer: Buyer, part: number) => unknown)[] = [
  (buyer) => buyer.sale().nfeSituacao !== "AUTORIZADA" && buyer.noted(),
  (buyer) => buyer.sale().nfeSituacao === "AUTORIZADA" && buyer.cancelsNote(buyer.sale().nfeId),
  (buyer, part) => buyer.sale().nfseSituacao !== "AUTORIZADA" && buyer.served(part % 2 ? 15 : 7.77),
  (buyer) => buyer.sale().nfseSituacao === "AUTORIZADA" && buyer.cancelsService(buyer.sale().nfseId),
  (buyer, part) => buyer.sale().divida && buyer.pays(fromCents(Math.ceil(toCents(buyer.sale().divida) / part))),
  (buyer, part) => buyer.sale().divida && buyer.pays(buyer.sale().divida as number, "boleto", { numeroParcelas: part }),
  (buyer) => {
    // Looks for the last payment that still counts. Without one the step answers nothing and
    // another is tried.
    const last = buyer.sale().pagamentos?.findLast(isEffective);
    return last && ask("POST", `/pedidos/${buyer.sale().id}/payments/${last.id}/cancel`, { reason: "Engano" });
  },
  (buyer, part) => {
    const [title] = buyer.open();
    // Rounds up, so that even one cent divided by three still pays a cent and never nothing. With
    // part 1 the title is paid in full.
    const valor = fromCents(Math.ceil(toCents(title?.valorAberto) / part));
    return title && bookPayment(ana, title.id!, { valor, formaPagamentoId: "pix" });
  },
  (buyer) => {
    const isMoney = (payment: PagamentoJson) => isBooked(payment) && toCents(payment.valor) > 0;
    // Searches titles in any state, since one that is paid up is no longer among the open ones.
    // Entries of zero or less are passed over.
    const title = titles(ana)
      .list({ match: { pessoaId: buyer.id } })
      .find(({ pagamentos = [] }) => pagamentos.some(isMoney));
    return title && cancelPayment(ana, title.id!, title.pagamentos!.find(isMoney)!.id!, "Engano");
  },
  (buyer) => buyer.open().length > 1 && joins(buyer),
  (buyer) => buyer.letter()?.saldo && spends(buyer),
];

it("whatever comes first, the customer owes price and taxes, less what he has paid", async () => {
  // A move is an index into the list of steps, part divides amounts or counts instalments.
  // fast-check shrinks a failing sequence towards fewer and smaller steps.
  const step = fc.record({ move: fc.nat(moves.length - 1), part: fc.integer({ min: 1, max: 3 }) });
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 4, maxLength: 16, size: "max" }), async (steps) => {
      const buyer = new Buyer();
      await buyer.buys({ pack: 3, cheese: 1 }, 300);
      let spent = 0;
      for (const { move, part } of steps) {
        // Read before the step, because spending empties the letter and its amount couldn't be
        // known afterwards.
        const held = toCents(buyer.letter()?.saldo);
        // The first step that is possible, and that nobody refuses.
        const work = async (index: number) => {
          // Turns "nothing to do" into a refusal, so that it is treated like a step the gateway
          // itself refuses.
          if (!(await moves[index]!(buyer, part))) throw invalid("Não há o que fazer.");
          // Relies on spending the letter being the last entry of moves. A new step has to go
          // before it.
          if (index === moves.length - 1) spent += held;
        };
        // Goes round the list once from the chosen move: with eleven steps, 9 is followed by 10,
        // 0, 1 and so on. A random choice that isn't possible thus becomes the next possible one
        // instead of being lost.
        const order = moves.map((_, index) => (move + index) % moves.length);
        for (const index of order) if ((await outcome(work(index))) === "done") break;

        const sale = buyer.sale();
        // Counts only what was paid at once on the sale. Parts on credit count when their titles
        // are paid, and those payments are added from the titles below.
        const immediate = (sale.pagamentos ?? []).filter((payment) => isEffective(payment) && payment.avista);
        const paid = titles(ana)
          .list({ match: { pessoaId: buyer.id } })
          .flatMap(({ pagamentos = [] }) => pagamentos.filter(isBooked));
        const received =
          immediate.reduce((cents, payment) => cents + keptCents(sale, payment), 0) +
          toCents(sum(paid.map(({ valor }) => valor)));
        // Three packs are taxed with 9.53 and this buyer's goods never change, so the amount is
        // fixed as long as the note stands.
        const added = sale.nfeSituacao === "AUTORIZADA" ? 9_53 : 0;
        const withheld = sale.nfseSituacao === "AUTORIZADA" ? withheldBy(sale) : 0;
        const [owed, , letter] = buyer.now();
        // The price is 471.20. With both notes, 15 withheld and nothing paid, 465.73 are owed.
        // Somebody who paid too much has a letter, which counts as a negative debt; once spent, it
        // no longer offsets anything, so its amount is added back. Nothing may be left unsettled
        // after any step.
        expect([unsettledBy(ana, sale), toCents(owed) - toCents(letter)]).toEqual([
          0,
          toCents(sale.valorTotal) + added - withheld - received + spent,
        ]);
      }
    }),
    { numRuns: 20 },
  );
  expect(moneyFaults(ana)).toEqual([]);
}, 120_000);
