/** Totals of the fiscal documents in a period. */
import { DashboardDfeService, type DashboardMesJson, type DashboardResumoJson } from "#schema/dfe/dashboard_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { addDays, addMonths, daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";
import { isOwnNote, ownNotes } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { bookValue } from "./bookValue.ts";
import { isOutgoing, noSales } from "./shared/noSales.ts";
import { cfopTable } from "./shared/tables.ts";

/**
 * The longest distance accepted between the two dates: exactly 750 days still passes and 751 is
 * refused, which leaves some slack over the two years named in the message.
 */
const MOST_DAYS = 750;
/** How many months the chart shows, up to the end of the period. */
const MONTHS = 6;

/**
 * Both bounds are inclusive, and the date of issue is tested unless the caller names the creation
 * date.
 */
const during = (
  start: Day,
  end: Day,
  fieldName: "dataHoraEmissao" | "createdAt" = "dataHoraEmissao",
): FilterConditionJson[] => [
  { fieldName, fieldType: "DATE_TIME", operator: "GTE", value: start },
  { fieldName, fieldType: "DATE_TIME", operator: "LTE", value: end },
];

/**
 * Not a purpose a note can carry in this table's other keys, but a key of its own, so that
 * reprinted notes form a separate line.
 */
const REPLACEMENT = "reimpressao";
/**
 * The keys become members of each monthly row, once as they are for the count and once with
 * "Valor" appended, so renaming one changes the answer.
 */
const groups = {
  autorizadas: ["AUTORIZADA"],
  canceladas: ["CANCELADA"],
  rejeitadas: ["REJEITADA", "INCONSISTENTE", "DENEGADA"],
  pendentes: ["PENDENTE", "DIGITADA"],
};

/** Counts and sums the notes of a period by situation. A note that was never sent has no date of issue, so its creation date counts. */
function tally(context: Context, situacao: string[], start: Day, end: Day): { count: number; valor: number } {
  const notes = context.records(NfeSchema);
  // The second query takes only notes without a date of issue, so no note is counted by both.
  const queries = [
    { match: { tipo: ownNotes, situacao }, conditions: during(start, end) },
    { match: { tipo: ownNotes, situacao, dataHoraEmissao: undefined }, conditions: during(start, end, "createdAt") },
  ];
  const found = queries.map((query) => notes.count(query));
  // Sums are added as whole cents and converted once at the end. A query that counted nothing adds
  // 0 without asking for its sum.
  return {
    count: found[0]! + found[1]!,
    valor: fromCents(
      queries.reduce((cents, query, index) => cents + (found[index] ? toCents(notes.sum("total", query)) : 0), 0),
    ),
  };
}

/**
 * Gives one row for each calendar month, without gaps, since a month with no notes still gets its
 * zeros.
 */
function monthly(context: Context, first: Day, last: Day): DashboardMesJson[] {
  const notes = context.records(NfeSchema);
  // The chart starts at the earlier of the period's first month and five months before its last. A
  // period within March starts at October of the previous year, giving six rows, while a whole
  // year starts at its own first month. Sorting as text works because the days are written year
  // first.
  const earliest = [first, addMonths(`${last.slice(0, 7)}-01`, 1 - MONTHS)].sort()[0]!.slice(0, 7);
  const months: DashboardMesJson[] = [];
  for (let month = earliest; month <= last.slice(0, 7); month = addMonths(`${month}-01`, 1).slice(0, 7)) {
    // Whole months are counted even when the period starts or ends inside one, so these rows can
    // add up to more than the totals of the period.
    const [start, end] = [`${month}-01`, addDays(addMonths(`${month}-01`, 1), -1)];
    const row: Record<string, string | number> = { mes: month };
    for (const [name, situacao] of Object.entries(groups)) {
      const { count, valor } = tally(context, situacao, start, end);
      Object.assign(row, { [name]: count, [`${name}Valor`]: valor });
    }
    // Takes authorized notes that are no sale back out of the row. Each entry is subtracted by
    // itself, so a note that met two entries would be subtracted twice.
    for (const { match, conditions } of noSales) {
      const query = {
        match: { ...match, tipo: ownNotes, situacao: groups.autorizadas },
        conditions: [...during(start, end), ...conditions],
      };
      const count = notes.count(query);
      if (count)
        Object.assign(row, {
          autorizadas: Number(row.autorizadas) - count,
          autorizadasValor: fromCents(toCents(row.autorizadasValor) - toCents(notes.sum("total", query))),
        });
    }
    months.push(row as DashboardMesJson);
  }
  return months;
}

/**
 * The check on the type makes a misspelled note member fail to compile. The first text of each
 * pair is both the key of the sum and the name returned.
 */
const taxes = [
  ["ICMS", "valorIcms"],
  ["ICMS-ST", "valorIcmsSt"],
  ["DIFAL", "valorIcmsIntereDestino"],
  ["IPI", "valorIpi"],
  ["PIS", "valorPis"],
  ["COFINS", "valorCofins"],
  ["IBS", "valorIbs"],
  ["CBS", "valorCbs"],
] as const satisfies [string, keyof NfeJson][];

const purposes: Record<string, string> = {
  nor: "Normal",
  com: "Complementar",
  aju: "Ajuste",
  dev: "Devolução",
  cred: "Nota de crédito",
  deb: "Nota de débito",
  [REPLACEMENT]: "No lugar de NFC-e",
};

/** Counts and cents by a key. */
class Sums extends Map<string, { quantidade: number; cents: number }> {
  add(key: string, value: Decimal): void {
    this.addCents(key, toCents(value));
  }

  /**
   * Each call counts one, so the quantity means notes or items depending on what the caller adds.
   */
  addCents(key: string, more: Cents): void {
    const { quantidade, cents } = this.get(key) ?? { quantidade: 0, cents: 0 };
    this.set(key, { quantidade: quantidade + 1, cents: cents + more });
  }

  /**
   * Sorts a new array by value, highest first, and leaves the map in its order of insertion.
   */
  rows(): { key: string; quantidade: number; valor: number }[] {
    return [...this]
      .map(([key, { quantidade, cents }]) => ({ key, quantidade, valor: fromCents(cents) }))
      .sort((a, b) => b.valor - a.valor);
  }
}

rule(DashboardDfeService.method.getDashboardSummary, ({ inicio = "", fim = "" }, context) => {
  if (!daySpan(inicio) || !daySpan(fim) || fim < inicio)
    throw invalid("Escolha um período que comece antes de terminar.", "inicio");
  if (daysBetween(inicio, fim) > MOST_DAYS) throw invalid("Escolha um período de até dois anos.", "fim");
  const notes = context.records(NfeSchema);
  const conditions = during(inicio, fim);
  const count = (situacao: string[]) => tally(context, situacao, inicio, fim).count;

  const [kinds, cfops, finalities, totals] = [new Sums(), new Sums(), new Sums(), new Sums()];
  // Valid notes that should not be, such as the second one of a sale.
  let surplus = 0;
  // A single pass fills all four groupings. Notes from others reach only the sums by kind.
  for (const note of notes.iterate({ match: { situacao: ["AUTORIZADA", "ACEITA"] }, conditions })) {
    const isOwn = isOwnNote(note.tipo);
    // An own note that isn't outgoing stays out of the kinds and taxes, but still counts by
    // purpose and CFOP.
    const isBeside = isOwn && !isOutgoing(note);
    if (!isBeside && !note.semVenda) kinds.add(note.tipo!, note.total as Decimal);
    if (!isOwn) continue;
    if (note.rejeicoes?.length) surplus++;
    finalities.add(note.reimpressao ? REPLACEMENT : note.finalidadeEmissao || "nor", note.total as Decimal);
    if (!isBeside) for (const [name, member] of taxes) totals.add(name, note[member] as Decimal);
    // Items without a CFOP gather under an empty key, which the answer labels "Sem CFOP".
    for (const item of note.produtos ?? []) cfops.addCents(item.cfop ?? "", bookValue(item));
  }
  const own = kinds.rows().filter(({ key }) => isOwnNote(key));
  const autorizadas = own.reduce((sum, { quantidade }) => sum + quantidade, 0);
  const valor = sum(own.map((row) => row.valor));
  const impostos = totals
    .rows()
    .filter((row) => row.valor > 0)
    .map(({ key: nome, valor }) => ({ nome, valor }));
  const table = cfopTable(context);
  // The average is rounded to whole cents: 100.00 over 3 notes is 10000 / 3, so 3333 cents or
  // 33.33. Without notes it is 0, which avoids dividing by zero.
  return {
    kpis: {
      autorizadas,
      valor,
      valorMedio: autorizadas ? fromCents(Math.round(toCents(valor) / autorizadas)) : 0,
      impostos: sum(impostos.map((tax) => tax.valor)),
      canceladas: count(groups.canceladas),
      comProblema: count(groups.rejeitadas) + surplus,
      pendentes: count(groups.pendentes),
    },
    resumos: kinds.rows().map(({ key: tipo, ...row }): DashboardResumoJson => ({ tipo, ...row })),
    statusMensal: monthly(context, inicio, fim),
    impostos,
    cfops: cfops
      .rows()
      .map(({ key: cfop, ...row }) => ({ cfop, descricao: cfop ? table.find(cfop)?.descricao : "Sem CFOP", ...row })),
    resumoPorFinalidade: finalities.rows().map(({ key, ...row }) => ({ finalidade: purposes[key] ?? key, ...row })),
  };
});
