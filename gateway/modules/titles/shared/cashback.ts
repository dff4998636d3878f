/** Cashback accounts: each sale adds one credit, and payments use the oldest credits first. */
import {
  CashbackSchema,
  type CashbackJson,
  type CreditJson,
  type TakenCreditJson,
} from "#schema/contacashback/conta_cashback_pb.js";
import { type ConfigJson, ConfigSchema } from "#schema/config/config_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isWithinPace } from "../../../core/access/attempts.ts";
import type { Context } from "../../../core/context.ts";
import { tellOfDay } from "../../../core/dayNotices.ts";
import { invalid } from "../../../core/errors.ts";
import { defineEvent } from "../../../core/notifications.ts";
import { newId } from "../../../core/records.ts";
import { addressesOf } from "../../people/shared/contacts.ts";
import { daySpan } from "../../../core/zone.ts";
import { demandConsent } from "./consent.ts";
import { tellCreditUsed } from "./creditUse.ts";

export interface Holder {
  personId: string;
  personName?: string;
  personCpfCnpj?: string;
}

const SOON_DAYS = 30;

const isLive = ({ status }: CreditJson) => status === "ATIVO";
const isAvailable = (credit: CreditJson, now: string) => isLive(credit) && (credit.availableAt ?? "") <= now;
const sum = (credits: readonly CreditJson[]): Cents =>
  credits.reduce((total, { balance }) => total + toCents(balance), 0);

/** What was spent before its sale was undone: the customer's other credits stand for it. */
const overdrawnIn = (credits: readonly CreditJson[]): Cents =>
  credits.reduce((total, { overdrawn }) => total + toCents(overdrawn), 0);

/** The account with its balance at this moment. */
export function settledAccount(account: CashbackJson, now = new Date().toISOString()): CashbackJson {
  const isOver = (credit: CreditJson) => isLive(credit) && Boolean(credit.expiresAt) && credit.expiresAt! <= now;
  // What ends while it stands for a debt has paid it.
  let ended = sum((account.credits ?? []).filter(isOver));
  const credits = (account.credits ?? []).map((credit): CreditJson => {
    const paid = Math.min(ended, toCents(credit.overdrawn));
    ended -= paid;
    const left = paid ? { ...credit, overdrawn: fromCents(toCents(credit.overdrawn) - paid) } : credit;
    return isOver(credit) ? { ...left, status: "EXPIRADO", balance: 0 } : left;
  });
  const live = credits.filter((credit) => isAvailable(credit, now));
  const ending = live.filter(({ expiresAt }) => expiresAt).toSorted((a, b) => a.expiresAt!.localeCompare(b.expiresAt!));
  const soon = startOf(addDays(today(), SOON_DAYS));
  const { nextExpiration: _, ...rest } = account;
  return {
    ...rest,
    credits,
    balance: fromCents(Math.max(0, sum(live) - overdrawnIn(credits))),
    pending: fromCents(sum(credits.filter((credit) => isLive(credit) && !isAvailable(credit, now)))),
    expiring: fromCents(sum(ending.filter(({ expiresAt }) => expiresAt! <= soon))),
    ...(ending[0] && { nextExpiration: ending[0].expiresAt }),
  };
}

export const findAccount = (context: Context, personId: string): CashbackJson | undefined =>
  context.records(CashbackSchema).first({ match: { personId } });

function accountFor(context: Context, holder: Holder): CashbackJson {
  if (!holder.personId) throw invalid("Escolha o cliente da conta de cashback.", "cashbackTransaction.personId");
  return (
    findAccount(context, holder.personId) ??
    context.records(CashbackSchema).create({ ...holder, credits: [], history: [], usages: [] })
  );
}

const keep = (context: Context, account: CashbackJson) =>
  context.records(CashbackSchema).update(account.id!, settledAccount(account));

export interface Movement {
  originId: string;
  amount: Cents;
  /** What of the sale has earned it. */
  earnedBy?: Cents;
  description?: string;
  /** The sale or title that the cashback pays: its owner has to agree. */
  documentId?: string;
  /** Whether the credit comes from a cancelled payment: then it is available at once, without the waiting time of a sale's credit. */
  isReturned?: boolean;
}

/** Adds the credit of a sale. The settings decide from when it is available, and when it expires. */
export function creditCashback(
  context: Context,
  holder: Holder,
  { originId, amount, earnedBy = 0, description = "", isReturned }: Movement,
  now = new Date(),
): CashbackJson {
  if (amount <= 0) throw invalid("Informe o valor do cashback.", "cashbackTransaction.value");
  return context.transaction(() => {
    const account = accountFor(context, holder);
    if (originId && account.credits?.some((credit) => credit.originId === originId && credit.status !== "CANCELADO"))
      return settledAccount(account);
    const { financeiro } = context.records(ConfigSchema).find(context.orgId) ?? {};
    const first = isReturned ? dayOf(now) : firstDayOf(financeiro, now);
    const endsAfter = financeiro?.cashbackDiasExpira ?? 0;
    const availableAt = first > dayOf(now) ? startOf(first) : now.toISOString();
    const credit: CreditJson = {
      id: newId(),
      originId,
      description,
      value: fromCents(amount),
      balance: fromCents(amount),
      earnedBy: fromCents(earnedBy),
      userId: context.caller.user?.id,
      createdAt: now.toISOString(),
      availableAt,
      // Count from the first available day, and let it expire at the end of the last one.
      ...(endsAfter > 0 && { expiresAt: new Date(daySpan(addDays(dayOf(availableAt), endsAfter))!.end).toISOString() }),
      status: "ATIVO",
    };
    return keep(context, { ...account, credits: [...(account.credits ?? []), credit] });
  });
}

/** The credit that a sale lost when it was opened again; one that a user has cancelled stays so. */
export function lostCredit(context: Context, personId: string, originId: string): CreditJson | undefined {
  const last = findAccount(context, personId)?.credits?.findLast((credit) => credit.originId === originId);
  return last?.status === "CANCELADO" && !last.cancelReason ? last : undefined;
}

/** Gives a sale that is paid again its former credit back, less what the customer has used. Answers whether there was one. */
export function restoreCashback(context: Context, { personId }: Holder, originId: string, amount: Cents): boolean {
  const account = findAccount(context, personId);
  const former = lostCredit(context, personId, originId);
  if (!account || !former) return false;
  // What came back from a purchase since is in a credit of its own.
  const used = (account.usages ?? [])
    .flatMap(({ taken = [] }) => taken)
    .reduce((cents, { creditId, value }) => cents + (creditId === former.id ? toCents(value) : 0), 0);
  const left = Math.max(0, amount - used);
  const { cancelReason: _, ...credit } = former;
  const restored = {
    ...credit,
    value: fromCents(amount),
    balance: fromCents(left),
    status: left ? "ATIVO" : "UTILIZADO",
    overdrawn: fromCents(Math.max(0, used - amount)),
    takenBack: 0,
  };
  keep(context, { ...account, credits: account.credits!.map((one) => (one.id === former.id ? restored : one)) });
  return true;
}

/** Cancels a credit, or all credits of a cancelled sale. Of a partly used one, only the rest is cancelled. */
export function cancelCashback(
  context: Context,
  holder: Holder,
  { creditId = "", originId = "", reason = "" }: { creditId?: string; originId?: string; reason?: string },
): CashbackJson {
  return context.transaction(() => {
    const account = settledAccount(accountFor(context, holder));
    const isNamed = (credit: CreditJson) => (creditId ? credit.id === creditId : credit.originId === originId);
    const found = creditId || originId ? (account.credits ?? []).filter(isNamed) : [];
    if (!found.length)
      throw invalid("Este documento não gerou cashback para o cliente.", "cashbackTransaction.originId");
    // Cancelled already, such as by a double click.
    if (creditId && found[0].status === "CANCELADO") return account;
    if (creditId && !isLive(found[0]))
      throw invalid("Deste crédito não resta nada a cancelar.", "cashbackTransaction.creditId");
    const isMeant = (credit: CreditJson) => isNamed(credit) && credit.status !== "CANCELADO";
    // What a sale has earned and nobody has any more was spent.
    const spentOf = ({ value, balance, takenBack, status }: CreditJson) =>
      creditId || status === "EXPIRADO" ? 0 : Math.max(0, toCents(value) - toCents(balance) - toCents(takenBack));
    if (!found.some(isMeant))
      throw invalid("Este documento não gerou cashback para o cliente.", "cashbackTransaction.originId");
    return keep(context, {
      ...account,
      credits: account.credits!.map((credit) =>
        isMeant(credit)
          ? {
              ...credit,
              status: "CANCELADO",
              balance: 0,
              cancelReason: reason,
              overdrawn: fromCents(spentOf(credit)),
            }
          : credit,
      ),
    });
  });
}

/** The first day on which a sale's credit can be used. */
export function firstDayOf(
  { cashbackDiasCredito = 0 }: NonNullable<ConfigJson["financeiro"]> = {},
  now = new Date(),
): Day {
  return addDays(dayOf(now), cashbackDiasCredito);
}

/** How much of a sale's cashback is spent already that a return of its goods would take back. */
export function spentBefore(context: Context, personId: string, originId: string, amount: Cents): Cents {
  const credit = findAccount(context, personId)?.credits?.findLast((one) => one.originId === originId);
  return credit && ["ATIVO", "UTILIZADO"].includes(credit.status!) ? Math.max(0, amount - toCents(credit.balance)) : 0;
}

/** Lowers the credit of a sale by `amount` because goods were returned (or raises it again). What was used already is not claimed back. */
export function takeBackCashback(context: Context, personId: string, originId: string, amount: Cents): void {
  const account = findAccount(context, personId);
  const isMeant = ({ originId: origin, status }: CreditJson) =>
    origin === originId && status !== "CANCELADO" && status !== "EXPIRADO";
  if (!account?.credits?.some(isMeant)) return;
  const credits = account.credits.map((credit): CreditJson => {
    if (!isMeant(credit)) return credit;
    const unspent = toCents(credit.balance) + toCents(credit.takenBack);
    const taken = Math.min(unspent, amount);
    const status = unspent > taken ? "ATIVO" : taken ? "DEVOLVIDO" : "UTILIZADO";
    return {
      ...credit,
      balance: fromCents(unspent - taken),
      takenBack: fromCents(taken),
      overdrawn: fromCents(amount - taken),
      status,
    };
  });
  keep(context, { ...account, credits });
}

/** So much of a customer's cashback pays each day without her word: people spend a little of it at the counter all day long. */
const SMALL: Cents = 30_00;
/** Each colleague can do so as often a day. */
const MOST_SMALL = 30;

const smallUses = defineEvent({
  key: "financeiro.cashback.usos",
  name: "Cashback usado no caixa",
  description: "Quanto do cashback de clientes cada colega usou em pagamentos durante o dia",
  group: "financeiro",
  permission: "financeiro.cashback.altera",
});

/** For more than a little she agrees herself, or somebody who looks after cashback. These also read what else was used. */
function demandWord(
  context: Context,
  { id, personId = "", personName = "", history = [] }: CashbackJson,
  { amount, documentId, description }: { amount: Cents; documentId: string; description: string },
): void {
  const { caller, orgId } = context;
  const usedToday = history
    .filter(({ createdAt }) => dayOf(createdAt!) === today())
    .reduce((total, { valueUsed }) => total + toCents(valueUsed), 0);
  const isSmall = usedToday + amount <= SMALL;
  if (caller.user && isSmall && isWithinPace(`cashback ${orgId} ${caller.user.id}`, MOST_SMALL, { minutes: 24 * 60 })) {
    const person = context.records(PersonSchema).find(personId);
    const unheard = person && addressesOf(context, person).length ? "" : "sem e-mail nem telefone";
    const what = [personName, unheard, description].filter(Boolean).join(", ");
    tellOfDay(context, smallUses, "usados do cashback de clientes", {
      what,
      amount,
      actionUrl: `/cashback?id=${id}`,
      isUsual: true,
      leastOfWeek: 100_00,
    });
    return;
  }
  const reason = `Usar ${formataDinheiro(fromCents(amount))} do cashback precisa da autorização do cliente, por e-mail, ou de uma liberação.`;
  demandConsent(context, { credit: "cashback", personId, amount, documentId, reason });
}

export function spendCashback(
  context: Context,
  holder: Holder,
  { originId, amount, description = "", documentId }: Movement,
): CashbackJson {
  if (amount <= 0) throw invalid("Informe o valor a usar do cashback.", "cashbackTransaction.value");
  return context.transaction(() => {
    const account = settledAccount(accountFor(context, holder));
    if (originId && account.usages?.some((usage) => usage.originId === originId)) return account;
    if (toCents(account.balance) < amount)
      throw invalid(`O cliente tem ${formataDinheiro(account.balance)} de cashback.`, "cashbackTransaction.value");
    if (documentId) demandWord(context, account, { amount, documentId, description });
    let left = amount;
    const now = new Date().toISOString();
    const taken = new Map<string, number>();
    for (const credit of account
      .credits!.filter((candidate) => isAvailable(candidate, now))
      .toSorted((a, b) => a.createdAt!.localeCompare(b.createdAt!))) {
      const part = Math.min(left, toCents(credit.balance));
      if (part > 0) taken.set(credit.id!, part);
      left -= part;
    }
    const credits = account.credits!.map((credit) => {
      const part = taken.get(credit.id!);
      if (!part) return credit;
      const balance = toCents(credit.balance) - part;
      return { ...credit, balance: fromCents(balance), status: balance ? credit.status : "UTILIZADO" };
    });
    const from = [...taken].map(([creditId, part]) => ({ creditId, value: fromCents(part) }));
    const kept = keep(context, withUse(context, { ...account, credits }, { originId, amount, description }, from));
    if (originId) tellCreditUsed(context, holder.personId, "do seu cashback", amount, kept.balance);
    return kept;
  });
}

function withUse(
  context: Context,
  account: CashbackJson,
  { originId, amount, description = "" }: Movement,
  taken: TakenCreditJson[],
): CashbackJson {
  const { balance } = settledAccount(account);
  return {
    ...account,
    usages: [...(account.usages ?? []), { originId, value: fromCents(amount), description, taken }],
    history: [
      ...(account.history ?? []),
      {
        createdAt: new Date().toISOString(),
        user: context.caller.user?.name ?? "Sistema",
        valueUsed: fromCents(amount),
        remainingBalance: balance,
      },
    ],
  };
}

/**
 * Gives back cashback when a payment that used it is cancelled, as a new credit. Parts that came from sales that were cancelled or returned since
 * are left out.
 */
export function returnCashback(context: Context, holder: Holder, originId: string): void {
  const account = findAccount(context, holder.personId);
  const use = account?.usages?.find((usage) => usage.originId === originId && !usage.returned);
  if (!account || !use) return;
  const taken = new Map(use.taken?.map(({ creditId, value }) => [creditId, toCents(value)]));
  const back = new Map(taken);
  let amount = toCents(use.value);
  const credits = account.credits?.map((credit): CreditJson => {
    const part = taken.get(credit.id) ?? 0;
    const lost = credit.status === "CANCELADO" ? part : Math.min(part, toCents(credit.overdrawn));
    amount -= lost;
    if (!lost) return credit;
    back.set(credit.id, part - lost);
    const overdrawn = fromCents(Math.max(0, toCents(credit.overdrawn) - lost));
    if (credit.status === "CANCELADO") return { ...credit, overdrawn };
    return {
      ...credit,
      overdrawn,
      takenBack: fromCents(toCents(credit.takenBack) + lost),
    };
  });
  const kept = [...back].map(([creditId, cents]) => ({ creditId, value: fromCents(cents) }));
  const usages = account.usages!.map((usage) => (usage === use ? { ...use, returned: true, taken: kept } : usage));
  keep(context, { ...account, credits, usages });
  if (amount > 0)
    creditCashback(context, holder, {
      originId: `${originId}-estorno`,
      amount,
      description: `Devolução: ${use.description}`.slice(0, 200),
      isReturned: true,
    });
}
