/*
 * Checks the end, the remaining days and the label of a warranty against a fixed moment, then
 * which item speaks for a whole document, and that returned goods drop out.
 */
import { expect, it } from "vitest";
import { coveredItems, orderWarranty, warrantySummary } from "./warranty";

/**
 * Months count from 0, so this is 10 March. The late hour shows that calendar days are counted,
 * not spans of 24 hours.
 */
const now = new Date(2026, 2, 10, 22, 30);
const day = (date: number, hour = 9) => new Date(2026, 2, date, hour).toISOString();

// Each row holds a name, the document, the item and the expected source, days, end and label;
// undefined means that nothing is shown. Closed on 1 March with 30 days gives 31 March, 21 days
// after `now`.
it.each([
  ["nothing to tell", {}, {}, undefined],
  ["no document", null, { diasGarantia: 5 }, undefined],
  [
    "counted from the closing",
    { dataHoraFechamento: day(1) },
    { diasGarantia: 30 },
    ["item", 30, "31/03/2026", "Em garantia — faltam 21 dias"],
  ],
  [
    "one day left",
    { dataHoraFechamento: day(1) },
    { diasGarantia: 10 },
    ["item", 10, "11/03/2026", "Em garantia — faltam 1 dia"],
  ],
  [
    "its last day",
    { dataHoraFechamento: day(1, 23) },
    { diasGarantia: 9 },
    ["item", 9, "10/03/2026", "Em garantia — faltam 0 dias"],
  ],
  ["one day past", { dataHoraFechamento: day(1) }, { diasGarantia: 8 }, ["item", 8, "09/03/2026", "Expirada há 1 dia"]],
  [
    "paid first, and fetched later",
    { dataHoraFechamento: day(1), dataHoraEntrega: day(9) },
    { diasGarantia: 8 },
    ["item", 8, "17/03/2026", "Em garantia — faltam 7 dias"],
  ],
  [
    "fetched first, and paid later",
    { dataHoraFechamento: day(9), dataHoraEntrega: day(1) },
    { diasGarantia: 8 },
    ["item", 8, "17/03/2026", "Em garantia — faltam 7 dias"],
  ],
  ["not closed yet", {}, { diasGarantia: 30 }, ["item", 30, "", "30 dias a partir do fechamento"]],
  [
    "a fixed end without days",
    {},
    { dataFimGarantia: day(13) },
    ["item", 0, "13/03/2026", "Em garantia — faltam 3 dias"],
  ],
  [
    "the document's own comes first",
    { diasGarantia: 90, dataHoraFechamento: day(1) },
    { diasGarantia: 5 },
    ["pedido", 90, "30/05/2026", "Em garantia — faltam 81 dias"],
  ],
  ["the document's own hides the item's while it is open", { diasGarantia: 90 }, { diasGarantia: 5 }, undefined],
] as const)("%s", (_, order, item, expected) => {
  const { show, source, diasGarantia, dataFim, statusLabel } = warrantySummary(order, item, now);
  expect(show && [source, diasGarantia, dataFim, statusLabel]).toEqual(expected ?? false);
});

it("a list tells of the warranty that ends last", () => {
  const order = {
    dataHoraFechamento: day(1),
    produtos: [{ diasGarantia: 5 }, { diasGarantia: 40 }],
    servicos: [{ diasGarantia: 20 }],
  };
  // 1 March plus 40 days. The service ends on 21/03/2026, which would win if the texts were
  // compared as they stand, so this also covers sorting by year, month and day.
  expect(orderWarranty(order, now).dataFim).toBe("10/04/2026");
});

it("goods that came back are under no warranty", () => {
  const produtos = [
    { id: "lens", valorTotal: 100, descontoRateado: 10, diasGarantia: 365 },
    { id: "frame", valorTotal: 50, diasGarantia: 30 },
  ];
  const order = {
    situacao: "FECHADO",
    dataHoraFechamento: "2026-03-01T12:00:00Z",
    produtos,
    valorDevolvido: { lens: 90, frame: 25 },
  };
  // The lens cost 100 - 10 = 90 and all 90 came back, so it is gone. Of the frame's 50, 25 came
  // back: it stays, with 2500 cents.
  expect(coveredItems(order).map(({ cents }) => cents)).toEqual([25_00]);
  // Were the lens still counted, its 365 days would win.
  expect(orderWarranty(order, new Date("2026-03-02T12:00:00Z")).diasGarantia).toBe(30);
});
