/** A year of payables and receivables. What customers owe is what their records say. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import type { ContasJson, PeriodicidadeJson } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { ReciboSchema } from "#schema/recibo/recibo_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, split, toCents, type Cents } from "../../../src/core/money/money.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { SALES } from "../cash/shared/standardChart.ts";
import { creditCashback, findAccount, spendCashback } from "./shared/cashback.ts";
import { issueLetter, spendLetter } from "./shared/creditLetters.ts";
import { gatherTitles, INVOICE } from "./shared/gather.ts";
import { bookPayment, cancelTitle, keepTitle, titles } from "./shared/titles.ts";

export const after = ["accounts", "config", "paymentMethods", "person", "soldGlasses", "soldPolicies"];

/** What is due each month: whose trade, what, account of the chart, about how much, on which day. */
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
const sales = [
  "Cesta de café da manhã",
  "Pedido mensal",
  "Evento corporativo",
  "Encomenda de queijos",
  "Reposição da cafeteria",
  "Kit presente",
];

interface Due {
  title: ContasJson;
  /** When it was paid, and which part of it. */
  paid?: { day: Day; amount?: Cents };
}

class Books {
  private readonly context: Context;
  private readonly dice: Dice;
  readonly people: PersonJson[];
  private readonly plan: Map<string | undefined, string | undefined>;
  private readonly centres;
  private readonly methods;
  private readonly bank: string;
  private readonly payments: { id: string; tipo: string; day: Day; amount?: Cents }[] = [];

  constructor(context: Context, dice: Dice) {
    this.context = context;
    this.dice = dice;
    this.people = context.records(PersonSchema).list();
    this.plan = new Map(
      context
        .records(PlanoContaSchema)
        .list()
        .map(({ nome, id }) => [nome, id]),
    );
    this.centres = context.records(CentroCustoSchema).list();
    this.methods = context
      .records(PaymentMethodSchema)
      .list()
      .filter(({ tipoPagamento, lancarContasReceber }) => tipoPagamento !== "CARTA CREDITO" && !lancarContasReceber);
    this.bank = context.records(CaixaSchema).first({ match: { tipo: "TIPO_CAIXA_BANCO" } })?.id ?? "";
  }

  withRole(role: "customer" | "vendor"): PersonJson[] {
    return this.people.filter((person) => hasRole(person, role) && person.status !== "PERSON_STATUS_INACTIVE");
  }

  private add({ title, paid }: Due, plano: string, person?: PersonJson): ContasJson {
    const centre = this.dice.chance(0.6) ? this.dice.pick(this.centres) : undefined;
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
    if (paid) this.payments.push({ id: stored.id!, tipo: stored.tipo!, ...paid });
    return stored;
  }

  /** The bills of the last months, and the next ones. */
  monthly(months: number): void {
    const vendors = this.withRole("vendor");
    for (const [descricao, plano, reais, day] of bills) {
      const person = this.dice.pick(vendors);
      for (let month = -months; month <= 0; month++) {
        const due = `${addMonths(`${today().slice(0, 7)}-01`, month).slice(0, 7)}-${String(day).padStart(2, "0")}`;
        const valor = fromCents(
          Math.round(toCents(reais) * (plano === "Aluguel" ? 1 : this.dice.between(85, 118) / 100)),
        );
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
    const count = this.dice.pick([1, 1, 2, 3]);
    const amounts = split(this.dice.between(180, 6400) * 100 + this.dice.between(0, 99), count, "first");
    const person = this.dice.pick(this.withRole("vendor"));
    const numDocumento = `NF ${this.dice.digits(5, 1)}`;
    const descricao = `Compra: ${this.dice.pick(purchases).toLowerCase()}`;
    amounts.forEach((cents, index) => {
      const due = addDays(today(), 28 * (index + 1) - daysAgo);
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

  /** A debt of the past that the customer has paid, sometimes late. */
  paidSale(daysAgo: number, person: PersonJson): void {
    const due = addDays(today(), -daysAgo);
    const late = this.dice.chance(0.3) ? this.dice.between(1, Math.min(25, daysAgo)) : 0;
    const valor = fromCents(this.dice.between(60, 1800) * 100 + this.dice.pick([0, 50, 90, 99]));
    const title: ContasJson = {
      tipo: "rec",
      descricao: this.dice.pick(sales),
      valor,
      vencimento: startOf(due),
      multaPercentual: 2,
      jurosMesPercentual: 1,
      tipoPagamento: "BOLETO",
    };
    this.add({ title, paid: { day: addDays(due, late) } }, SALES, person);
  }

  /** What the customer's record says that he owes, in one to three titles. */
  debt(person: PersonJson): void {
    const owed = toCents(person.cliente?.saldoDevedor);
    const count = owed > 40_000 ? this.dice.between(1, 3) : 1;
    const descricao = this.dice.pick(sales);
    const first = addDays(today(), this.dice.chance(0.35) ? -this.dice.between(1, 70) : this.dice.between(0, 28));
    split(owed, count, "first").forEach((cents, index) => {
      const title: ContasJson = {
        tipo: "rec",
        descricao,
        valor: fromCents(cents),
        vencimento: startOf(addMonths(first, index)),
        parcela: count > 1 ? `${index + 1}/${count}` : "",
        multaPercentual: 2,
        jurosMesPercentual: 1,
        tipoPagamento: this.dice.pick(["BOLETO", "BOLETO", "CREDIARIO"]),
      };
      this.add({ title }, SALES, person);
    });
  }

  /** A card sale: the acquirer owes its instalments, less the fee. */
  card(customer: PersonJson): void {
    const parts = split(this.dice.between(120, 900) * 100, 3, "first");
    const since = -this.dice.between(5, 50);
    parts.forEach((cents, index) =>
      this.add(
        {
          title: {
            tipo: "rec",
            descricao: "Venda no cartão de crédito",
            valor: fromCents(Math.round(cents * 0.9621)),
            taxaAdm: 3.79,
            vencimento: startOf(addDays(today(), since + 30 * (index + 1))),
            parcela: `${index + 1}/3`,
            tipoPagamento: "CARTAO CREDITO",
            pessoaNome: "Rede de cartões",
            pessoaReferenciaId: customer.id,
            pessoaReferenciaNome: customer.name,
            pessoaReferenciaCpfCnpj: customer.cpfCnpj,
          },
          paid: since + 30 * (index + 1) < 0 ? { day: addDays(today(), since + 30 * (index + 1)) } : undefined,
        },
        SALES,
      ),
    );
  }

  cancelled(person: PersonJson): void {
    const title = {
      tipo: "rec",
      descricao: this.dice.pick(sales),
      valor: this.dice.between(50, 400),
      vencimento: startOf(addDays(today(), this.dice.between(-40, 20))),
    };
    cancelTitle(this.context, this.add({ title }, SALES, person), "Cliente desistiu da encomenda");
  }

  /** Money moves in the order of its days. */
  settle(): void {
    for (const { id, tipo, day, amount } of this.payments.toSorted((a, b) => a.day.localeCompare(b.day))) {
      const method = tipo === "rec" && this.methods.length ? this.dice.pick(this.methods) : undefined;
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

/** Two companies with vehicles: one has an unpaid invoice, the other sales that wait for theirs. */
function fleetAgreements(context: Context, dice: Dice): void {
  const method = context.records(PaymentMethodSchema).first({ match: { tipoPagamento: "CREDIARIO" } });
  if (!method) return;
  const fleets = context
    .records(PersonSchema)
    .list()
    .filter(
      (person) => hasRole(person, "customer") && person.cpfCnpj?.length === 14 && !Number(person.cliente?.saldoDevedor),
    )
    .slice(0, 2);
  fleets.forEach(({ id: pessoaId, name: pessoaNome, cpfCnpj: pessoaCpfCnpj }, index) => {
    const usual = { formaPagamentoId: method.id, formaPagamentoNome: method.nome };
    const agreement = context.records(ConvenioSchema).create({
      pessoaId,
      pessoaNome,
      ...usual,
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
    const sold = [3, 2, 1].map((days) =>
      keepTitle(context, {
        numero: titles(context).nextNumber("numero"),
        tipo: "rec",
        descricao: "Abastecimento",
        valor: dice.between(120, 480),
        vencimento: startOf(addDays(today(), 10)),
        pessoaId,
        pessoaNome,
        pessoaCpfCnpj,
        formaPagamentoPadrao: usual,
        tipoPagamento: "CREDIARIO",
        createdAt: startOf(addDays(today(), -days)),
        orgId: context.orgId,
      }),
    );
    if (!index)
      gatherTitles(context, sold, {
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
  const isTrading = customers.length > 0 && books.withRole("vendor").length > 0;
  // Who no longer buys may still owe.
  const former = new Books(context, makeDice(`${context.orgId} former customers`));
  for (const person of former.people)
    if ((!isTrading || person.status === "PERSON_STATUS_INACTIVE") && Number(person.cliente?.saldoDevedor))
      former.debt(person);
  if (!isTrading) return;
  const debtors = customers.filter(({ cliente }) => Number(cliente?.saldoDevedor) > 0);
  // Takings come before the bills, so that the bank account bears them.
  for (let index = 0; index < (isFull ? 90 : 3); index++) books.paidSale(dice.between(1, 360), dice.pick(customers));
  books.monthly(isFull ? 11 : 1);
  for (let index = 0; index < (isFull ? 42 : 2); index++) books.purchase(dice.between(0, 330));
  for (const person of debtors) books.debt(person);
  for (let index = 0; index < (isFull ? 8 : 0); index++) books.card(dice.pick(customers));
  for (let index = 0; index < (isFull ? 6 : 1); index++) books.cancelled(dice.pick(customers));
  books.settle();
  if (!isFull) return;
  fleetAgreements(context, dice);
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
    if (index % 3)
      spendLetter(context, { reference: letter.id!, amount: Math.round((toCents(letter.valor) * (index % 3)) / 2) });
  });
  customers.slice(5, 30).forEach(({ id = "", name, cpfCnpj }, index) => {
    const holder = { personId: id, personName: name, personCpfCnpj: cpfCnpj };
    // The last purchase is so young that its credit may still wait.
    for (let sale = index % 4; sale >= 0; sale--) {
      const bought = new Date(Date.now() - sale * 9 * 86_400_000);
      creditCashback(
        context,
        holder,
        { originId: "", amount: dice.between(150, 2600), description: "Compra na loja" },
        bought,
      );
    }
    if (toCents(findAccount(context, id)?.balance) >= 150 && index % 3 < 2) {
      spendCashback(context, holder, { originId: "", amount: 150, description: "Usado em uma compra" });
    }
  });
};
export default sample;
