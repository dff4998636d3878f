/** Calculates the readjustment of a contract's prices by its plan. */
import { ContractFactsSchema, type ContractRiseJson } from "#schema/pedido/contract_facts_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ItemLoteJson, ReadjustmentPlanJson } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, dayInMonth, type Day } from "../../../src/core/money/dueDates.ts";
import { round, type Cents } from "../../../src/core/money/money.ts";
import { cyclesFrom, type Cycle } from "../../../src/modules/contracts/shared/cyclesFrom.ts";
import { risen } from "../../../src/modules/contracts/shared/rising.ts";
import { effectiveReadjustment } from "../../../src/modules/contracts/shared/readjustment.ts";
import type { Context } from "../../core/context.ts";
import { withRise } from "./facts.ts";
import { indexNames, indexOver } from "./indexes.ts";
import { contractOf, type Contract } from "./shared/contract.ts";
import { firstIdOf } from "./shared/cycles.ts";

/** A calculated readjustment; later changes to plan or indexes do not affect it. */
export type Rise = Pick<
  ContractRiseJson,
  "percentual" | "valorFixo" | "itens" | "alvo" | "arredondamento" | "descricao"
> & {
  /** Calculated by the contract's own terms instead of the plan's. */
  proprio: boolean;
};

const percentText = (value: number) => `${value.toLocaleString("pt-BR", { maximumFractionDigits: 2 })}%`;

export function riseOf(context: Context, plan: ReadjustmentPlanJson, { contract }: PedidoJson): Rise {
  const { type, value, intervalMonths, adicional, teto, indice } = effectiveReadjustment(
    { ...plan, situacao: "SITUACAO_ATIVO" },
    contract?.readjustment,
  )!;
  const hasOwn = Boolean(contract?.readjustment?.type && contract.readjustment.type !== "TIPO_REAJUSTE_UNSPECIFIED");
  const limited = (percent: number) => Math.max(0, teto > 0 ? Math.min(teto, percent) : percent);
  const common = {
    proprio: hasOwn,
    itens: {},
    alvo: plan.itensAlvo,
    arredondamento: plan.arredondamento,
    valorFixo: 0,
    percentual: 0,
  };
  if (type === "TIPO_REAJUSTE_VALOR")
    return { ...common, valorFixo: value, descricao: `mais ${formataDinheiro(value)}` };
  if (type === "TIPO_REAJUSTE_INDICE") {
    const index = indexOver(context, indice, intervalMonths);
    const percentual = limited(round(index + adicional, 2));
    const name = indexNames[indice as keyof typeof indexNames];
    return {
      ...common,
      percentual,
      descricao: `${name} de ${intervalMonths} meses (${percentText(index)})${adicional ? ` + ${percentText(adicional)}` : ""}`,
    };
  }
  const percentual = limited(value);
  return { ...common, percentual, itens: hasOwn ? {} : ownRates(plan), descricao: percentText(percentual) };
}

const ownRates = ({ percentuaisItens = [], teto = 0 }: ReadjustmentPlanJson): Record<string, number> =>
  Object.fromEntries(
    percentuaisItens.map(({ itemId = "", percentual = 0 }) => [
      itemId,
      teto > 0 ? Math.min(teto, percentual) : percentual,
    ]),
  );

/** The readjustment as fixed in a batch. */
export const promisedRise = (
  plan: ReadjustmentPlanJson,
  { percentual = 0, valorFixo = 0, descricao = "", proprio = false }: ItemLoteJson,
): Rise => ({
  percentual,
  valorFixo,
  descricao,
  proprio,
  itens: proprio || plan.tipo !== "TIPO_REAJUSTE_PERCENTUAL" ? {} : ownRates(plan),
  alvo: plan.itensAlvo,
  arredondamento: plan.arredondamento,
});

/** Since when a service costs more because somebody has raised its price himself, beyond what plans had made of it. */
function raisedByHand(context: Context, order: PedidoJson): Day | undefined {
  const { lines = [], rises = [] } = context.records(ContractFactsSchema).find(firstIdOf(order)) ?? {};
  // Their shares in such an amount don't tell apart who has raised a line.
  if (rises.some(({ valorFixo }) => valorFixo)) return undefined;
  const raised = lines.findLast(({ id, service, typedIn = 0 }, place) => {
    const before = lines.slice(0, place).findLast((line) => line.id === id);
    if (!before?.service) return false;
    const between = rises.filter(({ cycle = 0 }) => cycle > (before.typedIn ?? 0) && cycle <= typedIn);
    const held = between.reduce((line, rise) => risen(line, rise, 0), before.service);
    return Number(service?.valorUnitario) > Number(held.valorUnitario);
  });
  return raised && (raised.from || contractOf(context, order).cycles[raised.cycle ?? 0]?.start);
}

/** The day on which the contract's current interval ends. Whatever ended before its first cycle here was settled elsewhere. */
export function riseDay(context: Context, plan: ReadjustmentPlanJson, order: PedidoJson): Day {
  const { contract = {}, createdAt } = order;
  const months = contract.readjustment?.intervalMonths || plan.intervaloMeses || 12;
  const start = dayOf(contract.startDate ?? createdAt!);
  const begun = context.records(ContractFactsSchema).find(firstIdOf(order))?.start ?? start;
  const applied = contract.readjustmentApplied?.date;
  // Who enters a contract ahead of its first cycle types the price that holds from then on.
  const entered = context.records(PedidoSchema).find(firstIdOf(order))?.createdAt ?? createdAt!;
  const isAhead = dayOf(entered) < begun;
  const settled = applied ? dayOf(applied) : begun > start && !isAhead ? addDays(begun, -1) : begun;
  const byHand = raisedByHand(context, order);
  // Who raises a price himself does so when its year ends, or some weeks before.
  const isDone = (day: Day) => Boolean(byHand && byHand >= addMonths(day, -Math.floor(months / 4)));
  if (plan.baseContagem === "BASE_CONTAGEM_ULTIMO_REAJUSTE" && applied) {
    const day = addMonths(settled, months);
    return isDone(day) ? addMonths(byHand!, months) : day;
  }
  if (plan.baseContagem === "BASE_CONTAGEM_DATA_FIXA") {
    // With a fixed month: the first such day after the last readjustment for which the interval has passed too.
    const earliest = applied ? addMonths(settled, months - 1) : settled;
    for (let year = Number(earliest.slice(0, 4)); ; year++) {
      const day = dayInMonth(`${year}-${String(plan.mesFixo || 1).padStart(2, "0")}-01`, plan.diaFixo || 1);
      if (day > earliest && !isDone(day)) return day;
    }
  }
  // Whoever picks a contract by hand knows when its price rose last.
  if (plan.abrangencia === "ABRANGENCIA_MANUAL" && !applied) return addMonths(start, months);
  // Otherwise the first anniversary of the contract after the last readjustment; one that was applied late moves none.
  let count = 1;
  const anniversary = () => addMonths(start, count * months);
  while (anniversary() <= settled || isDone(anniversary())) count++;
  return anniversary();
}

/** Days before a readjustment at which it is prepared, since cycles are made in advance; more if the plan needs an approval. */
const [USUAL_LEAD, TO_APPROVE] = [31, 15];

/** Whether a readjustment is due soon enough to be prepared. */
export function isNear(plan: ReadjustmentPlanJson, { contract }: PedidoJson, day: Day): boolean {
  const notice = (contract?.readjustment?.noticeDays || plan.diasAviso || 0) + (plan.aprovacao ? TO_APPROVE : 1);
  return addDays(day, -Math.max(USUAL_LEAD, notice)) <= today();
}

/** The contract with its first cycle after the interval, from which it costs more. */
export function changeIn(context: Context, plan: ReadjustmentPlanJson, order: PedidoJson): Contract & { cycle: Cycle } {
  const ended = riseDay(context, plan, order);
  const contract = contractOf(context, order, ended > today() ? ended : today());
  const cycle = contract.cycles.find(({ state, start }) => state === "coming" && start >= ended)!;
  return { ...contract, cycle };
}

/** The price of a full period in that cycle after the readjustment. */
export const risenTotal = ({ facts, orders, cycle }: Contract & { cycle: Cycle }, rise: Rise): Cents =>
  cyclesFrom(withRise(facts, { ...rise, cycle: cycle.number, batchId: "" }), orders, cycle.start)[cycle.number]!.full;
