/** What a company starts with, and the form in which its configuration reaches every reader. */
import type { ConfigJson } from "#schema/config/config_pb.js";
import type { OticaConfigJson } from "#schema/config/sales_pb.js";

/** The settings of a new company. The gateway answers them as well, until the company saves its own. */
export const newConfig = (): ConfigJson => ({
  nome: "",
  vendas: {
    vendeProduto: true,
    vendeServico: true,
    usaCondicaoPagamento: true,
    perguntaImprimirPosVenda: true,
    precoVendaPadrao: "avista",
    impressaoPadrao: "a4",
    codificacaoBalanca: "peso",
    orcamentoDiasValidade: 15,
    orcamentoDiasAvisoValidade: 3,
    qrCodeDocumentoDiasValidade: 30,
    // Commissions are paid with the month's wages. Due at once, they would hide the bills that are really late.
    comissaoProdutoTipoVencimento: "n",
    comissaoProdutoVencimentoValor: 30,
    comissaoServicoTipoVencimento: "n",
    comissaoServicoVencimentoValor: 30,
    tipoEmissaoProdutosCompostos: 1,
    consumo: { type: "table" },
  },
  dfe: {
    tipoGeracaoNfe: 1,
    nfeConfig: { ambientePadrao: "AMBIENTE_PADRAO_PRODUCAO", seriePadrao: 1, proximoNumero: 1 },
    nfceConfig: { ambientePadrao: "AMBIENTE_PADRAO_PRODUCAO", seriePadrao: 1, proximoNumero: 1 },
    nfseConfig: { ambientePadrao: "AMBIENTE_PADRAO_PRODUCAO", seriePadrao: 1, proximoNumero: 1 },
    ...transportConfig(),
  },
  smtp: { port: 587, starttls: true },
});

/** Fills in series and numbers of transport documents, which start at 1. */
const transportConfig = ({ mdfeConfig = {}, cteConfig = {} }: NonNullable<ConfigJson["dfe"]> = {}) => ({
  mdfeConfig: {
    ...mdfeConfig,
    ambientePadrao: mdfeConfig.ambientePadrao || "p",
    seriePadrao: mdfeConfig.seriePadrao || 1,
    proximoNumero: mdfeConfig.proximoNumero || 1,
  },
  cteConfig: {
    ...cteConfig,
    ambientePadrao: cteConfig.ambientePadrao || ("AMBIENTE_PADRAO_PRODUCAO" as const),
    seriePadrao: cteConfig.seriePadrao || 1,
    proximoNumero: cteConfig.proximoNumero || 1,
  },
});

/** Fills in the optics settings. A prescription's validity is never 0 months; the other members may be 0. */
const completeOptics = (stored: OticaConfigJson = {}): OticaConfigJson => ({
  oticoResponsavelNome: stored.oticoResponsavelNome ?? "",
  oticoResponsavelRegistro: stored.oticoResponsavelRegistro ?? "",
  permiteExameLoja: stored.permiteExameLoja ?? false,
  prazoPadraoDiasUteis: stored.prazoPadraoDiasUteis ?? 0,
  diasMontagem: stored.diasMontagem ?? 0,
  prazoLaboratorioDiasUteis: { ...stored.prazoLaboratorioDiasUteis },
  validadeReceitaMeses: stored.validadeReceitaMeses || 12,
  validadeReceitaMesesCrianca: stored.validadeReceitaMesesCrianca || 6,
  diasAdaptacao: stored.diasAdaptacao || 30,
});

/** Sections that screens write into, added where the company has not stored them. */
const sections = {
  logomarca: {},
  vendas: { contractSettings: {}, consumo: {}, otica: {}, integracoes: { nfe: {} } },
  dfe: {
    cnaePrincipal: {},
    contador: {},
    nfeConfig: {},
    nfceConfig: {},
    nfseConfig: { servicoPadrao: {} },
    mdfeConfig: {},
    cteConfig: {},
    farmacia: {},
  },
  financeiro: {},
  smtp: {},
  geral: {},
  suporte: {},
  aiChat: {},
  vendasAutorizadas: {},
  portalSettings: { socialLinks: {} },
  checkout: {},
  compras: {},
  esign: {},
};

type Complete<Section, Shape> = Section & {
  [Name in keyof Section & keyof Shape]-?: Complete<NonNullable<Section[Name]>, Shape[Name]>;
};
export type CompleteConfig = Complete<ConfigJson, typeof sections>;

function complete(section: Record<string, unknown>, shape: object): void {
  for (const [name, inner] of Object.entries(shape)) complete((section[name] ??= {}) as Record<string, unknown>, inner);
}

/** Fills in the missing parts of a loaded configuration; existing values stay. */
export function completeConfig(config: ConfigJson): CompleteConfig {
  complete(config as Record<string, unknown>, sections);
  const { vendas, dfe } = config as CompleteConfig;
  Object.assign(dfe, transportConfig(dfe));
  vendas.otica = completeOptics(vendas.otica);
  return config as CompleteConfig;
}
