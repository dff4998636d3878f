/**
 * What customers pay by a bank line. All that is open with them is held against it: whom the line names comes before his family, and his family
 * before strangers; just the line's amount before a part of what is owed, or more.
 */
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { type Cents, fromCents, percentOf } from "../../../../src/core/money/money.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import { openStates } from "../../billing/shared/validity.ts";
import { titles } from "../../titles/shared/titles.ts";
import { lines, paidOn, usuallyFor } from "../shared/statementLines.ts";
import { type Asked, labelOf, listed, onDay, openIn, type Recogniser, type SameMoney } from "./asked.ts";
import { askedBy, proposalOf } from "./counterparts.ts";
import { comingTo } from "./groups.ts";
import {
  accountsWith,
  byDue,
  earliestOf,
  idOf,
  inFull,
  type Invoice,
  invoiceOf,
  owedIn,
  owedOf,
  paidInFull,
  withoutFine,
} from "./invoices.ts";
import { isFamilyNamedIn, isNamedIn, isOtherIn, namesNobody } from "./names.ts";
import { letterFor, payTogether } from "./paying.ts";
import { owedByNamedCards } from "./payouts.ts";
import { knownPeople, namesSomebody } from "./people.ts";

/** What is open with one customer, the earliest due first. */
type Account = readonly Invoice[];

/** Of more people than these a common name tells nothing. */
const MOST_RELATIVES = 5;

/** Who else in the sender's family is known here. */
function relativesOf({ context, sender }: Asked): string[] {
  const relatives = knownPeople(context, [sender]).filter(
    (name) => isFamilyNamedIn(sender, name) && !isNamedIn(sender, name),
  );
  return relatives.length > MOST_RELATIVES ? [] : relatives;
}

/** Whether other lines that wait bring the customer's own money, one for each time that he owes this amount: then he has not sent this one. */
function paysHimself({ context, line: { id, caixaId, valor }, paid }: Asked): (account: Account) => boolean {
  const others = lines(context)
    .list({ match: { caixaId, valor, situacao: "PENDENTE" } })
    .filter((other) => other.id !== id);
  return (account) => {
    const { name = "" } = account[0]!;
    const own = others.filter(({ descricao = "" }) => isNamedIn(descricao, name) && !isOtherIn(descricao, name));
    return own.length >= Math.max(1, account.filter(({ owed }) => owed === paid).length);
  };
}

/** Whose debts the money may pay. */
const payers = {
  /** Whom the line or the user names: all who share the first name, where it tells no more. */
  named: ({ accounts }: Asked): readonly Account[] => accounts,
  cards: ({ context, line, invoices }: Asked): readonly Account[] =>
    invoices.length ? [] : [owedByNamedCards(context, line)],
  /** Relatives, and first all of them with the sender himself: parents pay for their children at once. */
  family(asked: Asked): readonly Account[] {
    const names = relativesOf(asked);
    const theirs = names.length ? accountsWith(asked.context, asked.line, { names }) : [];
    const all = theirs.length ? [...theirs, asked.invoices].flat().toSorted(byDue) : [];
    return all.length > (theirs[0]?.length ?? 0) ? [all, ...theirs] : theirs;
  },
  /** For whom the same sender has paid before: a father sends a part of the month, or rounds it. */
  usual({ context, line, paid, sender }: Asked): readonly Account[] {
    const person = namesNobody(sender) ? undefined : usuallyFor(context, line)?.pessoaId;
    const theirs = person ? accountsWith(context, line, { ids: [person] }) : [];
    return theirs.filter((account) => paid < owedIn(account));
  },
  /** Friends pay for each other: those first for whom the same sender has paid before. */
  anybody(asked: Asked): readonly Account[] {
    const { context, line } = asked;
    const isPaying = paysHimself(asked);
    const usual = usuallyFor(context, line)?.pessoaId;
    const isUsual = ([first]: Account) => Boolean(usual) && first!.person === usual;
    return asked.around
      .filter((account) => !isPaying(account))
      .toSorted((one, other) => Number(isUsual(other)) - Number(isUsual(one)));
  },
  /** Whosever it is, if the line names nobody who is known. */
  stranger: (asked: Asked): readonly Account[] =>
    namesSomebody(asked.context, asked.sender) ? [] : payers.anybody(asked),
  nameless: (asked: Asked): readonly Account[] => (namesNobody(asked.sender) ? payers.anybody(asked) : []),
};

/** One title that waits for just this money. */
function paysTitle(asked: Asked, account: Account): SameMoney | undefined {
  const { line, paid } = asked;
  const title = account.find((one) => one.title && askedBy(one.title, paidOn(line)).has(paid))?.title;
  if (!title) return undefined;
  const proposal = proposalOf(title);
  return {
    question: `${asked.money()} estão em aberto na ${proposal.descricao!.replace(/^C/, "c")} (vence em ${onDay(proposal.data)}).`,
    about: [title.id],
    agree: () => asked.match(proposal),
  };
}

/** Sales and titles that come to it, as they are, without a discount, or without the fine and interest that many leave out. */
function paysSum(asked: Asked, account: Account): SameMoney | undefined {
  const ways = [account, account.map(inFull), account.map((one) => (one.sale ? withoutFine(one) : one))];
  const fitting = ways.map((way) => comingTo(asked.paid, way, owedOf)).find((own) => own?.length);
  if (!fitting) return undefined;
  const isHis = fitting.every(({ name }) => name === fitting[0]!.name);
  const whole = isHis ? earliestOf(fitting, account) : fitting;
  const sales = whole.filter(({ sale }) => sale);
  const forgiven = owedIn(account.filter((one) => sales.some((own) => idOf(own) === idOf(one)))) - owedIn(sales);
  const without = forgiven > 0 ? `, sem ${asked.money(forgiven)} de multa e juros, que deixam de ser cobrados` : "";
  const what = isHis
    ? `${listed(whole.map(({ label }) => label))}, de ${whole[0]!.name || "cliente sem nome"}`
    : listed(whole.map(labelOf));
  return {
    question: `${asked.money()} faltam em ${what}${without}.`,
    about: whole.map(idOf),
    agree: () => payTogether(asked.context, asked.line, whole),
  };
}

/** Just the line's money. An instalment of which goods went back is paid whole, and not the next one of that amount. */
const exactly = (asked: Asked, account: Account): SameMoney | undefined =>
  paidInFull(asked.context, asked.line, account) ? undefined : (paysTitle(asked, account) ?? paysSum(asked, account));

/** These debts, those last that wait for a boleto: until its day, people pay it at their bank, and not by a transfer. */
function boletosLast({ context, line }: Asked, account: Account): Account {
  const contaId = account.flatMap(({ title }) => title?.id ?? []);
  const slips = contaId.length ? context.records(BoletoSchema).list({ match: { contaId, situacao: openStates } }) : [];
  const awaited = new Set(
    slips.filter(({ vencimento }) => dayOf(vencimento!) >= dayOf(line.data!)).map((slip) => slip.contaId),
  );
  const isAwaited = ({ title }: Invoice) => awaited.has(title?.id);
  return [...account.filter((one) => !isAwaited(one)), ...account.filter(isAwaited)];
}

/** Less than is open, or more. */
function about(asked: Asked, account: Account): SameMoney | undefined {
  const { context, line, paid } = asked;
  const [first] = account;
  if (!first) return undefined;
  const open = openIn(asked, account);
  const ids = account.map(idOf);
  const more = paid - owedIn(account);
  if (more <= 0) {
    const inOrder = boletosLast(asked, account);
    const aside = inOrder.every((one, place) => one === account[place]) ? "" : " fora dos boletos a vencer";
    return {
      question: `${open} ${asked.money()} pagam ${more ? `o que vence primeiro${aside}, e o resto continua em aberto` : "tudo"}.`,
      about: ids,
      agree: () => payTogether(context, line, inOrder),
    };
  }
  const { person, title } = first;
  if (!person || (title && isOperators(title)))
    return {
      question: `${open} Os outros ${asked.money(more)} são lançados como você descreveu.`,
      about: ids,
      agree: (said) => payTogether(context, line, account, said),
    };
  return {
    question: `${open} ${asked.money(more)} vieram a mais, e ficam como crédito do cliente.`,
    about: ids,
    agree() {
      const letter = titles(context).get(letterFor(context, person, fromCents(more), "Pago a mais"));
      payTogether(context, line, [...account, invoiceOf(letter, dayOf(line.data!))]);
    },
  };
}

/** Whether two amounts differ by a few cents only, or by as little as people round. */
const isAbout = (one: Cents, other: Cents): boolean => Math.abs(one - other) <= percentOf(other, 1);

/** What was due first, though it was rounded, or paid with the fine of another day. */
function nearly(asked: Asked, account: Account): SameMoney | undefined {
  const first = account.map((_, place) => account.slice(0, place + 1)).find((own) => isAbout(asked.paid, owedIn(own)));
  return first && about(asked, first);
}

/** Whether people pay such a part of a sale: about a half, or a round amount that is no small one. */
const isPart = (paid: Cents, owed: Cents): boolean =>
  isAbout(paid * 2, owed) || (paid < owed && paid % 50_00 === 0 && paid * 5 >= owed);

/** A part of a sale, such as the deposit for a wedding. */
function aPart(asked: Asked, account: Account, isLikely = isPart): SameMoney | undefined {
  const own = account.find(({ sale, owed }) => sale && isLikely(asked.paid, owed));
  return (
    own && {
      question: `${asked.money(own.owed)} faltam em ${own.label}, de ${own.name}. ${asked.money()} pagam uma parte.`,
      about: [idOf(own)],
      agree: () => payTogether(asked.context, asked.line, [own]),
    }
  );
}

/** Whether it is just a half, as is usual for deposits. Nobody sends half a cent, and many round to whole reais: 75.00 of 149.90. */
const isHalf = (paid: Cents, owed: Cents): boolean => Math.abs(paid * 2 - owed) <= (paid % 1_00 ? 1 : 1_00);

const aHalf = (asked: Asked, account: Account) => aPart(asked, account, isHalf);

/** A sale that the sender pays with his other lines. */
const withOthers = (asked: Asked, account: Account) =>
  namesNobody(asked.sender) || asked.inAll === asked.paid
    ? undefined
    : aPart(asked, account, (_, owed) => owed === asked.inAll);

/** Just a half of all that is open. */
const halfOfAll = (asked: Asked, account: Account) =>
  isHalf(asked.paid, owedIn(account)) ? about(asked, account) : undefined;

const amounts = { exactly, nearly, about, aPart, aHalf, withOthers, halfOfAll };

/** How far the line is from all that is open, or from a half. */
const distance = ({ paid }: Asked, account: Account): Cents =>
  Math.min(...[owedIn(account), owedIn(account) / 2].map((owed) => Math.abs(owed - paid)));

/** What is open with some customers and may be paid by the line, if it brings so much of it: the likeliest first. */
export const owedBy =
  (who: keyof typeof payers, amount: keyof typeof amounts): Recogniser =>
  (asked) =>
    // Where all owe just this amount, what else is open tells nothing.
    (amount === "exactly"
      ? payers[who](asked)
      : payers[who](asked).toSorted((one, other) => distance(asked, one) - distance(asked, other))
    ).flatMap((account) => amounts[amount](asked, account) ?? []);
