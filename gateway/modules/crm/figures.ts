/** Calculates figures of deals, as pure functions. Amounts are summed in cents of reais. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import type { ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import type {
  AgingBucketJson,
  AlertItemJson,
  DashboardMesJson,
  ForecastResponseJson,
  ResumoTotaisJson,
} from "#schema/crm_deal/crm_deal_pb.js";
import type { PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { freshnessOf } from "../../../src/modules/crm/shared/freshness.ts";
import { dealName, outcomeOf } from "../../../src/modules/crm/shared/outcomes.ts";

const DAY = 86_400_000;
const monthOf = (moment: string | undefined): string => (moment ? dayOf(moment).slice(0, 7) : "");
const centsOf = ({ dealData }: MessageJson): number => toCents(dealData?.amount);
const weightedCents = (deal: MessageJson): number =>
  Math.round((centsOf(deal) * Number(deal.dealData?.probability ?? 0)) / 100);

/** The last months such as "2026-12", the oldest first. */
export function lastMonths(now: Date, count = 12): string[] {
  return Array.from({ length: count }, (_, place) =>
    dayOf(new Date(now.getFullYear(), now.getMonth() - count + 1 + place, 1, 12)).slice(0, 7),
  );
}

export function monthlyTotals(deals: Iterable<MessageJson>, now = new Date()): DashboardMesJson[] {
  const empty = (nome: string) => ({ nome, qtde: 0, cents: 0 });
  const months = new Map(
    lastMonths(now).map((month) => [
      month,
      { aberto: empty("Em andamento"), ganho: empty("Ganhas"), perdido: empty("Perdidas") },
    ]),
  );
  for (const deal of deals) {
    const outcome = outcomeOf(deal.dealData?.outcome);
    const kind =
      outcome === "DEAL_OUTCOME_OPEN" ? "aberto" : outcome === "DEAL_OUTCOME_CONCLUDED" ? "ganho" : "perdido";
    const total = months.get(monthOf(kind === "aberto" ? deal.createdAt : (deal.resolvedAt ?? deal.updatedAt)))?.[kind];
    if (!total) continue;
    total.qtde++;
    total.cents += centsOf(deal);
  }
  const answer = ({ nome, qtde, cents }: ReturnType<typeof empty>): ResumoTotaisJson => ({
    nome,
    qtde,
    total: fromCents(cents),
  });
  return [...months].map(([anoMes, { aberto, ganho, perdido }]) => ({
    anoMes,
    aberto: answer(aberto),
    ganho: answer(ganho),
    perdido: answer(perdido),
  }));
}

const TOP = 10;

export function forecastOf(open: readonly MessageJson[]): ForecastResponseJson {
  const sum = (deals: readonly MessageJson[], cents: (deal: MessageJson) => number) =>
    fromCents(deals.reduce((total, deal) => total + cents(deal), 0));
  const byMonth = Map.groupBy(open, ({ dealData }) => monthOf(dealData?.closeForecast));
  return {
    totalPonderado: sum(open, weightedCents),
    totalBruto: sum(open, centsOf),
    qtdeDeals: open.length,
    // Deals without a date come last.
    porMes: [...byMonth]
      .toSorted(([a], [b]) => (a || "9").localeCompare(b || "9"))
      .map(([anoMes, deals]) => ({
        anoMes,
        total: sum(deals, centsOf),
        ponderado: sum(deals, weightedCents),
        qtde: deals.length,
      })),
    topDeals: open
      .toSorted((a, b) => weightedCents(b) - weightedCents(a))
      .slice(0, TOP)
      .map((deal) => ({
        id: deal.id,
        nome: dealName(deal.title),
        cliente: deal.dealData?.personName,
        valor: fromCents(centsOf(deal)),
        ponderado: fromCents(weightedCents(deal)),
        probabilidade: deal.dealData?.probability,
        etapa: deal.dealData?.stageName,
        previsao: deal.dealData?.closeForecast ? dayOf(deal.dealData.closeForecast) : "",
      })),
  };
}

/** Deals that need attention, the largest amounts first. A deal may appear for several reasons. */
export function alertsOf(
  open: readonly MessageJson[],
  pending: ReadonlyMap<string, readonly ActivityJson[]>,
  pipelines: readonly PipelineJson[],
  now = Date.now(),
): AlertItemJson[] {
  const stages = new Map(pipelines.map((pipeline) => [pipeline.id, pipeline.stages]));
  const alerts = open.flatMap((deal) => {
    const { closeForecast, pipelineId, personName, stageId } = deal.dealData ?? {};
    const common = {
      dealId: deal.id,
      dealName: dealName(deal.title),
      cliente: personName,
      valor: fromCents(centsOf(deal)),
    };
    const found: AlertItemJson[] = [];
    const add = (tipo: string, mensagem: string) => found.push({ ...common, tipo, mensagem });
    const todo = pending.get(deal.id!) ?? [];
    const late = todo.filter(({ dueAt }) => dueAt && Date.parse(dueAt) < now);
    if (late.length)
      add(
        "ATIVIDADE_ATRASADA",
        late.length === 1 ? `Atividade atrasada: ${late[0].title}` : `${late.length} atividades atrasadas`,
      );
    else if (!todo.length) add("SEM_ATIVIDADE", "Nenhum próximo passo marcado");
    const { level, label } = freshnessOf({ ...deal, stageId }, stages.get(pipelineId) ?? [], now);
    if (level !== "fresh") add("ESFRIANDO", `${label} sem movimentação`);
    if (closeForecast && dayOf(closeForecast) < dayOf(new Date(now)))
      add("PREVISAO_VENCIDA", `A previsão era ${dayOf(closeForecast).split("-").reverse().join("/")}`);
    return found;
  });
  return alerts.toSorted((a, b) => b.valor! - a.valor!);
}

const bands = [
  [0, 7],
  [8, 15],
  [16, 30],
  [31, 60],
  [61, 0],
] as const;

/** Open deals grouped by their age in days. */
export function agesOf(open: readonly MessageJson[], now = Date.now()): AgingBucketJson[] {
  return bands.map(([minDias, maxDias]) => {
    const deals = open.filter(({ createdAt }) => {
      const days = Math.max(0, Math.floor((now - Date.parse(createdAt ?? "")) / DAY)) || 0;
      return days >= minDias && (!maxDias || days <= maxDias);
    });
    const faixa = maxDias
      ? minDias
        ? `${minDias} a ${maxDias} dias`
        : `Até ${maxDias} dias`
      : `Mais de ${minDias - 1} dias`;
    return {
      faixa,
      qtde: deals.length,
      total: fromCents(deals.reduce((sum, deal) => sum + centsOf(deal), 0)),
      minDias,
      maxDias,
    };
  });
}
