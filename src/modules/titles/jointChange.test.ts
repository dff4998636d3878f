/*
 * Checks the texts and counts of the joint change: what adding to the list reports, which changes
 * count, and how the target is named for each mix of listed titles and filters.
 */
import { expect, it } from "vitest";
import { countChanges, newChanges, newFilters, questionText, targetText, withTitles } from "./jointChange";

/**
 * Two filters are set here, the person and the missing chart account, so the expected text joins
 * two names.
 */
const person = { ...newFilters(), pessoa: { id: "1", nome: "Ana" }, semPlanoConta: true };

it("adds each title once, and says so", () => {
  const list = withTitles([], [{ id: "a" }]).list;
  expect(withTitles(list, [{ id: "a" }, { id: "b" }, { id: "c" }])).toMatchObject({
    text: "2 conta(s) adicionada(s). 1 já estava(m) na lista",
    isNews: true,
  });
  // The title without an id drops out, counted neither as added nor as already listed.
  expect(withTitles(list, [{ id: "a" }, {}])).toMatchObject({ text: "1 já estava(m) na lista", isNews: false });
});

it("counts the changes, but no due date", () => {
  expect(countChanges({ ...newChanges(), vencimento: "2026-12-31T03:00:00Z" })).toBe(0);
  expect(countChanges({ ...newChanges(), planoConta: { id: "1" }, baixaAutomatica: true })).toBe(2);
});

it.each([
  [2, person, "2 conta(s) listada(s) + filtros", "nas 2 contas listadas E também nas que casarem com os filtros?"],
  [2, newFilters(), "2 conta(s) listada(s)", "em 2 conta(s) listada(s)?"],
  [0, person, "filtros por pessoa + sem plano de contas", "em TODAS as contas que casarem com os filtros definidos?"],
  [0, newFilters(), "nenhum alvo selecionado", "alteração(ões)?"],
])("names the target of %i listed titles", (listed, filters, target, question) => {
  expect(targetText(listed, filters)).toBe(target);
  // Of the filters used here only this object has any set, so comparing identity answers whether
  // there are filters.
  expect(questionText(1, listed, filters === person)).toContain(question);
});
