/*
 * Checks that new blocks can be recognised and drawn, that fields and lists are found in sample
 * data, and that moving respects the ends of a list.
 */
import { expect, it } from "vitest";
import { buildDocument } from "../document";
import { readLayout } from "../shared/layout";
import { fieldsOf, kindOf, kinds, listsOf, move, type BlockKind } from "./blocks";

it("every new block is known again and can be drawn", () => {
  for (const [kind, { make }] of Object.entries(kinds)) {
    const block = make();
    expect(kindOf(block)).toBe(kind as BlockKind);
    // Goes through JSON as a stored layout would, so a block that does not survive reading fails
    // here.
    const layout = readLayout(JSON.stringify({ content: [block] }));
    expect(() =>
      buildDocument(layout, { data: [{ nome: "A" }], itens: [{ nome: "B" }], org: { logo: "/x" } }),
    ).not.toThrow();
  }
});

it("offers what the data hold", () => {
  const data = {
    data: [{ nome: "A", valorTotal: 2, pessoa: { cpfCnpj: "1" }, tags: [{ value: "x" }] }],
    org: { name: "Loja" },
  };
  expect(listsOf(data)).toEqual(["data"]);
  expect(fieldsOf(data.data).map(({ value }) => value)).toEqual([
    "{nome}",
    "{valorTotal|moeda}",
    "{pessoa.cpfCnpj|cpfCnpj}",
    "{tags.value}",
  ]);
});

it("moves within the list", () => {
  const list = [1, 2, 3];
  move(list, 0, 1);
  // The last entry has no place after it, so this call changes nothing.
  move(list, 2, 1);
  expect(list).toEqual([2, 1, 3]);
});
