/**
 * What customers pay by a bank line. All that is open with them is held against it: whom the line names comes before his family, and his family
 * before strangers; just the line's amount before a part of what is owed, or more.
 */
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { type Cents, fromCents, percentOf, round, share, sum, toCents } from "../../../../src/core/money/money.ts";
import { isCompany } from "../../../../src/modules/people/shared/stateRegistration.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { openStates } from "../../billing/shared/validity.ts";
import { saleOfTitle } from "../../orders/shared/saleOfTitle.ts";
import { openDebtsOfSale } from "../../orders/shared/saleTitles.ts";
import { titles } from "../../titles/shared/titles.ts";
import { lines, paidOn, withoutLines } from "../shared/statementLines.ts";
import {
  type Asked,
  fineLeft,
  isHalf,
  labelOf,
  listed,
  namesIn,
  onDay,
  openIn,
  paysMore,
  paysPart,
  type Recogniser,
  type SameMoney,
} from "./asked.ts";
import { askedBy, proposalOf, standingAround } from "./counterparts.ts";
import { comingTo } from "../shared/sums.ts";
import {
  accountsWith,
  byDue,
  daysFrom,
  earliestOf,
  idOf,
  inFull,
  type Invoice,
  invoiceOf,
  owedIn,
  owedOf,
  owedOn,
  paidInFull,
  withoutFine,
} from "./invoices.ts";
import { monthsAhead } from "./monthsAhead.ts";
import { familyOf, isFamilyNamedIn, isNamedIn, isOtherIn, isWholeIn, namesNobody, nearestIn } from "./names.ts";
import { letterFor, payTogether } from "./paying.ts";
import { owedByNamedCards } from "./payouts.ts";
import { dependentsOf, knownIn, knownPeople, usualPayees } from "./people.ts";
import { dayNumber, NEAR } from "./reach.ts";

/** What is open with one customer, the earliest due first. */
type Account = readonly Invoice[];

/** How the line's money may pay it, if its amount fits. */
type Way = (asked: Asked, account: Account) => SameMoney | undefined;

/**
 * How doubtful it is that the money is for who shares the sender's first name, for whom he has paid before, for a relative, or for anybody else: the
 * more, the better the sender is known.
 */
const [FIRST_NAME, USUAL, FAMILY, NAMELESS, STRANGER, KNOWN] = [10, 15, 20, 30, 33, 45];

/** Of more people than these a common name tells nothing but whose debts may be paid together. */
const MOST_RELATIVES = 5;

/** Who else in the sender's family is known here. */
function relativesOf({ context, sender, around }: Asked, named: readonly string[]): string[] {
  const known = [...knownPeople(context, [sender]), ...around.flatMap(([first]) => first!.name ?? [])];
  return [...new Set(known)].filter((name) => isFamilyNamedIn(sender, name) && !named.includes(name));
}

/** Families of which some owe something about the line's day, where nobody knows whose money it is. */
function familiesAround(asked: Asked): Account[] {
  const due = [...enteredFor(asked), ...asked.around.flat()].filter((one) => isDueBy(asked, one));
  const families = Map.groupBy(due, ({ name }) => familyOf(name));
  return [...families]
    .filter(([family, own]) => {
      const people = new Set(own.map(({ name }) => name)).size;
      return family && people > 1 && people <= MOST_RELATIVES;
    })
    .map(([, own]) => own);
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

const whoseIs = ([first]: Account): string => first!.person || first!.name || idOf(first!);

/** What was entered as money of these people, or of anybody, and waits in the account for its line. */
const enteredFor = ({ context, line }: Asked, names?: readonly string[]): Invoice[] =>
  withoutLines(
    context,
    standingAround(context, line, names ? { pessoaNome: [...names] } : {}, NEAR.movement).filter(
      ({ valor }) => valor! > 0,
    ),
  ).map((booked) => {
    const { descricao = "", pessoaId: person, pessoaNome: name, createdAt: due, valor } = booked;
    return { booked, label: descricao, person, name, due, owed: toCents(valor) };
  });

/** So much may the days speak against one of equal debts. */
const MOST_APART = 1;

/** Of equal debts, people pay those that are due: sooner those of some months together than one of the coming months. */
function apart({ line }: Asked, paying: Account): number {
  const days = paying.map(({ due, sale }) => dayNumber(due || sale?.createdAt) - dayNumber(line.data));
  const all = days.reduce((sum, ahead) => sum + (ahead > 0 ? ahead : -ahead / 3), 0);
  return Math.min(MOST_APART, all / (days.length || 1) / NEAR.title);
}

/** Somebody whose debts the money may pay, and how doubtful that is, whatever its amount. */
interface Debtor {
  account: Account;
  doubt: number;
  by: keyof typeof ways;
}

/** Whether it is due about the line's day. */
const isDueBy = ({ line }: Asked, { due }: Invoice): boolean =>
  Math.abs(dayNumber(due) - dayNumber(line.data)) <= NEAR.movement;

const weigh = (all: readonly Account[], doubt: number, by: Debtor["by"]): Debtor[] =>
  all.map((account) => ({ account, doubt, by }));

/** These relatives of the sender, together and each for himself. `named`: the sender, as he is known here. */
function familyFor(asked: Asked, relatives: readonly string[], named: readonly string[], doubt: number): Debtor[] {
  const { context, line, invoices } = asked;
  const family = accountsWith(context, line, { names: [...relatives] });
  const isCommon = relatives.length > MOST_RELATIVES;
  const theirs = [...family, invoices].flat();
  // Parents pay for their children at once.
  const together = [
    ...(relatives.length ? enteredFor(asked, [...relatives, ...named]) : []),
    ...(isCommon ? theirs.filter((one) => isDueBy(asked, one)) : relatives.length ? theirs : []).toSorted(byDue),
  ];
  return [...weigh([together], doubt, "family"), ...weigh(isCommon ? [] : family, doubt, "others")];
}

/** Whom the line or the user names, who depends on him or for whom he has paid before, his family, and then all others. */
function debtorsFor(asked: Asked): Debtor[] {
  const { context, line, accounts, sender } = asked;
  const named = knownIn(context, [sender])[0]!;
  const dependents = dependentsOf(context, named);
  const payees = namesNobody(sender) ? [] : usualPayees(context, line);
  const usual = accountsWith(context, line, {
    ids: [...payees, ...dependents.flatMap(({ personId = [] }) => personId)],
  });
  const children = dependents.flatMap(({ personName = [] }) => personName);
  const relatives = relativesOf(asked, named);
  const nearest = nearestIn(sender, relatives);
  const circles = [...(nearest.length < relatives.length ? [nearest] : []), relatives].map((own) => [
    ...new Set([...children, ...own]),
  ]);
  // "Natália Lima" is sooner who is called just so than Natália Pereira Lima.
  const isWhole = ([first]: Account) => isWholeIn(sender, first!.name);
  const isPaying = paysHimself(asked);
  const isKnown = named.length > 0;
  const rest = namesNobody(sender) ? NAMELESS : isKnown ? KNOWN : STRANGER;
  const found = [
    ...(isKnown || asked.pessoaId
      ? accounts.flatMap((own) => weigh([own], isWhole(own) || !accounts.some(isWhole) ? 0 : 0.5, "own"))
      : weigh(accounts, FIRST_NAME, "firstName")),
    // Parents pay for all their children rather than several months for one of them.
    ...weigh(usual.length > 1 ? [usual.flat().toSorted(byDue)] : [], USUAL - 1, "children"),
    ...weigh(usual, USUAL, "own"),
    ...circles.flatMap((own, place) => familyFor(asked, own, named, FAMILY + place)),
    ...weigh(isKnown || circles[0]!.length ? [] : familiesAround(asked), rest + 1, "family"),
    ...asked.around
      .filter((account) => !isPaying(account))
      .flatMap((account) => weigh([account], rest + Math.max(0, daysFrom(line, account) - NEAR.title) / 3, "others")),
  ];
  // The likeliest reason for which somebody's debts may be paid.
  const seen = new Set<string>();
  return found.filter(
    ({ account, by }) =>
      by === "family" || by === "children" || (!seen.has(whoseIs(account)) && seen.add(whoseIs(account))),
  );
}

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
    question: `${asked.money()} faltam em ${what}${without}.${fineLeft(asked, whole)}`,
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
  const more = paid - owedIn(account);
  if (more <= 0) {
    const inOrder = boletosLast(asked, account);
    const aside = inOrder.every((one, place) => one === account[place]) ? "" : " fora dos boletos a vencer";
    const part = paysPart(asked, account, inOrder, aside);
    return more ? part : { ...part, question: `${openIn(asked, account)} ${asked.money()} pagam tudo.` };
  }
  const { person, title } = first;
  if (!person || (title && isOperators(title))) return paysMore(asked, account);
  const ahead = monthsAhead(asked, person, more, account);
  if (ahead)
    return {
      question: `${openIn(asked, account)} Mais ${ahead.text}`,
      about: [...account.map(idOf), ...ahead.about],
      agree: ahead.agree,
    };
  const whose = namesIn(account).length > 1 ? `de ${first.name}` : "do cliente";
  return {
    question: `${openIn(asked, account)} ${asked.money(more)} vieram a mais, e ficam como crédito ${whose}.`,
    about: account.map(idOf),
    agree() {
      const letter = titles(context).get(letterFor(context, person, fromCents(more), "Pago a mais"));
      payTogether(context, line, [...account, invoiceOf(letter, dayOf(line.data!))]);
    },
  };
}

/** Whether it is the amount of these debts but for a few cents, as people round it, or with the fine of another day. */
function isAbout(paid: Cents, owed: Cents, fineless: Cents): boolean {
  const [least, most] = [Math.min(owed, fineless), Math.max(owed, fineless)];
  const rounded = paid % 5_00 ? 1_00 : Math.max(1_00, most / 100);
  return paid >= least - rounded && paid <= most + rounded;
}

/** Whether people pay such a part: a round amount, and neither next to nothing nor nearly all. */
const isPart = (paid: Cents, owed: Cents): boolean => paid % 50_00 === 0 && paid * 5 >= owed && paid * 5 <= owed * 4;

/** A part of one debt, such as the deposit for a wedding. */
const aPart =
  (isLikely: (asked: Asked, owed: Cents, one: Invoice) => boolean): Way =>
  (asked, account) => {
    const own = account.find((one) => isLikely(asked, one.owed, one));
    return (
      own && {
        question: `${asked.money(own.owed)} faltam em ${own.label}, de ${own.name}. ${asked.money()} pagam uma parte.`,
        about: [idOf(own)],
        agree: () => payTogether(asked.context, asked.line, [own]),
      }
    );
  };

/** Of a late debt people halve what they had agreed, without its fine. */
const aHalf = aPart((asked, owed, one) => isHalf(asked, owed) || isHalf(asked, withoutFine(one).owed));

/** Nearly all of one that is due now: it was rounded down, or its fine left out. */
const mostOfOne = aPart(
  (asked, owed, one) =>
    owed > asked.paid && isDueBy(asked, one) && isAbout(asked.paid, one.owed, withoutFine(one).owed),
);

/** So many days ago people were told what they pay now. */
const TOLD_DAYS = 7;

/** A late debt as it stood some days ago, when its customer was told: the interest since then would be a debt of some cents. */
const asTold: Way = (asked, account) => {
  const { context, line, paid } = asked;
  const days = Array.from({ length: TOLD_DAYS }, (_, place) => addDays(paidOn(line), -place - 1));
  const own = account.find(
    (one) => one.owed > paid && paid > withoutFine(one).owed && days.some((day) => owedOn(context, one, day) === paid),
  );
  return (
    own && {
      question: `${asked.money()} faltam em ${own.label}, de ${own.name}, sem ${asked.money(own.owed - paid)} de juros dos últimos dias, que deixam de ser cobrados.`,
      about: [idOf(own)],
      agree: () => payTogether(context, line, [{ ...own, owed: paid, isWhole: true }]),
    }
  );
};

/**
 * What companies keep of an invoice, in percent, since they have to pay its taxes themselves: the ISS of its town, and beside it IRRF and those of
 * the Union (PIS, COFINS, CSLL), and INSS. Public bodies have rates of their own, and keep them of goods as well: towns and states the IRRF alone,
 * those of the Union all four.
 */
const ISS = [0, 2, 2.5, 3, 3.5, 4, 5];
const FEDERAL = [0, 1, 1.5, 2.4, 4.65, 4.8, 5.65, 6.15, 7.05, 9.45];
const INSS = [0, 11];
/** Small companies have an ISS rate of their own, which their notes name. Who leaves out a tenth or more in round percents has sooner paid a part. */
const ofWork = (context: Context): number[] =>
  [...ISS, Number(context.records(ConfigSchema).find(context.orgId)?.dfe?.nfseConfig?.iss ?? 0)]
    .flatMap((iss) => FEDERAL.flatMap((federal) => INSS.map((inss) => round(iss + federal + inss, 2))))
    .filter((rate) => rate === 5 || rate % 5);
const OF_GOODS = [0.24, 1.2, 4.89, 5.85];

/**
 * Whether somebody keeps just so much of these debts for their taxes. With the last of a sale's debts they may be those of all of it, of which a
 * deposit or instalments were paid before; of goods without any work nobody but public bodies keeps any.
 */
function isKeptForTaxes(context: Context, kept: Cents, own: Account): boolean {
  const all = own.map((one) => ({ one, sale: one.sale ?? saleOfTitle(context, one.title ?? {})?.[0] ?? {} }));
  const withWork = all.filter(
    ({ sale: { produtos = [], servicos = [], temProdutoServico } }) =>
      !produtos.length || servicos.length > 0 || temProdutoServico,
  );
  const isLast = ({ sale }: (typeof all)[number]) =>
    openDebtsOfSale(context, sale).every(({ id }) => own.some(({ title }) => title?.id === id));
  const isOf = (rates: readonly number[], taxed: typeof all) => {
    // Each invoice has its taxes rounded for itself.
    const isKeptOf = (amount: Cents) =>
      amount > 0 && rates.some((rate) => Math.abs(percentOf(amount, rate) - kept) <= taxed.length);
    const sales = taxed.map(({ sale }) => sale);
    const ofSales = [sales.map(({ valorTotal }) => valorTotal), sales.map((sale) => sale.valorTotalServico)];
    return (
      isKeptOf(owedIn(taxed.map(({ one }) => one))) ||
      (ofSales.some((parts) => isKeptOf(toCents(sum(parts)))) && taxed.every(isLast))
    );
  };
  return isOf(OF_GOODS, all) || isOf(ofWork(context), withWork);
}

/** Taxes of an odd amount leave an odd one: whoever pays a round one pays a part. */
const isOnAccount = (paid: Cents, owed: Cents): boolean => paid % 5_00 === 0 && owed % 5_00 !== 0;

/**
 * What somebody pays at a time, and that comes to more than was paid: one debt, all of one day, or all until one. Among any others of a company with
 * many debts, some would always come to the sum less some tax.
 */
function paidAtOnce(paid: Cents, debts: Account): Account[] {
  const ofDays = Map.groupBy(debts, ({ due }) => due && dayOf(due));
  const until = debts.findIndex((_, place) => owedIn(debts.slice(0, place + 1)) > paid);
  return [...debts.map((one) => [one]), ...ofDays.values(), debts.slice(0, until + 1)].filter(
    (own) => owedIn(own) > paid && !isOnAccount(paid, owedIn(own)),
  );
}

/** Debts less a tax that their customer pays for the company. Only companies do: of anybody else the rest is still owed. */
const lessTax: Way = (asked, account) => {
  const { context, line, paid } = asked;
  const isCompanys = ({ person = "" }: Invoice) => isCompany(context.records(PersonSchema).find(person) ?? {});
  const ofPeople = Map.groupBy(account.map(withoutFine), ({ person }) => person);
  const own = [...ofPeople.values()]
    .filter(([one]) => isCompanys(one!))
    .flatMap((debts) => paidAtOnce(paid, debts))
    .find((together) => !isHalf(asked, owedIn(together)) && isKeptForTaxes(context, owedIn(together) - paid, together));
  return (
    own && {
      question: `${asked.money()} faltam em ${listed(own.map(({ label }) => label))}, de ${own[0]!.name}, sem ${asked.money(owedIn(own) - paid)} de impostos retidos pelo cliente, que deixam de ser cobrados.`,
      about: own.map(idOf),
      agree() {
        const parts = share(
          paid,
          own.map(({ owed }) => owed),
        );
        payTogether(
          context,
          line,
          own.map((one, place) => ({ ...one, owed: parts[place]!, isWhole: true })),
        );
      },
    }
  );
};

/** What was due first, though it was rounded, or paid with the fine of another day. */
const nearly: Way = (asked, account) => {
  let [owed, fineless] = [0, 0];
  for (const [place, one] of account.entries()) {
    owed += one.owed;
    fineless += withoutFine(one).owed;
    if (isAbout(asked.paid, owed, fineless)) return about(asked, account.slice(0, place + 1));
  }
  return undefined;
};

/** That of one debt, the first one or any that is due now. */
const anyNearly: Way = (asked, account) => {
  const likely = account.find(
    (one, place) => (!place || isDueBy(asked, one)) && isAbout(asked.paid, one.owed, withoutFine(one).owed),
  );
  return likely && about(asked, [likely]);
};

type Ways = readonly (readonly [doubt: number, way: Way])[];

const usualWays: Ways = [
  [0, exactly],
  [1, asTold],
  [2, lessTax],
  [3, nearly],
  [4, mostOfOne],
  [10, (asked, account) => (isHalf(asked, owedIn(account)) ? about(asked, account) : undefined)],
  [12, aHalf],
];

/** How an amount comes about from what somebody owes, and how much more doubtful each way is. */
const ways = {
  own: [...usualWays, [25, about]],
  /** Whoever shares a first name with a customer sends odd amounts, too. */
  firstName: [
    ...usualWays,
    [25, (asked, account) => (asked.paid % 1_00 || asked.paid > owedIn(account) ? undefined : about(asked, account))],
  ],
  others: [
    [0, exactly],
    [1, (asked, account) => paysSum(asked, account.map(withoutFine))],
    [3, anyNearly],
    [5, lessTax],
    [10, aHalf],
    [18, aPart(({ paid }, owed) => isPart(paid, owed))],
  ],
  /** Of several people at once, only whole debts are paid. */
  family: [[0, exactly]],
  /** Parents round what their children owe, or pay a part of it. */
  children: [
    [0, exactly],
    [3, nearly],
    [24, about],
  ],
} satisfies Record<string, Ways>;

/** With so much doubt, nobody is asked. */
const MOST_DOUBT = 50;

/** So doubtful is it that somebody pays several coming instalments of a stranger. */
const AHEAD = 18;

const isAhead = ({ line }: Asked, paying: Account): boolean =>
  paying.length > 1 && paying.some(({ due }) => dayNumber(due) - dayNumber(line.data) > NEAR.title);

/**
 * The least doubtful way in which the line pays what he owes. Where that is less taxes, it may as well be a part, after which the rest is still owed:
 * only the user can tell.
 */
function explained(asked: Asked, { account, doubt, by }: Debtor): SameMoney[] {
  for (const [more, way] of ways[by]) {
    const same = doubt + more <= MOST_DOUBT ? way(asked, account) : undefined;
    if (!same) continue;
    const own = { ...same, doubt: doubt + more };
    if (by !== "others") return [own, ...(way === lessTax ? [{ ...own, ...about(asked, account) }] : [])];
    const paying = account.filter((one) => same.about.includes(idOf(one)));
    const all = doubt + more + apart(asked, paying) + (isAhead(asked, paying) ? AHEAD : 0);
    return all <= MOST_DOUBT ? [{ ...same, doubt: all }] : [];
  }
  return [];
}

/** How far the line is from all that is open, or from a half. */
const distance = ({ paid }: Asked, { account }: Debtor): Cents =>
  Math.min(...[owedIn(account), owedIn(account) / 2].map((owed) => Math.abs(owed - paid)));

/** What is open with customers and may be paid by the line. Whoever passes on what others have paid has ways of his own. */
export const ofCustomers: Recogniser = (asked) =>
  debtorsFor(asked)
    .filter(({ account }) => !account.some(({ title }) => title && isOperators(title)))
    .toSorted((one, other) => one.doubt - other.doubt || distance(asked, one) - distance(asked, other))
    .flatMap((debtor) => explained(asked, debtor));

/** What card companies owe that the line names. */
export const ofNamedCards: Recogniser = (asked) => about(asked, owedByNamedCards(asked.context, asked.line));
