/** Daily jobs for titles. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema, type ContasJson, type PagamentoJson, type PeriodicidadeJson } from "#schema/contas/contas_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, dayInMonth, type Day } from "../../../src/core/money/dueDates.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { inReaderThread } from "../../core/threads.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { sendMail } from "../../core/outbox.ts";
import { eachAlone, inPortions } from "../../core/pieces.ts";
import { continueExample, keepNothingBy } from "../../core/samples/examples.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { everyDay, lastDayOfWork } from "../../core/starting.ts";
import { findAccount } from "../cash/shared/accounts.ts";
import { followRates } from "../cash/shared/rates.ts";
import { settled } from "./shared/debt.ts";
import { atDaysRate, bookPayment, keepTitle, tellPerson, titles } from "./shared/titles.ts";

const onlyOpen = { situacao: "PENDENTE" } as const;

/** The title with today's debt, or undefined if nothing has changed, as with most titles that are not due yet. */
function renewed(title: ContasJson): ContasJson | undefined {
  const { divida = 0, diasAtraso = 0 } = title;
  const now = settled(title);
  return now.divida === divida && now.diasAtraso === diasAtraso ? undefined : now;
}

const findOutdated = inReaderThread("titles with another debt", (context) =>
  [...titles(context).iterate({ match: onlyOpen })].filter(renewed).map(({ id }) => id!),
);

/** Stores today's debts, by which lists sort and sum. A large company has tens of thousands. */
export async function renewDebts(context: Context): Promise<void> {
  const renew = (id: string) => {
    const title = titles(context).find(id);
    const data = title && renewed(title);
    // Store it without a new version in its history, since no user has changed it.
    if (data) context.store.put(ContasSchema.typeName, context.orgId, { id, data: data as JsonObject });
  };
  await inPortions(await findOutdated(context, {}), renew, (turn) => context.transaction(turn));
}
everyDay(renewDebts);

/** A new exchange rate changes the titles in this currency, and the debts of their customers. */
followRates((context) => {
  const people = new Set<string>();
  for (const title of titles(context).iterate({ match: { ...onlyOpen, tipoMoeda: "USD" } })) {
    const now = atDaysRate(context, title);
    if (now.cotacaoMoeda === title.cotacaoMoeda) continue;
    context.store.put(ContasSchema.typeName, context.orgId, { id: title.id!, data: settled(now) as JsonObject });
    if (title.tipo === "rec") people.add(title.pessoaId ?? "");
  }
  for (const id of people) tellPerson(context, id);
});

// --- Recurring titles

keepNothingBy("periodicidadeInicioId");

const DAYS_AHEAD = 30;
const steps: Partial<Record<PeriodicidadeJson, { days?: number; months?: number }>> = {
  SEMANAL: { days: 7 },
  QUINZENAL: { days: 15 },
  MENSAL: { months: 1 },
  BIMESTRAL: { months: 2 },
  TRIMESTRAL: { months: 3 },
  SEMESTRAL: { months: 6 },
  ANUAL: { months: 12 },
};

/** The next due date. Months are counted from the base day, so that the 31st comes back after February. */
export function nextDue(due: Day, period: PeriodicidadeJson, baseDay = 0): Day {
  const { days, months = 1 } = steps[period] ?? {};
  if (days) return addDays(due, days);
  return dayInMonth(addMonths(due, months), baseDay || Number(due.slice(8, 10)));
}

/** Whether the series ends with this title. */
export const isLastOne = ({
  periodicidadeOrdem: order = 1,
  periodicidadeQuantidade: count = 0,
  periodicidadeIndeterminada: isEndless,
}: ContasJson): boolean => !isEndless && order >= count;

function makeNext(context: Context, title: ContasJson, until = addDays(today(), DAYS_AHEAD)): ContasJson | undefined {
  const due = dayOf(title.vencimentoPrevisto ?? title.vencimento!);
  const next = nextDue(due, title.periodicidade!, title.periodicidadeDiaBase);
  const isOver = isLastOne(title);
  if (!isOver && next > until) return undefined;
  return context.transaction(() => {
    keepTitle(context, { ...title, periodicidadeProximaGerada: true }, title);
    if (isOver) return undefined;
    const {
      id,
      createdAt: _1,
      updatedAt: _2,
      pagamentos: _3,
      dataHoraQuitacao: _4,
      ultimoPagamentoEm: _5,
      boletoUrl: _6,
      boletoVencimento: _7,
      boletoLinhaDigitavel: _8,
      checkoutUrl: _9,
      faturaId: _10,
      baixadoSistema: _11,
      importadaEm: _12,
      numDocumento: _13,
      previsaoPagamento: _14,
      origemChave: _15,
      origem: _16,
      origemId: _17,
      vencimentoPrevisto: _18,
      mudancas: _19,
      valorPrevisto,
      ...copy
    } = title;
    const made = keepTitle(context, {
      ...copy,
      valor: valorPrevisto || title.valor,
      situacao: "PENDENTE",
      numero: titles(context).nextNumber("numero"),
      vencimento: startOf(next),
      periodicidadeDiaBase: title.periodicidadeDiaBase || Number(due.slice(8, 10)),
      periodicidadeOrdem: (title.periodicidadeOrdem ?? 1) + 1,
      periodicidadeInicioId: title.periodicidadeInicioId || id,
      periodicidadeProximaGerada: false,
    });
    continueExample(context, title.id!, made.id!);
    return made;
  });
}

/** Creates the next recurring title before this one is cancelled or deleted, since each is made from the one before it. */
export function skipOne(context: Context, title: ContasJson): void {
  if (!title.periodicidadeProximaGerada && steps[title.periodicidade!]) makeNext(context, title, "9999-12-31");
}

const findRecurring = inReaderThread("recurring titles", (context) =>
  titles(context)
    .list({
      match: { situacao: ["PENDENTE", "QUITADO"], periodicidadeProximaGerada: false },
      conditions: [{ fieldName: "periodicidade", operator: "IN", value: Object.keys(steps).join(",") }],
    })
    .map(({ id }) => id!),
);

/** Creates the recurring titles that are due. There may be several if the server was off for some time. */
export async function continueRecurring(context: Context): Promise<void> {
  await eachAlone(context, await findRecurring(context, {}), (id) => {
    let last = titles(context).find(id);
    if (last?.periodicidadeProximaGerada || last?.situacao === "CANCELADO") return;
    while (last) last = makeNext(context, last);
  });
}
everyDay(continueRecurring);

// --- Automatic settlement

/** Whether it is known how, or from where, the title will be paid. */
export const isPlanned = ({ formaPagamentoPadrao: usual }: ContasJson): boolean =>
  Boolean(usual?.formaPagamentoId || usual?.caixaId);

export async function settleAutomatically(context: Context): Promise<void> {
  const due = titles(context).list({
    match: { ...onlyOpen, baixaAutomatica: true },
    conditions: [{ fieldName: "vencimento", fieldType: "DATE", operator: "LTE", value: today() }],
  });
  await eachAlone(
    context,
    due.filter(isPlanned),
    ({ id = "", vencimento, tipoPagamento, pagamentos = [], ...title }) => {
      // Ids of older payments have no date, so compare their day.
      const isOf = ({ id: known, dataHora = "" }: PagamentoJson) =>
        known === `auto-${id}` && dayOf(dataHora) === dayOf(vencimento!);
      if (pagamentos.some(isOf)) return;
      const { formaPagamentoId, caixaId } = title.formaPagamentoPadrao!;
      const account = findAccount(context, caixaId);
      // The planned account is gone, and the method names no other: the money must not leave any odd one.
      if (caixaId && !account && !context.records(PaymentMethodSchema).find(formaPagamentoId ?? "")?.caixaId) return;
      try {
        bookPayment(context, id, {
          // The date in the id prevents a second payment for the same due date, even if the first was cancelled.
          id: `auto-${id}-${dayOf(vencimento!)}`,
          situacao: "EFETIVADO",
          formaPagamentoId,
          // Says that it is no cash, even if the payment method was deleted.
          tipoPagamento,
          // If the account was deleted, that of the payment method is used.
          caixaId: account?.id,
          dataHora: vencimento,
        });
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        console.warn(`Title ${id} was not settled by itself: ${error.message}`);
      }
    },
  );
}
everyDay(settleAutomatically);

// --- Reminder of titles that are due

const MOST_NAMED = 50;

/** Mails the company what is due today, and what has fallen due since the last mail: many switch their computer off at weekends. */
export function tellDue(context: Context, last = lastDayOfWork(context)): void {
  const config = context.records(ConfigSchema).find(context.orgId);
  if (!config?.financeiro?.avisoVencimentoEmail) return;
  // Naming both kinds and no limit lets the query use the index on the due date.
  const match = { ...onlyOpen, tipo: ["pag", "rec"] };
  const bound = (operator: "GTE" | "LTE", value: Day) =>
    ({ fieldName: "vencimento", fieldType: "DATE", operator, value }) as const;
  const conditions = [bound("GTE", last ? addDays(last, 1) : today()), bound("LTE", today())];
  const due = titles(context).list({ match, conditions, orderBy: [{ fieldName: "valor", direction: "DESC" }] });
  const list = due.slice(0, MOST_NAMED);
  const to = context.orgs.get(context.orgId).email;
  if (!list.length || !to) return;
  const isLate = ({ vencimento }: ContasJson) => dayOf(vencimento!) < today();
  const part = (tipo: string, heading: string) => {
    const lines = list
      .filter((title) => title.tipo === tipo)
      .map((title) => {
        const { numero, pessoaNome, divida, tipoMoeda, vencimento } = title;
        const words = [`- Conta nº ${numero}`, pessoaNome, formataDinheiro(divida, tipoMoeda)];
        return [...words, isLate(title) && `venceu em ${dayText(dayOf(vencimento!))}`].filter(Boolean).join(", ");
      });
    return lines.length ? [`${heading}\n${lines.join("\n")}`] : [];
  };
  const usual = due.length === 1 ? "1 conta vence hoje" : `${due.length} contas vencem hoje`;
  sendMail(context, {
    to,
    subject: due.some(isLate) ? `Contas que venceram ou vencem hoje: ${due.length}` : usual,
    text: [
      ...part("pag", "A pagar"),
      ...part("rec", "A receber"),
      ...(due.length > list.length ? [`Estas são as ${MOST_NAMED} de maior valor. As outras estão no painel.`] : []),
    ].join("\n\n"),
    action: { text: "Abrir o painel financeiro", path: "/financeiro" },
  });
}
everyDay((context) => tellDue(context));
