/*
 * Turns the contract dashboard answer into a complete object and then into the texts of its
 * indicator cards. The answer may lack fields, so filledDashboard lays it over the zeros of
 * emptyDashboard and sums the open cycles into one receivable figure. dashboardCards expects that
 * filled object, because it formats arpu, ltv and churnRate with no fallback of its own. The
 * functions hold no state, and filledDashboard builds new objects instead of changing the shared
 * empty one.
 */
import type { ContractDashboardResponseJson } from "#schema/pedido/contract_dashboard_pb.js";
import { formataDinheiro } from "@/core/format/numbers";

export const emptyDashboard = {
  kpis: { arpu: 0, ltv: 0, churnRate: 0, punctuality: { paid: 0, onTime: 0 }, newSales: { value: 0, count: 0 } },
  mrrMovement: { before: 0, gained: 0, expansion: 0, contraction: 0, lost: 0, after: 0 },
  mrrTrend: [],
  planDistribution: [],
  contractStatus: [],
  actions: [],
  /** What customers still owe, derived from the open cycles. */
  receivable: { total: 0, overdue: 0, groups: [] as NonNullable<ContractDashboardResponseJson["openCycles"]> },
} satisfies ContractDashboardResponseJson & Record<string, unknown>;
/**
 * Leaves out openCycles because filledDashboard moves them into receivable.groups; readers of the
 * filled dashboard find the list there.
 */
export type ContractDashboard = Omit<ContractDashboardResponseJson, "openCycles"> & {
  kpis: Required<NonNullable<ContractDashboardResponseJson["kpis"]>>;
  receivable: (typeof emptyDashboard)["receivable"];
};

/** The answer over an empty dashboard: what it lacks reads as zero or nothing. */
export function filledDashboard({ openCycles = [], ...answer }: ContractDashboardResponseJson): ContractDashboard {
  // Spreads are shallow, so each nested group needs its own merge. With only { paid: 3 } in
  // punctuality, a plain spread would drop onTime, while here it stays 0.
  const { kpis, mrrMovement } = emptyDashboard;
  return {
    ...emptyDashboard,
    ...answer,
    kpis: {
      ...kpis,
      ...answer.kpis,
      newSales: { ...kpis.newSales, ...answer.kpis?.newSales },
      punctuality: { ...kpis.punctuality, ...answer.kpis?.punctuality },
    },
    mrrMovement: { ...mrrMovement, ...answer.mrrMovement },
    mrrTrend: answer.mrrTrend ?? [],
    planDistribution: answer.planDistribution ?? [],
    contractStatus: answer.contractStatus ?? [],
    actions: answer.actions ?? [],
    receivable: {
      groups: openCycles,
      total: openCycles.reduce((sum, { value = 0 }) => sum + value, 0),
      overdue: openCycles.find(({ key }) => key === "overdue")?.value ?? 0,
    },
  };
}

/**
 * At most one decimal, with the Brazilian comma: 12.345 becomes "12,3%" and 5 stays "5%".
 */
const percent = (value: number) => `${value.toLocaleString("pt-BR", { maximumFractionDigits: 1 })}%`;

export function dashboardCards({ kpis }: ContractDashboard) {
  const { arpu, ltv, churnRate } = kpis;
  const { paid = 0, onTime = 0 } = kpis.punctuality;
  const { value, count = 0 } = kpis.newSales;
  // Average lifetime in months: an ltv of 1200 over an arpu of 100 gives 12. An arpu of 0 would
  // divide by zero, so it gives 0, and the LTV card then shows its text for no losses.
  const months = arpu ? Math.round(ltv / arpu) : 0;
  // Share paid on time: 44 of 50 gives 88 and turns the card to a warning, while 45 of 50 gives
  // exactly 90 and does not. Without payments the rate is 0, but the card tests paid first and so
  // shows no warning.
  const rate = paid ? (onTime / paid) * 100 : 0;
  return [
    {
      title: "Ticket (ARPU)",
      value: formataDinheiro(arpu),
      subtitle: "por cliente/mês",
      icon: "ri-user-heart-line",
      hint: "Receita mensal média por cliente: MRR dividido pelo número de clientes ativos.",
    },
    {
      title: "LTV",
      value: formataDinheiro(ltv),
      subtitle: months ? `cerca de ${months} meses de vida média` : "sem perdas para estimar",
      icon: "ri-infinity-line",
      hint: "Valor do tempo de vida do cliente: ticket médio vezes os meses de permanência. A permanência vem do histórico da carteira inteira e não depende do período selecionado. Não é um valor mensal.",
    },
    {
      title: "Churn",
      value: percent(churnRate),
      subtitle: "no período selecionado",
      type: churnRate > 5 ? ("danger" as const) : ("success" as const),
      icon: "ri-user-unfollow-line",
      hint: "Perda de clientes no período: quem cancelou ou teve o contrato inativado por passar do prazo sem renovar e não tem mais nenhum contrato ativo, dividido por (clientes ativos + perdidos).",
    },
    {
      title: "Pontualidade",
      value: paid ? percent(rate) : "Sem pagamentos",
      subtitle: paid ? `${onTime} de ${paid} em dia` : "sem pagamentos no período",
      icon: "ri-time-line",
      ...(paid && rate < 90 && { type: "warning" as const }),
      hint: "Dos ciclos pagos no período, a parte paga até o prazo de pagamento: o fim do ciclo anterior (na primeira parcela, o próprio vencimento). Contratos de bonificação ficam de fora.",
    },
    {
      title: "Novas vendas",
      value: formataDinheiro(value),
      subtitle: `${count} contrato(s) no período`,
      icon: "ri-sparkling-line",
      hint: "Contratos novos fechados no período: só o primeiro ciclo de cada contrato conta, renovações nunca entram.",
    },
  ];
}
