/*
 * Fills the store with the ready-made connections of one demo shop, and does so at the full sample
 * size alone. Each entry of a fixed list is joined with what the catalogue knows about its service
 * and stored as a record under its own id, with a short history that matches its status. Connected
 * entries, apart from those of velquor, then get an access token from the played providers, which
 * is kept under the same id. The record itself names the secret it has but does not contain its
 * value.
 */
import { IntegrationSchema, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { catalogEntry } from "../../../src/modules/integrations/shared/catalog.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { event, underBothNames } from "./shared/connections.ts";
import { keepCredentials } from "./shared/credentials.ts";
import { grantAccess, playedKey } from "./shared/playedProviders.ts";

/**
 * Spread into an entry before its other fields, so an entry can still override one of the two:
 * banco-imagens is connected but sets its activation back to inactive. The const assertion keeps
 * the literal types, which the enum fields of IntegrationJson need.
 */
const connected = {
  status: "INTEGRATION_STATUS_CONNECTED",
  activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
} as const;

/**
 * The id is made mandatory here because it is both the key of the record and the key of its
 * credentials. Entries in the error state leave out the connected fragment and so carry no
 * activation status.
 */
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
    connectionFieldValues: {
      whatsapp_phone: "3132215500",
      phone_number_id: "109361258837001",
      business_account_id: "104996122399160",
    },
  },
  {
    id: "conta-email",
    ...connected,
    name: "contato@serraazul.example",
    service: "smtp",
    channel: "CHANNEL_EMAIL",
    isDefault: true,
  },
  {
    id: "gateway-cartoes",
    ...connected,
    name: "Cartões da loja",
    service: "mercadopago",
    environment: "ENVIRONMENT_TEST",
    providerInfo: { category: "PROVIDER_CATEGORY_PAYMENT" },
  },
  {
    id: "gateway-pix",
    ...connected,
    name: "Pix da loja",
    service: "gerencianet",
    environment: "ENVIRONMENT_TEST",
    providerInfo: { category: "PROVIDER_CATEGORY_PAYMENT" },
  },
  {
    id: "antifraude",
    ...connected,
    name: "Análise de risco",
    service: "clearsale",
    environment: "ENVIRONMENT_TEST",
    providerInfo: { category: "PROVIDER_CATEGORY_ANTIFRAUD" },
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
  {
    id: "ia-principal",
    ...connected,
    name: "IA da empresa",
    service: "openai",
    isDefault: true,
    connectionFieldValues: { model: "gpt-5-mini", base_url: "https://api.openai.com/v1" },
  },
  {
    id: "ia-reserva",
    ...connected,
    name: "IA de reserva",
    service: "mistral",
    isDefault: true,
    connectionFieldValues: { model: "mistral-small-latest", base_url: "https://api.mistral.ai/v1" },
  },
  { id: "mercado-livre", ...connected, name: "Loja Serra Azul", service: "mercadolivre", isDefault: true },
  {
    id: "pagina-facebook",
    ...connected,
    name: "Empório Serra Azul",
    service: "facebook",
    channel: "CHANNEL_FACEBOOK",
    isDefault: true,
    connectionFieldValues: {
      page_id: "501",
      pageId: "501",
      page_name: "Empório Serra Azul",
      pageName: "Empório Serra Azul",
    },
  },
  {
    id: "perfil-instagram",
    ...connected,
    name: "@serraazul",
    service: "instagram",
    channel: "CHANNEL_INSTAGRAM",
    isDefault: true,
    connectionFieldValues: {
      instagramUsername: "serraazul",
      instagramName: "Empório Serra Azul",
      instagramFollowersCount: "1840",
    },
  },
  {
    id: "analytics-loja",
    ...connected,
    name: "Loja Serra Azul",
    service: "googleanalytics",
    isDefault: true,
    connectionFieldValues: { measurement_id: "G-SERRA501", measurementId: "G-SERRA501" },
  },
  { id: "reservas-carros", ...connected, name: "HQ Rental", service: "hqrental", isDefault: true },
  { id: "drive-empresa", ...connected, name: "Drive da empresa", service: "googledrive", isDefault: true },
  {
    id: "banco-imagens",
    ...connected,
    name: "Pexels",
    service: "pexels",
    activationStatus: "INTEGRATION_ACTIVATION_STATUS_INACTIVE",
    isDefault: true,
  },
  { id: "crm-externo", name: "CRM antigo", service: "hubspot", status: "INTEGRATION_STATUS_ERROR", isDefault: true },
];

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  // One moment serves all records, so the two history entries of a record share the same time and
  // only their place in the array tells which came first.
  const now = new Date().toISOString();
  // The id is taken out of the entry because create receives it as a separate argument.
  for (const { id, ...account } of accounts) {
    const { service = "", name = "", status, providerInfo } = account;
    // A service without a catalogue entry is tolerated: the lookups on entry below then give
    // undefined instead of throwing.
    const entry = catalogEntry(service);
    const isGood = status === "INTEGRATION_STATUS_CONNECTED";
    const isConsent = entry?.authenticationType === "AUTHENTICATION_TYPE_OAUTH2";
    // Decides both the savedSecrets of the record and whether a token is kept, so the two agree.
    // For example, conta-whatsapp-balcao is connected but belongs to velquor, so it gets a passed
    // check in its history and no secret; crm-externo failed, so it gets neither.
    const isKeyed = isGood && service !== "velquor";
    // The order of the spreads matters. The account comes after the general fields and could
    // replace them, while providerInfo comes after the account and merges its values, with
    // provider and category taken from the catalogue. The category written in the list above
    // therefore gives way to the catalogue's. Where the entry has no authentication type of its
    // own, the first of its authOptions supplies it.
    context.records(IntegrationSchema).create(
      underBothNames({
        integrationType: "INTEGRATION_TYPE_COMPANY",
        authenticationType: entry?.authenticationType ?? entry?.authOptions?.[0].authenticationType,
        oauth2Type: entry?.oauth2Type,
        basicFields: { createdAt: now, updatedAt: now },
        ...account,
        providerInfo: { ...providerInfo, provider: entry?.provider, category: entry?.category },
        savedSecrets: isKeyed ? ["accessToken"] : [],
        history: [
          { createdAt: now, action: event.made, description: "Integração criada" },
          isGood
            ? { createdAt: now, action: event.passed, description: "Conexão verificada com sucesso." }
            : {
                createdAt: now,
                action: event.failed,
                description: "A chave não foi aceita. Confira se ela foi copiada inteira.",
              },
        ],
      }),
      id,
    );
    if (!isKeyed) continue;
    // Services that sign in by OAuth get an access granted to account 1001 under the connection's
    // name; the others get a key for their service. Both come from the same store as the record,
    // so the played providers and the connection share one state.
    const accessToken = isConsent
      ? grantAccess(context.store, { service, account: "1001", accountName: name })
      : playedKey(context.store, service);
    keepCredentials(context, id, { accessToken });
  }
};
export default sample;
export const demoOnly = true;
