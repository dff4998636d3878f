import { expect, it } from "vitest";
import { statementHint } from "./statementHints";

it.each([
  ["TARIFA TED", "tarifa"],
  ["Tar Mensal", "tarifa"],
  ["TARDE", "nada parecido no sistema no período"],
  ["PIX VENDAS", "imposto"],
  ["rend. poupança", "rendimento"],
  ["Resgate", "transferência"],
  [undefined, "nada parecido no sistema no período"],
])("%s", (text, hint) => expect(statementHint(text)).toContain(hint));
