/*
 * Checks the order of columns and rows for colour and size pairs, and the grid of a product with
 * one attribute.
 */
import { expect, it } from "vitest";
import { variationGrid } from "./variationGrid";

it("puts sizes across and colours down, with gaps where a combination is not made", () => {
  const entries = [
    ["Preto", "P"],
    ["Preto", "G"],
    ["Azul", "M"],
    ["Azul", "G"],
  ].map(([Cor, Tamanho]) => ({ id: `${Cor} ${Tamanho}`, attributes: { Cor, Tamanho } }));
  // M comes after G is known, yet stands before it, because Azul lists M ahead of G.
  const { columns, rows } = variationGrid(entries);
  expect([columns, rows.map(({ name, cells }) => [name, ...cells.map((cell) => cell?.id)])]).toEqual([
    ["P", "M", "G"],
    [
      ["Preto", "Preto P", undefined, "Preto G"],
      ["Azul", undefined, "Azul M", "Azul G"],
    ],
  ]);
  expect(variationGrid([{ id: "u", attributes: { Tamanho: "U" } }])).toMatchObject({
    columns: ["U"],
    rows: [{ name: "", cells: [{ id: "u" }] }],
  });
});
