/*
 * Checks how rows of a return switch between the note's unit and the stock's, and how quantity,
 * price and the amount to give back follow.
 */
import { expect, it } from "vitest";
import { restaNaUnidade, returnRow, trocaUnidade } from "./returnRows";

it("counts in the stock's unit, and cuts what would be too much", () => {
  // 10 boxes of 12 are 120 pieces, and 120 a box is 10 a piece. The typed 10 stays 10 in either
  // unit.
  const row = returnRow({ quantidade: 10, un: "CX", valorUnitario: 120, conversaoUn: "UN", conversaoFator: 12 });
  trocaUnidade(row, "UN");
  expect(row).toMatchObject({ quantidade: 120, valorUnitario: 10, quantidadeDevolver: 10 });
  trocaUnidade(row, "CX");
  expect(row).toMatchObject({ quantidade: 10, valorUnitario: 120, quantidadeDevolver: 10 });
  // Only 7 boxes are left, so 7 × 12 = 84 pieces.
  const rest = returnRow({ quantidade: 10, un: "CX", conversaoUn: "UN", conversaoFator: 12 }, 7);
  expect(rest.quantidadeDevolver).toBe(7);
  trocaUnidade(rest, "UN");
  expect(restaNaUnidade(rest)).toBe(84);
  // With a factor of 0.5 there are just 5, so the 10 is cut.
  const halves = returnRow({ quantidade: 10, un: "CX", conversaoUn: "PAR", conversaoFator: 0.5 });
  trocaUnidade(halves, "PAR");
  expect(halves.quantidadeDevolver).toBe(5);
});

it("gives steel that was bought by weight back in whole bars", () => {
  // 480 × 0.1042 is 50.016, yet whole bars are expected.
  const steel = returnRow({ quantidade: 480, un: "KG", valorUnitario: 9.3, conversaoUn: "BR", conversaoFator: 0.1042 });
  trocaUnidade(steel, "BR");
  expect([steel.quantidade, restaNaUnidade(steel), steel.quantidadeDevolver]).toEqual([50, 50, 50]);
});

it("counts what is left of an opened box in pieces", () => {
  const boxes = { quantidade: 13, un: "CX", valorUnitario: 24, conversaoUn: "UN", conversaoFator: 12 };
  // 12.4167 × 12 is 149.0004, so the row opens with 149 pieces; 12 full boxes stay boxes.
  const opened = returnRow(boxes, 12.4167);
  expect(opened).toMatchObject({ un: "UN", quantidadeDevolver: 149, quantidade: 156, valorUnitario: 2 });
  expect(restaNaUnidade(opened)).toBe(149);
  expect(returnRow(boxes, 12)).toMatchObject({ un: "CX", quantidadeDevolver: 12 });
});
