/** Fiscal data that an AI model proposes for products, and how they are taken over. */
import type { SugestaoFiscalJson } from "#schema/produto/ai_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";

/** So many products are classified in one call. */
export const MOST_PRODUCTS = 20;

export interface Proposal {
  key: "ncm" | "cest" | "tributacao" | "servico";
  caption: string;
  before: string;
  after: string;
  /** What the product takes. */
  changes: ProdutoJson;
}

/** The proposed values that differ from the product's own. */
export function proposalsOf(product: ProdutoJson, { ncm, tributacao, servicoNfse }: SugestaoFiscalJson): Proposal[] {
  const code = servicoNfse?.codigoServicoCodigo ?? "";
  const own = product.servicoNfse;
  // A CEST belongs to its NCM: that of another one goes.
  const isForeign = Boolean(ncm?.codigo && ncm.codigo !== product.ncm && !ncm.cest && product.cest);
  const all: Proposal[] = [
    { key: "ncm", caption: "NCM", before: product.ncm ?? "", after: ncm?.codigo ?? "", changes: { ncm: ncm?.codigo } },
    {
      key: "cest",
      caption: "CEST",
      before: product.cest ?? "",
      after: ncm?.cest ?? "",
      changes: { cest: ncm?.cest ?? "" },
    },
    {
      key: "tributacao",
      caption: "Tributação",
      before: product.tributacaoNome ?? "",
      after: tributacao?.id === product.tributacaoId ? (product.tributacaoNome ?? "") : (tributacao?.nome ?? ""),
      changes: { tributacaoId: tributacao?.id, tributacaoNome: tributacao?.nome },
    },
    {
      key: "servico",
      caption: "Código de serviço",
      before: product.servicoNfse?.codigoServicoCodigo ?? "",
      after: code,
      // Another code keeps CNAE and NBS.
      changes: {
        servicoNfse: {
          ...servicoNfse,
          cnaeCodigo: own?.cnaeCodigo || servicoNfse?.cnaeCodigo,
          codigoNbs: own?.codigoNbs || servicoNfse?.codigoNbs,
        },
      },
    },
  ];
  return all.filter(({ key, before, after }) => (after ? after !== before : key === "cest" && isForeign));
}

export const mergeChanges = (proposals: readonly Proposal[]): ProdutoJson =>
  Object.assign({}, ...proposals.map(({ changes }) => changes)) as ProdutoJson;
