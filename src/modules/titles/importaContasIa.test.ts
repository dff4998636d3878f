/*
 * Checks what the preview says about incomplete titles, how the result of an import is worded, and
 * the import as a whole against a faked service.
 */
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { useAlertStore } from "@/core/stores/alert";
import { bloqueiosContas, importaContasIa, importedText } from "./importaContasIa";

/**
 * Complete by its name alone, without a person id; the cases below spread it and spoil one member
 * at a time.
 */
const whole = { vencimento: "2026-12-31T03:00:00Z", valor: 10, pessoaNome: "Ana" };

// The name "A" is too short, but the id makes up for it. " A " has one letter once trimmed, and
// the empty title lacks everything yet counts once, which makes three.
it.each([
  [undefined, []],
  [[whole, { ...whole, pessoaNome: "A", pessoaId: "1" }], []],
  [[{ ...whole, vencimento: undefined }], ["1 conta está sem vencimento, valor ou pessoa: complete na lista."]],
  [
    [{ ...whole, valor: 0 }, { ...whole, pessoaNome: " A " }, {}],
    ["3 contas estão sem vencimento, valor ou pessoa: complete na lista."],
  ],
])("tells what %j lacks", (titles, reasons) => expect(bloqueiosContas(titles)).toEqual(reasons));

it.each([
  [2, 2, "2 contas importadas."],
  [3, 1, "1 conta importada. 2 já estavam aqui."],
  [1, 0, "Nenhuma conta importada. 1 já estava aqui."],
])("of %i titles, %i came in", (total, imported, text) => expect(importedText(total, imported)).toBe(text));

it("names the refused titles by category, and refreshes the list", async () => {
  setActivePinia(createPinia());
  const show = vi.spyOn(useAlertStore(), "show").mockResolvedValue();
  const refresh = vi.fn();
  const errosByCategory = {
    Pessoa: { errors: [{ account: "A" }, { account: "B" }] },
    Valor: { errors: [{ account: "C" }] },
  };
  // Each call takes the next answer, so the order matters: first an import with refusals, then one
  // without.
  const answers = [
    { total: 4, success: 1, failed: 3, errosByCategory },
    { total: 1, success: 1, failed: 0, errosByCategory: {} },
  ];
  const service = {
    codigoPermissao: "financeiro.contas_pagar",
    leDocumentoComIa: vi.fn(),
    importaContasLidas: vi.fn(async () => answers.shift()!),
  } as never;
  const { importaContasLidas } = importaContasIa(service, refresh);
  await importaContasLidas([]);
  await importaContasLidas([]);
  // The single message shows that the second import, which had no refusals, raised no alert.
  expect(show.mock.calls.map(([{ message }]) => message)).toEqual([
    "1 de 4 contas importadas.\n\nPessoa: A; B\n\nValor: C",
  ]);
  // The list is refreshed after both imports, the partly refused one included.
  expect(refresh).toHaveBeenCalledTimes(2);
});
