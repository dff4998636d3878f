/** What a fleet agreement says in plain words, and when it closes. Plain rules for client and gateway. */
import type { ConvenioJson } from "#schema/convenio/convenio_pb.js";
import { LONG_WEEKDAYS } from "../../../core/format/calendar.ts";
import { countText, formataDinheiro, toNumber } from "../../../core/format/numbers.ts";

/**
 * These values are compared with the agreement's `fechamento`. Both switches below treat any value
 * other than 1 and 2 as monthly, so a new rhythm needs its own case in `fraseFatura` and in
 * `fechaNoDia`.
 */
export const WEEKLY = 1;
export const FORTNIGHTLY = 2;
export const MONTHLY = 3;

export const closings = [
  { value: WEEKLY, text: "Toda semana" },
  { value: FORTNIGHTLY, text: "A cada quinzena" },
  { value: MONTHLY, text: "Todo mês" },
];

/**
 * Day 7 becomes entry 0 of `LONG_WEEKDAYS`, so the list ends with that entry and day n is found at
 * index n - 1. `fechaNoDia` counts the same way, with Sunday as 7.
 */
export const weekdays = [1, 2, 3, 4, 5, 6, 7].map((day) => LONG_WEEKDAYS[day % 7]!.toLowerCase());

const litres = (amount: number) => `${amount.toLocaleString("pt-BR", { maximumFractionDigits: 3 })} litros`;

export function fraseFatura(convenio: ConvenioJson): string {
  const term = toNumber(convenio.prazoVencimentoDias);
  const day = toNumber(convenio.diaFechamento);
  const due = term === 0 ? "Vence no dia do fechamento." : `Vence ${term} ${term === 1 ? "dia" : "dias"} depois.`;
  switch (toNumber(convenio.fechamento)) {
    case WEEKLY:
      // A day outside 1 to 7 finds no name: 0 looks up index -1 and 8 looks up index 7, and both
      // give the fallback words.
      return `Semanal, fecha toda ${weekdays[day - 1] ?? "dia da semana não informado"}. ${due}`;
    case FORTNIGHTLY:
      return `Quinzenal, fecha no dia 15 e no último dia do mês. ${due}`;
    default:
      return `Mensal, fecha todo dia ${day || "?"}. ${due}`;
  }
}

export function fraseLimites(convenio: ConvenioJson): string {
  // Gives a list of one phrase or none, so that spreading it adds nothing for a limit that is not
  // set. Zero and negative amounts count as not set.
  const limit = (member: keyof ConvenioJson, write: (amount: number) => string, end = "") => {
    const amount = toNumber(convenio[member]);
    return amount > 0 ? [write(amount) + end] : [];
  };
  // The two limits per fuelling share one clause, joined by "e", while each other limit is a
  // clause of its own after a semicolon.
  const each = [...limit("limiteLitrosAbastecimento", litres), ...limit("limiteValorAbastecimento", formataDinheiro)];
  const clauses = [
    ...(each.length ? [`${each.join(" e ")} por abastecimento`] : []),
    ...limit("limiteLitrosDia", litres, " por dia"),
    ...limit("limiteLitrosMes", litres, " por mês"),
    ...limit("limiteValorFatura", formataDinheiro, " por fatura"),
  ];
  return clauses.length ? `${clauses.join("; ")}.` : "Sem limite.";
}

export function fraseCaixa(convenio: ConvenioJson): string {
  const copies = toNumber(convenio.viasComprovante);
  return [
    ...(convenio.exigeKm ? ["Pede o km."] : []),
    ...(convenio.exigeMotorista ? ["Pede o motorista."] : []),
    convenio.exigeVeiculoCadastrado ? "Só aceita veículo cadastrado." : "Aceita veículo não cadastrado.",
    copies === 0 ? "Não imprime o comprovante." : `${copies} ${copies === 1 ? "via" : "vias"} do comprovante.`,
  ].join(" ");
}

export function fraseNotaFiscal({ emiteNfe, nfeNaFatura }: ConvenioJson): string {
  // Invoicing on the bill wins over `emiteNfe`, which is not looked at when both are set.
  if (nfeNaFatura) return "O caixa não emite nota: a venda entra na NF-e da fatura.";
  return emiteNfe ? "Emite uma NF-e em cada venda." : "Emite o cupom fiscal em cada venda.";
}

export function fraseEnvioConsumo({
  envioConsumo,
  envioConsumoEmail,
  envioConsumoWhatsapp,
  envioConsumoPeriodo,
}: ConvenioJson): string {
  const ways = [...(envioConsumoEmail ? ["e-mail"] : []), ...(envioConsumoWhatsapp ? ["WhatsApp"] : [])];
  // A rhythm without any channel says the same as no sending at all.
  if (!envioConsumo || !ways.length) return "Não envia o consumo.";
  // Value 1 means after each fuelling. For any other value the period decides, and whatever is not
  // "SEMANAL" is worded as monthly.
  const when =
    envioConsumo === 1
      ? "Depois de cada abastecimento"
      : envioConsumoPeriodo === "SEMANAL"
        ? "Toda semana"
        : "Todo mês";
  return `${when}, por ${ways.join(" e ")}.`;
}

export function resumoConvenio(given?: ConvenioJson | null): { titulo: string; texto: string }[] {
  // A missing agreement is handled as an empty one, so the summary keeps its seven entries in the
  // same order.
  const convenio = given ?? {};
  const days = toNumber(convenio.bloqueiaAtrasoDias);
  return [
    { titulo: "Pagamento", texto: convenio.formaPagamentoNome || "Forma de pagamento não escolhida." },
    { titulo: "Fatura", texto: fraseFatura(convenio) },
    {
      titulo: "Bloqueio",
      texto: days > 0 ? `Título vencido há mais de ${countText(days, "dia", "dias")}.` : "Não bloqueia por atraso.",
    },
    { titulo: "Limites por veículo", texto: fraseLimites(convenio) },
    { titulo: "Nota fiscal", texto: fraseNotaFiscal(convenio) },
    { titulo: "No caixa", texto: fraseCaixa(convenio) },
    { titulo: "Envio do consumo", texto: fraseEnvioConsumo(convenio) },
  ];
}

/**
 * Day 0 of the next month is the last day of this one: for February 2024 it gives 29. December
 * works too, as month 12 rolls over into January.
 */
const lastOfMonth = (date: Date) => new Date(date.getFullYear(), date.getMonth() + 1, 0).getDate();

/** A month without the day closes on its last one. */
export function fechaNoDia(convenio: ConvenioJson, date: Date): boolean {
  const day = toNumber(convenio.diaFechamento);
  switch (toNumber(convenio.fechamento)) {
    case WEEKLY:
      // `getDay` gives 0 for Sunday, which becomes 7 to match the stored day.
      return (date.getDay() || 7) === day;
    case FORTNIGHTLY:
      return date.getDate() === 15 || date.getDate() === lastOfMonth(date);
    default:
      // With day 31, April closes on min(31, 30) = 30. A day of 0 never closes, and the search
      // below then ends without a date.
      return day > 0 && date.getDate() === Math.min(day, lastOfMonth(date));
  }
}

/**
 * Two monthly closings are at most 31 days apart, so this reach finds one in either direction
 * whenever the closing day is valid.
 */
const MOST_DAYS = 62;

function findClosing(convenio: ConvenioJson, from: Date, step: 1 | -1): Date | undefined {
  for (let count = 0; count <= MOST_DAYS; count++) {
    // Counting in calendar days lets the date roll over months and keeps it at local midnight when
    // clocks change, which adding milliseconds would not. The hour of `from` is dropped.
    const date = new Date(from.getFullYear(), from.getMonth(), from.getDate() + count * step);
    if (fechaNoDia(convenio, date)) return date;
  }
  return undefined;
}

/**
 * Without a closing the result stays undefined. The term is added to the day of the month and
 * rolls over: 28 January plus 10 days falls due on 7 February.
 */
const withDue = (convenio: ConvenioJson, fecha?: Date) =>
  fecha && {
    fecha,
    vence: new Date(fecha.getFullYear(), fecha.getMonth(), fecha.getDate() + toNumber(convenio.prazoVencimentoDias)),
  };

/** The next closing, which may be the day itself, and when its invoice falls due. */
export const proximoFechamento = (convenio: ConvenioJson, hoje = new Date()) =>
  withDue(convenio, findClosing(convenio, hoje, 1));

/** The last closing that has come, the day itself included. */
export const ultimoFechamento = (convenio: ConvenioJson, hoje = new Date()) =>
  withDue(convenio, findClosing(convenio, hoje, -1));
