/*
 * Turns the monthly totals of deals into the figures for one chosen month. The win rate is worked
 * out for that month and for the entry before it in the list, and the difference is the change.
 */
import type { DashboardMesJson, ResumoTotaisJson } from "#schema/crm_deal/crm_deal_pb.js";

interface KeyFigures {
  abertoValor: number;
  abertoQtde: number;
  ganhoValor: number;
  ganhoQtde: number;
  perdidoValor: number;
  perdidoQtde: number;
  totalMes: number;
  /** Won of all that were closed, in percent. */
  taxaConversao: number;
  /** In percentage points against the month before. */
  taxaVariacao: number;
}

/**
 * The figure may come as a number or as text; a missing part counts as 0.
 */
const countOf = (part?: ResumoTotaisJson) => Number(part?.qtde ?? 0);
const sumOf = (part?: ResumoTotaisJson) => Number(part?.total ?? 0);

function winRate({ ganho, perdido }: DashboardMesJson): number {
  const closed = countOf(ganho) + countOf(perdido);
  // A month in which nothing was closed has a rate of 0 instead of a division by zero.
  return closed ? (countOf(ganho) / closed) * 100 : 0;
}

/** Nothing while no month is chosen, or one that is not there. */
export function keyFigures(months: readonly DashboardMesJson[], chosen: string): KeyFigures | undefined {
  // An empty choice matches no month. Without a match the place is -1, where the array holds
  // nothing.
  const place = months.findIndex(({ anoMes }) => Boolean(chosen) && anoMes === chosen);
  const month = months[place];
  if (!month) return undefined;
  const { aberto, ganho, perdido } = month;
  const taxaConversao = winRate(month);
  // The neighbour in the list is taken as the month before, so `months` must be in order of time.
  // The first one has none.
  const before = place > 0 ? winRate(months[place - 1]!) : 0;
  return {
    abertoValor: sumOf(aberto),
    abertoQtde: countOf(aberto),
    ganhoValor: sumOf(ganho),
    ganhoQtde: countOf(ganho),
    perdidoValor: sumOf(perdido),
    perdidoQtde: countOf(perdido),
    totalMes: sumOf(aberto) + sumOf(ganho) + sumOf(perdido),
    taxaConversao,
    taxaVariacao: before > 0 ? taxaConversao - before : 0,
  };
}
