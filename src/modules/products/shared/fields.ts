/*
 * Gives captions and display settings to the fields of products, their variations and the records
 * around them, as plain constants without logic. A key is the field's path in the JSON: a dot
 * steps into a member and "[*]" stands for the entries of a list, as in
 * "composicao[*].quantidade". Where a field needs more than a caption, its type, decimals, options
 * or lookup stand beside it. Except for variationFields, the maps also carry a message name under
 * OF. Each is checked with satisfies against its own JSON type and still keeps its exact keys, so
 * productFields.nome.caption can be read without a check for undefined.
 */
import type { VariationJson } from "#schema/variation/variation_pb.js";
import type { FabricanteJson } from "#schema/fabricante/fabricante_pb.js";
import type { CategoriaJson } from "#schema/categoria/categoria_pb.js";
import type { TabelaPrecoJson } from "#schema/tabelapreco/tabelapreco_pb.js";
import type { EtiquetaJson } from "#schema/etiqueta/etiqueta_pb.js";
import type { ProdutoJson, VariationEntryJson } from "#schema/produto/produto_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/** What a product's fields are called: in its list, filters, files, form and history, and in what the gateway refuses. */
export const productFields = {
  [OF]: "produto.Produto",
  nome: { caption: "Nome" },
  situacao: {
    caption: "Situação",
    options: [
      { value: "ATIVO", label: "Ativo" },
      { value: "INATIVO", label: "Inativo" },
    ],
  },
  codigoProduto: { caption: "Código do Produto" },
  codigoBarra: { caption: "Código de Barras" },
  codes: { caption: "Códigos de Referência" },
  codigoReferencia: { caption: "Código de Referência" },
  descricao: { caption: "Descrição" },
  aplicacao: { caption: "Aplicação" },
  tags: { caption: "Tags" },
  "tags[*].value": { caption: "Tags" },

  categoriaId: { caption: "Categoria", lookup: { screen: "Categoria", name: "nome" } },
  categoriaNome: { caption: "Categoria" },
  fabricanteId: { caption: "Fabricante", lookup: { screen: "Fabricante", name: "nome" } },
  fabricanteNome: { caption: "Fabricante" },
  un: { caption: "Unidade" },
  unTrib: { caption: "Unidade Tributária" },
  fatorConversaoUnidadeTrib: { caption: "Fator da Unidade Tributária", type: "number", decimals: 6 },
  isFracionavel: { caption: "Produto Fracionável", type: "boolean" },
  pesoLiquido: { caption: "Peso líquido (kg)", type: "number", decimals: 3 },
  pesoBruto: { caption: "Peso bruto (kg)", type: "number", decimals: 3 },

  valorUnitario: { caption: "Preço Venda à Vista", type: "unit-price" },
  precoVendaAprazo: { caption: "Preço Venda a Prazo", type: "unit-price" },
  precoVendaAtacado: { caption: "Preço Venda Atacado", type: "unit-price" },
  precoCusto: { caption: "Preço de Custo", type: "unit-price" },
  precoUltimaCompra: { caption: "Última compra", type: "unit-price" },
  precoComposicao: { caption: "Custo da composição", type: "unit-price" },
  custoMedio: { caption: "Custo Médio", type: "unit-price" },
  custoFrete: { caption: "Frete por unidade", type: "unit-price" },
  custoComissao: { caption: "Comissão por unidade", type: "unit-price" },
  custoDiferencaAliquota: { caption: "Diferença de alíquota", type: "unit-price" },
  margemOutrasDespesas: { caption: "Outras despesas (%)", type: "%" },
  margemCusto: { caption: "Margem sobre o custo (%)", type: "%" },
  margemComissao: { caption: "Comissão (%)", type: "%" },
  margemLucro: { caption: "Margem de Lucro (%)", type: "%" },
  margemLucroAprazo: { caption: "Acréscimo a prazo (%)", type: "%" },
  margemDescontoAtacado: { caption: "Desconto atacado (%)", type: "%" },
  promocao: { caption: "Promoção", type: "boolean" },
  historicoPreco: { caption: "Histórico de preços" },

  quantidadeEstoqueTotal: { caption: "Estoque", type: "number", decimals: 3 },
  estoques: { caption: "Estoque por local" },
  estoquesList: { caption: "Estoque por local" },
  quantidadeMinima: { caption: "Estoque mínimo", type: "number", decimals: 3 },
  quantidadeMaxima: { caption: "Estoque máximo", type: "number", decimals: 3 },
  localizacoes: { caption: "Localização" },
  "localizacoes[*].localizacao": { caption: "Localização" },
  hasBatchControl: { caption: "Controla Lote/Vencimento", type: "boolean" },
  hasSerialControl: { caption: "Controla Nº de Série", type: "boolean" },

  composto: { caption: "Produto Composto", type: "boolean" },
  composicao: { caption: "Composição" },
  "composicao[*].quantidade": { caption: "Quantidade" },
  "composicao[*].perdaPercentual": { caption: "Perda (%)" },
  composicaoFixa: { caption: "Ficha técnica fixa", type: "boolean" },
  rendimento: { caption: "Rendimento", type: "number" },
  insumo: { caption: "Insumo de produção", type: "boolean" },

  ncm: { caption: "NCM" },
  cest: { caption: "CEST" },
  tributacaoNome: { caption: "Tributação" },
  dadosFiscais: { caption: "Dados fiscais" },
  "dadosFiscais.icmsOrigem": { caption: "Origem da mercadoria" },
  "dadosFiscais.icmsReducaoBase": { caption: "Redução da base do ICMS (%)" },
  "dadosFiscais.ipiAliquota": { caption: "IPI (%)" },
  "dadosFiscais.icmsStMargemValorAdicional": { caption: "MVA do ICMS-ST (%)" },
  "dadosFiscais.icmsStAliquota": { caption: "Alíquota do ICMS-ST (%)" },
  "dadosFiscais.icmsStReducaoBase": { caption: "Redução da base do ICMS-ST (%)" },
  codigoAnp: { caption: "Código ANP" },
  classeTerapeutica: { caption: "Classe terapêutica" },
  tipoReceituario: { caption: "Receita exigida" },
  registroMs: { caption: "Registro no MS" },

  descricaoAdicionalVenda: { caption: "Pede descrição na venda", type: "boolean" },
  recompraDias: { caption: "Recompra (dias)", type: "number" },
  grupoProducao: { caption: "Grupo de produção" },
  impressoraId: { caption: "Impressora de produção" },
  naoImprimirProducao: { caption: "Não imprimir na produção", type: "boolean" },

  media: { caption: "Fotos e vídeos" },
  primaryMedia: { caption: "Foto de capa" },
  ecommerce: { caption: "Loja virtual" },
  "ecommerce.availableOnline": { caption: "Vender na loja virtual" },
  "ecommerce.featured": { caption: "Em destaque" },
  "ecommerce.promotionalPrice": { caption: "Preço promocional" },
  "ecommerce.slug": { caption: "Endereço na loja" },
  "ecommerce.displayOrder": { caption: "Ordem na loja", type: "number", decimals: 0 },
  "ecommerce.videoUrl": { caption: "Endereço do vídeo" },
  "ecommerce.keywords": { caption: "Palavras-chave" },
  "ecommerce.highlights": { caption: "Vantagens na página do produto" },
  "ecommerce.shortDescription": { caption: "Descrição curta" },
  "ecommerce.metaTitle": { caption: "Título para buscadores" },
  "ecommerce.metaDescription": { caption: "Descrição para buscadores" },

  variation: { caption: "Variação" },
  variations: { caption: "Variações" },
  "fields.createdAt": { caption: "Cadastro", type: "date" },
} satisfies Fields<ProdutoJson>;

/** A combination of colours, sizes and the like, which is a product of its own. */
export const variationFields = {
  sku: { caption: "SKU" },
  code: { caption: "Código do Produto" },
  barcode: { caption: "Código de Barras" },
  quantity: { caption: "Estoque" },
  valorUnitario: { caption: "Preço Venda à Vista" },
  precoVendaAprazo: { caption: "Preço Venda a Prazo" },
  precoVendaAtacado: { caption: "Preço Venda Atacado" },
  active: { caption: "À venda" },
} satisfies Fields<VariationEntryJson>;

/**
 * The keys nome and descricao and their captions are the same as in productFields, but the two
 * maps share nothing: a caption changed there stays as it was here. The name under OF tells them
 * apart, so a map that is copied for another record needs a name of its own.
 */
export const etiquetaFields = {
  [OF]: "etiqueta.Etiqueta",
  nome: { caption: "Nome" },
  descricao: { caption: "Descrição" },
} satisfies Fields<EtiquetaJson>;

/**
 * The name alone has a caption here. A price table also has base, canal, grupos, clientes and
 * itens, as the tables in prices.test.ts show, and these get neither caption nor type from this
 * map. Whoever needs one for them has to add it under the member's path.
 */
export const tabelaPrecoFields = {
  [OF]: "tabelapreco.TabelaPreco",
  nome: { caption: "Nome" },
} satisfies Fields<TabelaPrecoJson>;

/**
 * The name under OF has no package before it, unlike the other names in these maps, so it can't be
 * worked out from their pattern and has to be kept as it is written. The caption of slug is the
 * same as that of "ecommerce.slug" in productFields, which is a separate entry.
 */
export const categoriaFields = {
  [OF]: "Categoria",
  code: { caption: "Código" },
  nome: { caption: "Nome" },
  slug: { caption: "Endereço na loja" },
} satisfies Fields<CategoriaJson>;

/**
 * The lookup of productFields.fabricanteId also says "nome", as a string of its own. Nothing ties
 * that string to the key here, so when the member is renamed both places have to change. The type
 * check on this map notices only the key.
 */
export const fabricanteFields = {
  [OF]: "fabricante.Fabricante",
  nome: { caption: "Nome" },
} satisfies Fields<FabricanteJson>;

/**
 * Belongs to VariationJson, while variationFields above belongs to VariationEntryJson; the two
 * can't stand in for each other. The key is name here, not nome as in the maps for labels, price
 * tables, categories and makers, because keys follow the members of the JSON type.
 */
export const variationVariationFields = {
  [OF]: "variation.Variation",
  name: { caption: "Nome" },
} satisfies Fields<VariationJson>;

/**
 * Covers the same JSON type as variationFields, but with a message name under OF and only the
 * three codes. The captions differ on purpose of place: code is "Código" here and "Código do
 * Produto" there. A change in one map doesn't reach the other, so look at both when a code gets a
 * new caption.
 */
export const variationEntryFields = {
  [OF]: "produto.VariationEntry",
  sku: { caption: "SKU" },
  code: { caption: "Código" },
  barcode: { caption: "Código de barras" },
} satisfies Fields<VariationEntryJson>;
