/** Products as tables: what files bring in, and what they hand out. */
import type { BatchInfoJson, ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Fields } from "../../../core/fields/fields.ts";
import { plainWord, tableColumns, type TableColumn, type TableLine } from "../../../core/fields/table.ts";
import { readNumber } from "../../../core/format/numbers.ts";
import { plainText } from "../../../core/kit/fields/options.ts";
import { prescriptionTypes, therapeuticClasses } from "../../tax/shared/farmaciaOpcoes.ts";
import { isGtin } from "./barcodes.ts";
import { productFields } from "./fields.ts";

type ProductColumn = TableColumn<ProdutoJson>;

type TextMember =
  | "nome"
  | "codigoProduto"
  | "un"
  | "descricao"
  | "aplicacao"
  | "categoriaNome"
  | "fabricanteNome"
  | "tributacaoNome"
  | "ncm"
  | "cest"
  | "registroMs";
type NumberMember =
  | "valorUnitario"
  | "precoVendaAprazo"
  | "precoVendaAtacado"
  | "precoCusto"
  | "margemLucro"
  | "quantidadeMinima"
  | "quantidadeMaxima"
  | "pesoLiquido"
  | "pesoBruto"
  | "quantidadeEstoqueTotal";

const text = (member: TextMember, example = "", aliases: string[] = []): ProductColumn => ({
  key: member,
  caption: productFields[member].caption,
  aliases,
  example,
  read: (product) => product[member],
  write: (product, value) => void (product[member] = value),
});

/** "12,50" and "1.234,56"; anything else beside a currency sign is a mistake, not a number. */
const number = (member: NumberMember, example = "", aliases: string[] = []): ProductColumn => ({
  key: member,
  caption: productFields[member].caption,
  aliases,
  example,
  isNumber: true,
  read: (product) => product[member] ?? 0,
  write(product, value) {
    const { caption } = productFields[member];
    const amount = /^(R\$\s*)?-?[\d.,\s]+%?$/i.test(value) ? readNumber(value) : null;
    if (amount === null) return `"${value}" não é um número em "${caption}"`;
    if (amount < 0 && member !== "quantidadeEstoqueTotal") return `"${caption}" não pode ser negativo`;
    product[member] = amount;
    return undefined;
  },
});

const taxCode = (member: "ncm" | "cest", length: number, example = "", aliases: string[] = []): ProductColumn => {
  const { caption } = productFields[member];
  return {
    ...text(member, example, aliases),
    write(product, value) {
      const digits = value.replace(/[.\s-]/g, "");
      // Spreadsheets drop leading zeros.
      const code = /^[1-9]/.test(digits) && digits.length === length - 1 ? `0${digits}` : digits;
      if (!/^\d+$/.test(code) || code.length !== length) return `o ${caption} "${value}" não tem ${length} dígitos`;
      product[member] = code;
      return undefined;
    },
  };
};

/** A column that takes one of the options, by its text or by its number, as other programs write it; 0 is none. */
const choice = (
  member: "classeTerapeutica" | "tipoReceituario",
  options: readonly { value: number; text: string }[],
): ProductColumn => ({
  key: member,
  caption: productFields[member].caption,
  read: (product) => options.find(({ value }) => value === product[member])?.text,
  write(product, value) {
    const word = plainWord(value);
    const chosen = ["0", "nenhuma", "nao"].includes(word)
      ? 0
      : options.find((option) => [String(option.value), plainWord(option.text)].includes(word))?.value;
    if (chosen === undefined)
      return `"${value}" não é uma opção de "${productFields[member].caption}" (${options.map(({ text }) => text).join(", ")})`;
    product[member] = chosen;
    return undefined;
  },
});

/** Shelves by stock location; the default location stands without its name: "A-12; Loja 2: B-3". */
const shelves: ProductColumn = {
  key: "localizacoes",
  caption: productFields.localizacoes.caption,
  aliases: ["Localização no estoque", "Prateleira", "Endereço no estoque", "Local"],
  example: "A-12",
  read: ({ localizacoes = [] }) =>
    localizacoes
      .map(({ estoqueNome, localizacao }) =>
        !estoqueNome || estoqueNome === "PADRAO" ? localizacao : `${estoqueNome}: ${localizacao}`,
      )
      .join("; "),
  write(product, value) {
    const places = value
      .split(";")
      .map((place) => place.trim())
      .filter(Boolean);
    const long = places.find((place) => place.length > 60);
    if (long) return `a localização "${long}" tem mais de 60 letras`;
    product.localizacoes = places.map((localizacao) => ({ localizacao }));
    return undefined;
  },
};

/** Beside the old price stands the one that counts. */
const newPrice = ["Novo preço", "Novo preço de venda"];
const counted = ["Contado", "Contagem", "Quantidade contada"];

export const productColumns: ProductColumn[] = [
  {
    ...text("nome", "Queijo Canastra meia cura", [
      "Produto",
      "Nome do produto",
      "Descrição do produto",
      "Mercadoria",
      "Descrição",
    ]),
    required: true,
    unless: ["codigoProduto", "codigoBarra"],
  },
  text("codigoProduto", "1001", ["Código", "Código do produto", "Código interno", "SKU"]),
  {
    key: "codigoBarra",
    caption: productFields.codigoBarra.caption,
    aliases: ["EAN", "GTIN", "EAN13", "Barras"],
    example: "7891000100103",
    read: ({ codigoBarra }) => codigoBarra,
    write(product, value) {
      // A spreadsheet that takes the code for a number writes 7,89E+12, and the last digits are gone.
      if (/e\+/i.test(value))
        return `o código de barras "${value}" perdeu dígitos na planilha: formate a coluna como texto`;
      const code = value.trim();
      if (/^\d{13}$/.test(code) && !isGtin(code)) return `o código de barras "${code}" tem um dígito errado`;
      product.codigoBarra = code;
      return undefined;
    },
  },
  {
    key: "codes",
    caption: productFields.codes.caption,
    aliases: ["Referências", "Referência", "Código de referência"],
    read: ({ codes = [] }) => codes.join(", "),
    write: (product, value) =>
      void (product.codes = value
        .split(",")
        .map((code) => code.trim())
        .filter(Boolean)),
  },
  text("categoriaNome", "Queijos", ["Grupo", "Departamento", "Seção", "Setor"]),
  text("fabricanteNome", "Queijaria Boa Vista", ["Marca"]),
  text("un", "KG", ["Unidade de medida"]),
  {
    ...tableColumns<ProdutoJson, typeof productFields>(productFields, {
      isFracionavel: { aliases: ["Fracionável", "Vendido por peso"] },
    })[0]!,
    isOwn: true,
  },
  {
    ...number("valorUnitario", "74,90", [
      "Preço à vista",
      "Preço",
      "Preço de venda",
      "Valor",
      "Valor de venda",
      "Valor unitário",
      "Preço unitário",
      ...newPrice,
    ]),
    rather: newPrice,
  },
  number("precoVendaAprazo", "", ["Preço a prazo"]),
  number("precoVendaAtacado", "", ["Preço de atacado"]),
  number("precoCusto", "52,00", ["Preço de custo", "Custo", "Valor de custo", "Preço de compra", "Valor de compra"]),
  number("margemLucro", "", ["Margem de lucro", "Margem", "Markup"]),
  {
    ...number("quantidadeEstoqueTotal", "12", [
      "Quantidade",
      "Estoque atual",
      "Quantidade em estoque",
      "Saldo",
      "Saldo em estoque",
      ...counted,
    ]),
    rather: counted,
  },
  number("quantidadeMinima", "", ["Quantidade mínima"]),
  number("quantidadeMaxima", "", ["Quantidade máxima"]),
  shelves,
  taxCode("ncm", 8, "04069020", ["Código NCM", "NCM/SH", "Classificação fiscal"]),
  taxCode("cest", 7),
  text("tributacaoNome", "", ["Perfil de tributação", "Perfil tributário"]),
  number("pesoLiquido", "", ["Peso líquido", "Peso"]),
  number("pesoBruto", "", ["Peso bruto"]),
  {
    key: "situacao",
    caption: productFields.situacao.caption,
    aliases: ["Ativo", "Status"],
    read: ({ situacao }) => (situacao === "INATIVO" ? "Inativo" : "Ativo"),
    write(product, value) {
      const word = value.trim().toLowerCase();
      const isActive = ["ativo", "a", "sim", "s", "1"].includes(word);
      if (!isActive && !["inativo", "i", "não", "nao", "n", "0"].includes(word))
        return `a situação "${value}" não é "Ativo" nem "Inativo"`;
      product.situacao = isActive ? "ATIVO" : "INATIVO";
      return undefined;
    },
  },
  text("descricao"),
  text("aplicacao"),
  choice("classeTerapeutica", therapeuticClasses),
  choice("tipoReceituario", prescriptionTypes),
  text("registroMs", "", ["Registro MS", "Registro ANVISA"]),
];

/** A product as files bring it, with the batch in which its stock lies. */
export interface ImportedProduct extends ProdutoJson {
  batch?: BatchInfoJson;
  estoqueExportado?: number;
  /** When the exported record had been changed last: what the file has not changed leaves alone what colleagues have since. */
  versaoExportada?: string;
  /** Colour and size, where they have columns of their own. */
  partesDoNome?: string[];
}

/** Other programs keep colour and size beside the name, and all pieces of a model would be called the same here. */
const namePart = (key: string, caption: string): TableColumn<ImportedProduct> => ({
  key,
  caption,
  isOwn: true,
  read: () => undefined,
  write: (product, value) => void (product.partesDoNome ??= []).push(value),
});

/** Completes the names of a file's products with colour and size, unless they have them already. */
export function completeNames(lines: readonly TableLine<ImportedProduct>[]): void {
  for (const { record } of lines) {
    const { nome, partesDoNome = [] } = record;
    delete record.partesDoNome;
    const wordsOf = (text = "") => plainText(text).split(/[^\p{L}\p{N}]+/u);
    const known = new Set([...wordsOf(nome), "", "u", "un", "unico", "unica"]);
    const missing = partesDoNome.filter((part) => !wordsOf(part).every((word) => known.has(word)));
    if (nome) record.nome = [nome, ...missing].join(" ");
  }
}

/**
 * The stock once more, as the export has found it: where both say the same, nobody has counted, and what was sold since stays
 * sold.
 */
export const exportedStock: TableColumn<ImportedProduct> = {
  key: "estoqueExportado",
  caption: "Estoque ao exportar",
  isOwn: true,
  read: ({ quantidadeEstoqueTotal = 0 }) => quantidadeEstoqueTotal,
  write: (product, value) => void (product.estoqueExportado = readNumber(value) ?? undefined),
};

export const exportedVersion: TableColumn<ImportedProduct> = {
  key: "versaoExportada",
  caption: "Versão ao exportar",
  isOwn: true,
  read: ({ fields }) => fields?.updatedAt,
  write: (product, value) => void (product.versaoExportada = String(value ?? "").trim() || undefined),
};

const batchFields = {
  "batch.batchNumber": { caption: "Lote" },
  "batch.manufacturingDate": { caption: "Fabricação", type: "date" },
  "batch.expirationDate": { caption: "Validade", type: "date" },
} satisfies Fields<ImportedProduct>;

export const productImportColumns: TableColumn<ImportedProduct>[] = [
  ...productColumns,
  namePart("cor", "Cor"),
  namePart("tamanho", "Tamanho"),
  exportedStock,
  exportedVersion,
  ...tableColumns<ImportedProduct, typeof batchFields>(batchFields, {
    "batch.batchNumber": { aliases: ["Número do lote", "Código do lote"] },
    "batch.manufacturingDate": { aliases: ["Data de fabricação"] },
    "batch.expirationDate": { aliases: ["Data de validade", "Vencimento", "Data de vencimento"] },
  }),
];

/**
 * A code that stands twice in a file would make one product of two, or two of one; so would a name where a line has no code.
 * Batches of one product are lines of their own, and no twins.
 */
export function checkTwins(lines: readonly TableLine<ImportedProduct>[]): void {
  const places = new Map<string, number>();
  const names = new Map<string, { line: number; isCoded: boolean }>();
  for (const { line, record, problems } of lines) {
    const { nome = "", codigoBarra, codigoProduto, batch } = record;
    const placeOf = (...marks: string[]) => [...marks, batch?.batchNumber, batch?.expirationDate].join("|");
    for (const [code, name] of [
      [codigoBarra, "código de barras"],
      [codigoProduto, "código"],
    ] as const) {
      if (!code) continue;
      const first = places.get(placeOf(name, code));
      if (first) problems.push(`o ${name} ${code} já está na linha ${first}`);
      else places.set(placeOf(name, code), line);
    }
    const isCoded = Boolean(codigoBarra || codigoProduto);
    const name = placeOf(plainText(nome));
    const namesake = names.get(name);
    if (!namesake) names.set(name, { line, isCoded });
    else if (nome && !(isCoded && namesake.isCoded))
      problems.push(`o nome é o mesmo da linha ${namesake.line}; se forem dois produtos, dê um código a cada um`);
  }
}
