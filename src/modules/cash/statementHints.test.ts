import { expect, it } from "vitest";
import { bankCategory, statementHint } from "./statementHints";

it.each([
  ["TARIFA TED", "tarifa"],
  ["Tar Mensal", "tarifa"],
  ["TARDE", "nada parecido no sistema no período"],
  ["PIX VENDAS", "imposto"],
  ["rend. poupança", "rendimento"],
  ["Resgate", "transferência"],
  [undefined, "nada parecido no sistema no período"],
])("%s", (text, hint) => expect(statementHint(text)).toContain(hint));

it("tells interest and loans from what Brenda has sent", () =>
  expect(
    ["REND PAGO APLIC AUT", "CRED CAPITAL DE GIRO", "PIX BRENDA"].map((descricao) =>
      bankCategory({ descricao, valor: 3.21 }),
    ),
  ).toEqual(["Juros recebidos", "Empréstimos", ""]));
