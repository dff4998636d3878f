/*
 * Checks which captions the variables of a template get, in which order, and that a template is
 * filled only when no value is missing.
 */
import { expect, it } from "vitest";
import { filledTemplate, templateFields } from "./templateFields";

const captions = (body: string) => templateFields({ body }).map(({ caption }) => caption);

it("names the fields of a template by the words before them", () => {
  expect(captions("Olá, {{1}}! O pedido {{2}} está pronto para retirada.")).toEqual(["Nome do cliente", "O pedido"]);
  // Numbered variables are sorted, so the caption of {{1}} comes first although {{2}} stands
  // earlier in the text.
  expect(captions("Sua parcela de {{2}} vence em {{1}}.")).toEqual(["Vence em", "Sua parcela de"]);
  expect(captions("Olá {{cliente.nome}}, seu horário é dia {{data}}, às {{hora}}")).toEqual([
    "Nome do cliente",
    "Seu horário é dia",
    "Às",
  ]);
  // With no words before it, a numbered variable is named by its number.
  expect(captions("{{1}}")).toEqual(["Valor 1"]);
});

it("lets a template go only when all of it is filled in", () => {
  const template = { name: "pronto", language: "pt_BR", body: "Olá, {{1}}! Pedido {{2}}.\n▸ Ver: {{3}}" };
  // Values are trimmed, so a single space counts as missing.
  expect(filledTemplate(template, { 1: "Rita", 2: "8812", 3: " " })).toBeUndefined();
  expect(filledTemplate(template, { 1: "Rita", 2: "8812", 3: "p/8812" })).toEqual({
    text: "Olá, Rita! Pedido 8812.\n▸ Ver: p/8812",
    template: { templateName: "pronto", templateLanguage: "pt_BR", templateParams: ["Rita", "8812", "p/8812"] },
  });
});
