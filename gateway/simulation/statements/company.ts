/**
 * A drawn company: what it sells, how its customers pay, what it pays itself, and what of all that its bank tells. Of each bank line it knows
 * what the money is.
 */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isBusinessDay } from "../../../src/core/brazil/holidays.ts";
import { today } from "../../../src/core/money/days.ts";
import { addDays, dayInMonth, toBusinessDay, type Day } from "../../../src/core/money/dueDates.ts";
import { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { reais } from "../paper.ts";
import { cents } from "../sales.ts";
import type { Choice } from "../story.ts";
import { ORG, type Town } from "../town.ts";
import { OWN, somethingEveryday } from "./everyday.ts";
import { banks, drawCompany, drawPerson, plain, type Bank, type Named } from "./names.ts";
import { buyGoods, cardSaleComesBack, cashGoesBackByPix, payInCashToo, payOnceMore } from "./troubles.ts";

/**
 * What a trade asks for (in reais; `varies`: no two sales cost the same), how often it sells in a day, how its customers pay, and how many have a
 * monthly fee.
 */
const trades = {
  clothes: {
    prices: [39.9, 59.9, 79.9, 129.9, 189.9],
    sales: 3,
    ways: "cash pix pix debit credit later later",
    fees: 0,
    varies: false,
  },
  workshop: {
    prices: [80, 150, 250, 385.5, 640, 1210],
    sales: 2,
    ways: "pix open open credit later boleto",
    fees: 0,
    varies: true,
  },
  wholesaler: {
    prices: [420.35, 813.9, 1207.44, 2303.12, 655],
    sales: 2,
    ways: "boleto boleto boleto pix later",
    fees: 0,
    varies: true,
  },
  salon: { prices: [35, 50, 80, 120, 210], sales: 5, ways: "cash pix pix pix debit credit", fees: 0, varies: false },
  school: { prices: [45, 90, 160], sales: 1, ways: "pix cash debit", fees: 14, varies: false },
  joiner: { prices: [1800, 2650, 4200, 7300], sales: 1, ways: "open open later credit", fees: 0, varies: true },
} as const;

/** Ways to pay that every trade has beside those of the town. */
const ways = {
  debit: { nome: "Débito", tipoPagamento: "CARTAO DEBITO", taxaAdm: 1.4, adquirenteDiasRecebimentoTotal: 1 },
  credit: { nome: "Crédito", tipoPagamento: "CARTAO CREDITO", taxaAdm: 3.2, adquirenteDiasRecebimentoTotal: 30 },
  later: { nome: "Crediário", tipoPagamento: "CREDIARIO", multa: 2, juros: 1 },
  boleto: { nome: "Boleto a prazo", tipoPagamento: "BOLETO", multa: 2, juros: 1 },
};
/** What the acquirer takes each month for its machine. */
const RENT = 7990;
/** What sellers earn, in percent. */
const SHARE = 3;
export const ACQUIRER = "Maquininha Sol";

/** A line of the bank, and what its money is. */
export interface Line {
  day: Day;
  text: string;
  cents: number;
  /** By which lines are counted together. */
  kind: string;
  /** What has happened. */
  story: string;
  /** What it pays or is: debts, open sales and other accounts, or what was entered before; nothing if it is new. */
  is: readonly string[];
  /** Whose money it is. */
  who?: Named;
  /** What in a question tells that it is this money: the names of those who owe or get it, and the like. */
  words: readonly string[];
  /** What else it has to tell. */
  must?: string;
  /** What tells that it is right as well, such as that the money has come back by a line below. */
  mayBe?: string;
}

/** How people tell a debt or money from others, and whose it is. */
export interface Looks {
  looks: string;
  who?: string;
}

interface Debt {
  id: string;
  who: Named;
  due: Day;
}

export interface Receivable {
  id: string;
  way: "debit" | "credit";
  cents: number;
  due: Day;
}

export class Company {
  readonly trade: keyof typeof trades;
  readonly lines: Line[] = [];
  /** Everybody and everything that has a name of its own in the system. */
  readonly names: string[] = [];
  /** Of whatever has been open or entered so far, by its id. */
  readonly looks = new Map<string, Looks>();
  readonly town: Town;
  readonly choice: Choice;
  private readonly everyday: Choice;
  private readonly plans = new Map<Day, (() => Promise<void>)[]>();
  readonly ids = new Map<Named, string>();
  /** Whether Ana also says whose money it is when she books a line. */
  readonly isThorough: boolean;
  private readonly bank: Bank;
  private readonly people: Named[];
  receivables: Receivable[] = [];
  /** How its card machine pays: in one line a day, one for each kind of card, or one for each sale. */
  private readonly payouts: "day" | "kind" | "sale";
  /** What the machine really keeps, in percent of what was agreed. */
  private readonly kept: number;
  /** In which month it took its rent last; nothing if it is bought. */
  private rentTaken?: string;
  /** Who gets a share of what he sells, and whether that comes with his wage. */
  private sellers: Named[] = [];
  private readonly isShareInWage: boolean;
  /** Whether the bank credits boletos on the day on which they are paid. */
  private readonly isCreditedAtOnce: boolean;
  cash = 0;
  savings = "";
  readonly methods = new Map<string, string>();

  /** `everyday`: draws what is drawn beside all else, so that the rest stays as it is. */
  constructor(town: Town, choice: Choice, everyday: Choice) {
    this.town = town;
    this.everyday = everyday;
    this.choice = choice;
    this.trade = choice.one(Object.keys(trades) as (keyof typeof trades)[]);
    this.bank = choice.one(banks);
    this.payouts = choice.one(["day", "kind", "kind", "sale"]);
    this.kept = choice.one([100, 100, 110, 92]);
    this.isThorough = this.isOneIn(2);
    if (this.isOneIn(3)) this.rentTaken = "";
    this.isShareInWage = this.isOneIn(2);
    this.isCreditedAtOnce = this.isOneIn(3);
    this.people = Array.from({ length: 18 }, () => this.named(drawPerson(choice)));
  }

  call<T>(path: string, body: object): Promise<T> {
    return this.town.call<T>("Ana", "POST", path, body);
  }

  named(who: Named): Named {
    this.names.push(who.name);
    return who;
  }

  isOneIn(times: number): boolean {
    return this.choice.number(1, times) === 1;
  }

  plan(day: Day, work: () => Promise<void>): void {
    this.plans.set(day, [...(this.plans.get(day) ?? []), work]);
  }

  tell(line: Omit<Line, "day">): void {
    this.lines.push({ day: today(), ...line });
  }

  /** What the bank writes for money that comes from somebody or goes to him. */
  sent(amount: number, who: Named): string {
    return this.bank(amount > 0, who, today().slice(5).split("-").reverse().join("/"));
  }

  async personOf(who: Named): Promise<{ pessoaId: string; pessoaNome: string }> {
    return { pessoaId: await this.idOf(who), pessoaNome: who.name };
  }

  /** The id of somebody's record. */
  private async idOf(who: Named): Promise<string> {
    if (!this.ids.has(who)) {
      const seller = this.sellers.includes(who) && { tags: [{ value: "salesman" }], vendedor: { comissao: SHARE } };
      const person = { name: who.name, cpfCnpj: who.document, cliente: { limiteCredito: 1_000_000 }, ...seller };
      const made = await this.call<{ person: { id: string } }>("/pessoas", { person });
      this.ids.set(who, made.person.id);
    }
    return this.ids.get(who)!;
  }

  /** What stands in the bank's account for something that was entered. */
  async entered(sourceId: string): Promise<string[]> {
    const found = await this.town.list<MovimentoCaixaJson>("/movimento-caixa/list", { caixa: "bank", sourceId });
    return found.map(({ id }) => id!);
  }

  /** The company begins, and lives for some days; `evening` comes after each of them. */
  async live(days: number, evening: (day: Day) => Promise<void>): Promise<void> {
    for (const [id, way] of Object.entries(ways)) {
      const isCard = way.tipoPagamento.startsWith("CARTAO");
      const more = { lancarContasReceber: true, disponivelVenda: true, ...(isCard && { adquirenteNome: ACQUIRER }) };
      const { paymentMethod } = await this.call<{ paymentMethod: { id: string } }>("/payment-method", {
        paymentMethod: { ...way, ...more },
      });
      this.methods.set(id, paymentMethod.id);
    }
    const { caixa } = await this.call<{ caixa: CaixaJson }>("/caixas", {
      caixa: { nome: "Poupança", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" },
    });
    this.savings = caixa.id!;
    this.names.push(ACQUIRER, "Poupança");
    const { orgs } = new Context(this.town.store);
    orgs.update(ORG, { ...orgs.get(ORG), name: OWN.name });
    await this.beginBills();
    if (trades[this.trade].fees) await this.beginFees(trades[this.trade].fees);
    for (let day = today(), last = addDays(day, days); day <= last; day = addDays(day, 1)) {
      await this.town.waitUntil(`${day}T10:00`);
      for (const work of this.plans.get(day) ?? []) await work();
      if (isBusinessDay(day)) await this.work();
      await evening(day);
    }
  }

  /** What happens without a plan. */
  private async work(): Promise<void> {
    const { prices, sales, ways: usual, varies } = trades[this.trade];
    this.payOut();
    for (let left = this.choice.number(0, sales * 2); left > 0; left--) {
      const price =
        this.choice.one(prices) * (varies ? this.choice.number(60, 140) / 100 : this.choice.one([1, 1, 1, 2, 3]));
      await this.sell(this.choice.one(usual.split(" ")), Math.round(price * 100) / 100);
    }
    if (this.isOneIn(12)) await this.save();
    if (this.trade === "clothes" && this.isOneIn(15)) await buyGoods(this);
    if (this.isOneIn(6)) await this.carryCash();
    if (this.isOneIn(4)) this.news();
    await somethingEveryday(this, this.everyday);
  }

  private async sell(way: string, price: number): Promise<void> {
    const isKnown = !["cash", "debit", "credit", "pix"].includes(way) || this.isOneIn(3);
    const who = this.choice.one(this.people);
    const pessoa = isKnown ? { id: await this.idOf(who), nome: who.name } : undefined;
    const servicos = [{ servicoId: "session", quantidade: 1, valorUnitario: price }];
    // Only goods can come back.
    const comesBack = (way === "debit" || way === "credit") && this.isOneIn(15);
    const sold = comesBack
      ? { produtos: [{ id: "l", produtoId: "vestido", quantidade: 1, valorUnitario: price }] }
      : { servicos };
    const seller = this.sellers.length ? this.choice.one(this.sellers) : undefined;
    const vendedor = seller && { id: await this.idOf(seller), nome: seller.name };
    const { pedido } = await this.call<{ pedido: PedidoJson }>("/pedidos", {
      pedido: { tipo: "ped", pessoa, vendedor, ...sold },
    });
    const id = pedido.id!;
    const amount = cents(pedido.valorTotal);
    if (way === "open") {
      this.plan(this.someDayAfter(today()), () => this.paySale(id, who));
      return;
    }
    const payment = newId();
    const parts = way === "later" || way === "credit" ? this.choice.one([1, 1, 2, 3]) : 1;
    const payments = [
      { id: payment, formaPagamentoId: this.methods.get(way) ?? way, valorPago: amount / 100, numeroParcelas: parts },
    ];
    await this.call(`/pedidos/${id}/payments`, { payments });
    if (way === "cash") {
      this.cash += amount;
      if (isKnown && this.isOneIn(10)) await cashGoesBackByPix(this, id, amount, who);
    } else if (way === "pix") await this.tellPix(id, amount, who, isKnown);
    else await this.expectMoney(way, payment, parts, who);
    if (comesBack) cardSaleComesBack(this, id, this.receivables.slice(-parts));
  }

  private async tellPix(sale: string, amount: number, who: Named, isKnown: boolean): Promise<void> {
    const payer = this.isOneIn(6) ? drawPerson(this.choice) : who;
    const words = isKnown ? [who.name] : [];
    this.tell({
      ...{
        text: this.sent(amount, payer),
        cents: amount,
        kind: "Pix at the till",
        is: await this.entered(sale),
        words,
      },
      story: `${payer.name} has paid ${reais(amount)} by Pix at the till${payer === who ? "" : ` for ${who.name}`}`,
    });
    if (this.isOneIn(20)) this.plan(addDays(today(), this.choice.number(0, 6)), () => this.giveBack(sale, amount, who));
  }

  /** The sale is cancelled, and its money goes back. */
  private async giveBack(sale: string, amount: number, who: Named): Promise<void> {
    const before = await this.entered(sale);
    await this.call(`/pedidos/${sale}/cancel`, { reason: "Cliente desistiu" });
    this.tell({
      ...{ text: this.sent(-amount, who), cents: -amount, kind: "Pix given back", words: [who.name, "Estorno"] },
      is: (await this.entered(sale)).filter((id) => !before.includes(id)),
      story: `${who.name} has cancelled, and gets ${reais(amount)} back`,
    });
  }

  /** What a sale leaves to be received, from the customer or by card. */
  private async expectMoney(way: string, payment: string, parts: number, who: Named): Promise<void> {
    for (let part = 1; part <= parts; part++) {
      const [title] = await this.town.list<ContasJson>("/contas/list", { origemId: `${payment}-${part}` });
      const { id = "", vencimento = "", valorVendido } = title!;
      const due = vencimento.slice(0, 10);
      if (way === "debit" || way === "credit") this.receivables.push({ id, way, cents: cents(valorVendido), due });
      else if (way === "boleto") this.plan(this.someDayAfter(due), () => this.payBoleto({ id, who, due }));
      else this.plan(this.someDayAfter(due), () => this.payDebt({ id, who, due }));
    }
  }

  /** Most pay in time or within days, some weeks later. */
  someDayAfter(due: Day): Day {
    return toBusinessDay(addDays(due, this.choice.one([-2, 0, 0, 0, 0, 1, 3, 6, 15])), isBusinessDay);
  }

  /** What is still open; nothing where another line was taken for its money: that mistake counts once. */
  async owed(id: string): Promise<ContasJson | undefined> {
    const [title] = await this.town.list<ContasJson>("/contas/list", { id, situacao: "PENDENTE" });
    return title;
  }

  /** `rest`: what is left after the half that he has paid before, which Ana may not have read yet. */
  private async paySale(id: string, who: Named, rest = 0): Promise<void> {
    const { pedido } = await this.town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`);
    const owed = cents(pedido.divida);
    if (owed <= 0) return;
    const half = !rest && this.isOneIn(4) ? Math.round(owed / 2) : 0;
    const part = half ? "half of an " : rest ? "rest of an " : "";
    this.payBy(who, half || rest || owed, `${part}open sale`, [id], `${part}order`);
    if (half) this.plan(addDays(today(), 9), () => this.paySale(id, who, owed - half));
  }

  /** Somebody sends money, or a relative does. */
  private payBy(who: Named, amount: number, kind: string, is: readonly string[], what: string): void {
    const payer = this.isOneIn(6)
      ? drawPerson(this.choice, this.choice.one([who.name.split(" ").at(-1)!, undefined]))
      : who;
    this.tell({
      ...{ text: this.sent(amount, payer), cents: amount, is, who, words: [who.name] },
      kind: kind + (payer === who ? "" : ", by a relative"),
      story: `${payer.name} sends ${reais(amount)} for ${what}${payer === who ? "" : ` (${who.name})`}`,
    });
  }

  /** A debt on credit is paid, in one of the ways in which people do that. */
  private async payDebt(debt: Debt, rest = 0): Promise<void> {
    const title = await this.owed(debt.id);
    if (!title) return;
    if (rest) return this.payBy(debt.who, rest, "rest of a debt", [debt.id], "the rest of his debt");
    const [asked, plainly] = [cents(title.divida), cents(title.valorAberto)];
    const what = `the debt that was due on ${debt.due}`;
    const habit = this.choice.number(1, 12);
    const isOnlyOne = (await this.debtsOf(debt.who)).length === 1;
    if (habit === 1)
      return isOnlyOne && this.isOneIn(3) ? payInCashToo(this, title, debt.who) : this.payAtShop(title, debt.who);
    if (habit === 2 && plainly > 6000) {
      const part = Math.round(plainly / 2000) * 1000;
      this.payBy(debt.who, part, "part of a debt", [debt.id], `a part of ${what}`);
      return this.plan(addDays(today(), 12), () => this.payDebt(debt, plainly - part));
    }
    if (habit === 3) {
      const next = (await this.debtsOf(debt.who)).filter(({ id }) => id !== debt.id).slice(0, 1);
      const all = [title, ...next];
      const sum = all.reduce((total, { divida }) => total + cents(divida), 0);
      return this.payBy(
        debt.who,
        sum,
        `${all.length} debts`,
        all.map(({ id }) => id!),
        `${all.length} debts`,
      );
    }
    if (habit === 4 && plainly > 10_000)
      return this.payBy(
        debt.who,
        Math.floor(plainly / 500) * 500,
        "debt with a discount",
        [debt.id],
        `${what}, rounded down`,
      );
    const isLate = asked > plainly;
    if (isLate && habit < 8)
      return this.payBy(debt.who, plainly, "late debt without its fine", [debt.id], `${what}, but no fine`);
    this.payBy(debt.who, asked, isLate ? "late debt with its fine" : "debt", [debt.id], what);
    if (this.isOneIn(15)) payOnceMore(this, debt.who, asked);
  }

  async debtsOf(who: Named): Promise<ContasJson[]> {
    const match = { pessoaId: await this.idOf(who), tipo: "rec", situacao: "PENDENTE" };
    const told = new Set(this.lines.flatMap(({ is }) => is));
    const open = await this.town.list<ContasJson>("/contas/list", match);
    return open
      .filter(({ id = "", tipoPagamento = "" }) => !told.has(id) && !tipoPagamento.startsWith("CARTAO"))
      .toSorted((one, other) => one.vencimento!.localeCompare(other.vencimento!));
  }

  /** He pays by Pix at the counter, and Ana enters it at once. */
  private async payAtShop({ id = "", divida = 0 }: ContasJson, who: Named): Promise<void> {
    await this.enterPayment(id, "rec", divida);
    const amount = cents(divida);
    this.tell({
      ...{ text: this.sent(amount, who), cents: amount, kind: "debt paid at the shop", words: [who.name] },
      is: await this.entered(id),
      story: `${who.name} has paid his debt of ${reais(amount)} at the shop`,
    });
  }

  enterPayment(id: string, tipo: string, valor: number, how = "pix"): Promise<unknown> {
    const pagamento = { formaPagamentoId: how, valor, ...(how !== "cash" && { caixaId: "bank" }) };
    // All of it, whatever a supplier owes for returned goods.
    return this.call("/contas/add-pagamento", { id, tipo, pagamento, withdrawnBefore: false });
  }

  /** What was paid by boleto, and is credited on a coming morning. */
  private async payBoleto(debt: Debt): Promise<void> {
    const title = await this.owed(debt.id);
    if (!title) return;
    const credited = this.isCreditedAtOnce ? today() : toBusinessDay(addDays(today(), 1), isBusinessDay);
    const credit = () => this.creditBoleto(debt, cents(title.divida));
    if (credited === today()) await credit();
    else this.plan(credited, credit);
  }

  /** The bank collects it and tells no name; some keep a fee of each. */
  private async creditBoleto({ id, who }: Debt, amount: number): Promise<void> {
    const title = await this.owed(id);
    if (!title) return;
    const text = `LIQUIDACAO COBRANCA ${this.choice.number(1000, 9999)}`;
    const plainly = cents(title.valorAberto);
    // Ana types what its paper says; the bank has got the fine as well.
    if (this.isOneIn(4)) {
      await this.enterPayment(id, "rec", plainly / 100, this.methods.get("boleto"));
      const rest = (await this.owed(id)) ? [id] : [];
      return this.tell({
        ...{ text, cents: amount, words: [who.name, "boleto"], is: [...(await this.entered(id)), ...rest] },
        kind: `${amount > plainly ? "late " : ""}boleto, entered before`,
        story: `${who.name} has paid his boleto of ${reais(plainly)} by ${reais(amount)}, and Ana has entered it without a fine`,
      });
    }
    if (this.isOneIn(15)) payOnceMore(this, who, amount);
    const line = this.lines.findLast((one) => one.day === today() && /^boletos?( of a day)?$/.test(one.kind));
    // Those of a day come in one line.
    if (line) {
      line.cents += amount;
      line.is = [...line.is, id];
      line.words = [...line.words, who.name];
      line.kind = "boletos of a day";
      line.story += `, and ${who.name} ${reais(amount)}`;
    } else
      this.tell({
        ...{ text, cents: amount, kind: "boleto", is: [id], words: [who.name, "boleto"] },
        story: `${who.name} has paid his boleto of ${reais(amount)}`,
      });
  }

  /** The acquirer pays what is due by now. */
  private payOut(): void {
    const due = this.receivables.filter((one) => one.due <= today());
    this.receivables = this.receivables.filter((one) => one.due > today());
    const groupOf = { day: () => "", kind: ({ way }: Receivable) => way, sale: ({ id }: Receivable) => id };
    for (const group of Map.groupBy(due, groupOf[this.payouts]).values()) {
      const netOf = ({ cents: sold, way }: Receivable) =>
        sold - Math.round((sold * ways[way].taxaAdm * this.kept) / 10_000);
      const net = group.reduce((sum, one) => sum + netOf(one), 0);
      const month = today().slice(0, 7);
      const rent = this.rentTaken !== undefined && this.rentTaken !== month && net > RENT ? RENT : 0;
      if (rent) this.rentTaken = month;
      const name = this.payouts === "day" ? "" : group[0]!.way === "debit" ? " DEBITO" : " CREDITO";
      this.tell({
        text: `${plain(ACQUIRER, 12)} VENDAS${name}`,
        cents: net - rent,
        kind: `card payout by ${this.payouts}${rent ? " less the machine's rent" : this.kept === 100 ? "" : " with another fee"}`,
        is: group.map(({ id }) => id),
        words: [ACQUIRER],
        story: `the acquirer pays ${group.map((one) => `${reais(one.cents)} (${one.way}, due on ${one.due})`).join(", ")}${rent ? `, less ${reais(rent)} of rent` : ""}`,
      });
    }
  }

  private async beginFees(count: number): Promise<void> {
    for (const who of this.people.slice(0, count))
      for (const month of [0, 1]) {
        const due = dayInMonth(addDays(today(), month * 30), 10);
        const id = await this.owe("rec", who, "Mensalidade", this.choice.one([35_000, 35_000, 28_000]), due);
        this.plan(this.someDayAfter(due), () => this.payDebt({ id, who, due }));
      }
  }

  async owe(tipo: "rec" | "pag", who: Named, descricao: string, amount: number, due: Day): Promise<string> {
    const person = await this.personOf(who);
    const { contas } = await this.call<{ contas: ContasJson }>("/contas", {
      contas: { tipo, descricao, valor: amount / 100, vencimento: `${due}T03:00:00Z`, ...person },
    });
    return contas.id!;
  }

  /** What the company pays every month, and its suppliers' bills. */
  private async beginBills(): Promise<void> {
    const { choice } = this;
    const monthly: [string, Named, number, day: number, text?: string][] = [
      ["Aluguel", drawPerson(choice), 250_000, 5],
      ["Energia", drawCompany(choice), choice.number(200, 900) * 100, 12, "DEB AUTOMATICO ENERGIA"],
      ["Honorários contábeis", drawCompany(choice), 65_000, 10],
      [
        "DAS Simples Nacional",
        { ...drawCompany(choice), name: "Receita Federal" },
        choice.number(30_000, 180_000),
        20,
        "PAGTO DAS SIMPLES",
      ],
      ...Array.from({ length: choice.number(1, 4) }, (): [string, Named, number, number] => [
        ...(["Salário", drawPerson(choice)] as const),
        ...([choice.one([162_000, 185_000, 210_050]), 5] as const),
      ]),
    ];
    if (this.isOneIn(2)) this.sellers = monthly.filter(([what]) => what === "Salário").map(([, who]) => who);
    for (const [what, who, amount, dayOfMonth, text] of monthly) {
      this.named(who);
      for (const month of [0, 1]) {
        const due = dayInMonth(addDays(today(), month * 30), dayOfMonth);
        const id = await this.owe("pag", who, what, amount, due);
        // Nobody knows before what the energy costs.
        const really = what === "Energia" ? amount + choice.number(-4000, 6000) : amount;
        this.plan(toBusinessDay(due, isBusinessDay), () =>
          this.sellers.includes(who) ? this.payWage(id, who, amount) : this.payBill(id, who, what, really, text),
        );
      }
    }
    const suppliers = Array.from({ length: 4 }, () => this.named(drawCompany(choice)));
    for (let count = choice.number(5, 14); count > 0; count--) {
      const who = choice.one(suppliers);
      const due = addDays(today(), choice.number(2, 55));
      const amount = choice.number(15_000, 240_000);
      const id = await this.owe("pag", who, `NF ${choice.number(1000, 9999)}`, amount, due);
      const text = choice.one([`PAGAMENTO DE BOLETO ${plain(who.name, 18)}`, "PAGAMENTO DE BOLETO", undefined]);
      const day = toBusinessDay(addDays(due, choice.one([0, 0, 0, -1, 4])), isBusinessDay);
      // Who is late pays a fine.
      this.plan(day, () =>
        this.payBill(id, who, "supplier's bill", amount + (day > addDays(due, 3) ? Math.round(amount / 50) : 0), text),
      );
    }
  }

  /** Sellers get what they have earned in the months before, with their wage or in a line of its own. */
  private async payWage(id: string, who: Named, amount: number): Promise<void> {
    const match = { pessoaId: await this.idOf(who), tipo: "pag", situacao: "PENDENTE", origem: "COMISSAO" };
    const month = today().slice(0, 7);
    const open = await this.town.list<ContasJson>("/contas/list", match);
    const earned = open.filter(({ createdAt = "" }) => createdAt.slice(0, 7) < month);
    const shares = earned.reduce((sum, { divida }) => sum + cents(divida), 0);
    if (!this.isShareInWage || !shares) await this.payBill(id, who, "Salário", amount);
    if (!shares) return;
    const all = this.isShareInWage ? amount + shares : shares;
    this.tell({
      ...{ text: this.sent(-all, who), cents: -all, who, words: [who.name] },
      kind: this.isShareInWage ? "wage with commissions" : "commissions",
      is: [...(this.isShareInWage ? [id] : []), ...earned.map((one) => one.id!)],
      story: `${who.name} gets ${reais(shares)} of commissions${this.isShareInWage ? ` with the wage of ${reais(amount)}` : ""}`,
    });
  }

  async payBill(id: string, who: Named, what: string, amount: number, text?: string): Promise<void> {
    const isEntered = cents((await this.owed(id))?.divida) === amount && this.isOneIn(3);
    if (isEntered) await this.enterPayment(id, "pag", amount / 100);
    this.tell({
      ...{ text: text ?? this.sent(-amount, who), cents: -amount, who, words: [who.name, what] },
      kind: what + (isEntered ? ", entered before" : ""),
      is: isEntered ? await this.entered(id) : [id],
      story: `${reais(amount)} are paid to ${who.name} (${what})${isEntered ? ", as Ana has entered" : ""}`,
    });
  }

  /** Money goes to the other account of the company, or comes back from there. */
  private async save(): Promise<void> {
    const amount = this.choice.one([50_000, 100_000, 200_000]);
    const isEntered = this.isOneIn(2);
    if (isEntered)
      await this.call("/movimento-caixa/transferencia", {
        ...{
          caixaOrigemId: "bank",
          caixaDestinoId: this.savings,
          itens: [{ valor: amount / 100, tipoPagamento: "PIX" }],
        },
      });
    const all = await this.town.list<MovimentoCaixaJson>("/movimento-caixa/list", {
      caixa: "bank",
      valor: String(-amount / 100),
    });
    const own = all.toSorted((one, other) => one.createdAt!.localeCompare(other.createdAt!)).slice(-1);
    this.tell({
      ...{ text: "TRANSF ENTRE CONTAS POUPANCA", cents: -amount, words: ["Poupança"] },
      kind: `transfer${isEntered ? ", entered before" : ""}`,
      is: isEntered ? own.map(({ id }) => id!) : [this.savings],
      story: `${reais(amount)} go to the savings account${isEntered ? ", as Ana has entered" : ""}`,
    });
  }

  /** Cash of the till is paid in. */
  private async carryCash(): Promise<void> {
    const amount = Math.floor(this.cash / 5000) * 5000;
    if (!amount) return;
    this.cash -= amount;
    const accounts = await this.town.list<CaixaJson>("/caixas/list", { nome: "VENDAS" });
    this.tell({
      ...{ text: "DEPOSITO EM DINHEIRO", cents: amount, kind: "cash paid in", words: ["VENDAS", "caixa"] },
      is: accounts.map(({ id }) => id!),
      story: `${reais(amount)} of the till's cash are paid in`,
    });
  }

  /** What nobody has entered or expected. */
  private news(): void {
    const { choice } = this;
    const owner = drawPerson(choice);
    const price = choice.one([3590, 8000, 15_000, 5000]);
    const [text, amount, kind] = choice.one<[string, number, string]>([
      ["TARIFA PACOTE SERVICOS", -4990, "bank's fee"],
      ["COMPRA CARTAO POSTO AVENIDA", -price, "purchase by the company's card"],
      ["COMPRA CARTAO PAPELARIA CENTRAL", -price, "purchase by the company's card"],
      [this.sent(-100_000, owner), -100_000, "owner's money"],
      [this.sent(price, owner), price, "money of a stranger"],
      ["RENDIMENTO APLIC AUT", choice.number(3, 900), "interest"],
    ]);
    this.tell({
      text,
      cents: amount,
      kind: `new: ${kind}`,
      is: [],
      words: [],
      story: `${reais(amount)} nobody has entered: ${kind}`,
    });
  }
}
