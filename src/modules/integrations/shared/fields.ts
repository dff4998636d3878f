/*
 * Describes the fields of connections, webhooks and WhatsApp templates: their captions, their
 * types and the options to choose from. The options are built once, when the module loads, from
 * the provider catalogue and from the category labels below. Those labels also serve to turn a
 * category number into its text.
 */
import type { IntegrationJson, WebhookJson, WhatsAppTemplateJson } from "#schema/integrations/integrations_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { providerCatalog } from "./catalog.ts";
import { categoryNames, type CategoryName } from "./integrationEnums.ts";

/**
 * The order here is the order of the options. A category left out gets no option, and its label is
 * empty.
 */
const categoryLabels: Partial<Record<CategoryName, string>> = {
  PAYMENT: "Pagamentos",
  BANKING: "Bancos",
  ECOMMERCE: "E-commerce",
  CRM: "CRM",
  COMMUNICATION: "Comunicação",
  FISCAL: "Fiscal",
  LOGISTICS: "Logística",
  ACCOUNTING: "Contabilidade",
  MARKETPLACE: "Marketplace",
  SOCIAL: "Redes Sociais",
  CLOUD: "Nuvem",
  RENTAL: "Locação",
  MONITORING: "Monitoramento",
  ANTIFRAUD: "Antifraude",
  ADS: "Anúncios",
  AI: "Inteligência artificial",
  AI_TOOLS: "Ferramentas de IA",
  CLOUD_STORAGE: "Arquivos na nuvem",
  STOCK_IMAGES: "Bancos de imagens",
  DESIGN: "Design",
};

/**
 * Goes from number to name to label: 5 gives "COMMUNICATION" and then "Comunicação". 0, 20 and
 * numbers past the list have no label and give an empty text.
 */
export const categoryLabel = (number: number): string => categoryLabels[categoryNames[number] as CategoryName] ?? "";

/**
 * The short name gets back the prefix that `categoryNumber` takes off: `CRM` becomes
 * `PROVIDER_CATEGORY_CRM`.
 */
const categoryOptions = Object.entries(categoryLabels).map(([name, label]) => ({
  value: `PROVIDER_CATEGORY_${name}`,
  label,
}));

/**
 * `satisfies` checks the keys against the message type and still keeps the exact type of this
 * object.
 */
export const integrationFields = {
  [OF]: "integrations.Integration",
  name: { caption: "Nome" },
  service: {
    caption: "Serviço",
    options: providerCatalog.map(({ service = "", name = "" }) => ({ value: service, label: name })),
  },
  description: { caption: "Descrição" },
  status: {
    caption: "Status",
    options: [
      { value: "INTEGRATION_STATUS_CONNECTED", label: "Conectada" },
      { value: "INTEGRATION_STATUS_DISCONNECTED", label: "Desconectada" },
      { value: "INTEGRATION_STATUS_ERROR", label: "Erro" },
    ],
  },
  "providerInfo.category": { caption: "Categoria", options: categoryOptions },
  activationStatus: {
    caption: "Ativação",
    options: [
      { value: "INTEGRATION_ACTIVATION_STATUS_ACTIVE", label: "Ativa" },
      { value: "INTEGRATION_ACTIVATION_STATUS_INACTIVE", label: "Inativa" },
    ],
  },
  isDefault: { caption: "Padrão", type: "boolean" },
} satisfies Fields<IntegrationJson>;

export const webhookFields = {
  [OF]: "integrations.Webhook",
  url: { caption: "Endereço que recebe os avisos" },
} satisfies Fields<WebhookJson>;

export const whatsAppTemplateFields = {
  [OF]: "integrations.WhatsAppTemplate",
  name: { caption: "Nome" },
  header: { caption: "Título" },
  body: { caption: "Texto" },
  footer: { caption: "Rodapé" },
} satisfies Fields<WhatsAppTemplateJson>;
