/*
 * Covers the helpers that fill an agent's business context, propose a new agent from a model and
 * word orders and failures, together with `fillPrompt` from the shared prompt code.
 */
import { expect, it } from "vitest";
import { errorRecord } from "@/core/services/errors";
import { fillPrompt } from "../shared/agentPrompt";
import { failureText, proposalFrom, rewriteInstruction, suggestedFields, withoutQuotes } from "./context";

it("keeps what was written unless everything is to be replaced", () => {
  // The audience is a single blank, which counts as unwritten and may be filled even without
  // replacing.
  const agent = { segment: "Padaria", targetAudience: " " };
  const suggestion = { segment: "Confeitaria", targetAudience: "Famílias", differentials: "" };
  expect(suggestedFields(agent, suggestion, false)).toEqual({ targetAudience: "Famílias" });
  // The empty `differentials` of the suggestion is left out here too, so replacing everything
  // cannot wipe a field.
  expect(suggestedFields(agent, suggestion, true)).toEqual({ segment: "Confeitaria", targetAudience: "Famílias" });
});

it("starts from the model's settings, with usual ones where it has none", () => {
  // A temperature of 0 counts as none and becomes 0.8; the missing `maxTokens` becomes 4096.
  // `isActive` comes from the fresh agent, not from the model.
  expect(
    proposalFrom(
      { isActive: true },
      { id: "m", temperature: 0, category: "AGENT_CATEGORY_SALES" },
      "Vendas",
      "Casa Ipê",
    ),
  ).toMatchObject({
    name: "Agente de Vendas",
    companyName: "Casa Ipê",
    temperature: 0.8,
    maxTokens: 4096,
    sourceAgentId: "m",
    isActive: true,
  });
});

it("words the order for a new description", () => {
  expect(rewriteInstruction({ description: " Atende. " }, "mais curto", "vende pão")).toBe(
    "Reescreva mais curto a descrição abaixo, de um agente de IA.\n\nDescrição: Atende.\nO que o agente faz, nas palavras de quem o criou: vende pão\n\nResponda só com o novo texto, em português, na terceira pessoa, com até 300 caracteres.",
  );
  // Without a description the order is to write one, and the empty brief leaves no line behind.
  expect(rewriteInstruction({ name: "Bia" }, "", "")).toMatch(
    /^Escreva a descrição de um agente de IA chamado Bia\.\n\nResponda/,
  );
  expect(withoutQuotes("“Atende bem.”")).toBe("Atende bem.");
});

it("tells a time-out from what the server says", () => {
  const words = { late: "tarde", other: "outra" };
  // The time-out is looked at before the code, so "NO_RESPONSE" does not turn this into "outra".
  expect(failureText(errorRecord("x", { timeout: true, code: "NO_RESPONSE" }), words)).toBe("tarde");
  // A body shows that the server answered; what stands before and including "desc = " is cut off.
  expect(failureText(errorRecord("rpc error: code = 3 desc = Sem crédito", { body: {} }), words)).toBe("Sem crédito");
  // With no body, the message "x" is not shown and the general wording steps in.
  expect(failureText(errorRecord("x", { code: "NO_RESPONSE" }), words)).toBe("outra");
});

it("leaves out the lines of a prompt for which the agent has no text", () => {
  const template = "Você é {name}, de {companyName}.\nSegmento: {segment}\n\n\nFale bem.";
  // The first line stays although `companyName` is missing, since `name` has a text. The line of
  // the blank `segment` goes, and the run of empty lines shrinks to one.
  expect(fillPrompt(template, { name: "Bia", segment: " " })).toBe("Você é Bia, de .\n\nFale bem.");
});
