/*
 * Runs Portuguese sample replies through the phrase matching and the thanks detection.
 */
import { expect, it } from "vitest";
import { isThanks, respostaDiz } from "./replyWords.ts";

it.each([
  ["Não, obrigada!", "all"],
  ["Tudo certo, muito obrigado", "all"],
  ["Tudo certo com o pedido, mas falta a nota", "more"],
  ["O pedido ainda não chegou. Podem ver? Obrigada", "no"],
  ["Não está certo, veio tudo trocado", "no"],
  ["Não está tudo certo", "more"],
  ["Não tudo certo", "no"],
])("tells what %s answers", (text, expected) => {
  // Only the word directly before a phrase can deny it: "Não está tudo certo" still matches, with
  // words left over, while "Não tudo certo" does not.
  const answer = respostaDiz(text, ["tudo certo", "não obrigada"]);
  expect(!answer ? "no" : answer.isAll ? "all" : "more").toBe(expected);
});

it("tells thanks from greetings, complaints and questions", () => {
  const thanks = ["Obrigada!", "Não, obrigado", "Ok, valeu", "Muito bom atendimento, parabéns", "👍🏽", "❤️ 🙏"];
  // "Boa tarde" is polite but thanks for nothing, and a question mark alone rules out "Ok?".
  const others = ["Boa tarde", "Por favor", "Não gostei", "Ok?", "Obrigada, e a nota?", "👎", "...", "Muito ruim"];
  expect([...thanks, ...others].filter(isThanks)).toEqual(thanks);
});
