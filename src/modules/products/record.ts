/** A product as the form holds it: every member that a field binds to is there. */
import type { ProdutoJson, ProdutoVariationJson } from "#schema/produto/produto_pb.js";

export const newVariation = (): ProdutoVariationJson => ({
  templateId: "",
  templateName: "",
  isVariationChild: false,
  variationKey: "",
  displayName: "",
  attributes: {},
  hiddenFromProductSearch: false,
  sku: "",
  code: "",
});

export const newProduct = (): ProdutoJson => ({
  nome: "",
  situacao: "ATIVO",
  codigoProduto: "",
  codigoBarra: "",
  codes: [],
  codigoReferencia: "",
  descricao: "",
  aplicacao: "",
  tags: [],
  categoriaId: "",
  categoriaNome: "",
  fabricanteId: "",
  fabricanteNome: "",
  un: "UN",
  unTrib: "",
  isFracionavel: false,
  localizacoes: [],
  composto: false,
  composicao: [],
  composicaoFixa: false,
  ncm: "",
  cest: "",
  tributacaoId: "",
  tributacaoNome: "",
  dadosFiscais: { icmsOrigem: "0" },
  servicoNfse: {},
  media: [],
  ecommerce: { availableOnline: false, featured: false },
  vehicle: {},
  variation: newVariation(),
  variations: {},
});

/** The record over the model, and the single reference code of older records among the others. */
export function normalizeProduct(record: ProdutoJson): ProdutoJson {
  const model = newProduct();
  const codes = record.codes?.length ? record.codes : [record.codigoReferencia ?? ""].filter(Boolean);
  return {
    ...model,
    ...record,
    codes,
    codigoReferencia: "",
    vehicle: { ...model.vehicle, ...record.vehicle },
    ecommerce: { ...model.ecommerce, ...record.ecommerce },
    dadosFiscais: { ...model.dadosFiscais, ...record.dadosFiscais },
    servicoNfse: { ...model.servicoNfse, ...record.servicoNfse },
    variation: {
      ...model.variation,
      ...record.variation,
      attributes: { ...model.variation!.attributes, ...record.variation?.attributes },
    },
  };
}

/** The kind of a media item travels by name; older servers write its number. */
export const isVideo = ({ mediaType }: { mediaType?: unknown }): boolean => mediaType === "VIDEO" || mediaType === 2;
