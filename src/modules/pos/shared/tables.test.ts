import { expect, it } from "vitest";
import { cellsOf, perPerson, readStatus, sectorOf, timeOpen, toShare } from "./tables";

const consumo = {
  sectors: [
    { name: "Salão", code: "salao", startNumber: 1, endNumber: 30, active: true },
    { name: "Varanda", code: "VARANDA", startNumber: 50, endNumber: 80, active: true },
    { name: "Fechado", startNumber: 31, endNumber: 40 },
  ],
};

it.each([
  [undefined, "FREE"],
  [5, "CLOSING"],
  ["CONSUMPTION_STATUS_OCCUPIED", "OCCUPIED"],
  ["Reservada", "RESERVED"],
  ["SITUCAO_PEDIDO_PENDENTE", "FREE"],
  ["x", "FREE"],
])("reads %s as %s", (status, expected) => expect(readStatus(status)).toBe(expected));

it("finds the sector of a number, and draws the sector's own numbers", () => {
  expect([12, 55, 35].map((number) => sectorOf(number, consumo).code)).toEqual(["SALAO", "VARANDA", "PRINCIPAL"]);
  const varanda = { code: "VARANDA", name: "Varanda", start: 50, end: 80 };
  const cells = cellsOf(varanda, "table", [
    { id: "a", numero: 7, number: 55, situacao: "PENDENTE", valorTotal: 86 },
    { id: "b", consumption_control: { number: "56", sector: "varanda", status: 5, display_name: "Janela" } },
    { id: "c", number: 57, sector: "SALAO" },
    { id: "d", number: 99 },
    { id: "e", number: 90, sector: "VARANDA" },
  ]);
  expect([cells.length, cells[0]!.number]).toEqual([32, 50]);
  expect(
    cells
      .filter(({ status }) => status !== "FREE")
      .map(({ number, status, display_name }) => [number, status, display_name]),
  ).toEqual([
    [55, "OCCUPIED", "Mesa 55"],
    [56, "CLOSING", "Janela"],
    [90, "OCCUPIED", "Mesa 90"],
  ]);
});

it("tells how long a table is open", () => {
  const now = Date.parse("2026-05-01T12:00:00Z");
  expect([
    timeOpen("2026-05-01T10:55:00Z", now),
    timeOpen({ seconds: now / 1000 - 720 }, now),
    timeOpen("45 min"),
    timeOpen(null),
    timeOpen("ontem"),
  ]).toEqual(["1h 5m", "12min", "45 min", "--", "ontem"]);
});

it("splits the bill among those who have not paid yet", () => {
  const bill = { situacao: "PENDENTE", valorTotal: 700 };
  const paid = { ...bill, pagamentos: [{ situacao: "EFETIVADO", valorPago: 150 }] };
  const closed = { situacao: "FECHADO", valorTotal: 700, pagamentos: [{ situacao: "EFETIVADO", valorPago: 700 }] };
  expect([perPerson(94.6, 2), perPerson(100, 3)]).toEqual([47.3, 33.34]);
  expect([perPerson(toShare(bill), 14), perPerson(toShare(paid), 11), toShare(closed)]).toEqual([50, 50, 700]);
});
