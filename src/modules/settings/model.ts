/** What a company starts with. The gateway answers it as well, until the company saves settings of its own. */
import type { ConfigJson } from "#schema/config/config_pb.js";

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
    comissaoProdutoTipoVencimento: "n",
    comissaoServicoTipoVencimento: "n",
    tipoEmissaoProdutosCompostos: 1,
    contractSettings: {},
    consumo: { type: "table" },
    otica: {},
  },
  dfe: {
    tipoGeracaoNfe: 1,
    nfeConfig: { ambientePadrao: "AMBIENTE_PADRAO_PRODUCAO", seriePadrao: 1, proximoNumero: 1 },
    nfceConfig: { ambientePadrao: "AMBIENTE_PADRAO_PRODUCAO", seriePadrao: 1, proximoNumero: 1 },
    nfseConfig: { ambientePadrao: "AMBIENTE_PADRAO_PRODUCAO", seriePadrao: 1, proximoNumero: 1 },
  },
  financeiro: {},
  smtp: { port: 587, starttls: true },
  geral: {},
});
