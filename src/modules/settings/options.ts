/** What the settings offer to choose from. */
import type {
  AbastecimentoPagoNaMaquininhaJson,
  BaixaEstoqueMomentoJson,
  ContractRenewPricingJson,
} from "#schema/config/sales_pb.js";
import type { AmbientePadraoJson } from "#schema/config/fiscal_pb.js";

interface Option<Value> {
  text: string;
  value: Value;
}

export const vendas = {
  precoVendaPadrao: [
    { text: "A vista", value: "avista" },
    { text: "A prazo", value: "aprazo" },
    { text: "Atacado", value: "atacado" },
  ],
  baixaEstoqueMomento: [
    { text: "Ao adicionar o item (padrão)", value: "BAIXA_ESTOQUE_MOMENTO_ITEM" },
    { text: "No fechamento do pedido/OS", value: "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" },
  ] satisfies Option<BaixaEstoqueMomentoJson>[],
  abastecimentoPagoNaMaquininha: [
    {
      text: "Não vende: só concilia a venda da maquininha (padrão)",
      value: "ABASTECIMENTO_PAGO_NA_MAQUININHA_NAO_VENDE",
    },
    { text: "Fecha a venda", value: "ABASTECIMENTO_PAGO_NA_MAQUININHA_FATURA" },
    { text: "Fecha a venda e emite a NFC-e", value: "ABASTECIMENTO_PAGO_NA_MAQUININHA_FATURA_NFCE" },
  ] satisfies Option<AbastecimentoPagoNaMaquininhaJson>[],
  tipoEmissaoProdutosCompostos: [
    { text: "Somente o produto composto", value: 1 },
    { text: "Somente composição", value: 2 },
    { text: "Produto composto e composição", value: 3 },
  ],
  comissaoTipoVencimento: [
    { text: "Em número de dias", value: "n" },
    { text: "Em dia fixo do mês", value: "d" },
  ],
  tipoGeracaoNfe: [
    { text: "Autoriza direto", value: 1 },
    { text: "Apenas geração", value: 2 },
  ],
  impressaoPadrao: [
    { text: "Folha A4", value: "a4" },
    { text: "Bobina (cupom)", value: "bobina" },
  ],
  codificacaoBalanca: [
    { text: "Com o peso", value: "peso" },
    { text: "Com o valor", value: "valor" },
  ],
};

export const renewPricingModeOptions: Option<ContractRenewPricingJson>[] = [
  { text: "Valores atuais do cadastro", value: "CONTRACT_RENEW_PRICING_CURRENT" },
  { text: "Clonar valores existentes", value: "CONTRACT_RENEW_PRICING_CLONE" },
];

export const environments: Option<AmbientePadraoJson>[] = [
  { text: "Produção", value: "AMBIENTE_PADRAO_PRODUCAO" },
  { text: "Homologação (testes)", value: "AMBIENTE_PADRAO_HOMOLOGACAO" },
];

/** The setting of the MDF-e says it with a letter. */
export const mdfeEnvironments = [
  { text: "Produção", value: "p" },
  { text: "Homologação (testes)", value: "h" },
];

export const validations = {
  razaoSocial: [
    { required: true, message: "Campo obrigatório" },
    { min: 2, max: 60, message: "Campo deve ter entre 2 e 60 caracteres" },
  ],
  name2: [{ min: 5, max: 60, message: "Nome deve ter entre 5 e 60 caracteres" }],
};
