/** A customer's daily work report between its form, where people type, and what is stored. */
import type {
  PortalCrewMemberJson,
  PortalDailyReportJson,
  SaveDailyReportRequestJson,
} from "#schema/portal/portal_pb.js";
import { formatDatetime, toDate } from "@/core/format/dates";
import { isSameData } from "@/core/services/records";
import { falhaNasHoras, minutosDigitados, minutosParaHHMM } from "@/modules/orders/shared/horas";

interface CrewRow {
  /** Empty for a new row. */
  id: string;
  nome: string;
  funcao: string;
  entrada: string;
  saida: string;
  intervalo: string;
  horas50: string;
  horas100: string;
  noturno: string;
  observacao: string;
}

export interface ReportForm {
  dataExecucao: string;
  situacaoServico: string;
  servicoRealizado: string;
  impedimentos: string;
  equipe: CrewRow[];
}

/** As the browser's own fields for date and time have it. */
const moment = (value: unknown): string => formatDatetime(value as string, "YYYY-MM-DDTHH:mm");
const hours = (minutes?: number): string => (minutes ? minutosParaHHMM(minutes) : "");

export const newCrewRow = (day = ""): CrewRow => ({
  id: "",
  nome: "",
  funcao: "",
  entrada: day && `${day}T08:00`,
  saida: day && `${day}T17:00`,
  intervalo: "",
  horas50: "",
  horas100: "",
  noturno: "",
  observacao: "",
});

const rowOf = ({
  id = "",
  nome = "",
  funcao = "",
  entrada,
  saida,
  observacao = "",
  ...minutes
}: PortalCrewMemberJson): CrewRow => ({
  id,
  nome,
  funcao,
  observacao,
  entrada: moment(entrada),
  saida: moment(saida),
  intervalo: hours(minutes.intervaloMinutos),
  horas50: hours(minutes.horas50Minutos),
  horas100: hours(minutes.horas100Minutos),
  noturno: hours(minutes.noturnoMinutos),
});

export const formOf = ({
  dataExecucao,
  situacaoServico,
  servicoRealizado = "",
  impedimentos = "",
  equipe = [],
}: PortalDailyReportJson): ReportForm => ({
  dataExecucao: formatDatetime(dataExecucao, "YYYY-MM-DD"),
  situacaoServico: situacaoServico || "SITUACAO_SERVICO_EM_ANDAMENTO",
  servicoRealizado,
  impedimentos,
  equipe: equipe.map(rowOf),
});

/** The day counts from noon, so that it is the same one in each of the country's time zones. */
const noonOf = (day: string): string | null => (day ? new Date(`${day}T12:00:00`).toISOString() : null);
const stamp = (value: string): string | null => toDate(value)?.toISOString() ?? null;

export const bodyOf = ({ dataExecucao, equipe, ...texts }: ReportForm) =>
  ({
    ...texts,
    dataExecucao: noonOf(dataExecucao),
    equipe: equipe.map(({ id, nome, funcao, entrada, saida, intervalo, horas50, horas100, noturno, observacao }) => ({
      id,
      nome,
      funcao,
      entrada: stamp(entrada),
      saida: stamp(saida),
      intervaloMinutos: minutosDigitados(intervalo),
      horas50Minutos: minutosDigitados(horas50),
      horas100Minutos: minutosDigitados(horas100),
      noturnoMinutos: minutosDigitados(noturno),
      observacao,
    })),
  }) as unknown as SaveDailyReportRequestJson;

/** A copy of what is sent, and the rows that it speaks of. */
export const sentOf = (form: ReportForm) => ({
  form: { ...form, equipe: form.equipe.map((row) => ({ ...row })) },
  rows: [...form.equipe],
});

/** What the form holds after saving: what was stored, also by others, except where somebody has typed on meanwhile. */
export function afterSaving(
  form: ReportForm,
  { form: sent, rows }: ReturnType<typeof sentOf>,
  stored: ReportForm,
): ReportForm {
  if (isSameData(form, sent)) return stored;
  const merged = <Part extends object>(now: Part, before: Part, after: Part): Part =>
    Object.fromEntries(
      (Object.keys(now) as (keyof Part)[]).map((name) => [name, now[name] === before[name] ? after[name] : now[name]]),
    ) as Part;
  const equipe = form.equipe.map((row) => {
    const place = rows.indexOf(row);
    return place < 0 ? row : merged(row, sent.equipe[place]!, stored.equipe[place] ?? row);
  });
  return { ...merged(form, sent, stored), equipe: [...equipe, ...stored.equipe.slice(rows.length)] };
}

export const durations = [
  ["intervalo", "Intervalo"],
  ["horas50", "Extra 50%"],
  ["horas100", "Extra 100%"],
  ["noturno", "Noturnas"],
] as const;

/** What is said beside a duration, or nothing. */
export function durationFault(row: CrewRow, name: (typeof durations)[number][0]): string {
  const span = Number(toDate(row.saida)) - Number(toDate(row.entrada));
  return falhaNasHoras(row[name], name === "intervalo" && span > 0 ? span / 60_000 : undefined);
}

/** What is missing first; empty when the report can be sent. */
export function faultOf({ dataExecucao, equipe }: ReportForm): string {
  if (!dataExecucao) return "Informe a data do serviço.";
  for (const row of equipe) {
    const { nome, entrada, saida } = row;
    const name = nome.trim();
    if (!name) return "Informe o nome de cada colaborador.";
    if (!entrada || !saida) return `Informe a entrada e a saída de ${name}.`;
    if (!(Number(toDate(saida)) > Number(toDate(entrada)))) return `A saída de ${name} precisa ser depois da entrada.`;
    for (const [member, label] of durations) {
      const fault = durationFault(row, member);
      if (fault) return `${name}, ${label}: ${fault}`;
    }
  }
  return "";
}
