/** What the company owes, and pays by a bank line: to the cent, or otherwise than it was entered. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { countText } from "../../../../src/core/format/numbers.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { addCents, fromCents, percentOf, share, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isRecurring } from "../../../../src/modules/titles/shared/recurring.ts";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";
import { pick } from "../../../core/pick.ts";
import { newId } from "../../../core/records.ts";
import { oweReturned, returnedOff } from "../../nfe/shared/supplierCredits.ts";
import { COMMISSION } from "../../orders/shared/commissions.ts";
import { orders } from "../../orders/shared/orders.ts";
import {
  type Advance,
  isForAdvances,
  paidBefore,
  stillToTakeOff,
  takenOff,
  WAGES,
} from "../../titles/shared/advances.ts";
import { CREDIT } from "../../titles/shared/owedBack.ts";
import { paidTwiceBack } from "../../titles/shared/paidTwice.ts";
import { lowerPayable, titles } from "../../titles/shared/titles.ts";
import { amountOf, GROUP_DAYS, isBoleto } from "../shared/statementLines.ts";
import {
  AS_NEW,
  type Asked,
  isAdvance,
  isHalf,
  listed,
  onDay,
  openIn,
  paysAll,
  paysPart,
  type Recogniser,
  type SameMoney,
} from "./asked.ts";
import { comingTo, mostOf } from "../shared/sums.ts";
import { openBeside } from "./groupsAround.ts";
import {
  earliestOf,
  idOf,
  inFull,
  type Invoice,
  invoiceOf,
  invoicesOf,
  MOST_INTEREST,
  openInvoices,
  owedIn,
  owedOf,
  withoutFine,
} from "./invoices.ts";
import {
  daysLate,
  doubtIn,
  EARLY,
  isFor,
  isOfAnything,
  isOfWages,
  MOST_DOUBT,
  STRANGE,
  strangeness,
  type Told,
  toldBy,
} from "./likeness.ts";
import { billsIn, isBounced, isNamedIn, namesNobody } from "./names.ts";
import { payTogether } from "./paying.ts";
import { maybeIn } from "./people.ts";
import { AGAIN_DAYS, NEAR } from "./reach.ts";
import { lessOtherWay } from "./setOff.ts";
import { mayPay } from "./singles.ts";

/** How much is open in these bills: only whose they are, where he has no other that is alike and their sum isn't the line's; or else each of them. */
function whatIsOpen(asked: Asked, bills: readonly Invoice[]): string {
  const { invoices, paid } = asked;
  const { label, title, name, due, owed } = bills[0]!;
  const isOwn = invoices.some((one) => idOf(one) === title!.id);
  const isOnlyOne = invoices.filter((one) => one.owed === owed).length < 2;
  if (paid !== owedIn(bills) && isOwn && (bills.length > 1 || isOnlyOne)) return openIn(asked, bills);
  const open = `${asked.money(owedIn(bills))} estão em aberto`;
  if (bills.length > 1) return `${open} em ${listed(bills.map((one) => `${one.title!.descricao} (${one.label})`))}.`;
  const whose = name ? ` (${name})` : "";
  return `${open} na ${label}: ${title!.descricao}${whose} (vence em ${onDay(due)}).`;
}

/** Just so much that the line's person has got before for the same, and that was entered as something of its own: an advance. */
function advanceFor({ context, line, sender }: Asked, bills: readonly Invoice[], amount: Cents): Advance | undefined {
  const pessoaId = bills[0]!.person;
  const names = sender.split(" ").filter((word) => !WAGES.test(fold(word)));
  const forAdvances = context
    .records(PlanoContaSchema)
    .list()
    .filter(isForAdvances)
    .map(({ id = "" }) => id);
  const given = paidBefore(context, {
    planoContaId: [...new Set([...bills.flatMap(({ title }) => title!.planoContaId || []), ...forAdvances])],
    isHis: (one) =>
      pessoaId && one.pessoaId ? one.pessoaId === pessoaId : names.some((name) => isNamedIn(one.descricao, name)),
    at: line.data!,
    amount,
  });
  return stillToTakeOff(context, bills[0]!.title!, given).findLast((one) => one.amount === amount);
}

/** Pays these bills whole, whatever they were expected to cost. */
function paysWhole(asked: Asked, bills: readonly Invoice[]): SameMoney {
  const { context, line, paid } = asked;
  const first = bills[0]!;
  const { label, title, name, owed } = first;
  const more = paid - owedIn(bills);
  const about = bills.map(idOf);
  if (!more && name && bills.length > 1) return paysAll(asked, bills)!;
  const isLate = name && bills.length === 1 && daysLate(asked, first) > 0 && !isRecurring(title!);
  if (isLate && more > 0 && more <= percentOf(owed, MOST_INTEREST))
    return {
      question: `${name} tem ${asked.money(owed)} a receber pela ${label}. Os outros ${asked.money(more)} ficam como juros.`,
      about,
      agree: () => payTogether(context, line, [{ ...first, owed: paid }]),
    };
  const open = whatIsOpen(asked, bills);
  if (more >= 0)
    return {
      question: more ? `${open} Os outros ${asked.money(more)} ${AS_NEW}` : open,
      about,
      agree: (said) => payTogether(context, line, bills, said),
    };
  const bySize = bills.toSorted((one, other) => other.owed - one.owed);
  const advance = advanceFor(asked, bills, -more);
  const isGone = advance ? `já foram pagos em ${onDay(advance.at)} ("${advance.what}")` : "deixam de ser devidos";
  return {
    question: `${open} Os ${asked.money(-more)} a menos ${isGone}.`,
    about,
    agree() {
      // What is measured anew each month costs what it costs, and an advance has counted already: that is no discount.
      const off = bySize[0]!.owed > -more ? [-more] : share(-more, bySize.map(owedOf));
      const paying = bySize.map((one, place) => {
        const amount = off[place];
        if (!amount) return one;
        const id = [`extrato-${line.id}-taxa-${newId()}`, ...(advance ? [takenOff(advance.id)] : [])].join("-");
        const less = { id, amount, reason: advance ? "Pago adiantado" : "Custou menos", at: line.data };
        if (advance || isRecurring(one.title!)) lowerPayable(context, idOf(one), less);
        return { ...one, owed: one.owed - amount, isWhole: true };
      });
      payTogether(context, line, paying);
    },
  };
}

/** The day of the sale that brought a commission, which may be due weeks later, and be made anew once the sale's payment is put right. */
export function earnedOn(context: Context, { title, due }: Invoice): Day {
  const sold = orders(context).find(title!.origemId ?? "")?.dataHoraFechamento;
  return [dayOf(sold ?? title!.createdAt ?? due!), dayOf(due!)].toSorted()[0]!;
}

/** What comes to an amount: all commissions until some day, perhaps with other debts, such as a wage; or else any of these. */
function settledBy({ context, paid }: Asked, open: readonly Invoice[]): readonly Invoice[] | undefined {
  const isCommission = ({ title }: Invoice) => title?.origem === COMMISSION;
  const others = open.filter((one) => !isCommission(one));
  const byDay = Map.groupBy(open.filter(isCommission), (one) => earnedOn(context, one));
  const days = [...byDay.keys()].toSorted().map((day) => byDay.get(day)!);
  for (const place of days.keys()) {
    const earned = days.slice(0, place + 1).flat();
    const left = paid - owedIn(earned);
    const rest = left >= 0 && comingTo(left, others, owedOf);
    if (rest) return [...earned, ...rest];
  }
  return comingTo(paid, open, owedOf);
}

/** Bills of whom the line names that come to just this amount, also without a discount, or without the fine and interest that many leave out. */
export const ownBills: Recogniser = (asked) => {
  const { invoices } = asked;
  const ways = [invoices, invoices.map(inFull), invoices.map(withoutFine)];
  const fitting = ways.map((way) => settledBy(asked, way)).find((bills) => bills?.length);
  if (!fitting) return undefined;
  const whole = earliestOf(fitting, invoices);
  const same = paysWhole(asked, whole);
  // People pay in order. Among many small debts, such as commissions, others come to any amount by chance.
  const isInOrder = whole.every((one) => invoices.slice(0, whole.length).some((first) => idOf(first) === idOf(one)));
  return isInOrder ? same : [lessOtherWay(asked) ?? [], same].flat();
};

/** Whoever pays instalments ahead is let off so much of them at most for each month, in percent: the interest of an expensive loan. */
const MOST_A_MONTH = 4;

/** Instalments are paid so many days ahead at most. */
const LONGEST = 3650;

/** All instalments that are left, paid off at once for less than their sum, such as a loan's. */
export const paidOff: Recogniser = (asked) => {
  const { context, line, paid } = asked;
  const left = openInvoices(context, line, { tipo: "pag" }, [AGAIN_DAYS, LONGEST]).filter(({ title }) =>
    /^\d+\/\d+$/.test(title!.parcela ?? ""),
  );
  if (owedIn(left) < paid) return undefined;
  const told = toldBy(asked);
  const leastOf = (one: Invoice) => one.owed / (1 + MOST_A_MONTH / 100) ** Math.max(0, -daysLate(asked, one) / 30);
  const rowOf = ({ name, title }: Invoice) =>
    [name, title!.descricao, dayOf(title!.createdAt!), title!.parcela!.split("/")[1]].join("\n");
  return [...Map.groupBy(left, rowOf).values()]
    .filter(
      (row) =>
        row.length > 1 &&
        paid <= owedIn(row) &&
        paid >= row.reduce((least, one) => least + leastOf(one), 0) &&
        strangeness(told, row[0]!) === 0,
    )
    .map((row) => {
      const less = owedIn(row) - paid;
      const open = `Faltam ${row.length} parcelas de ${row[0]!.title!.descricao}, que somam ${asked.money(owedIn(row))}.`;
      const question = less ? `${open} Pagas de uma vez, ${asked.money(less)} deixam de ser devidos.` : open;
      return { ...paysWhole(asked, row), question };
    });
};

/** What is open with the supplier. Few banks name who gets a boleto's money. */
const suppliersBills = ({ context, line, invoices }: Asked): readonly Invoice[] =>
  invoices.length ? invoices : openInvoices(context, line, { tipo: "pag" }, [AGAIN_DAYS, AGAIN_DAYS]);

/**
 * A supplier's boleto that was paid whole, though he had let off a part of it, such as for a worse lot. As one more expense, nobody would ask for
 * that part.
 */
export const billLetOff: Recogniser = (asked) => {
  const { context, line, paid } = asked;
  const wasAsMuch = ({ title, owed }: Invoice) =>
    titles(context)
      .versions(title!.id!)
      .some(({ data }) => toCents((data as ContasJson).valor) - toCents(title!.valor) === paid - owed);
  const bill = suppliersBills(asked).find(
    (one) => one.title?.pessoaId && paid > one.owed && !isRecurring(one.title) && wasAsMuch(one),
  );
  if (!bill) return undefined;
  const more = paid - bill.owed;
  const what = "Pago sem o desconto";
  const { descricao = "", ...title } = bill.title!;
  return {
    question:
      `${bill.name} tem ${asked.money(bill.owed)} a receber pela ${bill.label}.` +
      ` Os outros ${asked.money(more)} tinham sido descontados dela, e ficam a receber de volta.`,
    about: [idOf(bill)],
    agree() {
      const said = pick(title, ["pessoaId", "pessoaNome", "planoContaId", "planoContaNome"]);
      payTogether(context, line, [bill], { ...said, descricao: `${what}: ${descricao}` });
      paidTwiceBack(context, bill.title!, { ...line, valor: -fromCents(more) }, what);
    },
  };
};

/** A supplier's boleto that was paid whole, though some of its goods had gone back. */
export const billWithReturned: Recogniser = (asked) => {
  const { context, line, paid } = asked;
  const bill = suppliersBills(asked).find(
    ({ title, owed }) => title && paid > owed && paid - owed === returnedOff(context, title),
  );
  return (
    bill && {
      question:
        `${bill.name} tem ${asked.money(bill.owed)} a receber pela ${bill.label}.` +
        ` Os outros ${asked.money(paid - bill.owed)} são de mercadorias devolvidas, e ficam a receber do fornecedor.`,
      about: [idOf(bill)],
      agree: () => payTogether(context, line, [invoiceOf(oweReturned(context, bill.title!), dayOf(line.data!))]),
    }
  );
};

/**
 * A supplier sends the price of goods that went back, though it was taken off his bill: he wants that paid whole. Its boleto is mostly on the same
 * statement, in a line below.
 */
export const priceOfReturned: Recogniser = (asked) => {
  const { context, line, pessoaId, paid } = asked;
  const named = invoicesOf(context, { ...line, valor: -line.valor! }, pessoaId);
  // Some banks name nobody.
  const isAnybodys = !pessoaId && namesNobody(line.descricao ?? "");
  const bills = isAnybodys ? openInvoices(context, line, { tipo: "pag" }, [AGAIN_DAYS, AGAIN_DAYS]) : named;
  const bill = bills.find(({ title }) => title && returnedOff(context, title) === paid);
  return (
    bill && {
      question:
        `${bill.name} devolve o valor de mercadorias que voltaram, já descontado da ${bill.label}:` +
        ` ela volta a ser de ${asked.money(bill.owed + paid)}.`,
      about: [idOf(bill)],
      agree() {
        const creditsOf = () => invoicesOf(context, line, bill.person).filter(({ title }) => title?.origem === CREDIT);
        // He may owe for other goods as well.
        const others = new Set(creditsOf().map(idOf));
        oweReturned(context, bill.title!);
        payTogether(
          context,
          line,
          creditsOf().filter((one) => !others.has(idOf(one))),
        );
      },
    }
  );
};

/**
 * Who is paid his commissions with something else, such as a wage, gets those of the months that are over. Where none of these is open, it may be
 * what he has earned by the line's day.
 */
export function ofMonthsOver({ context, line }: Asked, open: readonly Invoice[]): readonly Invoice[] {
  const monthOf = (day = "") => dayOf(day).slice(0, 7);
  const earned = open.filter(({ title }) => title?.origem === COMMISSION);
  const latest = earned.filter((one) => monthOf(earnedOn(context, one)) >= monthOf(line.data));
  const later =
    latest.length < earned.length ? latest : latest.filter((one) => earnedOn(context, one) > dayOf(line.data!));
  return open.filter((one) => !later.includes(one));
}

/**
 * What the line's person has lost of his commissions after their month, by returns. Whoever pays by that month's report pays it as well; who pays
 * what is open on some day pays what was lost since then.
 */
function lostSince({ context, line, invoices }: Asked): Cents[] {
  const month = dayOf(line.data!).slice(0, 7);
  const pessoaId = invoices.find(({ title }) => title?.origem === COMMISSION)?.title!.pessoaId;
  const earned = pessoaId ? titles(context).list({ match: { tipo: "pag", origem: COMMISSION, pessoaId } }) : [];
  const changes = earned
    .flatMap(({ mudancas = [] }) => mudancas)
    .filter(({ em }) => dayOf(em!).slice(0, 7) >= month)
    .toSorted((one, other) => one.em!.localeCompare(other.em!));
  const isKnown = (place: number) => place < 0 || dayOf(changes[place]!.em!) <= dayOf(line.data!);
  return changes.flatMap((_, place) =>
    isKnown(place - 1) ? -addCents(changes.slice(place).map(({ valor }) => toCents(valor))) : [],
  );
}

/** All that is owed for the months that are over, as their report said it before some goods came back. */
function withLost(asked: Asked): SameMoney[] {
  const { context, line, invoices, paid } = asked;
  const over = ofMonthsOver(asked, invoices);
  if (!over.length) return [];
  const more = paid - owedIn(over);
  const next = invoices.filter((one) => !over.includes(one));
  if (more <= 0 || more > owedIn(next) || !lostSince(asked).includes(more)) return [];
  return [
    {
      question: `${openIn(asked, over)} Os outros ${asked.money(more)} são de vendas que voltaram depois, e saem das próximas comissões.`,
      about: over.map(idOf),
      agree: () => payTogether(context, line, [...over, ...next]),
    },
  ];
}

/** A part of what is owed to whom the line names, or more than that: an advance, a half, but no part of a boleto. */
const ofOwn = (asked: Asked): { doubt: number; same: SameMoney }[] =>
  asked.accounts.flatMap((own) => {
    const { paid, line } = asked;
    if (isBoleto(line.descricao)) return [];
    const over = ofMonthsOver(asked, own);
    if (!over.length) return [];
    const isForWork = own.some((one) => isOfWages(one) || one.title?.origem === COMMISSION);
    // Much more is for another bill, which nobody has entered.
    if (paid > 2 * owedIn(over) && !isForWork) return [];
    if (paid >= owedIn(over)) return { doubt: 35, same: paysWhole(asked, over) };
    if (isForWork && advanceFor(asked, over, owedIn(over) - paid)) return { doubt: 10, same: paysWhole(asked, over) };
    const half = own.find(({ owed }) => isHalf(asked, owed));
    if (half) return { doubt: 20, same: paysPart(asked, own, [half]) };
    // Nobody chooses an odd amount for a part. What somebody gets for his work is reckoned, once it is due; before, he gets back what he has spent.
    const isReckoned = isForWork && over.some((one) => daysLate(asked, one) >= -NEAR.title);
    return paid % 10_00 === 0 || isReckoned ? { doubt: 35, same: paysPart(asked, own, over) } : [];
  });

/** Everybody's wages, of which each has a line of his own on one day. */
function wagesOfDay({ asked }: Told, near: readonly Invoice[]): SameMoney[] {
  const { context, line, paid } = asked;
  const others = openBeside(context, line);
  const bills = near.filter((bill) => !bill.name && bill.owed > paid && (isOfWages(bill) || isOfAnything(bill)));
  return (others.length ? bills : []).flatMap((bill) => {
    const [all, advance] = [bill.owed, isOfWages(bill) ? (bill.owed * 2) / 5 : 0].map((amount) =>
      mostOf(amount, [line, ...others], amountOf),
    );
    const own = [all!, advance!].find((some) => some.includes(line));
    if (!own) return [];
    const lines = countText(own.length - 1, "outra saída", "outras saídas");
    return {
      question: `${asked.money(bill.owed)} estão em aberto na ${bill.label}: ${bill.title!.descricao}. Esta linha e ${lines} do mesmo dia pagam ${own === all ? "tudo" : "um adiantamento"}.`,
      about: [idOf(bill)],
      agree() {
        for (const one of own) payTogether(context, one, [{ ...bill, owed: amountOf(one) }]);
      },
    };
  });
}

/** Somebody's own wage out of the bill for everybody's, alone or with his commissions. */
function wageOfOne({ asked, kinds }: Told, near: readonly Invoice[]): SameMoney[] {
  const { context, line, paid, invoices } = asked;
  const [bill] = near
    .filter((one) => !one.name && isOfWages(one))
    .toSorted((one, other) => Math.abs(daysLate(asked, one)) - Math.abs(daysLate(asked, other)));
  const isEmployees = () =>
    context
      .records(PersonSchema)
      .list({ match: { name: maybeIn(context, asked.sender) } })
      .some(({ tags }) => tags?.some(({ value }) => value === "employee"));
  // Where the bank names nobody, what goes on the day of the wages may be one.
  const isPayday = (one: Invoice) =>
    namesNobody(asked.sender) && daysLate(asked, one) >= 0 && daysLate(asked, one) <= 2;
  if (!bill || !(kinds.includes(WAGES) || isPayday(bill) || isEmployees())) return [];
  // With the commissions of the months that are over, with all until today, or without any.
  const ways = new Map([ofMonthsOver(asked, invoices), invoices, []].map((others) => [others.length, others]));
  return [...ways.values()].flatMap((others) => {
    const wage = paid - owedIn(others);
    if (wage <= 0) return [];
    if (wage > bill.owed) return others.length ? [] : paysWhole(asked, [bill]);
    const what = others.length ? `${openIn(asked, others)} Os outros ${asked.money(wage)}` : asked.money();
    return {
      question: `${what} pagam ${wage < bill.owed ? "uma parte da" : "a"} ${bill.label}: ${bill.title!.descricao}.`,
      about: [...others, bill].map(idOf),
      agree: () => payTogether(context, line, [...others, { ...bill, owed: wage }]),
    };
  });
}

/** Bills that were paid at once: those that come to just this amount, or the nearest of which the line tells. */
function sumsOf(told: Told, near: readonly Invoice[]): (readonly Invoice[])[] {
  const likely = near
    .map((bill) => ({ bill, apart: Math.abs(daysLate(told.asked, bill)) }))
    .filter(({ bill, apart }) => apart <= GROUP_DAYS && (!bill.name || told.paysBills))
    .map((one) => ({ ...one, strange: strangeness(told, one.bill) }))
    .filter(({ strange }) => strange < STRANGE)
    .toSorted((one, other) => one.strange + one.apart - other.strange - other.apart);
  const sure = likely.filter(({ strange }) => !strange);
  const sums = [
    comingTo(told.asked.paid, likely, ({ bill }) => bill.owed) ?? [],
    ...sure.map((_, place) => sure.slice(0, place + 1)),
  ];
  return sums.filter(({ length }) => length > 1).map((some) => some.map(({ bill }) => bill));
}

const seriesOf = ({ id, periodicidadeInicioId }: ContasJson): string => periodicidadeInicioId || id!;

/** Without next month's bills, where those of this month are open and nearer. */
const withoutNext = (asked: Asked, bills: readonly Invoice[]): Invoice[] =>
  bills.filter((next) => {
    const series = seriesOf(next.title!);
    const isBefore = (one: Invoice) => seriesOf(one.title!) === series && one.due! < next.due!;
    return !bills.some((one) => isBefore(one) && Math.abs(daysLate(asked, one)) <= Math.abs(daysLate(asked, next)));
  });

/** Possibilities with so much more doubt than the likeliest are left out. */
const MOST_MORE_DOUBT = 25;

/** So much more doubt puts a possibility behind another one that is as near. */
const LESS_LIKELY = 15;

/** Taxes and rents are paid so many days late, with a fine. */
const LATE_DAYS = 60;

/** All that the line may pay otherwise than it was entered, the likeliest first. */
export const otherBills: Recogniser = (asked) => {
  const { context, line, accounts } = asked;
  if (isBounced(line.descricao)) return undefined;
  const told = toldBy(asked);
  const open = openInvoices(context, line, { tipo: "pag" }, [LATE_DAYS, AGAIN_DAYS]).filter(
    (bill) =>
      !told.own.has(idOf(bill)) &&
      bill.title!.origem !== COMMISSION &&
      mayPay(line.descricao ?? "", {
        kind: "title",
        person: bill.name ?? "",
        proposal: { descricao: bill.title!.descricao, valor: -1 },
      }),
  );
  const isNear = (bill: Invoice) => daysLate(asked, bill) <= AGAIN_DAYS;
  const near = open.filter(isNear);
  // Of what the line's own words tell, an older bill is paid only where no newer one is due.
  const kinds = billsIn(line.descricao);
  const ofThis = open.filter((bill) => isFor(kinds, bill));
  const isDue = (bill: Invoice) => isNear(bill) && daysLate(asked, bill) >= 0;
  const late = ofThis.some(isDue) ? [] : ofThis.filter((bill) => !isNear(bill));
  const single = withoutNext(asked, [...accounts.flat(), ...near, ...late]).map((bill) => [bill]);
  const whole = [...single, ...sumsOf(told, near)];
  /** A fine is rather for what is late than for what is due weeks from now. */
  const isAhead = ([bill]: readonly Invoice[]) =>
    late.length > 0 && daysLate(asked, bill!) < -EARLY && asked.paid > bill!.owed;
  const lost = withLost(asked);
  const found = [
    ...whole
      .map((bills) => ({ doubt: doubtIn(told, bills) + (isAhead(bills) ? LESS_LIKELY : 0), bills }))
      .filter(({ doubt }) => doubt <= MOST_DOUBT)
      .map(({ doubt, bills }) => ({ doubt, same: paysWhole(asked, bills) })),
    ...(isBoleto(line.descricao)
      ? []
      : near.filter((one) => isHalf(asked, one.owed) || (isOfWages(one) && isAdvance(asked, one.owed)))
    ).map((bill) => ({
      doubt: strangeness(told, bill) + 15 + Math.abs(daysLate(asked, bill)) / 2,
      same: paysPart(asked, [bill]),
    })),
    ...[...wagesOfDay(told, near), ...lost].map((same) => ({ doubt: 0, same })),
    ...wageOfOne(told, near).map((same) => ({ doubt: 25, same })),
    ...(lost.length ? [] : ofOwn(asked)),
  ].toSorted((one, other) => one.doubt - other.doubt);
  const most = Math.min(MOST_DOUBT, (found[0]?.doubt ?? 0) + MOST_MORE_DOUBT);
  return found.filter(({ doubt }) => doubt <= most).map(({ same }) => same);
};
