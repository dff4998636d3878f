import { expect, it } from "vitest";
import { answerBanner } from "./answers";

const respondidoEm = new Date(2026, 2, 5, 9, 7).toISOString();
it.each([
  [{}, undefined],
  [{ resposta: "RESPOSTA_CLIENTE_UNSPECIFIED" }, undefined],
  [
    { resposta: "RESPOSTA_CLIENTE_APROVADO", respondidoEm, nome: "Rita" },
    /^Aprovado em 05\/03, 09:07, por Rita\. A empresa/,
  ],
  [{ resposta: "RESPOSTA_CLIENTE_APROVADO", respondidoEm }, /^Aprovado em 05\/03, 09:07\. A empresa/],
  [{ resposta: "RESPOSTA_CLIENTE_AJUSTE", mensagem: "menos um" }, /^Em : “menos um”\. /],
  [{ resposta: "RESPOSTA_CLIENTE_RECUSADO", respondidoEm }, /^Em 05\/03, 09:07\. Se mudar/],
  [{ resposta: "RESPOSTA_CLIENTE_RECUSADO", respondidoEm, opcao: "Preço" }, /09:07 \(Preço\)\. Se mudar/],
] as const)("%j", (answer, text) =>
  text ? expect(answerBanner(answer)!.text).toMatch(text) : expect(answerBanner(answer)).toBeUndefined(),
);
