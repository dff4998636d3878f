/** What a plan makes of a contract's prices. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type {
  ArredondamentoJson,
  ItemLoteJson,
  ReadjustmentPlanJson,
} from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, dayInMonth, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, percentOf, round, share, toCents, type Cents } from "../../../src/core/money/money.ts";
import { effectiveReadjustment } from "../../../src/modules/contracts/shared/readjustment.ts";
import { nextCycleDay } from "../../../src/modules/orders/shared/recurrence.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { indexNames, indexOver } from "./indexes.ts";
import { comingPeriod } from "./shared/renewal.ts";

/** Once worked out, it stays what was approved, whatever becomes of plan and indexes. */
export interface Rise {
  percentual: number;
  /** In place of a percentage, an amount for the whole contract. */
  valorFixo: number;
  descricao: string;
  /** Of single items; a contract with terms of its own has none. */
  itens: Record<string, number>;
  proprio: boolean;
  alvo: ReadjustmentPlanJson["itensAlvo"];
  arredondamento: ArredondamentoJson | undefined;
}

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

/** What a batch has promised. */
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

function rounded(cents: Cents, way: ArredondamentoJson | undefined): Cents {
  if (way === "ARREDONDAMENTO_REAL_ACIMA") return Math.ceil(cents / 100) * 100;
  if (way === "ARREDONDAMENTO_FINAL_90") return Math.ceil((cents - 90) / 100) * 100 + 90;
  return cents;
}

type Line = PedidoProdutoJson | PedidoServicoJson;

/** The document with the prices that rise; what costs nothing goes on doing so. */
export function raised(order: PedidoJson, rise: Rise): PedidoJson {
  const isTarget = (kind: "PRODUTOS" | "SERVICOS", line: Line) =>
    Number(line.valorUnitario) > 0 &&
    !("comodato" in line && line.comodato) &&
    (!rise.alvo ||
      rise.alvo === "ITENS_ALVO_UNSPECIFIED" ||
      rise.alvo === "ITENS_ALVO_TODOS" ||
      rise.alvo === `ITENS_ALVO_${kind}`);
  const products = (order.produtos ?? []).filter((line) => isTarget("PRODUTOS", line));
  const services = (order.servicos ?? []).filter((line) => isTarget("SERVICOS", line));
  const targets: Line[] = [...products, ...services];
  const worth = targets.map((line) =>
    fromCents(Math.round(toCents(line.valorUnitario) * Number(line.quantidade ?? 1))),
  );
  const parts = rise.valorFixo && targets.length ? share(toCents(rise.valorFixo), worth) : [];
  const prices = new Map(
    targets.map((line, index) => {
      const cents = toCents(line.valorUnitario);
      const item = ("produtoId" in line && line.produtoId) || ("servicoId" in line && line.servicoId) || "";
      const more = rise.valorFixo
        ? Math.round(parts[index]! / Number(line.quantidade || 1))
        : percentOf(cents, rise.itens[item] ?? rise.percentual);
      return [
        line,
        more > 0 ? fromCents(Math.max(cents, rounded(cents + more, rise.arredondamento))) : line.valorUnitario,
      ];
    }),
  );
  const price = <L extends Line>(line: L): L =>
    prices.has(line) ? { ...line, valorUnitario: prices.get(line) } : line;
  return { ...order, produtos: order.produtos?.map(price), servicos: order.servicos?.map(price) };
}

/** What a full period comes to. */
export const fullValue = (order: PedidoJson): Cents =>
  toCents(settleOrder({ ...order, contract: { ...order.contract, proporcional: 0 } }).valorTotal);

/** The day on which the contract's running interval ended, or ends. */
export function riseDay(plan: ReadjustmentPlanJson, { contract = {}, createdAt }: PedidoJson): Day {
  const months = contract.readjustment?.intervalMonths || plan.intervaloMeses || 12;
  const start = dayOf(contract.startDate ?? createdAt!);
  const last = contract.readjustmentApplied?.date ? dayOf(contract.readjustmentApplied.date) : start;
  if (plan.baseContagem === "BASE_CONTAGEM_ULTIMO_REAJUSTE") return addMonths(last, months);
  if (plan.baseContagem === "BASE_CONTAGEM_DATA_FIXA") {
    // The first such day after the last readjustment from which its interval has passed as well.
    const earliest = contract.readjustmentApplied?.date ? addMonths(last, months - 1) : start;
    for (let year = Number(earliest.slice(0, 4)); ; year++) {
      const day = dayInMonth(`${year}-${String(plan.mesFixo || 1).padStart(2, "0")}-01`, plan.diaFixo || 1);
      if (day > earliest) return day;
    }
  }
  // Anniversaries of the contract: the first one after the last readjustment. One that was applied late moves none of them.
  let count = 1;
  while (addMonths(start, count * months) <= last) count++;
  return addMonths(start, count * months);
}

/** The day from which the contract costs more: with the first cycle that begins once its interval has ended. */
export function changeDay(plan: ReadjustmentPlanJson, order: PedidoJson): Day {
  const { contract = {} } = order;
  const ended = riseDay(plan, order);
  let begin = contract.recurrenceDueDate ? comingPeriod(contract).begin : today();
  while (begin < ended) begin = nextCycleDay(contract, begin);
  return begin;
}

/** Cycles are made before they begin. By then their new prices have to be there, approved where the plan asks for it. */
const [USUAL_LEAD, TO_APPROVE] = [31, 15];

/** Whether the contract's next readjustment is near enough to be decided. */
export function isDue(plan: ReadjustmentPlanJson, order: PedidoJson): boolean {
  const own = order.contract?.readjustment?.noticeDays;
  const notice = (own || plan.diasAviso || 0) + (plan.aprovacao ? TO_APPROVE : 1);
  return addDays(changeDay(plan, order), -Math.max(USUAL_LEAD, notice)) <= today();
}
