/** Months of a company, added up by hand: what it earned and spent, and what came in and went out. */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import type { CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { VendaCartaoSchema } from "#schema/vendacartao/venda_cartao_pb.js";
import { fromCents } from "../../../src/core/money/money.ts";
import { moneyFaults } from "../../checkMoney.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { bookPayment, lowerPayable, makeTitles, titles, type TitleLine } from "../titles/shared/titles.ts";
import { notes } from "../nfe/shared/notes.ts";
import { tellOrders } from "../nfe/shared/orders.ts";
import { tellOrders as tellOfServices } from "../nfse/shared/orders.ts";
import { orders } from "../orders/shared/orders.ts";
import { continueRecurring } from "../titles/daily.rules.ts";
import { earnings } from "./earnings.ts";
import { renewBooks } from "./olderBooks.rules.ts";
import { openBooks } from "./shared/standardChart.ts";

/**
 * Short names for the accounts that the examples touch, each with the account's name in the chart.
 * The map is read both ways: account() goes from the short name to the record of that name, and
 * statement() goes back from the record's name to the short one. A name that is spelled otherwise
 * than in the chart therefore breaks both.
 */
const accounts = {
  Sales: "Vendas de produtos e serviços",
  Freight: "Fretes cobrados",
  Received: "Juros recebidos",
  Paid: "Juros pagos",
  Discounts: "Descontos obtidos",
  Fees: "Taxas de cartão",
  Goods: "Compra para revenda",
  Office: "Material de escritório",
  Machines: "Máquinas, móveis e veículos",
  Rent: "Aluguel",
  Energy: "Energia elétrica",
  Commissions: "Comissões",
  Other: "Outras despesas",
};
type Account = keyof typeof accounts;
/**
 * The place in this list gives the month's number: on() and statement() add one to the index and
 * write it after "2027-0". That form holds for one digit only, and statement() already needs the
 * month after the last one.
 */
const months = ["J", "F", "M"] as const;
/**
 * Amounts in reais, not in cents. Income is positive and cost is negative. A month or an account
 * that comes to zero is left out, as statement() leaves it out too.
 */
type Months = Partial<Record<(typeof months)[number], Partial<Record<Account, number>>>>;

interface Example {
  name: string;
  /**
   * May return a promise or nothing; the runner awaits either. The steps move the clock themselves
   * and must leave the shop in the state that the two statements are read from.
   */
  steps: (shop: Shop) => unknown;
  accrual: Months;
  /** Missing: the same as by accrual. */
  cash?: Months;
}

/**
 * Filled once before the tests. Shop.post() reads it as well, so no shop can post before beforeAll
 * is done.
 */
let companies: TestCompanies;
beforeAll(async () => {
  // Each example gets a company of its own, numbered by its place in the list, so the records of
  // one can't slip into the sums of another. The list is declared further down, which works
  // because this callback runs only after the whole module has been evaluated.
  companies = await makeWholeCompanies([
    { id: "frotas", name: "Frotas" },
    { id: "obras", name: "Obras" },
    { id: "antiga", name: "Antiga" },
    ...examples.map((_, index) => ({ id: `loja${index}`, name: `Loja ${index}` })),
  ]);
});
afterAll(() => companies.close());
afterEach(() => void vi.useRealTimers());

/** Sets the clock: "F 10" is the 10th of February 2027, at noon. */
function on(day: string): void {
  // The cast is unchecked: with a letter that is not in the list, indexOf gives -1 and the date
  // gets the month 00, which is invalid.
  const [month, date] = day.split(" ") as [(typeof months)[number], string];
  // Noon at -03:00 is 15:00 UTC, so the day and the month are the same in both zones. "J 5"
  // becomes 2027-01-05T12:00:00-03:00.
  const moment = `2027-0${months.indexOf(month) + 1}-${date.padStart(2, "0")}T12:00:00-03:00`;
  // Only Date is replaced. Timers stay real, so whatever the calls wait for still runs, while each
  // new Date() gives the same moment until the next on().
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(moment) });
}

/**
 * One company with its books, and the everyday acts that the examples are told in. Some acts go
 * through the routes with post(), others call the shared functions directly, as owe(), settle()
 * and the notes do. The clock is not held here: each act falls on the day that on() set last.
 */
class Shop {
  readonly context: Context;
  /**
   * One counter for payments, origins of titles and numbers of notes. Sharing it leaves gaps in
   * each series, but no two payments or origins within a shop get the same id.
   */
  private sales = 0;
  constructor(context: Context) {
    this.context = context;
    // The chart has to stand before account() looks an account up by its name.
    openBooks(context);
    const methods = context.records(PaymentMethodSchema);
    // With this flag a payment leaves a title open instead of bringing money in at once: a sale on
    // "credit" shows in the accrual statement that day, and in the cash one only after settle().
    const later = { lancarContasReceber: true };
    methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
    methods.create({ nome: "Crediário", tipoPagamento: "CREDIARIO", ...later }, "credit");
    // A fine of 2 per cent and interest of 1 per cent a month, which the examples of late payment
    // count with.
    methods.create({ nome: "Crediário com juros", tipoPagamento: "CREDIARIO", ...later, multa: 2, juros: 1 }, "strict");
    // The fee is in per cent: 500 by card costs 15, and a title of 485 is left to settle.
    methods.create({ nome: "Cartão", tipoPagamento: "CARTAO CREDITO", ...later, taxaAdm: 3 }, "card");
    methods.create({ nome: "Pix", tipoPagamento: "PIX", taxaAdm: 0.99 }, "pix");
    methods.create({ nome: "Pix sem taxa", tipoPagamento: "PIX" }, "pix0");
    methods.create({ nome: "Carta de crédito", tipoPagamento: "CARTA CREDITO" }, "letter");
    context.records(CaixaSchema).create({ nome: "Banco", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }, "bank");
    context.records(PersonSchema).create({ name: "Rita Prado" }, "rita");
    context.records(ServicoSchema).create({ nome: "Manutenção", un: "UN", valorUnitario: 1 }, "care");
    context.records(ProdutoSchema).create({ nome: "Vaso", un: "UN", valorUnitario: 1, situacao: "ATIVO" }, "vaso");
  }

  post<T = object>(path: string, body: object = {}, verb = "POST"): Promise<T> {
    return companies.call<T>(this.context, verb, path, body);
  }

  /**
   * Makes an order with a single line, "l1", which note() and takeBack() refer to. The members in
   * more are spread last, so they replace the ones given here. An order alone earns nothing in
   * these examples; a payment or a note has to follow.
   */
  async order(valorUnitario: number, quantidade = 1, more: object = {}): Promise<string> {
    const produtos = [{ id: "l1", produtoId: "vaso", quantidade, valorUnitario }];
    const pessoa = { id: "rita", nome: "Rita Prado" };
    return (await this.post<{ pedido: PedidoJson }>("/pedidos", { pedido: { tipo: "ped", pessoa, produtos, ...more } }))
      .pedido.id!;
  }

  pay(orderId: string, formaPagamentoId: string, valorPago: number, more: object = {}): Promise<unknown> {
    // What belongs to the form of payment comes in through more, such as numeroParcelas for
    // instalments or cartaCreditoId for the letter that pays.
    const payment = { id: `pagamento${++this.sales}`, formaPagamentoId, valorPago, ...more };
    return this.post(`/pedidos/${orderId}/payments`, { payments: [payment] });
  }

  async sell(formaPagamentoId: string, amount: number, more: object = {}): Promise<string> {
    const id = await this.order(amount);
    await this.pay(id, formaPagamentoId, amount, more);
    return id;
  }

  cancel(orderId: string): Promise<unknown> {
    return this.post(`/pedidos/${orderId}/cancel`, { reason: "Desistência" });
  }

  /** The open titles, the first due first. */
  open(): ContasJson[] {
    // Due dates are compared as ISO text, which sorts by time as long as they are written alike.
    // Titles due at the same moment go by their number, so that "the first" is the same one in
    // each run.
    return titles(this.context)
      .list({ match: { situacao: "PENDENTE" } })
      .toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!) || a.numero! - b.numero!);
  }

  /**
   * Without a title it takes the one that is due first at the moment of the call, and fails if
   * none is open. To give only the second argument, pass undefined as the first. The bank is the
   * default till, and more can replace it: a debt paid by card passes an empty caixaId, since no
   * money has come in yet.
   */
  settle({ id = "" }: ContasJson = this.open()[0]!, more: object = {}): void {
    bookPayment(this.context, id, { caixaId: "bank", ...more });
  }

  account(name: Account): Pick<ContasJson, "planoContaId" | "planoContaNome"> {
    const nome = accounts[name];
    return {
      planoContaId: this.context.records(PlanoContaSchema).first({ match: { nome } })!.id,
      planoContaNome: nome,
    };
  }

  /**
   * Makes a title straight through makeTitles, as the outcome of a purchase entry and not as
   * something typed. The difference matters: when change() lowers such a bill, the difference
   * falls in the month of the change, while a typed bill is corrected in its own month. The fresh
   * origemId keeps two equal debts apart.
   */
  owe(tipo: "pag" | "rec", place: Account, valor: number, more: Partial<TitleLine> = {}): ContasJson {
    const origemId = `conta${++this.sales}`;
    const line = { key: "1", descricao: `${place} ${valor}`, valor, ...this.account(place), ...more };
    return makeTitles(this.context, { tipo, origem: "ENTRADA", origemId }, [line])[0]!;
  }

  /** A title that somebody types. */
  async type(place: Account, valor: number, more: object = {}): Promise<ContasJson> {
    // Twenty days from the clock of the example, in milliseconds. A bill typed on 12 January falls
    // due on 1 February unless more gives another date.
    const vencimento = new Date(Date.now() + 20 * 86_400_000).toISOString();
    const contas = { descricao: `Conta de ${place}`, valor, vencimento, ...this.account(place), ...more };
    return (await this.post<{ contas: ContasJson }>("/contas", { tipo: "pag", contas })).contas;
  }

  change({ id }: ContasJson, valor: number): Promise<unknown> {
    // The mask names the one member to be changed, so the body needs no other member of the title.
    return this.post(`/contas/${id}`, { id, contas: { valor }, updateMask: { paths: ["valor"] } }, "PUT");
  }

  giveUp({ id }: ContasJson): Promise<unknown> {
    // Also serves for a title that join() made. There it takes the joining apart: the old debts
    // remain earned, and only the fine that was added is taken back.
    return this.post("/contas/cancelar", { id, motivo: "Cliente não vai pagar mais" });
  }

  join(list: readonly ContasJson[], more: object = {}): Promise<unknown> {
    // Without more the titles become one. With parcelas, vencimento and valor they are
    // renegotiated into new instalments of another total.
    return this.post("/contas/mescla", { ids: list.map(({ id }) => id), ...more });
  }

  /** An order for work, without goods. */
  serve(valorUnitario: number): Promise<string> {
    const servicos = [{ id: "s1", servicoId: "care", quantidade: 1, valorUnitario }];
    // The price and quantity of 0 go nowhere: produtos in the third argument replaces the line
    // that order() builds from them. The service line is "s1", the default in noteOfServices().
    return this.order(0, 0, { tipo: "os", produtos: [], servicos });
  }

  /** The note of an order, as it looks once the authority has answered. */
  note(orderId: string, stValor = 0): NfeJson {
    // The record is written directly as authorised, so nothing is sent out. It finds its order
    // through origens and its line through vendaItemId. stValor is a tax that comes on top of the
    // price: an order of 229.55 with 9.53 of it is paid with 239.08.
    const note = notes(this.context).create({
      tipo: "nfe",
      numero: ++this.sales,
      situacao: "AUTORIZADA",
      finalidadeEmissao: "nor",
      dataHoraEmissao: new Date().toISOString(),
      origens: [`pedido:${orderId}`],
      produtos: [{ vendaItemId: "l1", produtoId: "vaso", quantidade: 1, total: 1, impostos: { icms: { stValor } } }],
    });
    // Writing the note is not enough: the order learns of it only through this call. The returned
    // note is what cancelNote() takes later.
    return tellOrders(this.context, note);
  }

  cancelNote(note: NfeJson): void {
    // The same note is stored with its new state first, and the orders are told afterwards, so
    // that they hear of the cancelled one.
    tellOrders(this.context, notes(this.context).update(note.id!, { ...note, situacao: "CANCELADA" }));
  }

  /**
   * valorRetido is the tax that the customer keeps back, which lowers what the work earns: 960
   * with 28.80 withheld gives 931.20. dataCompetencia decides the month of the earning, even if
   * the note is written later. Its default is read at each call, so it follows the clock of the
   * example.
   */
  noteOfServices(orderId: string, valorRetido: number, vendaItemId = "s1", dataCompetencia = new Date()): void {
    const note = this.context.records(NfseSchema).create({
      numero: String(++this.sales),
      situacao: "SITUACAO_AUTORIZADA",
      dataCompetencia: dataCompetencia.toISOString(),
      origens: [`pedido:${orderId}`],
      servicos: [{ vendaItemId, total: 1 }],
      impostos: { valorRetido },
    });
    tellOfServices(this.context, note);
  }

  /** A letter that is sold, or given away. */
  async letter(valor: number, formaPagamentoId = ""): Promise<CartaCreditoJson> {
    // With a form of payment the letter is sold and its money comes in; without one it is given
    // away. That decides what it is worth later: goods paid with a sold letter count as sales,
    // goods paid with a given one don't.
    const cartaCredito = { pessoa: { id: "rita", nome: "Rita Prado" }, valor, formaPagamentoId };
    return (await this.post<{ cartaCredito: CartaCreditoJson }>("/cartas-credito", { cartaCredito })).cartaCredito;
  }

  async takeBack(pedidoId: string, quantidade: number, how: object): Promise<DevolucaoJson> {
    const itens = [{ vendaItemId: "l1", quantidade }];
    // A return takes two calls: the first makes it from the order, the second closes it. Only the
    // second is told how the customer is repaid: by a new letter, in cash, in the way he paid, or,
    // with an empty object, not at all, as when the goods are still on credit.
    const { devolucao } = await this.post<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", {
      pedidoId,
      itens,
    });
    return (await this.post<{ devolucao: DevolucaoJson }>(`/devolucao/${devolucao.id}/finaliza`, how)).devolucao;
  }

  /** What the statement says of each month, by account; and the same by cost centre. */
  statement(isCash: boolean, centroCustoId = ""): Months {
    const chart = this.context.records(PlanoContaSchema);
    const found: Months = {};
    for (const [index, month] of months.entries()) {
      // For "M" the end is built from index 3, so it is the 1st of April. Both bounds are midnight
      // at -03:00, the offset that on() uses too.
      const [start, end] = [index, index + 1].map((place) => new Date(`2027-0${place + 1}-01T00:00:00-03:00`)) as [
        Date,
        Date,
      ];
      // The range stops one millisecond before the next month begins, so that no moment is counted
      // in two months.
      const wanted = { start, end: new Date(end.getTime() - 1), isCash, currency: "BRL", centroCustoId };
      const sums = new Map<string, number>();
      for (const { accountId, amount } of earnings(this.context, wanted)) {
        // An account that the chart doesn't know keeps its id, and one that the map above doesn't
        // know keeps its full name. An amount on an unexpected account thus shows up in the
        // comparison and fails it, instead of being lost.
        const name = chart.find(accountId)?.nome ?? accountId;
        const short = Object.entries(accounts).find(([, nome]) => nome === name)?.[0] ?? name;
        // Several entries may fall on one account, so they are added, and in whole cents: reais
        // appear only after the last addition.
        sums.set(short, (sums.get(short) ?? 0) + amount);
      }
      // Accounts that come to zero are dropped, and a month with nothing left is not set at all.
      // An expected month that is missing can therefore mean entries that cancel each other out,
      // not only a month without any.
      const filled = [...sums].filter(([, cents]) => cents).map(([name, cents]) => [name, fromCents(cents)]);
      if (filled.length) found[month] = Object.fromEntries(filled);
    }
    return found;
  }
}

/**
 * The person to whom a title belongs, in the members that a title has. The letters in letter() are
 * made out to the same person, and can so pay her titles.
 */
const rita = { pessoaId: "rita", pessoaNome: "Rita Prado" };

/**
 * The expected sums are worked out by hand, not by the code under test. In the accrual statement a
 * later event mostly adds an entry in its own month and leaves the earlier month as it was; the
 * examples where the earlier month does change are marked.
 */
const examples: Example[] = [
  {
    name: "a sale in cash that is cancelled in the next month",
    // The cancelling stands in February with its own sign; January keeps its 100. The money goes
    // back on the same day, so the cash statement is the same.
    async steps(shop) {
      on("J 30");
      const id = await shop.sell("cash", 100);
      on("F 2");
      await shop.cancel(id);
    },
    accrual: { J: { Sales: 100 }, F: { Sales: -100 } },
  },
  {
    name: "a part of an order that is paid in advance",
    // Without a note, an order counts as earned as far as it is paid: 40 of 100 in January, and
    // the other 60 in February.
    async steps(shop) {
      on("J 30");
      const id = await shop.order(100);
      await shop.pay(id, "cash", 40);
      on("F 2");
      await shop.pay(id, "cash", 60);
    },
    accrual: { J: { Sales: 40 }, F: { Sales: 60 } },
  },
  {
    name: "an instalment that is paid late",
    async steps(shop) {
      on("J 15");
      await shop.sell("strict", 300, { numeroParcelas: 3 });
      on("F 25");
      // Due on the 15th: a fine of 2.00, and ten days of interest.
      const [first] = shop.open();
      // The due date is moved so that exactly ten days have passed. The instalment is 100, so the
      // fine is 2.00 and the interest 100 × 1% × 10/30 = 0.33, together 2.33. They count as income
      // on the day they are paid.
      titles(shop.context).update(first!.id!, { ...first, vencimento: "2027-02-15T15:00:00Z" });
      shop.settle();
    },
    accrual: { J: { Sales: 300 }, F: { Received: 2.33 } },
    cash: { F: { Sales: 100, Received: 2.33 } },
  },
  {
    name: "a sale on credit that is cancelled in the next month",
    async steps(shop) {
      on("J 30");
      const id = await shop.sell("credit", 441);
      on("F 2");
      await shop.cancel(id);
    },
    accrual: { J: { Sales: 441 }, F: { Sales: -441 } },
    cash: {},
  },
  {
    name: "a debt that is lost",
    // Giving a debt up takes the sale back in the month of the loss. No money ever came, so the
    // cash statement stays empty.
    async steps(shop) {
      on("J 20");
      await shop.sell("credit", 100);
      on("M 10");
      await shop.giveUp(shop.open()[0]!);
    },
    accrual: { J: { Sales: 100 }, M: { Sales: -100 } },
    cash: {},
  },
  {
    name: "a sale by card",
    // By accrual the sale is 500 and the fee 15, both on the day of the sale. The acquirer pays
    // the net amount, so the cash statement knows only 485 of sales and no fee of its own.
    async steps(shop) {
      on("J 6");
      await shop.sell("card", 500);
      on("F 5");
      shop.settle();
    },
    accrual: { J: { Sales: 500, Fees: -15 } },
    cash: { F: { Sales: 485 } },
  },
  {
    name: "an acquirer who pays ten instalments ahead, for less",
    async steps(shop) {
      on("J 6");
      // The fee is rounded on each instalment: 133.98 × 3% gives 4.02, and ten of them make 40.20,
      // where 3% of the whole would give 40.19. What stays to be received is 1339.80 − 40.20 =
      // 1299.60.
      await shop.sell("card", 1339.8, { numeroParcelas: 10 });
      on("F 3");
      await shop.join(shop.open());
      const [whole] = shop.open();
      // The ten titles are one by now, and it is lowered from 1299.60 to 1250.40. On a card title
      // the missing 49.20 counts as a further fee, not as a smaller sale.
      await shop.change(whole!, 1250.4);
      shop.settle();
    },
    accrual: { J: { Sales: 1339.8, Fees: -40.2 }, F: { Fees: -49.2 } },
    cash: { F: { Sales: 1250.4 } },
  },
  {
    name: "a debt that is paid by card",
    async steps(shop) {
      on("J 20");
      await shop.sell("credit", 50);
      on("F 2");
      // This doesn't bring money in: the customer's debt is replaced by one of the card, less 3%
      // of 50, which is 1.50. The next settle() finds that new title, of 48.50, as the open one.
      shop.settle(undefined, { formaPagamentoId: "card", caixaId: "" });
      on("M 4");
      shop.settle();
    },
    accrual: { J: { Sales: 50 }, F: { Fees: -1.5 } },
    cash: { M: { Sales: 48.5 } },
  },
  {
    name: "a card sale that is cancelled in the next month",
    // The fee of 15 comes back along with the sale, as the card title is dropped before anything
    // was paid.
    async steps(shop) {
      on("J 20");
      const id = await shop.sell("card", 500);
      on("F 2");
      await shop.cancel(id);
    },
    accrual: { J: { Sales: 500, Fees: -15 }, F: { Sales: -500, Fees: 15 } },
    cash: {},
  },
  {
    name: "a sale by Pix with a fee, of which one is cancelled in the next month",
    // The fees are 1.98 on 200 and 0.99 on 100. Unlike with a card, the cash statement shows the
    // fee of a Pix on its own account, so both statements agree.
    async steps(shop) {
      on("J 8");
      await shop.sell("pix", 200);
      const id = await shop.sell("pix", 100);
      on("F 2");
      await shop.cancel(id);
    },
    accrual: { J: { Sales: 300, Fees: -2.97 }, F: { Sales: -100, Fees: 0.99 } },
  },
  {
    name: "a debt that is paid by Pix with a fee",
    async steps(shop) {
      on("J 8");
      await shop.sell("credit", 200);
      on("F 2");
      // The fee arises when the debt is paid and not when the goods are sold: 0.99% of 200 is
      // 1.98, in February.
      shop.settle(undefined, { formaPagamentoId: "pix" });
    },
    accrual: { J: { Sales: 200 }, F: { Fees: -1.98 } },
    cash: { F: { Sales: 200, Fees: -1.98 } },
  },
  {
    name: "bills with a discount and with a fine",
    steps(shop) {
      on("J 12");
      // Paid on 10 February, ten days before it is due, so 2% of 1000 is let off: 20. In the
      // accrual statement that is income on an account of its own; in the cash one the goods
      // simply cost 980.
      shop.owe("pag", "Goods", 1000, { vencimento: "2027-02-20T15:00:00Z", descontoDiaPercentual: 2 });
      // This one is late by then: 10% of 300 adds 30 of interest paid. With the 980 of the first
      // bill, cash shows 1280 for goods and 30 beside it.
      shop.owe("pag", "Goods", 300, { vencimento: "2027-01-20T15:00:00Z", multaPercentual: 10 });
      // What is let off of a machine is no income, as its price is no cost.
      shop.owe("pag", "Machines", 500, { vencimento: "2027-02-20T15:00:00Z", descontoDiaPercentual: 2 });
      on("F 10");
      for (const title of shop.open()) shop.settle(title);
    },
    accrual: { J: { Goods: -1300, Machines: -500 }, F: { Discounts: 20, Paid: -30, Machines: 10 } },
    cash: { F: { Goods: -1280, Paid: -30, Machines: -490 } },
  },
  {
    name: "a note of which a part is for the office",
    steps(shop) {
      on("J 12");
      // The second account takes 30% and the first keeps the rest: 700 and 300. A payment in part
      // is shared out the same way, so 500 paid is 350 and 150.
      const { planoContaId: rateioContaId } = shop.account("Office");
      const title = shop.owe("pag", "Goods", 1000, { rateioContaId, rateioPercentual: 30 });
      on("F 10");
      shop.settle(title, { valor: 500 });
    },
    accrual: { J: { Goods: -700, Office: -300 } },
    cash: { F: { Goods: -350, Office: -150 } },
  },
  {
    name: "a rent that comes back each month",
    async steps(shop) {
      on("J 3");
      const vencimento = "2027-01-10T15:00:00Z";
      await shop.type("Rent", 2000, { vencimento, periodicidade: "MENSAL", periodicidadeQuantidade: 2 });
      // Each pass settles the title that is due first: January's rent on 12 January, February's on
      // 12 February. Cost and payment so fall in the same months, and one expectation does for
      // both statements.
      for (const day of ["J 12", "F 12"]) {
        on(day);
        await continueRecurring(shop.context);
        shop.settle();
      }
    },
    accrual: { J: { Rent: -2000 }, F: { Rent: -2000 } },
  },
  {
    name: "a typed bill that is corrected in the next month",
    // A typed bill that is changed was wrong from the start, so January itself now says 350 and
    // February says nothing.
    async steps(shop) {
      on("J 12");
      const title = await shop.type("Energy", 530);
      on("F 3");
      await shop.change(title, 350);
    },
    accrual: { J: { Energy: -350 } },
    cash: {},
  },
  {
    name: "a bill of a purchase that is lowered in the next month",
    // The same change as in the example before, but on a bill that came from a purchase. January
    // keeps its 530, and the 180 less falls in February.
    async steps(shop) {
      on("J 12");
      const title = shop.owe("pag", "Energy", 530);
      on("F 3");
      await shop.change(title, 350);
    },
    accrual: { J: { Energy: -530 }, F: { Energy: 180 } },
    cash: {},
  },
  {
    name: "goods on credit of which a part goes back to the supplier",
    steps(shop) {
      on("J 12");
      const { id = "" } = shop.owe("pag", "Goods", 1000);
      on("F 4");
      // The amount is in cents here, unlike that of change(). What is left to pay in March is 1000
      // − 156 = 844.
      lowerPayable(shop.context, id, { id: "volta", amount: 156_00, reason: "Devolução" });
      on("M 10");
      shop.settle();
    },
    accrual: { J: { Goods: -1000 }, F: { Goods: 156 } },
    cash: { M: { Goods: -844 } },
  },
  {
    name: "debts of two accounts that are joined with a fine, and paid in part",
    async steps(shop) {
      on("J 10");
      for (const account of ["Sales", "Freight"] as const) shop.owe("rec", account, 100, { multaPercentual: 2 });
      on("F 10");
      // The fine of 2% on each debt is added when they are joined, which makes one title of 204,
      // and it counts as income on that day, before it is paid.
      await shop.join(shop.open());
      // Exactly half of 204, so each part is paid by half: 50 for the sales, 50 for the freight
      // and 2 of the fine.
      shop.settle(undefined, { valor: 102 });
    },
    accrual: { J: { Sales: 100, Freight: 100 }, F: { Received: 4 } },
    cash: { F: { Sales: 50, Freight: 50, Received: 2 } },
  },
  {
    name: "joined debts that are taken apart in the next month",
    async steps(shop) {
      on("J 10");
      for (const account of ["Sales", "Freight"] as const) shop.owe("rec", account, 100, { multaPercentual: 2 });
      on("F 10");
      await shop.join(shop.open());
      on("M 10");
      // The joined title is given up, and with it the fine of 4, in March. The sales of January
      // stay, since the old debts are open again and not lost.
      await shop.giveUp(shop.open()[0]!);
    },
    accrual: { J: { Sales: 100, Freight: 100 }, F: { Received: 4 }, M: { Received: -4 } },
    cash: {},
  },
  {
    name: "debts that are renegotiated for less",
    async steps(shop) {
      on("J 10");
      for (const account of ["Sales", "Freight"] as const) shop.owe("rec", account, 100);
      on("F 10");
      // The debts of 200 become two instalments of 90. The 20 that are let off are split evenly
      // over both accounts on the day of the agreement, and so is each instalment: 45 and 45.
      await shop.join(shop.open(), { parcelas: 2, vencimento: "2027-03-10T15:00:00Z", valor: 180 });
      on("M 10");
      shop.settle();
    },
    accrual: { J: { Sales: 100, Freight: 100 }, F: { Sales: -10, Freight: -10 } },
    cash: { M: { Sales: 45, Freight: 45 } },
  },
  {
    name: "a movement that was typed twice",
    async steps(shop) {
      on("J 29");
      const movimentoCaixa = { descricao: "Serviço avulso", valor: 666.2, caixa: "bank", tipoPagamento: "PIX" };
      await shop.post("/movimento-caixa", { movimentoCaixa });
      const { movimentoCaixa: second } = await shop.post<{ movimentoCaixa: MovimentoCaixaJson }>("/movimento-caixa", {
        movimentoCaixa,
      });
      on("F 3");
      // Deleting says that the movement never took place, so it vanishes from January itself;
      // cancelling a sale would leave an entry in February. The movement was typed without an
      // account and counts as a sale.
      await shop.post(`/movimento-caixa/${second.id}`, {}, "DELETE");
    },
    accrual: { J: { Sales: 666.2 } },
  },
  {
    name: "a debt whose card payment is disputed",
    async steps(shop) {
      on("J 20");
      await shop.sell("credit", 50);
      on("F 2");
      shop.settle(undefined, { formaPagamentoId: "card", caixaId: "" });
      on("F 10");
      // The title that is given up is the card's, of 48.50, but the loss is the whole sale of 50.
      // The fee of 1.50 from 2 February is taken back in the same month, comes to zero and so
      // doesn't show.
      await shop.giveUp(shop.open()[0]!);
    },
    accrual: { J: { Sales: 50 }, F: { Sales: -50 } },
    cash: {},
  },
  {
    name: "a voucher that is sold, and pays for goods in the next month",
    // The sale of a voucher brings in money but earns nothing yet. The 150 count as earned when
    // they pay for goods, so all of the 180 falls in February, while February's cash is only the
    // 30.
    async steps(shop) {
      on("J 20");
      const { id: cartaCreditoId } = await shop.letter(150, "cash");
      on("F 14");
      const id = await shop.order(180);
      await shop.pay(id, "letter", 150, { cartaCreditoId });
      await shop.pay(id, "cash", 30);
    },
    accrual: { F: { Sales: 180 } },
    cash: { J: { Sales: 150 }, F: { Sales: 30 } },
  },
  {
    name: "an invoice that is paid twice: the letter pays the next one",
    async steps(shop) {
      on("J 10");
      shop.settle(shop.owe("rec", "Sales", 1002.83, rita));
      // The second payment of the same invoice is kept as a letter: cash shows it twice, 2005.66,
      // and the accrual statement only once. The next invoice is then earned without any money
      // coming in.
      const { id: cartaCreditoId } = await shop.letter(1002.83, "pix0");
      on("F 10");
      shop.settle(shop.owe("rec", "Sales", 900, rita), { cartaCreditoId });
    },
    accrual: { J: { Sales: 1002.83 }, F: { Sales: 900 } },
    cash: { J: { Sales: 2005.66 } },
  },
  {
    name: "an invoice that is paid twice: the money goes back in the next month",
    async steps(shop) {
      on("J 10");
      shop.settle(shop.owe("rec", "Sales", 1002.83, rita));
      const { id } = await shop.letter(1002.83, "pix0");
      on("F 3");
      // The letter is deleted and its money paid out at once, with no title in between. Nothing
      // was earned with it, so the accrual statement doesn't move.
      await shop.post(`/cartas-credito/${id}`, { hard: true }, "DELETE");
    },
    accrual: { J: { Sales: 1002.83 } },
    cash: { J: { Sales: 2005.66 }, F: { Sales: -1002.83 } },
  },
  {
    name: "a deposit that pays for a damage; the rest goes back",
    async steps(shop) {
      on("J 10");
      const { id: cartaCreditoId } = await shop.letter(150, "pix0");
      on("F 3");
      await shop.pay(await shop.order(40), "letter", 40, { cartaCreditoId });
      // Without hard, the unused rest of 150 − 40 = 110 becomes a bill to pay, with the letter as
      // its origin. The next line looks it up by that and pays it.
      await shop.post(`/cartas-credito/${cartaCreditoId}`, {}, "DELETE");
      shop.settle(titles(shop.context).first({ match: { tipo: "pag", origemId: cartaCreditoId } }));
    },
    accrual: { F: { Sales: 40 } },
    cash: { J: { Sales: 150 }, F: { Sales: -110 } },
  },
  {
    name: "goods that come back for a letter, which pays for others",
    async steps(shop) {
      on("J 28");
      const id = await shop.sell("cash", 64);
      on("F 2");
      // The return takes 64 off the sales, but no cash leaves: the customer holds a letter
      // instead. It pays for the goods of March, which are earned in full, 80, with only 16 in
      // cash.
      const { cartaCreditoId } = await shop.takeBack(id, 1, { gerarCartaCredito: true });
      on("M 5");
      const next = await shop.order(80);
      await shop.pay(next, "letter", 64, { cartaCreditoId });
      await shop.pay(next, "cash", 16);
    },
    accrual: { J: { Sales: 64 }, F: { Sales: -64 }, M: { Sales: 80 } },
    cash: { J: { Sales: 64 }, M: { Sales: 16 } },
  },
  {
    name: "goods that a given letter had paid in part come back for another one, which pays for others",
    async steps(shop) {
      on("J 28");
      // This letter was given, so of the order of 55 only the 10 in cash count as a sale.
      const { id: given } = await shop.letter(45);
      const id = await shop.order(55);
      await shop.pay(id, "letter", 45, { cartaCreditoId: given });
      await shop.pay(id, "cash", 10);
      on("F 2");
      // Given back as it was paid: 10 in cash, and the 45 as a new letter. That one must still
      // count as given, which is why the order of 60 in March earns 15.
      const { cartaCreditoId } = await shop.takeBack(id, 1, { devolverComoPagou: true });
      on("M 5");
      const next = await shop.order(60);
      await shop.pay(next, "letter", 45, { cartaCreditoId });
      await shop.pay(next, "cash", 15);
    },
    accrual: { J: { Sales: 10 }, F: { Sales: -10 }, M: { Sales: 15 } },
    cash: { J: { Sales: 10 }, F: { Sales: -10 }, M: { Sales: 15 } },
  },
  {
    name: "goods on credit that come back before they are paid",
    async steps(shop) {
      on("J 28");
      const id = await shop.sell("credit", 100);
      on("F 2");
      // The return lowers the open title, so no repayment has to be chosen and no money moves.
      await shop.takeBack(id, 1, {});
    },
    accrual: { J: { Sales: 100 }, F: { Sales: -100 } },
    cash: {},
  },
  {
    name: "a noted sale of last month that a letter is to pay",
    async steps(shop) {
      on("J 30");
      const { id: cartaCreditoId } = await shop.letter(30);
      const id = await shop.order(50);
      shop.note(id);
      on("F 3");
      const payments = [{ id: "planned", formaPagamentoId: "letter", cartaCreditoId, valorPago: 30 }];
      // The payment is only planned, and the flag keeps it from being posted. The note has earned
      // the whole 50 in January, and that must not fall by the 30 of a given letter before the
      // letter has really paid.
      await shop.post(`/pedidos/${id}/payments`, { payments, skipFinancialPostings: true });
    },
    accrual: { J: { Sales: 50 } },
    cash: {},
  },
  {
    name: "a letter that was given away pays a debt, and a part of a sale",
    async steps(shop) {
      on("J 10");
      await shop.sell("credit", 60);
      on("F 10");
      const { id: cartaCreditoId } = await shop.letter(50);
      // February is missing from the accrual statement because two amounts meet there: a given
      // letter that pays 30 of an old debt takes 30 off the sales, and the new order adds the 30
      // that are paid in cash.
      shop.settle(undefined, { cartaCreditoId, valor: 30 });
      const id = await shop.order(50);
      await shop.pay(id, "letter", 20, { cartaCreditoId });
      await shop.pay(id, "cash", 30);
    },
    accrual: { J: { Sales: 60 } },
    cash: { F: { Sales: 30 } },
  },
  {
    name: "a cycle with a note that is paid late",
    async steps(shop) {
      on("J 10");
      const id = await shop.serve(960);
      shop.noteOfServices(id, 28.8);
      on("F 3");
      const order = orders(shop.context).get(id);
      // The charge for being late lies on the order's contract. The payment covers it together
      // with the net price: 931.20 + 20.17 = 951.37. The charge is earned in February, the work in
      // the month of its note.
      orders(shop.context).update(id, { ...order, contract: { encargos: 20.17 } });
      await shop.pay(id, "pix0", 951.37);
    },
    accrual: { J: { Sales: 931.2 }, F: { Received: 20.17 } },
    cash: { F: { Sales: 931.2, Received: 20.17 } },
  },
  {
    name: "a late cycle that is closed on credit",
    async steps(shop) {
      on("J 10");
      const id = await shop.serve(960);
      on("F 3");
      const order = orders(shop.context).get(id);
      orders(shop.context).update(id, { ...order, contract: { encargos: 20.17 } });
      // There is no note here, so the work is earned only when it is closed, in February, along
      // with the charge: 960 + 20.17 = 980.17. Two payments, of 500 and of the remaining 480.17,
      // must add up to the same split without losing a cent.
      await shop.pay(id, "credit", 980.17);
      on("M 3");
      shop.settle(undefined, { valor: 500 });
      shop.settle();
    },
    accrual: { F: { Sales: 960, Received: 20.17 } },
    cash: { M: { Sales: 960, Received: 20.17 } },
  },
  {
    name: "a late instalment that is paid by card, with its fine",
    async steps(shop) {
      on("J 15");
      await shop.sell("strict", 100);
      on("F 25");
      const [title] = shop.open();
      titles(shop.context).update(title!.id!, { ...title, vencimento: "2027-02-15T15:00:00Z" });
      // The card pays for the debt with its fine and interest, 102.33, so its fee is 3% of that:
      // 3.07. In cash the fee comes off the sales, 100 − 3.07 = 96.93, and the 2.33 stay whole.
      shop.settle(undefined, { formaPagamentoId: "card", caixaId: "" });
      on("M 27");
      shop.settle();
    },
    accrual: { J: { Sales: 100 }, F: { Received: 2.33, Fees: -3.07 } },
    cash: { M: { Sales: 96.93, Received: 2.33 } },
  },
  {
    name: "a paid sale whose note is cancelled, and issued again in the next month",
    async steps(shop) {
      on("J 20");
      const id = await shop.order(229.55);
      const note = shop.note(id, 9.53);
      await shop.pay(id, "pix0", 239.08);
      on("J 21");
      // The sale is paid, so it remains earned without its note. Only the 9.53 of tax, which the
      // note had added, leaves January; it returns in February with the new note.
      shop.cancelNote(note);
      on("F 2");
      shop.note(id, 9.53);
    },
    accrual: { J: { Sales: 229.55 }, F: { Sales: 9.53 } },
    cash: { J: { Sales: 239.08 } },
  },
  {
    name: "a cycle that is paid before its note: what is withheld pays for the next one",
    async steps(shop) {
      on("J 10");
      const first = await shop.serve(960);
      await shop.pay(first, "pix0", 960);
      on("J 12");
      // The customer had paid 960, but with this note owes only 931.20. The 28.80 too much are
      // kept as a credit of his.
      shop.noteOfServices(first, 28.8);
      on("F 10");
      const next = await shop.serve(960);
      shop.noteOfServices(next, 28.8);
      // No letter is named here, yet the credit of the first cycle pays. With it, 931.20 − 28.80 =
      // 902.40 is left for the Pix.
      await shop.pay(next, "letter", 28.8);
      await shop.pay(next, "pix0", 902.4);
    },
    accrual: { J: { Sales: 931.2 }, F: { Sales: 931.2 } },
    cash: { J: { Sales: 960 }, F: { Sales: 902.4 } },
  },
  {
    name: "a note that withholds taxes of a service on credit",
    async steps(shop) {
      on("J 15");
      const id = await shop.serve(300);
      await shop.pay(id, "credit", 300, { numeroParcelas: 3 });
      on("F 5");
      // The sale was already earned by being closed on credit, so the withheld 15 comes off in the
      // month of the note. It is spread over the three open instalments, 5 each, and the first one
      // brings 95.
      shop.noteOfServices(id, 15);
      on("F 15");
      shop.settle();
    },
    accrual: { J: { Sales: 300 }, F: { Sales: -15 } },
    cash: { F: { Sales: 95 } },
  },
  {
    name: "a work whose stages have notes of their own, one of them issued after its month",
    async steps(shop) {
      on("J 5");
      const stages = [1000, 600, 400].map((valorUnitario, index) => ({
        ...{ id: `s${index + 1}`, servicoId: "care", quantidade: 1, valorUnitario },
      }));
      const id = await shop.order(0, 0, { tipo: "os", produtos: [], servicos: stages });
      await shop.pay(id, "pix0", 100);
      on("J 10");
      shop.noteOfServices(id, 60);
      on("F 2");
      // Written in February for the last day of January, and it counts in January: 1000 − 60 from
      // the first stage and 600 from this one make 1540. The payments of 100 and 1440 cover
      // exactly that, so the third stage earns its 400 only with its own note in March.
      shop.noteOfServices(id, 0, "s2", new Date("2027-01-31T12:00:00-03:00"));
      await shop.pay(id, "pix0", 1440);
      on("M 1");
      shop.noteOfServices(id, 0, "s3");
    },
    accrual: { J: { Sales: 1540 }, M: { Sales: 400 } },
    cash: { J: { Sales: 100 }, F: { Sales: 1440 } },
  },
  {
    name: "an open order whose note is cancelled in the next month",
    async steps(shop) {
      on("J 10");
      const note = shop.note(await shop.order(300));
      on("F 2");
      // Nothing was paid, so without its note the order has earned nothing. January itself is
      // emptied; no negative entry appears in February.
      shop.cancelNote(note);
    },
    accrual: {},
  },
  {
    name: "cash that the till lacks, once the closing is accepted",
    async steps(shop) {
      on("J 30");
      await shop.sell("cash", 100);
      const { fechamentoCaixa } = await shop.post<{ fechamentoCaixa: FechamentoCaixaJson }>(
        "/fechamento-caixa/rapido",
        {
          dinheiro: 95,
        },
      );
      on("F 1");
      // The closing counted 95 where 100 should be. The missing 5 becomes a cost when the closing
      // is accepted, not on the day it was counted.
      await shop.post("/fechamento-caixa/aceita", { id: fechamentoCaixa.id, lancaFalta: true });
    },
    accrual: { J: { Sales: 100 }, F: { Other: -5 } },
  },
  {
    name: "a card sale of which a part is given back on the card",
    async steps(shop) {
      on("J 6");
      const id = await shop.order(100, 5);
      await shop.pay(id, "card", 500);
      on("F 2");
      // One piece of five goes back on the card, and its share of the fee with it: 100 less 3. The
      // open title falls from 485 to 388, which is what the acquirer pays.
      await shop.takeBack(id, 1, { devolverComoPagou: true });
      on("F 5");
      shop.settle();
    },
    accrual: { J: { Sales: 500, Fees: -15 }, F: { Sales: -100, Fees: 3 } },
    cash: { F: { Sales: 388 } },
  },
  {
    name: "an open order with a note, of which a third comes back",
    async steps(shop) {
      on("J 10");
      const id = await shop.order(100, 3);
      shop.note(id);
      on("F 2");
      // The note had earned all 300, so the return takes 100 off in February, and the order is
      // fully paid with the remaining 200.
      await shop.takeBack(id, 1, {});
      on("F 5");
      await shop.pay(id, "pix0", 200);
    },
    accrual: { J: { Sales: 300 }, F: { Sales: -100 } },
    cash: { F: { Sales: 200 } },
  },
  {
    name: "a commission that falls when goods come back",
    async steps(shop) {
      const configs = shop.context.records(ConfigSchema);
      const config = configs.get(shop.context.orgId);
      // Commissions are off unless the company asks for them, so this must come before the sale.
      // The other settings are spread in again, as they would be lost otherwise.
      configs.update(shop.context.orgId, { ...config, vendas: { ...config.vendas, geraComissaoProduto: true } });
      shop.context.records(PersonSchema).create({ name: "Lia", vendedor: { comissao: 3 } }, "lia");
      on("J 20");
      const id = await shop.order(150, 2, { vendedor: { id: "lia" } });
      await shop.pay(id, "cash", 300);
      on("F 3");
      // The commission is 3% of 300, which is 9, and half of it falls away with half of the goods.
      // It is still unpaid, so March pays only 4.50.
      await shop.takeBack(id, 1, { devolverDinheiro: true });
      on("M 10");
      shop.settle();
    },
    accrual: { J: { Sales: 300, Commissions: -9 }, F: { Sales: -150, Commissions: 4.5 } },
    cash: { J: { Sales: 300 }, F: { Sales: -150 }, M: { Commissions: -4.5 } },
  },
  {
    name: "a sale that was rung up as cash, but paid by card",
    async steps(shop) {
      const terms = { lancarContasReceber: true, taxaAdm: 2, adquirenteNome: "Serra" };
      shop.context
        .records(PaymentMethodSchema)
        .create({ nome: "Débito", tipoPagamento: "CARTAO DEBITO", ...terms }, "debit");
      on("J 29");
      await shop.sell("cash", 135);
      const head =
        "Data da venda;Hora da venda;Modalidade;Valor da venda;Valor da taxa;Parcelas;NSU/DOC;Status;Bandeira";
      // One line of an acquirer's statement: a debit sale of 135.00 with a fee of 2.70, on the day
      // of the sale in cash that it belongs to.
      const arquivo = `${head}\n29/01/2027;12:00;Débito;135,00;2,70;1;77;Aprovada;Visa`;
      await shop.post("/vendas-cartao/importa", { arquivo, adquirenteNome: "Serra" });
      const [sale] = shop.context.records(VendaCartaoSchema).list();
      on("F 2");
      // The payment in cash is turned into one by card. The sale stays earned in January and the
      // fee of 2.70 falls in February, but the cash of January disappears, as it was never in the
      // till. The new title brings 132.30.
      await shop.post("/vendas-cartao/acerta", {
        data: "2027-01-29T15:00:00Z",
        usuarioCaixaId: shop.context.user.id,
        vendaIds: [sale!.id],
        formas: [{ tipoPagamento: "CARTAO DEBITO", formaPagamentoId: "debit" }],
      });
      on("F 3");
      shop.settle();
    },
    accrual: { J: { Sales: 135 }, F: { Fees: -2.7 } },
    cash: { F: { Sales: 132.3 } },
  },
];

// The index is added because it names the company of the example. An example without cash is held
// to its accrual sums in both statements.
it.each(examples.map((example, index) => ({ ...example, index })))(
  "$name",
  async ({ index, steps, accrual, cash = accrual }) => {
    // The shop is opened before any event of the examples, with the clock already set, so that its
    // books begin within the year that is looked at.
    on("J 2");
    const shop = new Shop(companies.as(`loja${index}.admin`));
    await steps(shop);
    expect({ accrual: shop.statement(false), cash: shop.statement(true) }).toEqual({ accrual, cash });
    // Right sums are not enough: the stored records must agree with each other as well.
    expect(moneyFaults(shop.context)).toEqual([]);
  },
);

it("joined freight belongs to the trucks that earned it", async () => {
  on("J 2");
  const shop = new Shop(companies.as("frotas.admin"));
  const centres = shop.context.records(CentroCustoSchema);
  const [first, second] = ["Truck 1", "Truck 2"].map((nome) => centres.create({ nome }).id!) as [string, string];
  on("J 10");
  shop.owe("rec", "Freight", 600, { ...rita, centroCustoId: first });
  // Two debts of one person on the same account, which differ only in the truck. After the join a
  // single title has to remember both.
  shop.owe("rec", "Freight", 400, { ...rita, centroCustoId: second });
  on("J 31");
  await shop.join(shop.open());
  on("F 10");
  // Each half of 500 is shared out as the debts were, 300 and 200, so both trucks have their full
  // 600 and 400 after the second one.
  for (let half = 0; half < 2; half++) shop.settle(undefined, { valor: 500 });
  // First by accrual, then by cash. Without a centre the statement covers the whole company, and
  // must be the sum of the two trucks.
  const both = (centre: string) => [false, true].map((isCash) => shop.statement(isCash, centre));
  expect([both(first), both(second), both("")]).toEqual(
    [600, 400, 1000].map((Freight) => [{ J: { Freight } }, { F: { Freight } }]),
  );
  expect(moneyFaults(shop.context)).toEqual([]);
});

it("a stage that was noted in one month and paid in the next belongs to its site in the first", async () => {
  on("J 2");
  const shop = new Shop(companies.as("obras.admin"));
  const site = shop.context.records(CentroCustoSchema).create({ nome: "Obra do galpão" }).id!;
  on("J 30");
  const id = await shop.serve(300);
  shop.noteOfServices(id, 15);
  on("F 3");
  await shop.pay(id, "pix0", 285);
  const { id: paid } = shop.context.records(MovimentoCaixaSchema).first({ match: { valor: 285 } })!;
  // Only the movement of February is given its site. The earning lies in January, with the note,
  // and must follow the payment to the same site, or the site would show money without the work.
  await shop.post("/movimento-caixa/batch-update", { origemIds: [paid], centroCustoId: site });
  expect([site, ""].map((centre) => shop.statement(false, centre))).toEqual([
    { J: { Sales: 285 } },
    { J: { Sales: 285 } },
  ]);
  expect(shop.statement(true, site)).toEqual({ F: { Sales: 285 } });
});

it("books that were kept before movements knew of their titles say the same afterwards", async () => {
  on("J 2");
  const shop = new Shop(companies.as("antiga.admin"));
  on("J 10");
  // A mix of debts: open, in instalments by card, cancelled, and below one whose debt passes to
  // the card, so that the renewal meets each of these cases.
  await shop.sell("credit", 60);
  await shop.sell("card", 100, { numeroParcelas: 3 });
  await shop.cancel(await shop.sell("credit", 30));
  shop.settle(undefined, { formaPagamentoId: "card", caixaId: "" });
  const both = () => [shop.statement(false), shop.statement(true)];
  const before = both();
  const { store, orgId } = shop.context;
  // Takes members out of the stored data directly through the store, so that no rule of the
  // records fills them in again. The entry keeps its other members.
  const strip = (schema: typeof MovimentoCaixaSchema | typeof ContasSchema, members: string[]) => {
    for (const { id = "" } of shop.context.records(schema).list()) {
      const entry = store.get(schema.typeName, orgId, id)!;
      const data = Object.fromEntries(Object.entries(entry.data).filter(([name]) => !members.includes(name)));
      store.put(schema.typeName, orgId, { ...entry, data });
    }
  };
  strip(MovimentoCaixaSchema, ["aReceber"]);
  strip(ContasSchema, ["apuradoAte", "valorVendido"]);
  // Proves that the removed members matter to the statements. Without this line the test could
  // pass even if renewBooks did nothing.
  expect(both()).not.toEqual(before);
  // Run twice, because a second renewal must find nothing more to change and not count anything
  // double.
  for (let time = 0; time < 2; time++) renewBooks(shop.context);
  expect([both(), moneyFaults(shop.context)]).toEqual([before, []]);
});
