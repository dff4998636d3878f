/*
 * Checks the text helpers: document check digits, sizes, capitals, web addresses, server error
 * prefixes and the comparison of names. Most tables pair accepted input with a near miss that must
 * fail or stay unchanged.
 */
import { describe, expect, it } from "vitest";
import {
  capitalize,
  formatBytes,
  isUrl,
  isValidCnpj,
  isValidCpf,
  onlyCpfCnpj,
  onlyNumber,
  plainName,
  stripErrorPrefix,
} from "./text";

describe("documents", () => {
  // All zeros would yield matching check digits, since a sum of 0 gives 0; only the test for one
  // repeated character refuses them.
  it.each([
    ["11.222.333/0001-81", true],
    ["11222333000182", false],
    ["12.abc.345/01de-35", true],
    ["12.ABC.345/01DE-36", false],
    ["00.000.000/0000-00", false],
    ["11.222.333/0001-8", false],
    ["", false],
  ])("CNPJ %s: %s", (text, valid) => expect(isValidCnpj(text)).toBe(valid));

  it.each([
    ["529.982.247-25", true],
    ["52998224724", false],
    ["111.111.111-11", false],
    ["529.982.247-2", false],
    [undefined, false],
  ])("CPF %s: %s", (text, valid) => expect(isValidCpf(text)).toBe(valid));

  it("keeps what belongs to a document", () => {
    expect(onlyCpfCnpj("12.abc.345/01de-35")).toBe("12ABC34501DE35");
    expect(onlyNumber("(11) 98765-4321")).toBe("11987654321");
    expect(onlyNumber(null)).toBe("");
  });
});

// 1536 / 1024 is 1.5, which rounds to 2 with no decimals. Converting back to a number drops
// trailing zeros, hence "1 MB".
it.each([
  [0, undefined, "0 Bytes"],
  [1536, undefined, "1.5 KB"],
  [1048576, undefined, "1 MB"],
  [1_234_567, 3, "1.177 MB"],
  [1536, 0, "2 KB"],
])("%s bytes with %s decimals", (bytes, decimals, text) => expect(formatBytes(bytes, decimals)).toBe(text));

it("capitalises words and leaves the rest of them", () => {
  expect(capitalize("élida da SILVA mcGregor")).toBe("Élida Da SILVA McGregor");
});

// Without a scheme the text does not parse, and a parsed one passes only with http or https.
it.each([
  ["https://orbiva.example/a", true],
  ["javascript:alert(1)", false],
  ["orbiva.example", false],
])("%s is an address: %s", (text, valid) => expect(isUrl(text)).toBe(valid));

// Prefixes are stripped until the text stops changing, which handles the nested rpc error.
it.each([
  ["rpc error: code = InvalidArgument desc = Informe o nome", "Informe o nome"],
  ["rpc error: code = Unknown desc = rpc error: code = NotFound desc = Não existe", "Não existe"],
  ["Error: Limite excedido", "Limite excedido"],
  ["Código = 12 não existe", "Código = 12 não existe"],
  ["Erro ao gravar: sem saldo", "Erro ao gravar: sem saldo"],
])("error text %s", (text, rest) => expect(stripErrorPrefix(text)).toBe(rest));

// A separator between digits becomes "|" and a final hyphen "~" before punctuation is removed, so
// 1,8 differs from 18 and "A-" from "A".
it.each([
  ["Santa Bárbara d'Oeste", "SANTA BARBARA D OESTE", true],
  ["Peças - Atacado", "Peças (atacado)", true],
  ["1º andar, 20 m²", "1° Andar 20 m2", true],
  ["ICMS 1,8%", "ICMS 18%", false],
  ["Classe A+", "Classe A", false],
  ["A-", "A", false],
  ["王伟", "李娜", false],
  ["⭐", "🧀", false],
])("names of a file: %s and %s are the same: %s", (one, other, isSame) =>
  expect(plainName(one) === plainName(other)).toBe(isSame),
);
