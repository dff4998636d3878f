/** Lines that stand for many payments at once: what the bank and card companies have collected, and what the company pays from a file. */
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addCents, percentOf, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { fold } from "../../../core/filter.ts";
import { broughtDebt, ownDebt, titles } from "../../titles/shared/titles.ts";
import { around } from "../shared/balances.ts";
import { BANK_FEES, INTEREST_RECEIVED } from "../shared/standardChart.ts";
import { GROUP_DAYS, isBoleto, withoutLines } from "../shared/statementLines.ts";
import { accountCalled } from "../shared/usualPlaces.ts";
import { type Asked, labelOf, listed, paysAll, type Recogniser, type SameMoney } from "./asked.ts";
import { mayStand, standingAround } from "./counterparts.ts";
import { fewestTo } from "../shared/sums.ts";
import { idOf, MOST_INTEREST, openInvoices, owedIn, owedOf, owedOn, type Invoice } from "./invoices.ts";
import { matchWithRest, payTogether, payWhole } from "./paying.ts";
import { CARDS, fullyNamedIn, namesGateway } from "./names.ts";
import { inRows } from "./payoutSales.ts";
import { dayNumber, MOST_KEPT, NEAR } from "./reach.ts";

/** Whether the line may have paid boletos that are open here: the bank credits those of a day in one sum, and names them in a file of its own. */
function hasOpenSlips(context: Context, { caixaId, valor = 0 }: ExtratoLancamentoJson): boolean {
  const wallets = context.records(CarteiraSchema).list({ match: { contaCaixaId: caixaId } });
  if (!wallets.length) return false;
  const open = context.records(BoletoSchema).parts(["valor", "descontoValor"], {
    match: { carteiraId: wallets.map(({ id }) => id!), situacao: ["REMESSA_GERADA", "REGISTRADO"] },
  });
  return [...open].some((one) => toCents(one.valor) - toCents(one.descontoValor) <= toCents(valor));
}

const readFirst = (): never => {
  throw invalid(
    "Leia primeiro o retorno do banco em Boletos: ele baixa as contas. Depois esta linha encontra o dinheiro delas.",
  );
};

/** Boletos that another system has issued for debts that were brought from there: the bank's file names them too. */
export const ofBroughtDebts: Recogniser = (asked) => {
  const { context, line } = asked;
  const { caixaId: contaCaixaId, valor = 0 } = line;
  if (!isBoleto(line.descricao) || !context.records(CarteiraSchema).exists({ match: { contaCaixaId } }))
    return undefined;
  const isBrought = titles(context).exists({
    match: { tipo: "rec", situacao: "PENDENTE" },
    conditions: [broughtDebt, { fieldName: "valor", operator: "LTE", value: String(valor) }],
  });
  if (!isBrought) return undefined;
  return {
    question: `${asked.money()} parecem ser de boletos do sistema anterior, do qual há contas em aberto.`,
    about: [],
    agree: readFirst,
  };
};

/** Boletos are still paid so many days after they were due. */
const LATE_DAYS = 60;

/**
 * Debts with boletos that are due around the line's day, the nearest first. A list from another system mostly doesn't say which of them have one.
 */
function openSlips({ context, line }: Asked): readonly Invoice[] {
  const apart = ({ due }: Invoice) => Math.abs(dayNumber(due) - dayNumber(line.data));
  const days = [LATE_DAYS, NEAR.title] as const;
  const brought = openInvoices(context, line, { tipo: "rec" }, days, [ownDebt, broughtDebt]);
  return [
    ...openInvoices(context, line, { tipo: "rec", tipoPagamento: "BOLETO" }, days),
    ...brought.filter(({ title }) => !title?.tipoPagamento),
  ].toSorted((one, other) => apart(one) - apart(other));
}

/** Those that come to the line: all of a day, or of an account of the chart on it, or else some of the nearest. */
function paidIn({ paid }: Asked, open: readonly Invoice[]): readonly Invoice[] {
  const keys = [
    ({ due }: Invoice) => dayOf(due!),
    ({ due, title }: Invoice) => `${dayOf(due!)} ${title?.planoContaId}`,
  ];
  const whole = keys.flatMap((key) => [...Map.groupBy(open, key).values()]).find((own) => owedIn(own) === paid);
  return whole ?? fewestTo(paid, open, owedOf);
}

interface Slip {
  id: string;
  day: string;
  cents: Cents;
  label: string;
  /** The movements of its money, which may be booked now. */
  paid: () => readonly MovimentoCaixaJson[];
}

/** Banks keep so much at most of each boleto. */
const MOST_A_SLIP = 10_00;

/** Card machines take Pix, too, and their companies keep so much of it at most, in percent. */
const MOST_OF_PIX = 3;

const sumOf = (own: readonly Slip[]): Cents => addCents(own.map(({ cents }) => cents));

/** All boletos of a day, or one. */
const ofDays = (slips: readonly Slip[]): readonly (readonly Slip[])[] => [
  ...Map.groupBy(slips, ({ day }) => day).values(),
  ...slips.map((slip) => [slip]),
];

/** Those of the sums that were credited less a fee. */
function lessFee(
  asked: Asked,
  sums: readonly (readonly Slip[])[],
  where: string,
  what = "boletos",
  most = (own: readonly Slip[]): Cents => own.length * MOST_A_SLIP,
): SameMoney | undefined {
  const { context, line } = asked;
  const keptOf = (own: readonly Slip[]) => sumOf(own) - asked.paid;
  const [own] = sums
    .filter((some) => keptOf(some) > 0 && keptOf(some) <= most(some))
    .toSorted((one, other) => keptOf(one) - keptOf(other));
  if (!own) return undefined;
  const kept = keptOf(own);
  const fee = { descricao: `Tarifa de ${what}`, ...accountCalled(context, BANK_FEES) };
  return {
    question:
      `${asked.money(asked.paid + kept)} ${where} ${listed(own.map(({ label }) => label))}.` +
      ` ${asked.money(kept)} não vieram, e ficam como tarifa do banco.`,
    about: own.map(({ id }) => id),
    agree: () =>
      matchWithRest(
        context,
        line,
        own.flatMap(({ paid }) => paid()),
        [],
        fee,
      ),
  };
}

const toSlip = (one: MovimentoCaixaJson): Slip => {
  const { id = "", createdAt = "", valor, descricao = "" } = one;
  return { id, day: dayOf(createdAt), cents: toCents(valor), label: descricao, paid: () => [one] };
};

/** One whose payment is booked with the line. */
const toOpenSlip = ({ context, line }: Asked, one: Invoice): Slip => ({
  ...{ id: idOf(one), day: dayOf(one.due!), cents: one.owed, label: labelOf(one) },
  paid: () => payWhole(context, line, [one]),
});

/** What was paid here in this way around the line's day, and for which no line stands yet. */
function paidHere(context: Context, line: ExtratoLancamentoJson, tipoPagamento: string): Slip[] {
  const found = standingAround(context, line, { tipoPagamento }, GROUP_DAYS, 1).filter(({ valor }) => valor! > 0);
  return withoutLines(context, found).map(toSlip);
}

/** All of some days that follow each other, or one. */
const inRowsOrAlone = (paid: readonly Slip[]): Slip[][] => [
  ...inRows([...Map.groupBy(paid, ({ day }) => day).values()]).map((own) => own.flat()),
  ...paid.map((one) => [one]),
];

/** Pix that customers have paid at a card machine: each comes less a fee, or those of a day or a weekend in one sum. */
export const ofPix: Recogniser = (asked) => {
  const { context, line, account } = asked;
  if (!CARDS.test(fold(line.descricao ?? ""))) return undefined;
  const most = (own: readonly Slip[]) => percentOf(sumOf(own), MOST_OF_PIX);
  const paid = paidHere(context, line, "PIX");
  return lessFee(asked, inRowsOrAlone(paid), `já estão em "${account.nome}":`, "Pix", most);
};

/** Gateways pass on what they have taken so many days later, some once a week. */
const GATEWAY_DAYS = 9;

/** What customers have paid by links comes less the gateway's fees, and less what it has given back: boletos and Pix in one sum. */
export const ofGateways: Recogniser = (asked) => {
  const { context, line, account } = asked;
  const formaPagamentoId = context
    .records(PaymentMethodSchema)
    .list()
    .filter(({ integration }) => namesGateway(line.descricao ?? "", integration?.gateway ?? ""))
    .map(({ id }) => id!);
  if (!formaPagamentoId.length) return undefined;
  const moved = context.records(MovimentoCaixaSchema).list({
    match: { caixa: line.caixaId, formaPagamentoId },
    conditions: around([line.data!], GATEWAY_DAYS, 1),
    orderBy: [{ fieldName: "createdAt" }],
  });
  const slips = withoutLines(context, moved)
    .filter((one) => mayStand(context, one))
    .map(toSlip);
  return lessFee(asked, inRowsOrAlone(slips), `já estão em "${account.nome}":`, "cobranças");
};

/**
 * Sales that somebody else pays for the customer, such as who finances them: their way of payment tells his name, or at least what he keeps. Like a
 * bank's, his lines come for one sale, or for those of a day.
 */
export const ofFinanced: Recogniser = (asked) => {
  const { context, line, paid } = asked;
  if (isBoleto(line.descricao)) return undefined;
  const open = openInvoices(context, line, { tipo: "rec" }, [NEAR.title, NEAR.title]).filter(
    ({ title }) => !isOperators(title!) && title!.formaPagamentoPadrao?.formaPagamentoId,
  );
  const byMethod = Map.groupBy(open, ({ title }) => title!.formaPagamentoPadrao!.formaPagamentoId!);
  const methods = context.records(PaymentMethodSchema).list({ match: { id: [...byMethod.keys()] } });
  const sums = methods.flatMap(({ id = "", nome = "", taxaAdm = 0, taxaValorFixo }) => {
    const isNamed = fullyNamedIn([line.descricao ?? ""], [nome])[0]!.length > 0;
    const keptOf = ({ cents }: Slip) => percentOf(cents, taxaAdm) + toCents(taxaValorFixo);
    return ofDays(byMethod.get(id)!.map((one) => toOpenSlip(asked, one))).map((own) => {
      const isExact = Math.abs(sumOf(own) - addCents(own.map(keptOf)) - paid) <= own.length;
      return { own, isNamed, isExact };
    });
  });
  const exact = sums.filter(({ isExact }) => isExact);
  const likely = (exact.length ? exact : sums.filter(({ isNamed }) => isNamed)).map(({ own }) => own);
  return lessFee(asked, likely, "faltam em", "financiamento", (own) => percentOf(sumOf(own), MOST_KEPT));
};

/** One that was paid late: the bank has calculated its fine and interest, by a cent or a day otherwise than they are here. */
function paidLate(asked: Asked, open: readonly Invoice[]): SameMoney | undefined {
  const { context, line, paid } = asked;
  const chargedOn = (one: Invoice) => paid - toCents(one.title!.valorAberto);
  const [late] = open
    .filter((one) => dayOf(one.due!) < dayOf(line.data!) && chargedOn(one) > 0)
    .filter((one) => chargedOn(one) <= percentOf(paid, MOST_INTEREST))
    .toSorted((one, other) => Math.abs(paid - one.owed) - Math.abs(paid - other.owed));
  return (
    late && {
      question: `${asked.money(paid - chargedOn(late))} estão em aberto na ${labelOf(late)}. Os outros ${asked.money(chargedOn(late))} são a multa e os juros.`,
      about: [idOf(late)],
      agree: () => payTogether(context, line, [{ ...late, owed: paid, isWhole: true }]),
    }
  );
}

/** One whose fine and interest the bank's file has left out, or somebody who typed its payment. */
function bookedLate(asked: Asked): SameMoney | undefined {
  const { context, line, account, paid } = asked;
  const moreThan = ({ cents }: Slip) => paid - cents;
  const wasLate = (one: Slip) =>
    one.paid().some(({ sourceId = "" }) => {
      const { vencimento } = titles(context).find(sourceId) ?? {};
      return vencimento && dayOf(vencimento) < dayOf(line.data!);
    });
  const [late] = paidHere(context, line, "BOLETO")
    .filter((one) => moreThan(one) > 0 && moreThan(one) <= percentOf(paid, MOST_INTEREST) && wasLate(one))
    .toSorted((one, other) => moreThan(one) - moreThan(other));
  const [booked] = late?.paid() ?? [];
  if (!late || !booked || openSlips(asked).some(({ owed }) => owed === paid)) return undefined;
  const charges = moreThan(late);
  return {
    question:
      `${asked.money(late.cents)} já estão em "${account.nome}": ${late.label}.` +
      ` Os outros ${asked.money(charges)} são a multa e os juros.`,
    about: [late.id],
    agree() {
      const [open] = openInvoices(context, line, { tipo: "rec", id: booked.sourceId });
      const rest = open ? [{ ...open, owed: charges, isWhole: true }] : [];
      const said = {
        descricao: `Multa e juros: ${late.label}`.slice(0, 200),
        ...accountCalled(context, INTEREST_RECEIVED),
      };
      matchWithRest(context, line, [booked], rest, said);
    },
  };
}

/** Boletos that the bank has credited in one sum, also of a company that issues them on its bank's own page. */
export const ofBoletos: Recogniser = (asked) => {
  const { context, line, account, paid } = asked;
  if (!isBoleto(line.descricao)) return undefined;
  const booked = lessFee(asked, ofDays(paidHere(context, line, "BOLETO")), `já estão em "${account.nome}":`);
  if (booked) return booked;
  const late = bookedLate(asked);
  if (late) return late;
  if (hasOpenSlips(context, line))
    return {
      question: `${asked.money()} parecem ser de boletos que estão em aberto nesta conta.`,
      about: [],
      agree: readFirst,
    };
  const around = openSlips(asked);
  // Where the bank tells who has paid, it is nobody else's.
  const named = new Set(asked.accounts.flat().map(idOf));
  const own = around.filter((one) => named.has(idOf(one)));
  const open = own.length ? own : around;
  // One of just this amount is found by itself.
  if (open.some(({ owed }) => owed === paid)) return undefined;
  const slips = open.map((one) => toOpenSlip(asked, one));
  // Some banks credit them on the day on which they are paid, and late ones owe another day's interest then.
  const atOnce = open.map((one) => ({ ...one, owed: owedOn(context, one, dayOf(line.data!)) }));
  const exact = [open, atOnce].map((some) => paidIn(asked, some)).find(({ length }) => length) ?? [];
  const single = exact.length === 1 ? paidLate(asked, exact) : undefined;
  return single ?? paysAll(asked, exact) ?? lessFee(asked, ofDays(slips), "faltam em") ?? paidLate(asked, open);
};
