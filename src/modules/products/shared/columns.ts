/** Products as tables: what files bring in, and what they hand out. */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { readNumber } from "../../../core/format/numbers.ts";
import { isGtin } from "./barcodes.ts";

export interface ProductColumn {
  key: string;
  caption: string;
  /** Further captions by which files name it. */
  aliases?: string[];
  read: (product: ProdutoJson) => string | number | undefined;
  /** Writes a cell into the product; answers what is wrong with it. */
  write?: (product: ProdutoJson, text: string) => string | undefined;
  example?: string;
}

type TextMember = "nome" | "codigoProduto" | "un" | "descricao" | "aplicacao" | "cest" | "categoriaNome" | "fabricanteNome";
type NumberMember =
  | "valorUnitario" | "precoVendaAprazo" | "precoVendaAtacado" | "precoCusto" | "margemLucro" | "quantidadeMinima" | "quantidadeMaxima"
  | "pesoLiquido" | "pesoBruto" | "quantidadeEstoqueTotal";

const text = (member: TextMember, caption: string, example = "", aliases: string[] = []): ProductColumn => ({
  key: member,
  caption,
  aliases,
  example,
  read: (product) => product[member],
  write: (product, value) => void (product[member] = value),
});

/** "12,50" and "1.234,56"; anything else beside a currency sign is a mistake, not a number. */
const number = (member: NumberMember, caption: string, example = "", aliases: string[] = []): ProductColumn => ({
  key: member,
  caption,
  aliases,
  example,
  read: (product) => product[member] ?? 0,
  write(product, value) {
    const amount = /^(R\$\s*)?-?[\d.,\s]+%?$/i.test(value) ? readNumber(value) : null;
    if (amount === null) return `"${value}" não é um número em "${caption}"`;
    if (amount < 0 && member !== "quantidadeEstoqueTotal") return `"${caption}" não pode ser negativo`;
    product[member] = amount;
    return undefined;
  },
});

const digits = (value: string) => value.replace(/[.\s-]/g, "");

export const productColumns: ProductColumn[] = [
  text("nome", "Nome", "Queijo Canastra meia cura", ["Produto", "Descrição do produto"]),
  text("codigoProduto", "Código", "1001", ["Código do produto", "Código interno", "SKU"]),
  {
    key: "codigoBarra",
    caption: "Código de barras",
    aliases: ["EAN", "GTIN", "Código de barra"],
    example: "7891000100103",
    read: ({ codigoBarra }) => codigoBarra,
    write(product, value) {
      // A spreadsheet that takes the code for a number writes 7,89E+12, and the last digits are gone.
      if (/e\+/i.test(value)) return `o código de barras "${value}" perdeu dígitos na planilha: formate a coluna como texto`;
      const code = value.trim();
      if (/^\d{13}$/.test(code) && !isGtin(code)) return `o código de barras "${code}" tem um dígito errado`;
      product.codigoBarra = code;
      return undefined;
    },
  },
  {
    key: "codes",
    caption: "Referências",
    aliases: ["Referência", "Código de referência"],
    read: ({ codes = [] }) => codes.join(", "),
    write: (product, value) => void (product.codes = value.split(",").map((code) => code.trim()).filter(Boolean)),
  },
  text("categoriaNome", "Categoria", "Queijos", ["Grupo"]),
  text("fabricanteNome", "Fabricante", "Queijaria Boa Vista", ["Marca"]),
  text("un", "Unidade", "KG", ["UN", "Un."]),
  number("valorUnitario", "Preço à vista", "74,90", ["Preço", "Preço de venda", "Valor"]),
  number("precoVendaAprazo", "Preço a prazo"),
  number("precoVendaAtacado", "Preço de atacado", "", ["Preço atacado"]),
  number("precoCusto", "Preço de custo", "52,00", ["Custo"]),
  number("margemLucro", "Margem de lucro", "", ["Margem de lucro (%)"]),
  number("quantidadeEstoqueTotal", "Estoque", "12", ["Quantidade", "Estoque atual"]),
  number("quantidadeMinima", "Estoque mínimo"),
  number("quantidadeMaxima", "Estoque máximo"),
  {
    key: "ncm",
    caption: "NCM",
    example: "04069020",
    read: ({ ncm }) => ncm,
    write(product, value) {
      if (!/^\d{8}$/.test(digits(value))) return `o NCM "${value}" não tem 8 dígitos`;
      product.ncm = digits(value);
      return undefined;
    },
  },
  text("cest", "CEST"),
  number("pesoLiquido", "Peso líquido"),
  number("pesoBruto", "Peso bruto"),
  {
    key: "situacao",
    caption: "Situação",
    aliases: ["Ativo"],
    read: ({ situacao }) => (situacao === "INATIVO" ? "Inativo" : "Ativo"),
    write(product, value) {
      const state = { ativo: "ATIVO", sim: "ATIVO", inativo: "INATIVO", não: "INATIVO", nao: "INATIVO" }[value.trim().toLowerCase()];
      if (!state) return `a situação "${value}" não é "Ativo" nem "Inativo"`;
      product.situacao = state;
      return undefined;
    },
  },
  text("descricao", "Descrição"),
  text("aplicacao", "Aplicação"),
];

export const importColumns = productColumns.filter(({ write }) => write);
