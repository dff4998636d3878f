/*
 * Runs `proposalsOf` and `mergeChanges` one after the other, as a screen does that lets the user
 * pick proposals, and reads the server's words out of failed AI calls. The cases fix which
 * differences count as a proposal and what a merged proposal overwrites.
 */
import { expect, it } from "vitest";
import { getAiErrorMessage } from "@/modules/ai/shared/aiErrors";
import { mergeChanges, proposalsOf } from "./suggestion";

it("proposes only what the product does not have yet, and takes over what is ticked", () => {
  // There is no `tributacaoId` here, so the id "t" counts as another one and the two names are
  // compared.
  const product = { ncm: "09012100", tributacaoNome: "Antiga" };
  const proposals = proposalsOf(product, {
    ncm: { codigo: "09012100", cest: "1709600" },
    tributacao: { id: "t", nome: "Tributada" },
  });
  expect(proposals.map(({ key, before, after }) => [key, before, after])).toEqual([
    ["cest", "", "1709600"],
    ["tributacao", "Antiga", "Tributada"],
  ]);
  // Leaving out the first proposal stands for a CEST that was not ticked: no `cest` may show up in
  // the result.
  expect(mergeChanges(proposals.slice(1))).toEqual({ tributacaoId: "t", tributacaoNome: "Tributada" });
});

it("takes the CEST of another NCM away, and keeps activity and NBS of another service code", () => {
  const changesOf = (...given: Parameters<typeof proposalsOf>) => mergeChanges(proposalsOf(...given));
  const product = { ncm: "09012100", cest: "1709600" };
  // The old CEST went with NCM 09012100, so the new NCM has to empty it. With the same NCM, as in
  // the next case, an empty CEST proposes nothing.
  expect(changesOf(product, { ncm: { codigo: "04069020", cest: "" } })).toEqual({ ncm: "04069020", cest: "" });
  expect(changesOf(product, { ncm: { codigo: "09012100", cest: "" } })).toEqual({});
  const servicoNfse = { codigoServicoCodigo: "0105", cnaeCodigo: "6203100", codigoNbs: "111032100" };
  expect(changesOf({ servicoNfse: { cnaeCodigo: "6201501" } }, { servicoNfse })).toEqual({
    servicoNfse: { ...servicoNfse, cnaeCodigo: "6201501" },
  });
});

it("tells a failure in the server's words", () => {
  expect(getAiErrorMessage({ body: { error: "Sem saldo" }, message: "Request failed" })).toBe("Sem saldo");
  expect(getAiErrorMessage({})).toBe("Erro ao processar com IA.");
});
