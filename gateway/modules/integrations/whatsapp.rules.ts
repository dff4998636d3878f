/** WhatsApp connections: the code that a phone reads, the pace of bulk messages, and the templates that are approved outside. */
import { randomBytes } from "node:crypto";
import { IntegrationSchema, IntegrationsService, type IntegrationJson, type WhatsAppTemplateJson } from "#schema/integrations/integrations_pb.js";
import { serviceKey } from "../../../src/modules/integrations/shared/catalog.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, unavailable } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { clearQueue } from "../messages/shared/sending.ts";
import { checkConnection, checked, event } from "./shared/connections.ts";
import { credentialsOf } from "./shared/credentials.ts";

const connections = IntegrationsService.method;
const stoppers = ["financeiro.cobranca.altera", "sistema.integracao.altera", "vendas.plano_cobranca.altera", "marketing.campanha.cria"];
const PAIRING = "gateway.WhatsAppPairing";
const TEMPLATES = "gateway.WhatsAppTemplates";
const MINUTE = 60_000;

function phoneConnection(context: Context, id = ""): IntegrationJson {
  const integration = context.records(IntegrationSchema).get(id);
  if (serviceKey(integration.service) !== "velquor") throw invalid("Esta conexão não usa o celular.", "integrationId");
  return integration;
}

const isLinked = ({ status, connectionFieldValues }: IntegrationJson) => status === "INTEGRATION_STATUS_CONNECTED" && Boolean(connectionFieldValues?.whatsapp_phone);

interface Pairing {
  code: string;
  until: number;
  userName: string;
}

const pairingOf = ({ store, orgId }: Context, id: string): Pairing | undefined => {
  const found = store.get(PAIRING, orgId, id)?.data as unknown as Pairing | undefined;
  return found && found.until > Date.now() ? found : undefined;
};

rule(connections.whatsAppWebStatus, ({ integrationId = "" }, context) => {
  const integration = phoneConnection(context, integrationId);
  const { whatsapp_phone: phone = "", whatsapp_account_name: accountName = "" } = integration.connectionFieldValues ?? {};
  const connected = isLinked(integration);
  return { connected, state: connected ? "connected" : pairingOf(context, integrationId) ? "waiting" : "disconnected", phone: connected ? phone : "", accountName };
});

rule(connections.whatsAppWebQrCode, ({ integrationId = "" }, context) => {
  if (isLinked(phoneConnection(context, integrationId))) return { connected: true };
  const kept = pairingOf(context, integrationId);
  const pairing: Pairing = kept ?? { code: `orbiva-celular:${randomBytes(18).toString("base64url")}`, until: Date.now() + 2 * MINUTE, userName: context.user.name ?? "" };
  if (!kept) context.store.put(PAIRING, context.orgId, { id: integrationId, data: pairing as unknown as JsonObject });
  return { code: pairing.code, expiresAt: new Date(pairing.until).toISOString() };
});

rule(connections.disconnectWhatsAppWeb, ({ id = "" }, context) =>
  context.transaction(() => {
    const { connectionFieldValues: { whatsapp_phone: _phone, whatsapp_jid: _jid, ...values } = {}, ...integration } = phoneConnection(context, id);
    const told = checked(context, { ...integration, connectionFieldValues: values }, { status: "INTEGRATION_STATUS_DISCONNECTED", message: "Celular desconectado", milliseconds: 0 });
    return { integration: context.records(IntegrationSchema).update(id, told) };
  }),
);

/** Codes that wait for a phone, of all companies on this machine. */
export const waitingCodes = (store: Store, orgs: string[]): { org: string; id: string; name: string }[] =>
  orgs.flatMap((org) => {
    const context = new Context(store, { orgId: org });
    return context.records(IntegrationSchema).list().filter(({ id = "" }) => pairingOf(context, id)).map(({ id = "", name = "" }) => ({ org, id, name }));
  });

/** A phone reads the code. */
export function linkPhone(store: Store, org: string, id: string, phone: string): void {
  const context = new Context(store, { orgId: org });
  const pairing = pairingOf(context, id);
  if (!pairing) throw notFound("Este código já venceu.");
  context.transaction(() => {
    const integration = phoneConnection(context, id);
    store.remove(PAIRING, org, id);
    context.records(IntegrationSchema).update(id, {
      ...integration,
      status: "INTEGRATION_STATUS_CONNECTED",
      connectionFieldValues: { ...integration.connectionFieldValues, whatsapp_phone: phone, whatsapp_jid: `55${phone}`, whatsapp_account_name: "Celular da empresa" },
      history: [...(integration.history ?? []), { createdAt: new Date().toISOString(), action: event.passed, triggeredByUserName: pairing.userName, description: "Celular conectado" }],
    });
  });
}

rule(connections.getWhatsAppPacing, ({ id = "" }, context) => {
  const { dailySendLimit = 0, sendDelayMinSeconds = 0, sendDelayMaxSeconds = 0 } = context.records(IntegrationSchema).get(id).providerInfo?.configWhatsapp ?? {};
  return { dailySendLimit, sendDelayMinSeconds, sendDelayMaxSeconds };
});

/** Whoever sends charges or campaigns may stop them. */
rule(connections.clearWhatsAppQueue, ({ integrationId }, context) => {
  if (!stoppers.some((right) => context.can(right))) context.demand(stoppers[0]);
  return { cancelled: clearQueue(context, integrationId) };
});

// --- Templates: they are approved a minute after they were sent in

interface KeptTemplate extends WhatsAppTemplateJson {
  sentAt: number;
}

function officialConnection(context: Context, id: string): IntegrationJson {
  const integration = context.records(IntegrationSchema).get(id);
  if (serviceKey(integration.service) !== "whatsapp") throw invalid("Modelos aprovados são da conexão oficial do WhatsApp.", "integrationId");
  return integration;
}

const templatesOf = ({ store, orgId }: Context, id: string) => (store.get(TEMPLATES, orgId, id)?.data.templates ?? []) as unknown as KeptTemplate[];
const keepTemplates = ({ store, orgId }: Context, id: string, templates: KeptTemplate[]) => store.put(TEMPLATES, orgId, { id, data: { templates: templates as unknown as JsonObject[] } });

const shown = ({ sentAt, ...template }: KeptTemplate): WhatsAppTemplateJson => ({ ...template, status: Date.now() - sentAt > MINUTE ? "APPROVED" : "PENDING" });

rule(connections.listWhatsAppTemplates, ({ integrationId = "" }, context) => {
  officialConnection(context, integrationId);
  return { templates: templatesOf(context, integrationId).map(shown) };
});

rule(connections.createWhatsAppTemplate, ({ integrationId = "", template }, context) => {
  const { status } = officialConnection(context, integrationId);
  if (status !== "INTEGRATION_STATUS_CONNECTED") throw invalid("A conexão oficial do WhatsApp está desconectada.");
  const { name = "", body = "" } = template ?? {};
  if (!/^[a-z\d_]+$/.test(name)) throw invalid("O nome do modelo usa somente letras minúsculas, números e sublinhados.", "template.name");
  if (!body.trim()) throw invalid("Escreva o texto do modelo.", "template.body");
  const templates = templatesOf(context, integrationId);
  if (templates.some((other) => other.name === name)) throw invalid(`Já existe um modelo com o nome "${name}".`, "template.name");
  const made: KeptTemplate = { ...template, id: newId(), sentAt: Date.now() };
  keepTemplates(context, integrationId, [...templates, made]);
  return { template: shown(made) };
});

rule(connections.deleteWhatsAppTemplate, ({ integrationId = "", name = "" }, context) => {
  officialConnection(context, integrationId);
  const templates = templatesOf(context, integrationId);
  if (!templates.some((template) => template.name === name)) throw notFound("Este modelo já foi excluído.");
  keepTemplates(context, integrationId, templates.filter((template) => template.name !== name));
  return { name };
});

// --- The guided connection of Meta: it needs an app that Meta has approved, which a demonstration has not

const notConfigured = "O onboarding guiado do WhatsApp Business não está configurado neste ambiente.";
rule(connections.getEmbeddedSignupConfig, () => ({ configured: false, apiVersion: "v22.0", message: notConfigured }));
rule(connections.exchangeEmbeddedSignupCode, () => {
  throw unavailable("A conexão guiada do WhatsApp Business");
});

rule(connections.finalizeWhatsAppOnboarding, async ({ id = "" }, context) => {
  const records = context.records(IntegrationSchema);
  const check = await checkConnection(context, officialConnection(context, id), credentialsOf(context, id));
  const integration = context.transaction(() => records.update(id, checked(context, records.get(id), check)));
  if (check.status !== "INTEGRATION_STATUS_CONNECTED") throw invalid(check.message);
  return { integration };
});
