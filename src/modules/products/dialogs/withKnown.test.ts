/*
 * Runs usualWithKnown on four sets of columns; in the second, versaoExportada alone decides, since
 * ncm keeps the file from being a pure price list.
 */
import { expect, it } from "vitest";
import { usualWithKnown } from "./withKnown";

it.each([
  ["a list of new prices", ["codigoProduto", "nome", "valorUnitario"], "overwrite"],
  ["an exported list that comes back", ["nome", "ncm", "valorUnitario", "versaoExportada"], "overwrite"],
  ["goods of another system", ["nome", "ncm", "valorUnitario"], "skip"],
  ["codes with their NCM", ["codigoProduto", "ncm"], "update"],
])("%s", (_name, keys, expected) => expect(usualWithKnown(keys)).toBe(expected));
