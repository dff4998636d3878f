import { expect, it } from "vitest";
import type { BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import { planCalendar, planCell, planSummary } from "./planText";

const plan: BillingPlanJson = {
  canais: ["CANAL_EMAIL", "CANAL_WHATSAPP"],
  diasDeEnvio: [5, -3, 0],
  hora: 9,
  pularFimDeSemana: true,
  pularFeriados: true,
};

it("tells a plan in plain words", () => {
  expect(planSummary(plan)).toBe(
    "Cobra contratos pendentes de todos os clientes por e-mail e WhatsApp, menos os suspensos. Saem 3 cobranças: 3 dias antes do vencimento, no dia do vencimento e 5 dias depois do vencimento, enquanto o documento não for pago. O envio automático para 60 dias após o vencimento. Sai às 09h; o que cairia no fim de semana e em feriado nacional sai no próximo dia útil.",
  );
});

it("tells fixed days of the month", () => {
  const text = planSummary({
    tipoDocumento: "contareceber",
    agenda: "AGENDA_DIA_DO_MES",
    diasDoMes: [31, 5],
    pessoaId: "p",
    pessoaNome: "Rita",
  });
  expect(text).toContain(
    "Cobra contas a receber pendentes do cliente Rita por e-mail, menos as parcelas de cartão e de cheque. No dia 5 e no último dia de cada mês, cada cliente recebe uma cobrança só",
  );
});

it("marks the due date in the calendar", () => {
  expect(planCalendar(plan)?.itens.map(({ titulo, quando }) => quando ?? titulo)).toEqual([
    "3 dias antes do vencimento",
    "Vencimento",
    "no dia do vencimento",
    "5 dias depois do vencimento",
  ]);
});

it("shortens it for the list", () => {
  expect(
    ["agenda", "canais", "criterio", "name"].map((field) => planCell(field, { ...plan, diasDeEnvio: [-3, 0, 5] })),
  ).toEqual(["3 antes, no dia, 5 depois", "E-mail + WhatsApp", "Todos", undefined]);
});
