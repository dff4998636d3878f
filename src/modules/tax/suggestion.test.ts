import { expect, it } from "vitest";
import { getAiErrorMessage } from "@/modules/ai/shared/aiErrors";
import { mergeChanges, proposalsOf } from "./suggestion";

it("proposes only what the product does not have yet, and takes over what is ticked", () => {
  const product = { ncm: "09012100", tributacaoNome: "Antiga" };
  const proposals = proposalsOf(product, {
    ncm: { codigo: "09012100", cest: "1709600" },
    tributacao: { id: "t", nome: "Tributada" },
  });
  expect(proposals.map(({ key, before, after }) => [key, before, after])).toEqual([
    ["cest", "", "1709600"],
    ["tributacao", "Antiga", "Tributada"],
  ]);
  expect(mergeChanges(proposals.slice(1))).toEqual({ tributacaoId: "t", tributacaoNome: "Tributada" });
});

it("tells a failure in the server's words", () => {
  expect(getAiErrorMessage({ body: { error: "Sem saldo" }, message: "Request failed" })).toBe("Sem saldo");
  expect(getAiErrorMessage({})).toBe("Erro ao processar com IA.");
});
