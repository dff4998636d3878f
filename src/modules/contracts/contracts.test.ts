/*
 * Checks the texts that tell a contract's state: the cycle summary, the payment badge, recurrence
 * dates and labels, and who is left out of a readjustment. The cycle helper builds an order with
 * usual dates, and told flattens its summary into plain strings to compare. All day counts rest on
 * the frozen clock, so changing that date changes most expected texts.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { startOf } from "@/core/money/days";
import { cycleSummary } from "./cyclePanel";
import { contractPaymentBadge, nextRecurrenceDate, recurrenceLabel } from "./shared/contractRules";
import { isLeftOut } from "./shared/readjustment";
import { rhythmText } from "@/modules/orders/shared/recurrence";

// Months count from 0 here, so this is 12 May 2026, two days after the usual due date of 10 May.
beforeAll(() => void vi.useFakeTimers({ now: new Date(2026, 4, 12, 9) }));
afterAll(() => void vi.useRealTimers());

/**
 * Contract fields must come in the second argument: a contract inside the first one would be
 * overwritten by the object built below.
 */
const cycle = (more: PedidoJson = {}, contract: PedidoJson["contract"] = {}): PedidoJson => ({
  id: "c",
  situacao: "PENDENTE",
  valorTotal: 300,
  ...more,
  contract: {
    previousDueDate: startOf("2026-05-10"),
    recurrenceDueDate: startOf("2026-06-10"),
    dueDate: startOf("2026-05-10"),
    ...contract,
  },
});
/**
 * Currency formatting may put a no-break space after R$; \s matches it too, so the expected texts
 * can use ordinary spaces.
 */
const plain = (text = "") => text.replace(/\s/g, " ");
const told = (order: PedidoJson, usual = false) => {
  // The assertion holds only for orders that have a summary; a cancelled one gives undefined and
  // is tested without this helper.
  const { badge, linhas } = cycleSummary(order, usual)!;
  return [
    badge,
    ...linhas.map(({ rotulo, valor, detalhe }) => plain([rotulo, valor, detalhe].filter(Boolean).join(" "))),
  ];
};

it("tells what a late cycle comes to, and that it may grow", () => {
  expect(told(cycle())).toEqual([
    "ATRASADO",
    "Período 10/05 → 09/06",
    "Venceu em 10/05/2026 2 dias em atraso",
    "Valor R$ 300,00",
  ]);
  // Either the company's usual charges or a penalty on the contract itself is enough to add the
  // warning.
  for (const late of [told(cycle(), true), told(cycle({}, { multaPercentual: 2 }))])
    expect(late.at(-1)).toBe("Valor R$ 300,00 mais juros e multa no pagamento pelo link");
});

it("tells of a paid cycle how long it still covers", () => {
  // Coverage ends on 9 June, the day before the next due date, which is 28 days after 12 May.
  const paid = cycle({ situacao: "FECHADO", dataHoraFechamento: new Date(2026, 4, 8, 10).toISOString() });
  expect(told(paid)).toEqual([
    "PAGO",
    "Período 10/05 → 09/06",
    "Pago em 08/05/2026 2 dias antes do vencimento",
    "Valor R$ 300,00",
    "Restam 28 dias de cobertura",
  ]);
  expect(contractPaymentBadge(paid)).toMatchObject({ label: "Pago 2 dias antes", type: "success" });
});

it("a month on boleto is paid once the boleto is", () => {
  // A closed order is not yet a paid one: while an amount is still to be received, its own date of
  // 15 May replaces the due date of 10 May.
  const billed = cycle({ situacao: "FECHADO" }, { aReceber: 300, aReceberAte: startOf("2026-05-15") });
  expect(told(billed)).toEqual([
    "EM ABERTO",
    "Período 10/05 → 09/06",
    "Vence em 15/05/2026 em 3 dias",
    "Valor R$ 300,00",
  ]);
  expect(contractPaymentBadge(billed)).toMatchObject({ label: "Pagar até 15/05" });
  expect(contractPaymentBadge(cycle({ situacao: "FECHADO" }, { recebidoEm: startOf("2026-05-11") }))).toMatchObject({
    label: "Pago 1 dia depois",
  });
});

it("says nothing of a cancelled cycle", () => {
  expect([
    cycleSummary(cycle({ situacao: "CANCELADO" })),
    contractPaymentBadge(cycle({ situacao: "CANCELADO" })),
  ]).toEqual([undefined, undefined]);
});

it.each([
  ["2026-05-12", "Pagar hoje", "warning"],
  ["2026-05-13", "Pagar até 13/05", "info"],
  ["2026-05-11", "Pagamento atrasado há 1 dia", "danger"],
])("due on %s: %s", (day, label, type) =>
  expect(contractPaymentBadge(cycle({}, { dueDate: startOf(day) }))).toMatchObject({ label, type }),
);

// 2028 is a leap year, so a month after 31 January is 29 February. A count of 0 is taken as 1: the
// yearly case moves on one year.
it("ends a month that lacks the day with its last one", () => {
  const next = (type: string, count?: number) =>
    new Date(nextRecurrenceDate(new Date(2028, 0, 31, 15), type, count)).toLocaleDateString("pt-BR");
  expect([next("MONTHLY"), next("WEEKLY", 2), next("YEARLY", 0), next("DAILY", 3)]).toEqual([
    "29/02/2028",
    "14/02/2028",
    "31/01/2029",
    "03/02/2028",
  ]);
});

// The type may come as an enum number, as the full enum name or as its short form, and all must
// give the same kind of label.
it("names rhythms", () => {
  expect([
    recurrenceLabel(3),
    recurrenceLabel("RECURRENCE_TYPE_YEARLY", 1),
    recurrenceLabel("MONTHLY", 3),
    recurrenceLabel(undefined),
  ]).toEqual(["Mensal", "Anual", "A cada 3 meses", ""]);
  expect([rhythmText({}), rhythmText({ recurrenceType: "WEEKLY", recurrenceIncrement: 2 })]).toEqual([
    "a cada mês",
    "a cada 2 semanas",
  ]);
});

// With ABRANGENCIA_TODOS a contract is out only if listed in excluidos; with ABRANGENCIA_MANUAL it
// is out unless listed in contratos. Both contracts share a person, so the number has to tell them
// apart.
it("a plan with contracts of its own passes by one that only names the plan", () => {
  const [ours, other] = [
    { personId: "rita", number: "1" },
    { personId: "rita", number: "2" },
  ];
  expect([
    isLeftOut({ abrangencia: "ABRANGENCIA_TODOS" }, ours),
    isLeftOut({ abrangencia: "ABRANGENCIA_TODOS", excluidos: [ours] }, ours),
    isLeftOut({ abrangencia: "ABRANGENCIA_MANUAL", contratos: [other] }, ours),
    isLeftOut({ abrangencia: "ABRANGENCIA_MANUAL", contratos: [other, ours] }, ours),
  ]).toEqual([false, true, true, false]);
});
