/** A year of sample bills and purchases, and the payments of sales on credit. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import type { ContasJson, PeriodicidadeJson } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { ReciboSchema } from "#schema/recibo/recibo_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, split, toCents, type Cents } from "../../../src/core/money/money.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { isCard } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";
import { readMessage } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { noteExample } from "../../core/samples/examples.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { SALES } from "../cash/shared/standardChart.ts";
import { orders } from "../orders/shared/orders.ts";
import { bookPastPayments } from "../orders/shared/pastPayments.ts";
import { creditCashback, findAccount, spendCashback } from "./shared/cashback.ts";
import { issueLetter, spendLetter } from "./shared/creditLetters.ts";
import { gatherTitles, INVOICE } from "./shared/gather.ts";
import { bookPayment, cancelTitle, dateBack, keepTitle, titles } from "./shared/titles.ts";

/**
 * The sample below reads people, payment methods, chart accounts, a bank account and pending sale
 * titles from the store, so these records must exist first. Without a customer and a vendor it
 * stops before it stores anything.
 */
export const after = ["accounts", "config", "paymentMethods", "person", "soldGlasses", "soldPolicies"];

/** The monthly bills: line of business, description, chart account, approximate amount, and due day. */
const bills: [descricao: string, plano: string, reais: number, day: number][] = [
  ["Aluguel da loja", "Aluguel", 4200, 5],
  ["Energia elétrica", "Energia elétrica", 1380, 12],
  ["Água e esgoto", "Água e esgoto", 290, 15],
  ["Internet e telefone", "Internet e telefone", 339.9, 20],
  ["Contabilidade", "Contabilidade", 890, 10],
  ["Simples Nacional", "Impostos sobre vendas", 2650, 20],
];
const purchases = [
  "Café em grão",
  "Queijos e laticínios",
  "Embalagens",
  "Doces e compotas",
  "Vinhos e espumantes",
  "Mel e própolis",
];
/**
 * A title to store, with the plan of its payment. Without `paid` the title stays open; without an
 * amount, settle passes no `valor` on to bookPayment.
 */
interface Due {
  title: ContasJson;
  /** The day of the payment, and its amount if it is only a part. */
  paid?: { day: Day; amount?: Cents };
}

/**
 * Creates titles first and pays them last: collect, monthly and purchase put payments into one
 * list, and settle books that list in a single pass. A payment that is planned after settle would
 * never be booked. The methods draw from the same dice one after the other, so the order of the
 * calls decides which draw serves which title.
 */
class Books {
  private readonly context: Context;
  private readonly dice: Dice;
  readonly people: PersonJson[];
  private readonly plan: Map<string | undefined, string | undefined>;
  private readonly centres;
  private readonly methods;
  private readonly bank: string;
  /**
   * The payments that wait for settle. It reads the list without emptying it, so it may run once
   * for each instance.
   */
  private readonly payments: { id: string; tipo: string; day: Day; amount?: Cents }[] = [];

  constructor(context: Context, dice: Dice) {
    this.context = context;
    this.dice = dice;
    this.people = context.records(PersonSchema).list();
    // Finds the id of a chart account by its name. If two accounts share a name, the later one in
    // the list wins.
    this.plan = new Map(
      context
        .records(PlanoContaSchema)
        .list()
        .map(({ nome, id }) => [nome, id]),
    );
    this.centres = context.records(CentroCustoSchema).list();
    // The methods a customer may have paid a sample receivable with. Credit letters are left out,
    // and so are methods that post receivables of their own, so that settling a title doesn't open
    // another one.
    this.methods = context
      .records(PaymentMethodSchema)
      .list()
      .filter(({ tipoPagamento, lancarContasReceber }) => tipoPagamento !== "CARTA CREDITO" && !lancarContasReceber);
    this.bank = context.records(CaixaSchema).first({ match: { tipo: "TIPO_CAIXA_BANCO" } })?.id ?? "";
  }

  /**
   * Leaves out people who are marked as inactive; somebody without any status still counts.
   */
  withRole(role: "customer" | "vendor"): PersonJson[] {
    return this.people.filter((person) => hasRole(person, role) && person.status !== "PERSON_STATUS_INACTIVE");
  }

  /**
   * Stores one title and plans its payment. The members of `title` are spread last, so they win
   * over the defaults here: purchase sets its own `createdAt` that way.
   */
  private add({ title, paid }: Due, plano: string, person?: PersonJson): ContasJson {
    const centre = this.dice.chance(0.6) ? this.dice.pick(this.centres) : undefined;
    // The title was issued 10 to 35 days before it falls due. For one due in 20 days a draw of 10
    // gives a day in the future, which is why `createdAt` below is capped at today.
    const issued = addDays(dayOf(title.vencimento!), -this.dice.between(10, 35));
    const stored = keepTitle(this.context, {
      numero: titles(this.context).nextNumber("numero"),
      createdAt: startOf(issued > today() ? today() : issued),
      pessoaId: person?.id,
      pessoaNome: person?.name,
      pessoaCpfCnpj: person?.cpfCnpj,
      planoContaId: this.plan.get(plano),
      planoContaNome: this.plan.has(plano) ? plano : undefined,
      centroCustoId: centre?.id,
      centroCustoNome: centre?.nome,
      orgId: this.context.orgId,
      ...title,
    });
    // The payment is only noted here. Its id comes from the stored title, so this has to follow
    // keepTitle.
    if (paid) this.payments.push({ id: stored.id!, tipo: stored.tipo!, ...paid });
    return stored;
  }

  /** Creates the bills of the last months, and the next ones. */
  monthly(months: number): void {
    // One vendor is picked for each bill, outside the loop over the months, so the rent comes from
    // the same person all year.
    const vendors = this.withRole("vendor");
    for (const [descricao, plano, reais, day] of bills) {
      const person = this.dice.pick(vendors);
      // Counts up to the current month, 0. With 11 months back this gives twelve titles for a
      // bill, whose `periodicidadeOrdem` runs from 1 to 12. Each but the last is marked as having
      // its successor, so the row can go on from the current month.
      for (let month = -months; month <= 0; month++) {
        // Months are counted from the first of the month, so a short month can't shift them: on 31
        // March, one month back is 1 February, and only then is the due day put in. The days in
        // the table end at 20 and exist in any month.
        const due = `${addMonths(`${today().slice(0, 7)}-01`, month).slice(0, 7)}-${String(day).padStart(2, "0")}`;
        // The rent stays the same, while other bills vary between 85 and 118 percent. Energy at
        // 1380 and a draw of 85 gives 138000 × 0.85 = 117300 cents, or 1173.
        const valor = fromCents(
          Math.round(toCents(reais) * (plano === "Aluguel" ? 1 : this.dice.between(85, 118) / 100)),
        );
        // Days are compared as text, which works because they are written year first. A bill due
        // today is still open.
        const isPaid = due < today();
        const title: ContasJson = {
          tipo: "pag",
          descricao,
          valor,
          vencimento: startOf(due),
          numDocumento: this.dice.digits(6, 1),
          periodicidade: "MENSAL" satisfies PeriodicidadeJson,
          periodicidadeIndeterminada: true,
          periodicidadeOrdem: month + months + 1,
          periodicidadeProximaGerada: month < 0,
        };
        this.add({ title, paid: isPaid ? { day: due } : undefined }, plano, person);
      }
    }
  }

  purchase(daysAgo: number): void {
    // The repeated 1 makes a purchase in a single payment more likely than one in two or three.
    const count = this.dice.pick([1, 1, 2, 3]);
    // Reckoned in whole cents, so that the instalments add up to the total; what can't be divided
    // goes to the first one.
    const amounts = split(this.dice.between(180, 6400) * 100 + this.dice.between(0, 99), count, "first");
    const person = this.dice.pick(this.withRole("vendor"));
    const numDocumento = `NF ${this.dice.digits(5, 1)}`;
    const descricao = `Compra: ${this.dice.pick(purchases).toLowerCase()}`;
    amounts.forEach((cents, index) => {
      // Instalments are 28 days apart, counted from the purchase. Bought 30 days ago, the first
      // was due two days ago and the second falls due in 26 days.
      const due = addDays(today(), 28 * (index + 1) - daysAgo);
      // A few instalments that are past due stay unpaid, so that the lists have late bills to
      // show. The dice are thrown only for those already due.
      const isPaid = due < today() && this.dice.chance(0.94);
      const dollars = this.dice.chance(0.04) ? { tipoMoeda: "USD", cotacaoMoeda: 5.4321 } : {};
      this.add(
        {
          title: {
            tipo: "pag",
            descricao,
            valor: fromCents(cents),
            vencimento: startOf(due),
            numDocumento,
            // All instalments were created on the day of the purchase.
            createdAt: startOf(addDays(today(), -daysAgo)),
            parcela: count > 1 ? `${index + 1}/${count}` : "",
            ...dollars,
          },
          paid: isPaid ? { day: due } : undefined,
        },
        "Compra para revenda",
        person,
      );
    });
  }

  /** Plans the payments of sales: acquirers pay on time, customers mostly. */
  collect(): void {
    // Takes the pending receivables of orders that were due before today. Those due today are left
    // open.
    const due = titles(this.context).list({
      match: { tipo: "rec", situacao: "PENDENTE", origem: "PEDIDO" },
      conditions: [{ fieldName: "vencimento", operator: "LT", value: startOf(today()) }],
    });
    for (const { id = "", tipo = "rec", vencimento = "", tipoPagamento } of due) {
      // Card titles are paid on their day. Of the others about three in ten come 1 to 60 days
      // late.
      const isLate = !isCard(tipoPagamento) && this.dice.chance(0.3);
      const day = addDays(dayOf(vencimento), isLate ? this.dice.between(1, 60) : 0);
      // A late payment whose day hasn't come yet is dropped. A title due ten days ago with a delay
      // of 25 days would be paid in 15 days, so it stays overdue.
      if (day < today()) this.payments.push({ id, tipo, day });
    }
  }

  cancelled(person: PersonJson): void {
    const title = {
      tipo: "rec",
      descricao: "Encomenda de queijos",
      valor: this.dice.between(50, 400),
      vencimento: startOf(addDays(today(), this.dice.between(-40, 20))),
    };
    const order = this.add({ title }, SALES, person);
    // Given up when it was ordered: today's result must not take it back.
    const { createdAt = "" } = order;
    dateBack(this.context, order.id!, new Date().toISOString());
    // The title is read again because dateBack has just changed the stored record, and `order`
    // still holds the former date.
    cancelTitle(this.context, titles(this.context).get(order.id!), "Cliente desistiu da encomenda");
    // Puts the first date back once the cancelling is done, so the title again shows when it was
    // ordered.
    dateBack(this.context, order.id!, createdAt);
  }

  /** Books the planned payments in the order of their days. */
  settle(): void {
    // Sorting the text of the days sorts them by time, and payments of the same day keep the order
    // in which they were planned.
    for (const { id, tipo, day, amount } of this.payments.toSorted((a, b) => a.day.localeCompare(b.day))) {
      // Bills to pay get no method and fall back to the bank transfer below, as do receivables
      // when no method is left to choose.
      const method = tipo === "rec" && this.methods.length ? this.dice.pick(this.methods) : undefined;
      // The moment lies between 9:00 and 17:00 of the day: the draw is in minutes, from 540 to
      // 1020, and is added to the start of the day.
      bookPayment(this.context, id, {
        situacao: "LANCADO",
        formaPagamentoId: method?.id,
        tipoPagamento: method?.tipoPagamento ?? "TRANSFERENCIA BANCARIA",
        formaPagamentoNome: method?.nome ?? "Transferência",
        caixaId: this.bank,
        dataHora: new Date(Date.parse(startOf(day)) + this.dice.between(9 * 60, 17 * 60) * 60_000).toISOString(),
        ...(amount && { valor: fromCents(amount) }),
      });
    }
  }
}

/** Refuelling of a vehicle, to be paid with the month's invoice. */
function refuel(context: Context, person: PersonJson, method: PaymentMethodJson, valor: number, daysAgo: number): void {
  // Made before the order, because the service line refers to the order by this id.
  const id = newId();
  const at = new Date(Date.parse(startOf(addDays(today(), -daysAgo))) + 10 * 3_600_000).toISOString();
  const payment = {
    id: newId(),
    situacao: "EFETIVADO",
    formaPagamentoId: method.id,
    formaPagamentoNome: method.nome,
    tipoPagamento: method.tipoPagamento,
    valorPago: valor,
    valorLiquido: valor,
    numeroParcelas: 1,
    parcelas: [{ id: newId(), numero: 1, valor, vencimento: startOf(addDays(today(), 10)) }],
    createdAt: at,
    updatedAt: at,
  };
  const order = settleOrder({
    id,
    tipo: "ped",
    numero: orders(context).nextNumber("numero", { tipo: "ped" }),
    situacao: "FECHADO",
    orgId: context.orgId,
    pessoa: customerOf(person),
    servicos: [
      {
        id: newId(),
        pedidoId: id,
        servicoNome: "Abastecimento",
        un: "UN",
        quantidade: 1,
        valorUnitario: valor,
        valorUnitarioOriginal: valor,
        numeroItem: 1,
      },
    ],
    pagamentos: [payment],
    createdAt: at,
    dataHoraFechamento: at,
    dataHoraEntrega: at,
  });
  // The order goes straight into the store, so marking it as an example and booking its payment
  // are steps of their own here.
  context.store.put(PedidoSchema.typeName, context.orgId, { id, data: readMessage(PedidoSchema, order) });
  noteExample(context.orgId, id, PedidoSchema.typeName);
  bookPastPayments(context, order);
}

/** Two sample agreements with fleets: one has an unpaid invoice, the other sales that are not invoiced yet. */
function fleetAgreements(context: Context, dice: Dice): void {
  const method = context.records(PaymentMethodSchema).first({ match: { tipoPagamento: "CREDIARIO" } });
  if (!method) return;
  // At most two customers with a document of 14 digits, as companies have, and without debts. The
  // invoice below gathers whatever is pending for the person, so an older debt would end up in it.
  // A missing balance becomes NaN and counts as no debt.
  const fleets = context
    .records(PersonSchema)
    .list()
    .filter(
      (person) => hasRole(person, "customer") && person.cpfCnpj?.length === 14 && !Number(person.cliente?.saldoDevedor),
    )
    .slice(0, 2);
  fleets.forEach((person, index) => {
    const { id: pessoaId, name: pessoaNome } = person;
    const agreement = context.records(ConvenioSchema).create({
      pessoaId,
      pessoaNome,
      formaPagamentoId: method.id,
      formaPagamentoNome: method.nome,
      ativo: true,
      fechamento: index ? 2 : 3,
      diaFechamento: 25,
      prazoVencimentoDias: 10,
      bloqueiaAtrasoDias: 5,
      exigeKm: true,
      exigeMotorista: !index,
      viasComprovante: 2,
      limiteLitrosAbastecimento: 80,
      limiteValorFatura: 8000,
    });
    for (const days of [3, 2, 1]) refuel(context, person, method, dice.between(120, 480), days);
    // Runs after the refuelling, whose titles it gathers, and for the first fleet alone. The due
    // day, ten days from now, agrees with the `prazoVencimentoDias` of the agreement.
    if (!index)
      gatherTitles(context, titles(context).list({ match: { pessoaId, situacao: "PENDENTE" } }), {
        descricao: `Fatura do convênio de ${dayText(today())}`,
        origem: INVOICE,
        origemId: agreement.id,
        dueDay: addDays(today(), 10),
      });
  });
}

const sample: Sample = (context, size) => {
  const dice = makeDice(`${context.orgId} titles`);
  const books = new Books(context, dice);
  const isFull = size === "full";
  const customers = books.withRole("customer");
  if (!customers.length || !books.withRole("vendor").length) return;
  books.collect();
  // Twelve months of six bills make 72 titles; the small size makes two months, or 12 titles.
  books.monthly(isFull ? 11 : 1);
  for (let index = 0; index < (isFull ? 42 : 2); index++) books.purchase(dice.between(0, 330));
  for (let index = 0; index < (isFull ? 6 : 1); index++) books.cancelled(dice.pick(customers));
  // Comes after the methods that plan payments, so that those of sales, bills and purchases are
  // booked in one common order of days.
  books.settle();
  if (!isFull) return;
  fleetAgreements(context, dice);
  // Receipts need settled titles, so this can't move before settle. The time of the settlement
  // becomes the time of the receipt.
  for (const title of titles(context).list({
    match: { tipo: "rec", situacao: "QUITADO", baixadoSistema: false },
    limit: 12,
  })) {
    const { pessoaId, pessoaNome, pessoaCpfCnpj, totalPago, descricao, dataHoraQuitacao } = title;
    const records = context.records(ReciboSchema);
    const referente = `RECEB. CONTA Nº ${title.numero} (${descricao})`;
    records.create({
      numero: records.nextNumber("numero"),
      tipo: "r",
      pessoaId,
      pessoaNome,
      pessoaCpfCnpj,
      valor: totalPago,
      referente,
      dataHoraRegistro: dataHoraQuitacao,
    });
  }

  customers.slice(0, 9).forEach(({ id, name, cpfCnpj }, index) => {
    const letter = issueLetter(context, {
      pessoa: { id, nome: name, cpfCnpj },
      valor: dice.between(30, 400),
      obs: "Devolução de mercadoria",
    });
    // In turn, a letter stays whole, is half spent or is spent entirely. One of 101.00 gives 10100
    // × 1 / 2 = 5050 cents or 10100 × 2 / 2 = 10100 cents.
    if (index % 3)
      spendLetter(context, { reference: letter.id!, amount: Math.round((toCents(letter.valor) * (index % 3)) / 2) });
  });
  customers.slice(5, 30).forEach(({ id = "", name, cpfCnpj }, index) => {
    const holder = { personId: id, personName: name, personCpfCnpj: cpfCnpj };
    // Include a very recent sale, whose credit may not be available yet.
    for (let sale = index % 4; sale >= 0; sale--) {
      // Purchases lie nine days apart and the last one is now. A customer with index 3 has bought
      // 27, 18, 9 and 0 days ago.
      const bought = new Date(Date.now() - sale * 9 * 86_400_000);
      creditCashback(
        context,
        holder,
        { originId: "", amount: dice.between(150, 2600), description: "Compra na loja" },
        bought,
      );
    }
    // Balance and amount are compared in cents: 150 is R$ 1,50. Of three customers in a row, the
    // third keeps the whole credit.
    if (toCents(findAccount(context, id)?.balance) >= 150 && index % 3 < 2) {
      spendCashback(context, holder, { originId: "", amount: 150, description: "Usado em uma compra" });
    }
  });
};
export default sample;
