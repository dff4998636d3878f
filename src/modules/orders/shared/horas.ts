/** Working hours as people type and read them. They travel as whole minutes. */

export interface TeamRow {
  entrada?: string | Date | null;
  saida?: string | Date | null;
  intervaloMinutos?: number | string | null;
  horas50Minutos?: number | null;
  horas100Minutos?: number | null;
  noturnoMinutos?: number | null;
}

export const rotulosStatusRdo: Record<string, string> = {
  RDO_STATUS_RASCUNHO: "Rascunho",
  RDO_STATUS_FINALIZADO: "Finalizado",
  RDO_STATUS_ASSINADO: "Assinado",
};

export const situacoesServico = [
  { value: "SITUACAO_SERVICO_EM_ANDAMENTO", text: "Em andamento" },
  { value: "SITUACAO_SERVICO_PARCIAL", text: "Parcial" },
  { value: "SITUACAO_SERVICO_CONCLUIDO", text: "Concluído" },
  { value: "SITUACAO_SERVICO_IMPEDIDO", text: "Impedido" },
];

export const rotuloSituacaoServico = (value?: string | null): string =>
  situacoesServico.find((option) => option.value === value)?.text ?? "Em andamento";

const minutesOf = (value: unknown): number => Number(value) || 0;
const two = (amount: number) => String(amount).padStart(2, "0");

export function minutosParaHHMM(minutos: unknown): string {
  const amount = minutesOf(minutos);
  const rest = Math.abs(amount);
  return `${amount < 0 ? "-" : ""}${two(Math.floor(rest / 60))}:${two(rest % 60)}`;
}

/** Takes "8h30", "8:30", "0830", "8,5" and "8". */
export function hhmmParaMinutos(texto?: string | null): number {
  const typed = (texto ?? "").trim().toLowerCase();
  const [, hours, minutes] = /^(\d{1,3})\s*[:h]\s*(\d{0,2})$/.exec(typed) ?? /^(0\d)(\d\d)$/.exec(typed) ?? [];
  if (hours) return Number(hours) * 60 + Number(minutes);
  const decimal = typed.replace(",", ".");
  return /^\d+(\.\d+)?$/.test(decimal) ? Math.round(Number(decimal) * 60) : 0;
}

/** What a field for hours was given, also "45 min" and "1 hora"; NaN for what nobody can read. */
export function minutosDigitados(texto?: string | null): number {
  const typed = (texto ?? "").trim().toLowerCase();
  const words = /^(?:(\d{1,3})\s*(?:h|hs|horas?))?\s*(?:e\s)?\s*(?:(\d{1,4})\s*(?:m|min|mins|minutos?)\.?)?$/.exec(
    typed,
  );
  if (!typed) return 0;
  if (words?.[1] || words?.[2]) return Number(words[1] ?? 0) * 60 + Number(words[2] ?? 0);
  if (/[:h]\s*[6-9]\d$/.test(typed)) return Number.NaN;
  return hhmmParaMinutos(typed) || (/^[0:h.,\s]*$/.test(typed) ? 0 : Number.NaN);
}

/** What is said beside such a field, or nothing. `limite`: as many minutes as somebody was there, of which a break takes a part. */
export function falhaNasHoras(texto?: string | null, limite?: number): string {
  const minutes = minutosDigitados(texto);
  if (Number.isNaN(minutes)) return "Escreva assim: 0:45, 45 min ou 1h30.";
  if (limite !== undefined && minutes > 0 && minutes >= limite)
    return `${minutosParaHHMM(minutes)} horas não cabem entre a entrada e a saída.${/^\s*\d+\s*$/.test(texto ?? "") ? ` Para minutos, escreva ${texto!.trim()} min.` : ""}`;
  return "";
}

export function minutosTrabalhados({ entrada, saida, intervaloMinutos }: TeamRow): number {
  if (!entrada || !saida) return 0;
  const span = +new Date(saida) - +new Date(entrada);
  return span > 0 ? Math.max(0, Math.floor(span / 60_000) - minutesOf(intervaloMinutos)) : 0;
}

export function totaisDaEquipe(rows: readonly TeamRow[] = []) {
  const totals = { pessoas: rows.length, total: 0, normais: 0, horas50: 0, horas100: 0, noturno: 0 };
  for (const row of rows) {
    const [worked, at50, at100] = [
      minutosTrabalhados(row),
      minutesOf(row.horas50Minutos),
      minutesOf(row.horas100Minutos),
    ];
    totals.total += worked;
    totals.horas50 += at50;
    totals.horas100 += at100;
    totals.noturno += minutesOf(row.noturnoMinutos);
    totals.normais += Math.max(0, worked - at50 - at100);
  }
  return totals;
}
