/*
 * Checks how the account tree is built and when a move is worth a question. The second test takes
 * its accounts from the built list, because `moveQuestion` reads fields that only the tree
 * building sets.
 */
import { expect, it } from "vitest";
import { type ChartAccount, montaArvorePlanoContas, moveQuestion } from "./chartTree";

/**
 * The name is the id in capitals, which is why the questions below speak of "C" and "D".
 */
const account = (id: string, codigo: string, parentId = ""): ChartAccount => ({
  id,
  codigo,
  nome: id.toUpperCase(),
  parentId,
});

it("builds the tree, with missing parents and cycles", () => {
  const list = montaArvorePlanoContas([
    account("d", "1.10", "a"),
    account("c", "1.2", "a"),
    account("a", "1"),
    account("b", "1.1", "a"),
    account("x", "9.1", "gone"),
    account("e", "1.1.1", "b"),
    account("f", "1.1.2", "b"),
    account("y", "8", "z"),
    account("z", "7", "y"),
  ]);
  // "1.10" comes after "1.2", since the parts compare as numbers and not as text.
  expect(list.map(({ codigo }) => codigo)).toEqual(["1", "1.1", "1.1.1", "1.1.2", "1.2", "1.10", "7", "8", "9.1"]);
  // The four under "a" are 1.1.1, 1.1.2, 1.2 and 1.10; "b" is a group and isn't counted. "y" and
  // "z" are each other's parent, so they have no leaf.
  expect(list.filter(({ grupo }) => grupo).map(({ id, analiticas }) => [id, analiticas])).toEqual([
    ["a", 4],
    ["b", 2],
    ["z", 0],
    ["y", 0],
  ]);
  // The missing parent puts "x" at the root, yet its level still comes from the code "9.1".
  expect(list.at(-1)).toMatchObject({ paiArvore: "", nivel: 1, grupo: false });
});

it("asks only for moves that change something", () => {
  const list = montaArvorePlanoContas([
    account("a", "1"),
    account("b", "1.1", "a"),
    account("c", "1.2", "a"),
    account("d", "2"),
  ]);
  const [a, b, c, d] = list;
  expect(moveQuestion(list, c, a, b)).toBeUndefined();
  expect(moveQuestion(list, b, a)).toBeUndefined();
  expect(moveQuestion(list, c, a)).toContain("Mover 1.2 C para o começo do grupo?");
  // "d" had no accounts below it, so the move turns it into a group and the question warns of
  // that.
  expect(moveQuestion(list, b, d)).toMatch(/para dentro de 2 D, como a primeira\?.*D passa a agrupar contas/);
});
