/*
 * Creates sample payment methods for a company, from cash and Pix to instalment cards and on-line
 * checkouts. The exported function goes through one fixed list and stores the entries whose name
 * the company doesn't have yet, so a second run leaves methods with those names as they are. Only
 * the size "full" takes the whole list; any other size takes its beginning, so the order of the
 * entries matters. Instalments come from one small helper and the acquirer's data from one shared
 * object, which keeps the card entries consistent.
 */
import {
  PaymentMethodSchema,
  type ParcelasJson,
  type PaymentMethodJson,
} from "#schema/PaymentMethod/payment_method_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

/**
 * Builds instalments numbered from 1 that fall due every 30 days. The fee is repeated in each one,
 * not divided: plan(3, 3.79) gives 30, 60 and 90 days, each with 3.79.
 */
const plan = (count: number, taxa: number): ParcelasJson[] =>
  Array.from({ length: count }, (_, index) => ({
    id: String(index + 1),
    numeroParcela: index + 1,
    dias: 30 * (index + 1),
    taxa,
  }));

const machine = { adquirenteNome: "Serra Pagamentos", adquirenteCnpj: "12345678000195" };

/**
 * Keep names unique, because the name decides whether a method already exists. The first five
 * entries also serve as the small sample, so a new one placed among them pushes another out.
 */
const methods: PaymentMethodJson[] = [
  { nome: "Dinheiro", tipoPagamento: "DINHEIRO", padrao: true },
  { nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 5 },
  {
    nome: "Pix com QR code",
    tipoPagamento: "PIX",
    descontoPercentual: 5,
    integration: {
      gateway: "GERENCIANET",
      gatewayAmbiente: "HOMOLOGACAO",
      gatewayPix: { chavePix: "12345678000195", segundosValidos: 900, cobrancaPresencial: true },
    },
  },
  {
    nome: "Cartão de débito",
    tipoPagamento: "CARTAO DEBITO",
    taxaAdm: 1.49,
    ...machine,
    adquirenteDiasRecebimentoTotal: 1,
  },
  {
    nome: "Cartão de crédito",
    tipoPagamento: "CARTAO CREDITO",
    taxaAdm: 2.89,
    ...machine,
    adquirenteDiasRecebimentoTotal: 30,
    lancarContasReceber: true,
  },
  {
    nome: "Crédito em 3 vezes",
    tipoPagamento: "CARTAO CREDITO",
    taxaAdm: 3.79,
    ...machine,
    lancarContasReceber: true,
    parcelas: plan(3, 3.79),
    valorVendaMaiorQue: 90,
  },
  {
    nome: "Boleto 30 dias",
    tipoPagamento: "BOLETO",
    lancarContasReceber: true,
    parcelas: plan(1, 0),
    tabelaPreco: "aprazo",
  },
  {
    nome: "Crediário da casa",
    tipoPagamento: "CREDIARIO",
    lancarContasReceber: true,
    parcelas: plan(3, 0),
    tabelaPreco: "aprazo",
  },
  {
    nome: "Vale alimentação",
    tipoPagamento: "VALE ALIMENTACAO",
    taxaAdm: 4.5,
    lancarContasReceber: true,
    parcelas: plan(1, 4.5),
  },
  { nome: "Carta de crédito", tipoPagamento: "CARTA CREDITO" },
  {
    nome: "Pix on-line",
    tipoPagamento: "PIX",
    descontoPercentual: 5,
    disponivelCheckout: true,
    checkoutNomeTela: "Pix com 5% de desconto",
    disponivelVenda: false,
    integration: {
      gateway: "GERENCIANET",
      gatewayAmbiente: "HOMOLOGACAO",
      gatewayPix: { chavePix: "12345678000195", segundosValidos: 900 },
    },
  },
  {
    nome: "Cartão on-line",
    tipoPagamento: "CARTAO CREDITO",
    taxaAdm: 3.99,
    ...machine,
    lancarContasReceber: true,
    parcelas: plan(3, 3.99),
    disponivelCheckout: true,
    checkoutNomeTela: "Cartão de crédito em até 3 vezes",
    disponivelVenda: false,
    integration: { gateway: "MERCADOPAGO", gatewayAmbiente: "HOMOLOGACAO", publicKey: "TEST-serra-azul-4b1d" },
  },
  {
    nome: "Boleto on-line",
    tipoPagamento: "BOLETO",
    lancarContasReceber: true,
    parcelas: plan(1, 0),
    disponivelCheckout: true,
    checkoutNomeTela: "Boleto",
    disponivelVenda: false,
    integration: { gateway: "PAGHIPER", gatewayAmbiente: "HOMOLOGACAO", gatewayDiasValidade: 3 },
  },
  {
    nome: "Cartão em página segura",
    tipoPagamento: "CARTAO CREDITO",
    taxaAdm: 3.49,
    ...machine,
    lancarContasReceber: true,
    disponivelCheckout: true,
    checkoutNomeTela: "Cartão na página do banco",
    disponivelVenda: false,
    integration: {
      gateway: "CIELO",
      gatewayAmbiente: "HOMOLOGACAO",
      modalidadeCartao: "MODALIDADE_CARTAO_REDIRECIONAMENTO",
    },
  },
];

/**
 * The default disponivelVenda: true is spread before the entry, so the on-line methods that say
 * false keep their false.
 */
const sample: Sample = (context, size) => {
  const records = context.records(PaymentMethodSchema);
  for (const method of size === "full" ? methods : methods.slice(0, 5)) {
    // Skip existing methods: the company may have sold already.
    if (!records.exists({ match: { nome: method.nome } })) records.create({ disponivelVenda: true, ...method });
  }
};
export default sample;
