import { IntegrationSchema, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

const connected = { status: "INTEGRATION_STATUS_CONNECTED", activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE" } as const;

const accounts: (IntegrationJson & { id: string })[] = [
  {
    id: "conta-whatsapp-balcao",
    ...connected,
    name: "WhatsApp do balcão",
    service: "velquor",
    channel: "CHANNEL_WHATSAPP",
    isDefault: true,
    connectionFieldValues: { whatsapp_phone: "31998765500" },
  },
  {
    id: "conta-whatsapp-entregas",
    ...connected,
    name: "WhatsApp das entregas",
    service: "velquor",
    channel: "CHANNEL_WHATSAPP",
    connectionFieldValues: { whatsapp_phone: "31998765511" },
  },
  {
    id: "conta-whatsapp-oficial",
    ...connected,
    name: "Empório Serra Azul",
    service: "whatsapp",
    channel: "CHANNEL_WHATSAPP_OFFICIAL",
    connectionFieldValues: { whatsapp_phone: "3132215500" },
  },
  { id: "conta-email", ...connected, name: "contato@serraazul.example", service: "smtp", channel: "CHANNEL_EMAIL", isDefault: true },
  {
    id: "gateway-cartoes", ...connected, name: "Cartões da loja", service: "mercadopago", environment: "ENVIRONMENT_TEST", providerInfo: { category: "PROVIDER_CATEGORY_PAYMENT" },
  },
  {
    id: "gateway-pix", ...connected, name: "Pix da loja", service: "gerencianet", environment: "ENVIRONMENT_TEST", providerInfo: { category: "PROVIDER_CATEGORY_PAYMENT" },
  },
  {
    id: "antifraude", ...connected, name: "Análise de risco", service: "antifraude", environment: "ENVIRONMENT_TEST", providerInfo: { category: "PROVIDER_CATEGORY_ANTIFRAUD" },
  },
  { id: "conta-sms", ...connected, name: "SMS da loja", service: "twilio", channel: "CHANNEL_SMS", isDefault: true },
  {
    id: "conta-whatsapp-antiga",
    name: "WhatsApp antigo",
    service: "velquor",
    channel: "CHANNEL_WHATSAPP",
    status: "INTEGRATION_STATUS_ERROR",
    connectionFieldValues: { whatsapp_phone: "31991230000" },
  },
];

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  for (const { id, ...account } of accounts) context.records(IntegrationSchema).create(account, id);
};
export default sample;
export const demoOnly = true;
