/** Money that was launched as new, and whose debt was entered later for a larger sum: an advance, a deposit. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { addCents, share, toCents } from "../../../../src/core/money/money.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import type { Context } from "../../../core/context.ts";
import { newId } from "../../../core/records.ts";
import { lowerPayable, titles } from "../../titles/shared/titles.ts";
import { takenOff } from "../../titles/shared/advances.ts";
import { isUnusedFound } from "../../titles/shared/soldLetters.ts";
import { advanceOn, advancesOff, payWithAdvance, payWithCash } from "../../titles/shared/withdrawn.ts";
import { around } from "../shared/balances.ts";
import { amountOf, isBoleto, lines } from "../shared/statementLines.ts";
import { type Asked, listed, onDay, openIn, type Recogniser, type SameMoney } from "./asked.ts";
import { standingAround } from "./counterparts.ts";
import { isEnteredAfter, LAUNCHED_DAYS, launchedUntil, lineLaunched } from "./enteredLater.ts";
import { comingTo } from "../shared/sums.ts";
import { idOf, type Invoice, invoiceOf, invoicesOf, owedIn, owedOf } from "./invoices.ts";
import { isSameSenderIn, namesNobody } from "./names.ts";
import { matchWithRest, payTogether, payWhole } from "./paying.ts";
import { ofSender } from "./people.ts";

/** So long before the harvest, farmers get advances for it. */
const ADVANCE_DAYS = 180;

/** Money that came before its debt: launched as new, or kept as this person's credit. */
const cameBefore = ({ context, line }: Asked, pessoaId: string | undefined, days: number): MovimentoCaixaJson[] => [
  ...launchedUntil(context, line.caixaId!, line.data!, days),
  ...(pessoaId ? standingAround(context, line, { source: "TITULO", pessoaId }, days, 0) : []).filter(
    ({ sourceId = "" }) => isUnusedFound(context, sourceId),
  ),
];

/** Pays these debts by a line whose money may have been launched as new. */
function payAgain(context: Context, line: ExtratoLancamentoJson, invoices: readonly Invoice[]): void {
  payTogether(context, lines(context).update(line.id!, { ...line, situacao: "PENDENTE" }), invoices);
}

/** With another line of the same sender, which may have been taken for new money, just one debt. */
export const withOther: Recogniser = (asked) => {
  const { context, line, isIncome, paid } = asked;
  const { descricao = "" } = line;
  const open = isIncome ? asked.around.flat().filter(({ owed }) => owed > paid) : [];
  if (!open.length) return undefined;
  const { caixaId = "", data = "" } = line;
  const launched = launchedUntil(context, caixaId, data).flatMap((one) => lineLaunched(context, one) ?? []);
  const waiting = lines(context).list({
    match: { caixaId, situacao: "PENDENTE" },
    conditions: around([data], LAUNCHED_DAYS, LAUNCHED_DAYS, "data"),
  });
  const others = Map.groupBy(
    [...launched, ...waiting].filter(
      (other) => other.id !== line.id && other.valor! > 0 && isSameSenderIn(other.descricao ?? "", descricao),
    ),
    amountOf,
  );
  return open.flatMap((one) => {
    const [earlier] = others.get(one.owed - paid) ?? [];
    if (!earlier) return [];
    const before = `os ${asked.money(amountOf(earlier))} do extrato de ${onDay(earlier.data)}`;
    return {
      // Round amounts come to round ones by chance.
      doubt: (namesNobody(descricao) ? 31 : 24) + (one.owed % 50_00 ? 0 : 18),
      question: `${asked.money(one.owed)} faltam em ${one.label}, de ${one.name}. ${listed([asked.money(), before])} pagam tudo.`,
      about: [idOf(one)],
      agree() {
        payTogether(context, line, [one]);
        payAgain(context, earlier, [{ ...one, owed: one.owed - paid }]);
      },
    };
  });
};

/** Whether with this line the advance comes to all that is open, or to a part of it. */
function advance(asked: Asked, isAll: boolean): SameMoney | undefined {
  const { context, line, isIncome, invoices, paid } = asked;
  const rest = owedIn(invoices) - paid;
  if (rest <= 0) return undefined;
  const [first] = invoices;
  const found = cameBefore(asked, first!.person, isAll ? ADVANCE_DAYS : LAUNCHED_DAYS).flatMap((own) => {
    const amount = isIncome ? toCents(own.valor) : -toCents(own.valor);
    const isFitting = amount > 0 && (isAll ? amount <= rest : amount < rest);
    if (!isFitting || !invoices.some((one) => isEnteredAfter(idOf(one), own.id))) return [];
    const told = lineLaunched(context, own);
    return told && ofSender(context, told, [first!], ({ name }) => name).length ? told : [];
  });
  const earlier = isAll ? comingTo(rest, found, amountOf) : found.slice(-1);
  if (!earlier?.length) return undefined;
  const before = earlier.map(
    (one) => `os ${asked.money(amountOf(one))} que foram lançados do extrato em ${onDay(one.data)}`,
  );
  const what = isAll ? "tudo" : "o que vence primeiro";
  return {
    question: `${openIn(asked, invoices)} ${listed([asked.money(), ...before])} pagam ${what}.`,
    about: earlier.map(({ movimentoCaixaId }) => movimentoCaixaId),
    agree() {
      payTogether(context, line, invoices);
      for (const one of earlier)
        payAgain(context, one, invoicesOf(context, { ...line, data: one.data }, first!.person));
    },
  };
}

export const withAdvance: Recogniser = (asked) => advance(asked, true);

/** Such as the deposit for a work of which the first stage is paid. Nobody chooses an odd amount for a part of a bill. */
export const besideAdvance: Recogniser = (asked) =>
  !asked.isIncome && (isBoleto(asked.line.descricao) || asked.paid % 10_00) ? undefined : advance(asked, false);

/** Somebody has got a part of his wage in cash, and now the rest. */
export const besideCash: Recogniser = (asked) => {
  const { context, line, invoices, paid } = asked;
  const rest = owedIn(invoices) - paid;
  const bill = rest <= 0 ? undefined : invoices.find(({ title, owed }) => title && owed > rest);
  const taken = bill && advanceOn(context, bill.title!, rest);
  return (
    taken && {
      question: `${openIn(asked, invoices)} ${asked.money()} e os ${asked.money(rest)} em dinheiro de ${onDay(taken.createdAt)} ("${taken.descricao}") pagam tudo.`,
      about: [taken.id],
      agree() {
        payTogether(
          context,
          line,
          invoices.map((one) => (one === bill ? { ...one, owed: one.owed - rest } : one)),
        );
        payWithAdvance(context, idOf(bill), taken);
      },
    }
  );
};

/** Who gets an advance each week is paid the rest of what he has earned, however they were entered. */
export const lessAdvances: Recogniser = (asked) => {
  const { context, line, invoices, paid } = asked;
  const bills = invoices.filter(({ title }) => title);
  if (owedIn(bills) <= paid) return undefined;
  const due = bills.map(({ title }) => [title!, { dataHora: line.data }] as const);
  const left = advancesOff(context, due);
  const got = left.flatMap(({ parts }) => parts);
  // What he owes alone is settled by a payment of both.
  if (!got.length || got.some(({ isOwed }) => isOwed)) return undefined;
  // With an advance, some of what he owes may have been kept as well, such as a fine.
  const kept = addCents(left.map(({ now }) => now)) - paid;
  const person = bills[0]!.person;
  const owing = kept > 0 && person ? invoicesOf(context, { ...line, valor: -line.valor! }, person) : [];
  const settled = kept < 0 ? undefined : comingTo(kept, owing, owedOf);
  if (!settled) return undefined;
  const given = new Map(got.map((one) => [one.id, one]));
  const told = [...given.values()].map(({ amount, at, what }) => `${asked.money(amount)} em ${onDay(at)} ("${what}")`);
  const owes = settled.map(({ owed, label, title }) => `${asked.money(owed)} ("${title?.descricao || label}")`);
  const less = owes.length ? `, devia ${listed(owes)}` : "";
  return {
    question: `${openIn(asked, bills)} Já recebeu ${listed(told)}${less}, e ${asked.money()} pagam o resto.`,
    about: [...bills, ...settled].map(idOf),
    agree() {
      for (const { title } of bills) payWithCash(context, title!, line.data!);
      const now = bills.map((one) => titles(context).get(idOf(one)));
      const paidInCash = new Set(now.flatMap(({ pagamentos = [] }) => pagamentos.map(({ id }) => id)));
      const sent = got.filter(({ id }) => !paidInCash.has(takenOff(id)));
      const open = now.map((title) => invoiceOf(title, dayOf(line.data!))).filter(({ owed }) => owed);
      // Each has its part of the line, and opens again with it. It names its advances, or the next wage would be less for them, too.
      const shares = share(owedIn(open) - kept - paid, open.map(owedOf));
      const rest = open.map((one, place) => {
        let less = shares[place]!;
        for (const part of sent) {
          const amount = Math.min(part.off, less);
          if (!amount) continue;
          [part.off, less] = [part.off - amount, less - amount];
          const id = `extrato-${line.id}-taxa-${newId()}-${takenOff(part.id)}`;
          lowerPayable(context, idOf(one), { id, amount, reason: "Pago adiantado", at: line.data });
        }
        return { ...one, owed: one.owed - shares[place]!, isWhole: true };
      });
      matchWithRest(context, line, payWhole(context, line, [...rest, ...settled]), []);
    },
  };
};
