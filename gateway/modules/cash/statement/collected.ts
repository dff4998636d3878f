/** Lines that stand for many payments at once: what the bank and card companies have collected, and what the company pays from a file. */
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addCents, percentOf, share, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { passedOnTypes } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { fold } from "../../../core/filter.ts";
import { newId } from "../../../core/records.ts";
import { broughtDebt, lowerPayable, titles } from "../../titles/shared/titles.ts";
import { BANK_FEES, CARD_FEES } from "../shared/standardChart.ts";
import { GROUP_DAYS, isCollected, usuallyFor, withoutLines } from "../shared/statementLines.ts";
import { accountCalled } from "../shared/usualPlaces.ts";
import { type Asked, labelOf, listed, openIn, paysAll, type Recogniser, type SameMoney } from "./asked.ts";
import { standingAround } from "./counterparts.ts";
import { comingTo } from "./groups.ts";
import { openAround } from "./groupsAround.ts";
import { idOf, invoiceOf, openInvoices, owedIn, owedOf, type Invoice } from "./invoices.ts";
import { matchWithRest, payWhole } from "./paying.ts";
import { namesSomebody } from "./people.ts";
import { fullyNamedIn, isNamedIn, SENT_BACK } from "./names.ts";
import { dayNumber, NEAR, WIDE } from "./reach.ts";

/** Whether the line may have paid boletos that are open here: the bank credits those of a day in one sum, and names them in a file of its own. */
function hasOpenSlips(context: Context, { caixaId, valor = 0 }: ExtratoLancamentoJson): boolean {
  const wallets = context.records(CarteiraSchema).list({ match: { contaCaixaId: caixaId } });
  if (valor <= 0 || !wallets.length) return false;
  const open = context.records(BoletoSchema).parts(["valor", "descontoValor"], {
    match: { carteiraId: wallets.map(({ id }) => id!), situacao: ["REMESSA_GERADA", "REGISTRADO"] },
  });
  return [...open].some((one) => toCents(one.valor) - toCents(one.descontoValor) <= toCents(valor));
}

/** Card companies keep so much more than is known here, in percent: fees differ by card and contract, and few shops enter them all. */
const MOST_KEPT = 8;
/** Of what they pay months ahead, they keep more. */
const MOST_KEPT_AHEAD = 20;
/** A day earlier or later speaks against a payout as much as this part of it that is missing, in percent. */
const A_DAY = 1;

/** Whether so much has come of an amount that a fee explains the rest. */
export const isLessFee = (whole: Cents, come: Cents, most = MOST_KEPT): boolean =>
  come <= whole && whole - come <= percentOf(Math.abs(whole), most);

/** The fee that the register expects: where theirs is lower, if only by the cent that they round otherwise, they pay so much more at most. */
const feeIn = (own: readonly Invoice[]): Cents =>
  addCents(own.map(({ title }) => Math.max(0, toCents(title?.valorVendido) - toCents(title?.valor))));

/** Whether so much has come for these sales that their fee explains the rest, or what is too much. */
const isPayout = (own: readonly Invoice[], come: Cents, most?: number): boolean =>
  isLessFee(owedIn(own), come, most) || (come > owedIn(own) && come - owedIn(own) <= feeIn(own));

/** As banks call the money of card companies. */
const CARDS =
  /\b(cartao|cartoes|visa|master|mastercard|elo|cielo|rede|redecard|stone|getnet|pagseguro|pagbank|sumup|sipag|safrapay|infinitepay|mercado ?pago|maquininha|antecipa\w*)\b/;

/** As banks call the money of who issues meal vouchers and the like. */
const VOUCHERS = /\b(ticket|alelo|sodexo|pluxee|vr|verocard|greencard|vale (refeicao|alimentacao))\b/;

const isVoucher = ({ title }: Invoice): boolean => Boolean(title?.tipoPagamento?.startsWith("VALE"));

/** Which sales the bank's words name: "VISA CREDITO" has some of those by credit card, and "CREDITO VISA" is any money that came. */
function kindIn(text: string): string | undefined {
  if (/\bdeb(ito)?\b/.test(text)) return "CARTAO DEBITO";
  return /\b(visa|master|mastercard|elo)\b.* cred(ito)?\b/.test(text) ? "CARTAO CREDITO" : undefined;
}

/** What card companies owe around the line's day, the earliest due first; only that of whom or what it names, if it does. */
function owedByCards(
  context: Context,
  line: ExtratoLancamentoJson,
  due: readonly [before: number, after: number] = [NEAR.title, GROUP_DAYS],
): Invoice[] {
  const text = fold(line.descricao ?? "");
  const owed = openInvoices(context, line, { tipo: "rec", tipoPagamento: passedOnTypes }, due, []).filter(({ title }) =>
    isOperators(title!),
  );
  const named = owed.filter(({ name }) => isNamedIn(line.descricao, name));
  // Vouchers have companies of their own, and debit cards days of their own.
  if (!named.length && VOUCHERS.test(text)) return owed.filter(isVoucher);
  const others = CARDS.test(text) ? owed.filter((one) => !isVoucher(one)) : owed;
  const cards = named.length ? named : others;
  const ofKind = cards.filter(({ title }) => title!.tipoPagamento === kindIn(text));
  return ofKind.length ? ofKind : cards;
}

/** Debit and credit of one company come in lines of their own, or together. */
const kindOf = ({ name = "", title }: Invoice): string => `${name} ${title!.tipoPagamento}`;

/** What card companies may pay in one line: the sales due on a day, or all that one of them owes by now. */
function payouts(open: readonly Invoice[]): Invoice[][] {
  const keys: ((one: Invoice) => string)[] = [
    (one) => `${dayOf(one.due!)} ${kindOf(one)}`,
    ({ due, name }) => `${dayOf(due!)} ${name}`,
    ({ due }) => dayOf(due!),
    ({ name = "" }) => name,
  ];
  return keys.flatMap((key) => [...Map.groupBy(open, key).values()]);
}

/**
 * What all or one of them owe until each day, and what was due on the last days before the line: a weekend, or a week of meal vouchers, comes in one
 * line, also where something older is open.
 */
function payoutsUntil(open: readonly Invoice[], { data }: ExtratoLancamentoJson): Invoice[][] {
  const groups = [({ name = "" }: Invoice) => name, kindOf].flatMap((key) => [...Map.groupBy(open, key).values()]);
  return [open, ...groups].flatMap((own) => {
    const days = [...Map.groupBy(own, ({ due }) => dayOf(due!)).values()];
    const last = days.filter(([one]) => dayOf(one!.due!) <= dayOf(data!));
    return [
      ...days.map((_, place) => days.slice(0, place + 1).flat()),
      ...last.map((_, place) => last.slice(place).flat()),
    ];
  });
}

/** Vouchers are paid out once a week. */
const MOST_DAYS = 7;

/** What lies on one of these days, or on some that follow each other. */
const inRows = <One>(days: readonly (readonly One[])[]): One[][] =>
  days.flatMap((_, first) =>
    days.slice(first, first + MOST_DAYS).map((_, more) => days.slice(first, first + more + 1).flat()),
  );

const AT_ANY_TIME = [WIDE.title, WIDE.title] as const;

/** Delivery apps and marketplaces sign what they send with their names. */
const isSigned = ({ descricao = "" }: ExtratoLancamentoJson, open: readonly Invoice[]): boolean =>
  fullyNamedIn(
    [descricao],
    open.flatMap(({ name = [] }) => name),
  )[0]!.length > 0;

/** Who sends money himself is no card company. */
function isSent(line: ExtratoLancamentoJson, open: readonly Invoice[]): boolean {
  const text = fold(line.descricao ?? "");
  return /\b(pix|ted|doc|tev|transf|dep)/.test(text) && !VOUCHERS.test(text) && !isSigned(line, open);
}

/** Whether lines with these words have paid sales by card before: not all card companies have a name that is known here. */
function hasPaidCards(context: Context, line: ExtratoLancamentoJson): boolean {
  const { source, sourceId = "" } = usuallyFor(context, line) ?? {};
  const title = source === "TITULO" ? titles(context).find(sourceId) : undefined;
  return Boolean(title && isOperators(title));
}

/** Whether the line is of somebody who passes money on. */
function isFromOperator(context: Context, line: ExtratoLancamentoJson, open: readonly Invoice[]): boolean {
  const text = fold(line.descricao ?? "");
  const isNamed = CARDS.test(text) || VOUCHERS.test(text) || isSigned(line, open);
  return isNamed || (!isSent(line, open) && hasPaidCards(context, line));
}

/** Whether the day's sales come in a line for each brand, of which others are still to be booked. */
function isOneOfBrands(context: Context, line: ExtratoLancamentoJson): boolean {
  const kind = kindIn(fold(line.descricao ?? ""));
  const isOther = ({ id, valor = 0, data, descricao = "" }: ExtratoLancamentoJson) =>
    id !== line.id && valor > 0 && dayOf(data!) === dayOf(line.data!) && kindIn(fold(descricao)) === kind;
  return kind !== undefined && openAround(context, line).some(isOther);
}

function payoutBehind(context: Context, line: ExtratoLancamentoJson): Invoice[] {
  const { valor = 0 } = line;
  const open = owedByCards(context, line);
  const sums = payouts(open);
  const untilDay = payoutsUntil(open, line);
  const kept = (own: readonly Invoice[]) => owedIn(own) - toCents(valor);
  const exact = [...sums, ...untilDay].find((own) => own.length > 1 && !kept(own));
  // What names a customer is his.
  if (isSent(line, open)) return exact && !namesSomebody(context, line.descricao) ? exact : [];
  if (exact || valor <= 0 || isOneOfBrands(context, line)) return exact ?? [];
  const isOperator = isFromOperator(context, line, open);
  const isAhead = /\bantecipa/.test(fold(line.descricao ?? ""));
  const daysApart = (own: readonly Invoice[]) => Math.abs(dayNumber(own.at(-1)!.due) - dayNumber(line.data));
  const nearest = (some: readonly Invoice[][], aDay = 0) => {
    const unlikely = (own: readonly Invoice[]) => Math.abs(kept(own)) + percentOf(owedIn(own), aDay * daysApart(own));
    return some
      .filter((own) => isPayout(own, toCents(valor), isAhead ? MOST_KEPT_AHEAD : MOST_KEPT))
      .toSorted((one, other) => unlikely(one) - unlikely(other))[0];
  };
  // So many days come near to any amount.
  const usual = isAhead ? undefined : nearest(isOperator ? [...sums, ...untilDay] : sums, A_DAY);
  if (usual || !isOperator) return usual ?? [];
  // Some pay all at once when the shop asks for it, the next day, or weeks later than the register says.
  const all = owedByCards(context, line, AT_ANY_TIME);
  const whole = [all, ...Map.groupBy(all, ({ name }) => name).values()];
  const sold = whole.flatMap((own) => inRows([...Map.groupBy(own, ({ title }) => dayOf(title!.createdAt!)).values()]));
  return nearest(whole) ?? nearest(sold) ?? [];
}

/** The invoices without what was kept of their payout. */
function lessKept(
  context: Context,
  { id, data = "" }: ExtratoLancamentoJson,
  payout: readonly Invoice[],
  kept: Cents,
): Invoice[] {
  const parts = share(kept, payout.map(owedOf));
  return payout.map((one, place) => {
    const off = { id: `extrato-${id}-taxa-${newId()}`, amount: parts[place]!, reason: "Taxa retida a mais", at: data };
    return off.amount ? invoiceOf(lowerPayable(context, one.title!.id!, off), dayOf(data)) : one;
  });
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
  if (!asked.isIncome || !isCollected(line) || !context.records(CarteiraSchema).exists({ match: { contaCaixaId } }))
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

/** Such debts that are due around the line's day, the nearest first. */
function dueAround({ context, line }: Asked, match: Record<string, string>): readonly Invoice[] {
  const apart = ({ due }: Invoice) => Math.abs(dayNumber(due) - dayNumber(line.data));
  return openInvoices(context, line, match, [NEAR.title, NEAR.title]).toSorted(
    (one, other) => apart(one) - apart(other),
  );
}

/** Those that come to the line: all of a day, or of an account of the chart on it, or else some of the nearest. */
function paidIn({ paid }: Asked, open: readonly Invoice[]): readonly Invoice[] {
  const keys = [
    ({ due }: Invoice) => dayOf(due!),
    ({ due, title }: Invoice) => `${dayOf(due!)} ${title?.planoContaId}`,
  ];
  const whole = keys.flatMap((key) => [...Map.groupBy(open, key).values()]).find((own) => owedIn(own) === paid);
  return whole ?? comingTo(paid, open, owedOf) ?? [];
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

/** What was paid here in this way around the line's day, and for which no line stands yet. */
function paidHere(context: Context, line: ExtratoLancamentoJson, tipoPagamento: string): Slip[] {
  const found = standingAround(context, line, { tipoPagamento }, GROUP_DAYS, 1).filter(({ valor }) => valor! > 0);
  return withoutLines(context, found).map((one) => {
    const { id = "", createdAt = "", valor, descricao = "" } = one;
    return { id, day: dayOf(createdAt), cents: toCents(valor), label: descricao, paid: () => [one] };
  });
}

/** Pix that customers have paid at a card machine: each comes less a fee, or those of a day or a weekend in one sum. */
export const ofPix: Recogniser = (asked) => {
  const { context, line, isIncome, account } = asked;
  if (!isIncome || !CARDS.test(fold(line.descricao ?? ""))) return undefined;
  const paid = paidHere(context, line, "PIX");
  const days = [...Map.groupBy(paid, ({ day }) => day).values()];
  const most = (own: readonly Slip[]) => percentOf(sumOf(own), MOST_OF_PIX);
  return lessFee(asked, [...inRows(days), ...paid.map((one) => [one])], `já estão em "${account.nome}":`, "Pix", most);
};

/** Boletos that the bank has credited in one sum, also of a company that issues them on its bank's own page. */
export const ofBoletos: Recogniser = (asked) => {
  const { context, line, isIncome, account, due } = asked;
  if (!isIncome || !isCollected(line)) return undefined;
  const booked = lessFee(asked, ofDays(paidHere(context, line, "BOLETO")), `já estão em "${account.nome}":`);
  if (booked) return booked;
  if (hasOpenSlips(context, line))
    return {
      question: `${asked.money()} parecem ser de boletos que estão em aberto nesta conta.`,
      about: [],
      agree: readFirst,
    };
  const open = due.length ? [] : dueAround(asked, { tipo: "rec", tipoPagamento: "BOLETO" });
  const slips = open.map((one) => ({
    ...{ id: idOf(one), day: dayOf(one.due!), cents: one.owed, label: labelOf(one) },
    paid: () => payWhole(context, line, [one]),
  }));
  return paysAll(asked, paidIn(asked, open)) ?? lessFee(asked, ofDays(slips), "faltam em");
};

/** As banks call what they pay to many at once, from a file of the company. */
const BATCH = /\b(sispag|salario|folha|proventos|fornecedores|pagamentos? em lote)/;

/** All wages, or several suppliers, in one line. */
export const ofBatch: Recogniser = (asked) => {
  const { line, isIncome, due } = asked;
  const isSum = !isIncome && BATCH.test(fold(line.descricao ?? "")) && !due.length;
  return isSum ? paysAll(asked, paidIn(asked, dueAround(asked, { tipo: "pag" }))) : undefined;
};

/** Card companies take what went back from their next payout, which may come a month later, and after a weekend. */
const REFUND_DAYS = 40;

/** Money that customers got back on their cards, and that no line stands for yet. */
const refundsByCard = (context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] =>
  withoutLines(
    context,
    standingAround(context, line, { tipoPagamento: passedOnTypes }, REFUND_DAYS, 1).filter(({ valor }) => valor! < 0),
  );

const backIn = (refunds: readonly MovimentoCaixaJson[]): Cents => -addCents(refunds.map(({ valor }) => toCents(valor)));

/** Sales of which a card company has taken what it gave back to others, with its fee or without; or what it has taken from the account instead. */
export const ofCardsLessRefunds: Recogniser = (asked) => {
  const { context, line } = asked;
  const refunds = refundsByCard(context, line);
  const open = refunds.length ? owedByCards(context, line) : [];
  if (!refunds.length || isSent(line, open)) return undefined;
  const givenBack = ({ valor }: MovimentoCaixaJson) => -toCents(valor);
  const text = fold(line.descricao ?? "");
  const isAlone = !asked.isIncome && (CARDS.test(text) || SENT_BACK.test(text));
  const sums = [...payouts(open), ...payoutsUntil(open, line)];
  for (const payout of [...(isAlone ? [[] as Invoice[]] : []), ...sums]) {
    const taken = owedIn(payout) - toCents(line.valor);
    const own =
      taken > 0 &&
      (comingTo(taken, refunds, givenBack) ??
        [refunds, ...refunds.map((one) => [one])].find((some) => isLessFee(backIn(some), taken)));
    if (!own) continue;
    const fee = { descricao: "Taxa de vendas devolvidas", ...accountCalled(context, CARD_FEES) };
    return {
      question:
        (payout.length ? `${openIn(asked, payout)} Faltam os ` : "São os ") +
        `${asked.money(taken)} que voltaram a clientes: ${own.map(({ descricao }) => descricao).join("; ")}.`,
      about: [...own.map(({ id }) => id), ...payout.map(idOf)],
      agree: () => matchWithRest(context, line, own, payout, fee),
    };
  }
  return undefined;
};

interface Payout {
  sales: readonly Invoice[];
  /** What the card company has kept for itself, such as the rent of its machine. */
  bills: readonly Invoice[];
  /** What it has given back to customers. */
  refunds: readonly MovimentoCaixaJson[];
  /** What both come to. */
  off: Cents;
}

/** What their fee has to explain of a payout. */
const keptOf = ({ sales, off }: Payout, paid: Cents): Cents => owedIn(sales) - off - paid;

/** None of them, one, or all. */
const someOf = <One>(all: readonly One[]): (readonly One[])[] => [[], ...all.map((one) => [one]), all];

/** Payouts of which card companies have kept their own bills, or what went back to customers. */
function payoutsLessKept({ context, line, paid, isIncome }: Asked): Payout[] {
  const open = isIncome ? owedByCards(context, line) : [];
  if (!open.length || isSent(line, open)) return [];
  const pessoaNome = [...new Set(open.map(({ name = "" }) => name))];
  const due = openInvoices(context, line, { tipo: "pag", pessoaNome }, [WIDE.title, NEAR.title]);
  const returned = someOf(refundsByCard(context, line));
  const kept = someOf(due)
    .flatMap((bills) => returned.map((refunds) => ({ bills, refunds, off: owedIn(bills) + backIn(refunds) })))
    .filter(({ off }) => off);
  return [...payouts(open), ...payoutsUntil(open, line)].flatMap((sales) => {
    const owed = owedIn(sales);
    // Few come near, and only these are looked at sale by sale.
    const isNear = ({ off }: { off: Cents }) => Math.abs(owed - off - paid) <= percentOf(owed, MOST_KEPT);
    return kept.filter((own) => isNear(own) && isPayout(sales, paid + own.off)).map((own) => ({ sales, ...own }));
  });
}

/** Sales that a card company pays in one line. */
export const ofCards: Recogniser = (asked) => {
  const { context, line, paid } = asked;
  const whole = { sales: payoutBehind(context, line), bills: [], refunds: [], off: 0 };
  const unexplained = (one: Payout) => Math.abs(keptOf(one, paid));
  const [payout] = [...(whole.sales.length ? [whole] : []), ...payoutsLessKept(asked)].toSorted(
    (one, other) => unexplained(one) - unexplained(other),
  );
  if (!payout) return undefined;
  const { sales, bills, refunds } = payout;
  const kept = keptOf(payout, paid);
  const settled = `Os ${asked.money(owedIn(bills))} que não vieram são o que tem a receber: ${listed(bills.map(({ label }) => label))}.`;
  const returned = `Faltam os ${asked.money(backIn(refunds))} que voltaram a clientes: ${refunds.map(({ descricao }) => descricao).join("; ")}.`;
  const rest = kept > 0 ? "a menos, que ficam como taxa" : "a mais, porque a taxa foi menor";
  const fee = { descricao: "Taxa de cartão menor que a prevista", ...accountCalled(context, CARD_FEES) };
  return {
    question: [
      openIn(asked, sales),
      ...(bills.length ? [settled] : []),
      ...(refunds.length ? [returned] : []),
      ...(kept ? [`Vieram ${asked.money(Math.abs(kept))} ${rest}.`] : []),
    ].join(" "),
    about: [...[...sales, ...bills].map(idOf), ...refunds.map(({ id }) => id)],
    agree() {
      const owed = kept > 0 ? lessKept(context, line, sales, kept) : sales;
      matchWithRest(context, line, [...refunds, ...payWhole(context, line, [...owed, ...bills])], [], fee);
    },
  };
};

/**
 * What card companies owe, if the line is of one: they take what they are owed, such as the rent of their machine, from what they pay. They pay by
 * days, though a sale perhaps in more parts than was typed.
 */
export function owedByNamedCards(context: Context, line: ExtratoLancamentoJson): Invoice[] {
  const owed = owedByCards(context, line);
  if (!isFromOperator(context, line, owed)) return [];
  const all = owedByCards(context, line, AT_ANY_TIME);
  const days = [...Map.groupBy(all, ({ due }) => dayOf(due!)).values()];
  const last = days.filter(([one]) => dayOf(one!.due!) <= dayOf(line.data!));
  const now = last.map((_, place) => last.slice(place).flat()).toReversed();
  return [...now, owed].find((own) => owedIn(own) >= toCents(line.valor)) ?? all;
}
