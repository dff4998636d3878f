/** A collection plan in plain words, and its calendar. */
import { countText } from "@/core/format/numbers";
import type { BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import { dayOf, dayText } from "@/core/money/days";
import { chargeOffsets, countsFromDue, DEFAULT_LIMIT } from "@/modules/orders/shared/billingDays";
import { statusBadgeHtml } from "@/core/format/html";
import {
  canaisDe,
  diasDoMesOpcoes,
  nomeCanal,
  situacaoOpcoes,
  textoOpcao,
  tipoDocumentoOpcoes,
} from "./shared/planOptions";

const list = (parts: readonly string[]): string =>
  parts.length < 2 ? (parts[0] ?? "") : `${parts.slice(0, -1).join(", ")} e ${parts.at(-1)}`;
const days = (count: number): string => (count === 1 ? "1 dia" : `${count} dias`);
const fromDue = (offset: number): string =>
  offset === 0 ? "no dia do vencimento" : `${days(Math.abs(offset))} ${offset < 0 ? "antes" : "depois"} do vencimento`;

const plurals: Record<string, string> = {
  TIPO_CONTRACT: "contratos",
  ped: "pedidos",
  os: "ordens de serviço",
  TIPO_RENT_CAR: "locações",
  contareceber: "contas a receber",
};

/** Unpaid documents that a plan does not charge. */
const leftOut: Record<string, string> = {
  TIPO_CONTRACT: ", menos os suspensos",
  contareceber: ", menos as parcelas de cartão e de cheque",
};

interface Schedule {
  lista: number[];
  vencimento: boolean;
  intervalo: number;
  maximo: number;
  fim: { dias: number; texto: string };
  cortado: boolean;
}

/** The schedule of a plan with regular intervals: its first charge, and the days between charges. Nothing while they are missing. */
function steppedSchedule(plan: BillingPlanJson): Schedule | undefined {
  const { intervalDays = 0, maxBillings = 0, diasLimite = 0, tipoDocumento } = plan;
  if (intervalDays < 1 && maxBillings !== 1) return undefined;
  const lista = chargeOffsets({ ...plan, diasDeEnvio: [] });
  const dias = diasLimite || DEFAULT_LIMIT;
  return {
    lista,
    vencimento: countsFromDue(tipoDocumento),
    intervalo: intervalDays,
    maximo: maxBillings,
    fim: { dias, texto: days(dias) },
    cortado: !maxBillings || maxBillings > lista.length,
  };
}

function explicitText(plan: BillingPlanJson): string {
  const { tipoDocumento, diasLimite = 0 } = plan;
  const sorted = chargeOffsets(plan);
  if (!sorted.length)
    return `Nenhuma cobrança sai: o envio automático para ${days(diasLimite || DEFAULT_LIMIT)} depois.`;
  const isDue = countsFromDue(tipoDocumento);
  const told = sorted.map((offset) => (isDue ? fromDue(offset) : `${days(offset)} após a criação`));
  const count = sorted.length === 1 ? "Sai uma cobrança" : `Saem ${sorted.length} cobranças`;
  return `${count}: ${list(told)}, enquanto o documento não for pago. O envio automático para ${days(diasLimite || DEFAULT_LIMIT)} após ${isDue ? "o vencimento" : "a criação"}.`;
}

function relativeText(plan: BillingPlanJson): string {
  if (plan.diasDeEnvio?.length) return explicitText(plan);
  const schedule = steppedSchedule(plan);
  if (!schedule) return "Informe o início e o intervalo para ver quando a cobrança sai.";
  const { lista, vencimento, intervalo, maximo, fim } = schedule;
  const base = vencimento ? "o vencimento" : "a criação";
  if (!lista.length)
    return `A 1ª cobrança sairia depois de ${fim.texto} da criação, quando o envio automático já parou.`;
  const first = vencimento ? fromDue(lista[0]!) : `${days(lista[0]!)} após a criação do documento`;
  if (maximo === 1) return `Sai uma cobrança só, ${first}, se o documento ainda não estiver pago.`;
  const step = intervalo === 1 ? "todo dia" : `a cada ${days(intervalo)}`;
  let text = `A 1ª cobrança sai ${first} e as seguintes ${step}`;
  text += maximo
    ? `, até ${maximo} cobranças enquanto o documento não for pago`
    : ` enquanto o documento não for pago, até ${fim.texto} após ${base}`;
  const last = lista.at(-1)!;
  if (vencimento) {
    const [before, after] = [lista.filter((offset) => offset < 0).length, lista.filter((offset) => offset > 0).length];
    const parts = [
      `${before} antes do vencimento`,
      ...(lista.includes(0) ? ["1 no dia"] : []),
      ...(after ? [`${after} depois`] : []),
    ];
    const split = parts.length === 1 ? "todas antes do vencimento" : list(parts);
    text += maximo ? `: ${split}, a última ${fromDue(last)}.` : `: no máximo ${lista.length} cobranças, ${split}.`;
  } else text += maximo ? `, a última ${days(last)} após a criação.` : `: no máximo ${lista.length} cobranças.`;
  if (maximo > lista.length)
    text += ` Só ${lista.length} das ${maximo} saem: o envio automático para ${fim.texto} após ${base}.`;
  return text;
}

function monthText(plan: BillingPlanJson, target: string): string {
  const chosen = [...(plan.diasDoMes ?? [])].sort((a, b) => a - b);
  if (!chosen.length) return "Escolha os dias do mês em que a cobrança sai.";
  const told = list(chosen.map((day) => (day === 31 ? "no último dia" : `no dia ${day}`)));
  const word = plan.tipoDocumento === "contareceber" ? "vencimento" : "data";
  let text = `${told.charAt(0).toUpperCase()}${told.slice(1)} de cada mês, cada ${target} recebe uma cobrança só com os documentos pendentes dele com ${word} até a véspera. Cada documento é cobrado uma vez.`;
  if (plan.cobrarAPartirDe) text += ` Documentos anteriores a ${dayText(dayOf(plan.cobrarAPartirDe))} ficam de fora.`;
  return `${text} Com ${word} há mais de ${days(plan.diasLimite || DEFAULT_LIMIT)}, o documento não é cobrado.`;
}

export function planSummary(plan: BillingPlanJson): string {
  const [one, many] = plan.tipoGrupo === "TIPO_GRUPO_VENDEDOR" ? ["vendedor", "vendedores"] : ["cliente", "clientes"];
  const whom = plan.grupoId
    ? `dos ${many} do grupo ${plan.grupoNome ?? ""}`
    : plan.pessoaId
      ? `do ${one} ${plan.pessoaNome ?? ""}`
      : `de todos os ${many}`;
  const channels = list(canaisDe(plan).map(nomeCanal));
  const rider = leftOut[plan.tipoDocumento || "TIPO_CONTRACT"] ?? "";
  const reports = plan.anexos ?? [];
  const attached = reports.length
    ? ` A cobrança leva o PDF ${reports.length === 1 ? "do relatório" : "dos relatórios"} ${list(reports)}.`
    : "";
  const schedule = plan.agenda === "AGENDA_DIA_DO_MES" ? monthText(plan, one!) : relativeText(plan);
  const skipped = [
    ...(plan.pularFimDeSemana ? ["no fim de semana"] : []),
    ...(plan.pularFeriados ? ["em feriado nacional"] : []),
  ];
  const hour = String(plan.hora || 10).padStart(2, "0");
  const sending = ` Sai às ${hour}h${skipped.length ? `; o que cairia ${list(skipped)} sai no próximo dia útil` : ""}.`;
  return `Cobra ${plurals[plan.tipoDocumento || "TIPO_CONTRACT"] ?? "documentos"} pendentes ${whom} por ${channels}${rider}.${attached} ${schedule}${sending}`;
}

export interface CalendarEntry {
  titulo: string;
  quando?: string;
  marco?: boolean;
}

export function planCalendar(plan: BillingPlanJson): { legenda: string; itens: CalendarEntry[] } | undefined {
  if (plan.agenda === "AGENDA_DIA_DO_MES") {
    return {
      legenda: "todo mês",
      itens: [...(plan.diasDoMes ?? [])]
        .sort((a, b) => a - b)
        .map((day) => ({ titulo: "Fechamento e envio", quando: day === 31 ? "Último dia" : `Dia ${day}` })),
    };
  }
  const isDue = countsFromDue(plan.tipoDocumento);
  const schedule = plan.diasDeEnvio?.length ? undefined : steppedSchedule(plan);
  const offsets = plan.diasDeEnvio?.length ? chargeOffsets(plan) : schedule?.lista;
  if (!offsets) return undefined;
  const itens: CalendarEntry[] = offsets.map((offset, index) => ({
    titulo: `${index + 1}ª cobrança`,
    quando: isDue ? fromDue(offset) : `${days(offset)} após a criação`,
  }));
  if (isDue) {
    const place = offsets.findIndex((offset) => offset >= 0);
    itens.splice(place < 0 ? itens.length : place, 0, { titulo: "Vencimento", marco: true });
  }
  if (schedule?.cortado)
    itens.push({ titulo: `Fim: ${schedule.fim.texto} após ${isDue ? "o vencimento" : "a criação"}`, marco: true });
  return { legenda: isDue ? "em relação ao vencimento" : "a partir da criação", itens };
}

/** What the list says of a plan; nothing: the value itself. */
export function planCell(field: string, plan: BillingPlanJson): string | undefined {
  switch (field) {
    case "situacao":
      return statusBadgeHtml(
        textoOpcao(situacaoOpcoes, plan.situacao || "SITUACAO_ATIVO").toUpperCase(),
        plan.situacao === "SITUACAO_INATIVO" ? "danger" : "success",
      );
    case "tipoDocumento":
      return textoOpcao(tipoDocumentoOpcoes, plan.tipoDocumento || "TIPO_CONTRACT");
    case "agenda": {
      if (plan.agenda === "AGENDA_DIA_DO_MES")
        return `Dias ${(plan.diasDoMes ?? []).map((day) => textoOpcao(diasDoMesOpcoes, day)).join(", ")}`;
      const { diasDeEnvio = [], startDays = 0, intervalDays = 0, maxBillings = 0 } = plan;
      if (!diasDeEnvio.length)
        return `${countText(startDays, "dia", "dias")} antes, a cada ${intervalDays}${maxBillings > 0 ? `, até ${maxBillings}x` : ""}`;
      if (!countsFromDue(plan.tipoDocumento)) return `${diasDeEnvio.join(", ")} dias após a criação`;
      return diasDeEnvio
        .map((offset) => (offset === 0 ? "no dia" : `${Math.abs(offset)}${offset < 0 ? " antes" : " depois"}`))
        .join(", ");
    }
    case "canais":
      return canaisDe(plan)
        .map((canal) => ({ CANAL_WHATSAPP: "WhatsApp", CANAL_SMS: "SMS" })[canal] ?? "E-mail")
        .join(" + ");
    case "criterio": {
      if (!plan.grupoNome && !plan.pessoaNome) return "Todos";
      return `${plan.tipoGrupo === "TIPO_GRUPO_VENDEDOR" ? "Vendedor" : "Cliente"}${plan.grupoNome ? ` do grupo ${plan.grupoNome}` : ` ${plan.pessoaNome}`}`;
    }
    default:
      return undefined;
  }
}
