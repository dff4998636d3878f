/*
 * Checks title and message of saveMessage for a table of answers. The second row has a deal count
 * but asks for no deals, so the message must leave that count out.
 */
import { expect, it } from "vitest";
import { saveMessage } from "./saveMessage";

it.each([
  [
    { savedCount: 3, skippedCount: 2, dealsCreatedCount: 3 },
    true,
    "Oportunidades criadas",
    "3 lead(s) salvo(s), 2 já existia(m), 3 oportunidade(s) no funil",
  ],
  [{ savedCount: 1, dealsCreatedCount: 1 }, false, "Leads salvos", "1 lead(s) salvo(s)"],
  [{}, true, "Oportunidades criadas", "Nada novo para salvar"],
  [
    { savedCount: 1, errors: [{ message: "a" }] },
    false,
    "Concluído com avisos",
    "1 lead(s) salvo(s). 1 erro(s) durante a operação.",
  ],
])("%o", (answer, withDeals, title, message) => {
  expect(saveMessage(answer, withDeals)).toMatchObject({ title, message });
});
