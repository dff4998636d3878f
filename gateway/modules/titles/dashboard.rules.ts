/** The financial dashboard: titles that are due, overdue, paid and received, in reais. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { ContasService } from "#schema/contas/service_pb.js";
import type { DashboardResponseJson, ResumoDadosJson } from "#schema/contas/summaries_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { TitleKind } from "../../../src/modules/titles/shared/kinds.ts";
import type { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { dueDay, inReais, isBooked, isReturn, owedToday, paidInReais, settled } from "./shared/debt.ts";
import { visibleKinds } from "./rights.ts";
import { titles } from "./shared/titles.ts";

const MONTHS = 12;
const MONTHS_BACK = 5;
const DAYS = 15;
const LATEST = 10;

/** Sums titles or payments, in all and by person. */
class Summary {
  private readonly people = new Map<string, { pessoaId?: string; pessoaNome?: string; cents: Cents }>();
  private cents: Cents = 0;
  private readonly seen = new Set<string>();

  add({ id = "", pessoaId, pessoaNome }: ContasJson, cents: Cents): void {
    this.seen.add(id);
    this.cents += cents;
    const key = pessoaId || pessoaNome || "";
    const person = this.people.get(key) ?? { pessoaId, pessoaNome, cents: 0 };
    this.people.set(key, { ...person, cents: person.cents + cents });
  }

  get result(): ResumoDadosJson {
    const sorted = [...this.people]
      .sort(([, a], [, b]) => b.cents - a.cents)
      .map(([key, { cents, ...person }]) => [key, { ...person, total: fromCents(cents) }] as const);
    return {
      qtde: this.seen.size,
      total: fromCents(this.cents),
      pessoas: sorted.map(([, person]) => person),
      pessoasMap: Object.fromEntries(sorted),
    };
  }
}

const between = (fieldName: string, first: Day, last: Day) =>
  [
    { fieldName, fieldType: "DATE", operator: "GTE", value: first },
    { fieldName, fieldType: "DATE", operator: "LTE", value: last },
  ] as const;

function paidOn(context: Context, tipo: TitleKind, day: Day): ResumoDadosJson {
  const summary = new Summary();
  for (const title of titles(context).iterate({
    match: { tipo },
    conditions: [{ fieldName: "ultimoPagamentoEm", fieldType: "DATE", operator: "GTE", value: day }],
  })) {
    const payments = (title.pagamentos ?? []).filter(
      (payment) => isBooked(payment) && !isReturn(payment) && payment.dataHora && dayOf(payment.dataHora) === day,
    );
    for (const payment of payments) summary.add(title, toCents(paidInReais(title, payment)));
  }
  return summary.result;
}

/** The month's titles, paid or not, without those that others have replaced. */
function monthTotal(context: Context, tipo: TitleKind, month: Day): number {
  const conditions = [
    ...between("vencimento", month, addDays(addMonths(month, 1), -1)),
    { fieldName: "tipoMoeda", value: "USD", not: true } as const,
  ];
  const match = { tipo, situacao: ["PENDENTE", "QUITADO"], baixadoSistema: false };
  let cents = toCents(titles(context).sum("valor", { match, conditions }));
  for (const title of titles(context).iterate({
    match: { ...match, tipoMoeda: "USD" },
    conditions: conditions.slice(0, 2),
  }))
    cents += toCents(inReais(title, Number(title.valor)));
  return fromCents(cents);
}

/** By month, what customers have paid by card of their own titles: the acquirer owes it since, and his title counts. */
function paidByCard(context: Context, first: Day): Map<string, Cents> {
  const owed = new Map<number, Cents>();
  const match = { tipo: "rec", origem: "TITULO", situacao: ["PENDENTE", "QUITADO"] };
  const conditions = [{ fieldName: "vencimento", fieldType: "DATE", operator: "GTE", value: first } as const];
  for (const { numDocumento, valorVendido } of titles(context).iterate({ match, conditions }))
    owed.set(Number(numDocumento), (owed.get(Number(numDocumento)) ?? 0) + toCents(valorVendido));
  const months = new Map<string, Cents>();
  if (!owed.size) return months;
  for (const { numero = 0, vencimento, baixadoSistema } of titles(context).iterate({
    match: { tipo: "rec", numero: [...owed.keys()] },
  })) {
    const month = dayOf(vencimento!).slice(0, 7);
    if (!baixadoSistema) months.set(month, (months.get(month) ?? 0) + owed.get(numero)!);
  }
  return months;
}

rule(ContasService.method.dashboard, (_request, context) => {
  const kinds = visibleKinds(context);
  const day = today();
  const last = addDays(day, DAYS - 1);
  const days = new Map(Array.from({ length: DAYS }, (_, index) => [addDays(day, index), { pag: 0, rec: 0 }]));
  const due = {
    pag: { hoje: new Summary(), atrasada: new Summary() },
    rec: { hoje: new Summary(), atrasada: new Summary() },
  };
  const open = { match: { tipo: kinds, situacao: "PENDENTE" } };

  for (const title of titles(context).iterate({
    ...open,
    conditions: [{ fieldName: "vencimento", fieldType: "DATE", operator: "LTE", value: last }],
  })) {
    const tipo = title.tipo as TitleKind;
    const expected = dueDay(title, day);
    const cents = owedToday(title);
    if (expected < day) due[tipo].atrasada.add(title, cents);
    if (expected === day) due[tipo].hoje.add(title, cents);
    const entry = days.get(expected);
    if (entry) entry[tipo] += cents;
  }

  const firstMonth = addMonths(`${day.slice(0, 7)}-01`, -MONTHS_BACK);
  const months = Array.from({ length: MONTHS }, (_, index) => addMonths(firstMonth, index));
  const has = (kind: TitleKind) => kinds.includes(kind);
  const nothing = new Summary().result;
  const byCard = has("rec") ? paidByCard(context, firstMonth) : new Map<string, Cents>();
  const receivable = (month: Day) =>
    fromCents(toCents(monthTotal(context, "rec", month)) - (byCard.get(month.slice(0, 7)) ?? 0));
  const answer: DashboardResponseJson = {
    pagar: { hoje: due.pag.hoje.result, atrasada: due.pag.atrasada.result },
    receber: { hoje: due.rec.hoje.result, atrasada: due.rec.atrasada.result },
    pago: { hoje: has("pag") ? paidOn(context, "pag", day) : nothing },
    recebido: { hoje: has("rec") ? paidOn(context, "rec", day) : nothing },
    pagarReceberPorMes: months.map((month) => ({
      mesAno: month.slice(0, 7),
      receber: has("rec") ? receivable(month) : 0,
      pagar: has("pag") ? monthTotal(context, "pag", month) : 0,
    })),
    proximosDias: [...days].map(([dia, { pag, rec }]) => ({ dia, receber: fromCents(rec), pagar: fromCents(pag) })),
    maioresAtrasos: titles(context)
      .list({
        ...open,
        conditions: [{ fieldName: "vencimento", fieldType: "DATE", operator: "LTE", value: addDays(day, -1) }],
        orderBy: [{ fieldName: "vencimento" }],
        limit: LATEST,
      })
      .filter((title) => dueDay(title, day) < day)
      .map((title) => {
        const { id, tipo, pessoaNome, descricao, planoContaNome, vencimento } = title;
        return {
          id,
          tipo,
          pessoaNome,
          descricao,
          planoContaNome,
          vencimento: dayOf(vencimento!),
          diasAtraso: settled(title).diasAtraso,
          valor: fromCents(owedToday(title)),
        };
      }),
  };
  return answer;
});
