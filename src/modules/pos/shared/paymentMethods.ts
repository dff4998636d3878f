/** What a payment method can be, and what a new one starts with. */
import type {
  GatewayIntegrationJson,
  ParcelasJson,
  PaymentMethodJson,
} from "#schema/PaymentMethod/payment_method_pb.js";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";

/** What a connection of the company says by itself: which gateway it is, in which environment, and its public key. */
export const connectionTerms = ({ service = "", environment, providerInfo }: IntegrationJson) => ({
  gateway: service.trim().toUpperCase(),
  gatewayAmbiente: environment === "ENVIRONMENT_TEST" ? "HOMOLOGACAO" : "PRODUCAO",
  publicKey: providerInfo?.configPayment?.publicKey ?? "",
});

export const cardBrands = [
  "VISA",
  "MASTERCARD",
  "ELO",
  "AMEX",
  "HIPERCARD",
  "HIPER",
  "DINERS",
  "CABAL",
  "SOROCRED",
  "BANESCARD",
  "JCB",
  "DISCOVER",
  "ALELO",
  "TICKET",
  "PLUXEE",
  "VR",
  "PIX",
];

export const gateways = [
  { value: "", text: "Nenhum" },
  { value: "MERCADOPAGO", text: "Mercado Pago" },
  { value: "PAGARME", text: "Pagar.me" },
  { value: "CIELO", text: "Cielo" },
  { value: "PAGHIPER", text: "PagHiper" },
  { value: "GERENCIANET", text: "Gerencianet" },
  { value: "BRAZILPAYS", text: "BrazilPays" },
];

export const priceTables = [
  { value: "", text: "Qualquer" },
  { value: "avista", text: "À vista" },
  { value: "aprazo", text: "A prazo" },
];

/** Members that hold nothing yet; the schema's types know only values. */
const none = <Name extends string>(...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, null])) as unknown as Record<Name, undefined>;

const newIntegration = (): GatewayIntegrationJson => ({
  ...none(
    "id",
    "name",
    "gateway",
    "gatewayAmbiente",
    "gatewayNomeFaturaCartao",
    "gatewayDiasValidade",
    "diasPagamentoAposVencimento",
    "convenioCobranca",
    "carteiraCobranca",
    "variacaoCarteiraCobranca",
    "gatewayWebhookUrl",
  ),
  modalidadeCartao: "MODALIDADE_CARTAO_TRANSPARENTE",
  gatewayPix: {
    ...none("segundosValidos", "chavePix", "pspUrlProducao", "pspUrlHomologacao", "pixWebhookUrl"),
    certificadoPix: none("arquivoNome", "validade", "conteudoUpload", "downloadLink"),
  },
});

const newFraudPolicy = () => ({
  enabled: false,
  holdPaymentWhilePending: true,
  integration: none("id", "name", "provider", "environment"),
  criteria: {
    paymentTypes: [] as string[],
    ...none("minAmount", "maxAmount", "minInstallments", "maxInstallments"),
    checkoutOnly: true,
    requireDeviceId: false,
  },
});

const newReviewPolicy = () => ({
  enabled: false,
  requiredAfterAntifraud: false,
  holdPaymentWhilePending: true,
  ...none("minAmount", "minInstallments", "reasonHint"),
});

export const newPaymentMethod = (): PaymentMethodJson => ({
  ...none(
    "id",
    "createdAt",
    "updatedAt",
    "nome",
    "disponivelCheckout",
    "disponivelVenda",
    "usarCarteiraCashback",
    "padrao",
    "lancarContasReceber",
    "naoMovimentaCaixa",
    "naoGeraComissao",
    "naoVerificaLimiteCredito",
    "naoEmiteNfseAutomatica",
    "naoEmiteNfce",
    "checkoutNomeTela",
    "adquirenteId",
    "adquirenteNome",
    "adquirenteCnpj",
    "bandeira",
    "caixaNome",
    "caixaId",
    "adquirenteDiasRecebimentoTotal",
    "tipoMoedaBaixa",
  ),
  integration: newIntegration(),
  antifraudPolicy: newFraudPolicy(),
  manualReviewPolicy: newReviewPolicy(),
});

/** A received record may lack whole parts; what it does hold wins, even nothing. */
export function completePaymentMethod(method: PaymentMethodJson): void {
  const integration = newIntegration();
  const { gatewayPix, ...given } = method.integration ?? {};
  const { certificadoPix, ...pix } = gatewayPix ?? {};
  method.integration = {
    ...integration,
    ...given,
    gatewayPix: {
      ...integration.gatewayPix,
      ...pix,
      certificadoPix: { ...integration.gatewayPix!.certificadoPix, ...certificadoPix },
    },
  };
  const fraud = newFraudPolicy();
  const { integration: checker, criteria, ...policy } = method.antifraudPolicy ?? {};
  method.antifraudPolicy = {
    ...fraud,
    ...policy,
    integration: { ...fraud.integration, ...checker },
    criteria: { ...fraud.criteria, ...criteria },
  };
  if (!Array.isArray(method.antifraudPolicy.criteria!.paymentTypes)) method.antifraudPolicy.criteria!.paymentTypes = [];
  method.manualReviewPolicy = { ...newReviewPolicy(), ...method.manualReviewPolicy };
  if (!Array.isArray(method.parcelas)) method.parcelas = [];
}

/** Instalments at even intervals; what was typed for a number that stays is kept. */
export const instalmentPlan = (count: number, interval: number, before: readonly ParcelasJson[] = []): ParcelasJson[] =>
  Array.from({ length: Math.min(Math.max(0, Math.trunc(count) || 0), 99) }, (_, index) => ({
    id: before[index]?.id ?? String(index + 1),
    numeroParcela: index + 1,
    dias: Math.max(0, interval) * (index + 1),
    juros: before[index]?.juros ?? 0,
    taxa: before[index]?.taxa ?? 0,
  }));
