import { expect, it } from "vitest";
import { variationGrid } from "./variationGrid";

it("puts sizes across and colours down, with gaps where a combination is not made", () => {
  const entries = [["Preto", "P"], ["Preto", "M"], ["Azul", "M"]].map(([Cor, Tamanho]) => ({ id: `${Cor} ${Tamanho}`, attributes: { Cor, Tamanho } }));
  const { columns, rows } = variationGrid(entries);
  expect([columns, rows.map(({ name, cells }) => [name, ...cells.map((cell) => cell?.id)])]).toEqual([["P", "M"], [["Preto", "Preto P", "Preto M"], ["Azul", undefined, "Azul M"]]]);
  expect(variationGrid([{ id: "u", attributes: { Tamanho: "U" } }])).toMatchObject({ columns: ["U"], rows: [{ name: "", cells: [{ id: "u" }] }] });
});
