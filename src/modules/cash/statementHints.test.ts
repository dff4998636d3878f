/*
 * Pins which words of a bank statement line lead to which hint or category, including words that
 * merely contain a keyword.
 */
import { expect, it } from "vitest";
import { bankCategory, statementHint } from "./statementHints";

it.each([
  ["TARIFA TED", "tarifa"],
  ["Tar Mensal", "tarifa"],
  ["TARDE", "vendas e contratos em aberto"],
  ["PIX VENDAS", "imposto"],
  ["rend. poupança", "rendimento"],
  ["Resgate", "transferência"],
  [undefined, "vendas e contratos em aberto"],
])("%s", (text, hint) => expect(statementHint(text)).toContain(hint));

// BRENDA contains REND, so the category pattern must match at a word start only.
it("tells interest and loans from what Brenda has sent", () =>
  expect(
    ["REND PAGO APLIC AUT", "CRED CAPITAL DE GIRO", "PIX BRENDA"].map((descricao) =>
      bankCategory({ descricao, valor: 3.21 }),
    ),
  ).toEqual(["Juros recebidos", "Empréstimos", ""]));
