/** WhatsApp connections: the code that a phone reads, the pace of bulk messages, and the templates that are approved outside. */
import { randomBytes } from "node:crypto";
import {
  IntegrationSchema,
  IntegrationsService,
  type IntegrationJson,
  type WhatsAppInstanceJson,
} from "#schema/integrations/integrations_pb.js";
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { serviceKey } from "../../../src/modules/integrations/shared/catalog.ts";
import { UNLINKED } from "../../../src/modules/integrations/shared/phoneState.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, unavailable } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { accountTemplates, deleteAtMeta, sendToMeta } from "../messages/shared/metaTemplates.ts";
import { clearQueue } from "../messages/shared/sending.ts";
import { checkConnection, checked, event, keepConnection } from "./shared/connections.ts";
import { credentialsOf } from "./shared/credentials.ts";

const connections = IntegrationsService.method;
/**
 * One of these rights is enough to clear the queue. The order matters: the first is the one
 * demanded of a user who has none.
 */
const stoppers = [
  "financeiro.cobranca.altera",
  "sistema.integracao.altera",
  "vendas.plano_cobranca.altera",
  "marketing.campanha.cria",
] as const;
/**
 * Codes waiting for a phone, one for each connection. They are kept apart from the connection, as
 * is the state of the phone below.
 */
const PAIRING = "gateway.WhatsAppPairing";
const DEVICE = "gateway.WhatsAppDevice";
/**
 * Milliseconds that a reconnection takes before settle decides how it ended.
 */
const CALL = 4000;
/**
 * Starts in lower case because it is shown as a reason; tellLost capitalizes it for the start of a
 * sentence.
 */
const SILENT = "o celular está sem internet";
const MINUTE = 60_000;

/**
 * Guards the rules for phones: connections of other services are refused, so none of them gets a
 * code or loses its field values here.
 */
function phoneConnection(context: Context, id = ""): IntegrationJson {
  const integration = context.records(IntegrationSchema).get(id);
  if (serviceKey(integration.service) !== "velquor") throw invalid("Esta conexão não usa o celular.", "integrationId");
  return integration;
}

const phoneOf = ({ connectionFieldValues }: IntegrationJson): string => connectionFieldValues?.whatsapp_phone ?? "";
/** The number with its country code. */
const withCountry = (phone: string) => (phone && phone.length <= 11 ? `55${phone}` : phone);
/**
 * Both conditions are needed. An offline phone keeps its number but is disconnected, and
 * whatsAppWebQrCode then reconnects it instead of asking for a new scan.
 */
const isLinked = (integration: IntegrationJson) =>
  integration.status === "INTEGRATION_STATUS_CONNECTED" && Boolean(phoneOf(integration));

/**
 * A code that waits to be scanned. The user's name is kept with it because linkPhone runs in a
 * context without a user and still has to write who started the connection into the history.
 */
interface Pairing {
  code: string;
  typed: string;
  until: number;
  userName: string;
}

/**
 * An expired code counts as none, whether or not its entry has been removed.
 */
const pairingOf = ({ store, orgId }: Context, id: string): Pairing | undefined => {
  const found = store.get(PAIRING, orgId, id)?.data as unknown as Pairing | undefined;
  return found && found.until > Date.now() ? found : undefined;
};

/** State of a linked phone that the connection does not show. */
interface Device {
  /** Whether the phone is offline. */
  isOff?: boolean;
  /** Time until which a lost phone is being reconnected. */
  calledUntil?: number;
  /**
   * Why the phone was last disconnected; whatsAppWebStatus shows it until the phone is linked.
   */
  reason?: string;
}

const deviceOf = ({ store, orgId }: Context, id: string): Device => store.get(DEVICE, orgId, id)?.data ?? {};
/**
 * Replaces the whole state. A caller that wants to change one field must spread the present state
 * first, and an empty object clears the reason, the offline mark and a pending reconnection.
 */
const keepDevice = ({ store, orgId }: Context, id: string, device: Device): void =>
  store.put(DEVICE, orgId, { id, data: device as JsonObject });

/** Updates the state of a phone that is being reconnected, which takes a few seconds. */
function settle(context: Context, integration: IntegrationJson): IntegrationJson {
  const id = integration.id!;
  // Taken out of the rest so that the state kept below no longer contains it. Otherwise each later
  // call would settle the same reconnection again.
  const { calledUntil, ...device } = deviceOf(context, id);
  // Nothing is being reconnected, or the four seconds are not over. A call at second 0 is still
  // open at second 3 and is settled by the first status request from second 4 on.
  if (!calledUntil || calledUntil > Date.now()) return integration;
  return context.transaction(() => {
    // If the phone is still offline, the attempt has failed and the reason returns, which
    // whatsAppWebQrCode had cleared. Otherwise the state is emptied and the connection becomes
    // connected.
    keepDevice(context, id, device.isOff ? { ...device, reason: SILENT } : {});
    if (device.isOff) return integration;
    const told = checked(context, integration, {
      status: "INTEGRATION_STATUS_CONNECTED",
      message: "Celular reconectado",
      milliseconds: 0,
    });
    return keepConnection(context, told);
  });
}

// No timer ends a reconnection: asking for the status settles it, so the page must keep asking. A
// linked phone is answered without code or reason, and an expired code as an empty one.
rule(connections.whatsAppWebStatus, ({ integrationId = "" }, context) => {
  const integration = settle(context, phoneConnection(context, integrationId));
  const isConnected = isLinked(integration);
  return {
    is_connected: isConnected,
    phone: withCountry(phoneOf(integration)),
    account_name: integration.connectionFieldValues?.whatsapp_account_name ?? "",
    name: integration.name,
    qr_code: isConnected ? "" : (pairingOf(context, integrationId)?.code ?? ""),
    last_disconnect_reason: isConnected ? "" : (deviceOf(context, integrationId).reason ?? ""),
  };
});

/**
 * 32 signs, without I, O, 0 and 1, which are easily confused when typed. As 256 is a multiple of
 * 32, the remainder of a random byte picks each sign equally often; another length would favour
 * some.
 */
const SIGNS = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
/**
 * Eight signs with a hyphen after the fourth, such as "ABCD-EFGH".
 */
const typedCode = () =>
  [...randomBytes(8)]
    .map((byte) => SIGNS[byte % SIGNS.length])
    .join("")
    .replace(/^.{4}/, "$&-");

rule(connections.whatsAppWebQrCode, ({ integrationId = "" }, context) => {
  const integration = phoneConnection(context, integrationId);
  if (isLinked(integration)) return { status: "connected" };
  // A number without a connection is left when the phone went offline; unlink removes the number,
  // so an unlinked phone gets a new code below.
  if (phoneOf(integration)) {
    // Reconnect a known phone, which needs no new code.
    keepDevice(context, integrationId, {
      ...deviceOf(context, integrationId),
      reason: "",
      calledUntil: Date.now() + CALL,
    });
    return { status: "connecting" };
  }
  // Valid for two minutes. The same pairing has two forms, one to scan and one to type.
  const pairing: Pairing = {
    code: `orbiva-celular:${randomBytes(18).toString("base64url")}`,
    typed: typedCode(),
    until: Date.now() + 2 * MINUTE,
    userName: context.user.name ?? "",
  };
  // Stored under the connection's id, so a new request replaces the earlier code.
  context.store.put(PAIRING, context.orgId, { id: integrationId, data: pairing as unknown as JsonObject });
  // Clears the reason of the last disconnection, which would otherwise stand beside the new code.
  keepDevice(context, integrationId, {});
  return { qr_code: pairing.code, pair_code: pairing.typed };
});

const lost = defineEvent({
  key: "integracao.celular",
  name: "WhatsApp desconectado",
  description: "O celular da empresa perdeu a conexão, e as mensagens dos clientes deixam de chegar",
  group: "sistema",
  permission: "sistema.integracao.altera",
});

/** Notifies the company that a connection was lost, or it would notice only when customers complain. */
function tellLost(context: Context, before: IntegrationJson, reason: string): void {
  // Only the change from linked to lost is told. A phone that went offline and is unlinked
  // afterwards does not cause a second notification.
  if (!isLinked(before)) return;
  const title = `O WhatsApp "${before.name}" está desconectado`;
  const body = `${reason.replace(/^./, (letter) => letter.toUpperCase())}. Até reconectar, nada chega nem sai por ele.`;
  notify(context, { event: lost, title, body, actionUrl: "/integracoes", tag: `whatsapp-${before.id}` });
}

/** Unlinks the phone, whoever has ended the connection. */
function unlink(context: Context, id: string, reason = ""): IntegrationJson {
  // The number, the waiting code and the status change together, so that no connection is left
  // disconnected with a number, which would count as an offline phone.
  return context.transaction(() => {
    const before = phoneConnection(context, id);
    // Without a reason the user has disconnected the phone himself through disconnectWhatsAppWeb,
    // and nobody is notified.
    if (reason) tellLost(context, before, reason);
    // Takes out the number and its WhatsApp id; the remaining field values, such as the account's
    // name, stay.
    const { connectionFieldValues: { whatsapp_phone: _phone, whatsapp_jid: _jid, ...values } = {}, ...integration } =
      before;
    const told = checked(
      context,
      { ...integration, connectionFieldValues: values },
      { status: "INTEGRATION_STATUS_DISCONNECTED", message: "Celular desconectado", milliseconds: 0 },
    );
    // A code still waiting could otherwise link a phone again right after the connection was
    // ended.
    context.store.remove(PAIRING, context.orgId, id);
    keepDevice(context, id, { reason });
    return keepConnection(context, told);
  });
}

rule(connections.disconnectWhatsAppWeb, ({ id = "" }, context) => ({ integration: unlink(context, id) }));

const phonesOf = (context: Context): IntegrationJson[] =>
  context
    .records(IntegrationSchema)
    .list()
    .filter(({ service }) => serviceKey(service) === "velquor");

/** The phones of all companies on this machine, and the codes that wait for one. */
export const phones = (
  store: Store,
  orgs: string[],
): { org: string; id: string; name: string; phone: string; isWaiting: boolean; isOff: boolean }[] =>
  orgs.flatMap((org) => {
    // Records are read through a company's context, so each company gets its own, without a user.
    const context = new Context(store, { orgId: org });
    return phonesOf(context)
      .map((one) => ({
        org,
        id: one.id!,
        name: one.name ?? "",
        phone: phoneOf(one),
        isWaiting: Boolean(pairingOf(context, one.id!)),
        isOff: Boolean(deviceOf(context, one.id!).isOff),
      }))
      .filter(({ phone, isWaiting }) => phone || isWaiting);
  });

/**
 * Links a phone that has scanned the code. Refused if another connection of the company has it, which would double its limit
 * for bulk messages.
 */
export function linkPhone(store: Store, org: string, id: string, phone: string): void {
  const context = new Context(store, { orgId: org });
  // Scanning needs a code that is still valid; a late scan changes nothing.
  const pairing = pairingOf(context, id);
  if (!pairing) throw notFound("Este código já venceu.");
  // Compares with the country code on both sides, since either may lack it: 11987654321 has 11
  // digits and becomes 5511987654321, which equals a number stored with all 13.
  const other = phonesOf(context).find((one) => one.id !== id && withCountry(phoneOf(one)) === withCountry(phone));
  if (other) {
    const reason = `este celular já está na conexão "${other.name}"`;
    // The refusal uses up the code and leaves its reason in the phone's state, so that the page
    // waiting for the scan can show it. Both are written before the error and outside a
    // transaction that the error could undo.
    store.remove(PAIRING, org, id);
    keepDevice(context, id, { reason });
    throw invalid(`O celular não foi conectado: ${reason}.`);
  }
  context.transaction(() => {
    // The code is removed in the same transaction that stores the number, so it links one phone
    // only.
    const integration = phoneConnection(context, id);
    store.remove(PAIRING, org, id);
    keepDevice(context, id, {});
    keepConnection(context, {
      ...integration,
      status: "INTEGRATION_STATUS_CONNECTED",
      connectionFieldValues: {
        ...integration.connectionFieldValues,
        whatsapp_phone: phone,
        whatsapp_jid: `55${phone}`,
        whatsapp_account_name: "Celular da empresa",
      },
      history: [
        ...(integration.history ?? []),
        {
          createdAt: new Date().toISOString(),
          action: event.passed,
          triggeredByUserName: pairing.userName,
          description: "Celular conectado",
        },
      ],
    });
  });
}

/** Simulates events of a phone, or of its code, from outside. */
export function changePhone(store: Store, org: string, id: string, what: string): void {
  // The context has no user, as these events come from the phone. An unknown event does nothing.
  // "on" only ends the offline mark: the connection stays disconnected until somebody asks for a
  // reconnection and settle completes it.
  const context = new Context(store, { orgId: org });
  if (what === "lapse") store.remove(PAIRING, org, id);
  else if (what === "unlink") unlink(context, id, UNLINKED);
  else if (what === "on") keepDevice(context, id, { ...deviceOf(context, id), isOff: false });
  else if (what === "off") {
    const integration = phoneConnection(context, id);
    context.transaction(() => {
      tellLost(context, integration, SILENT);
      // Replaces the state, which also drops a reconnection in progress. The number stays on the
      // connection, so the phone can later be reconnected without a scan.
      keepDevice(context, id, { isOff: true, reason: SILENT });
      keepConnection(
        context,
        checked(context, integration, {
          status: "INTEGRATION_STATUS_DISCONNECTED",
          message: "O celular está sem internet",
          milliseconds: 0,
        }),
      );
    });
  }
}

rule(connections.listWhatsAppInstances, ({ status = "" }, { store }) => {
  // Reads the states as they are stored, without settle: a phone being reconnected is listed as
  // disconnected until its own status is asked for.
  const instances = (store.live(OrgSchema.typeName, "") as OrgJson[]).flatMap((org): WhatsAppInstanceJson[] => {
    const context = new Context(store, { orgId: org.id! });
    return phonesOf(context).map((one) => ({
      id: one.id,
      name: one.name,
      orgId: org.id,
      orgName: companyName(org),
      phone: phoneOf(one),
      updatedAt: one.basicFields?.updatedAt,
      status: isLinked(one) ? "connected" : pairingOf(context, one.id!) ? "waiting" : "disconnected",
      lastDisconnectReason: isLinked(one) ? "" : deviceOf(context, one.id!).reason,
    }));
  });
  // Without a status the whole list is answered; otherwise it must be "connected", "waiting" or
  // "disconnected" to match anything.
  return { instances: instances.filter((one) => !status || one.status === status) };
});

// Values that are not set, or a connection without WhatsApp settings, are answered as 0.
rule(connections.getWhatsAppPacing, ({ id = "" }, context) => {
  const {
    dailySendLimit = 0,
    sendDelayMinSeconds = 0,
    sendDelayMaxSeconds = 0,
  } = context.records(IntegrationSchema).get(id).providerInfo?.configWhatsapp ?? {};
  return { dailySendLimit, sendDelayMinSeconds, sendDelayMaxSeconds };
});

/** Cancels queued messages; allowed for users who may send charges or campaigns. */
rule(connections.clearWhatsAppQueue, ({ integrationId }, context) => {
  // The demand is reached only when the user has none of the rights, so holders of any other one
  // in the list are not asked for the first.
  if (!stoppers.some((right) => context.can(right))) context.demand(stoppers[0]);
  return { cancelled: clearQueue(context, integrationId) };
});

// --- Templates

function officialConnection(context: Context, id: string): IntegrationJson {
  // Counterpart of phoneConnection: templates belong to the official connection, and one by phone
  // is refused. Listing and deleting call it for this check alone.
  const integration = context.records(IntegrationSchema).get(id);
  if (serviceKey(integration.service) !== "whatsapp")
    throw invalid("Modelos aprovados são da conexão oficial do WhatsApp.", "integrationId");
  return integration;
}

rule(connections.listWhatsAppTemplates, ({ integrationId = "" }, context) => {
  officialConnection(context, integrationId);
  // The details of buttons are for use inside the gateway and are left out of the answer, here and
  // after creation.
  return { templates: accountTemplates(context, integrationId).map(({ buttonDetails: _, ...template }) => template) };
});

rule(connections.createWhatsAppTemplate, ({ integrationId = "", template = {} }, context) => {
  const { status } = officialConnection(context, integrationId);
  // Checked before the template is sent, so a disconnected account gets a clear message and
  // nothing is created.
  if (status !== "INTEGRATION_STATUS_CONNECTED") throw invalid("A conexão oficial do WhatsApp está desconectada.");
  const { buttonDetails: _, ...made } = sendToMeta(context, integrationId, template);
  return { template: made };
});

rule(connections.deleteWhatsAppTemplate, ({ integrationId = "", name = "" }, context) => {
  officialConnection(context, integrationId);
  deleteAtMeta(context, integrationId, name);
  return { name };
});

// --- The guided connection of Meta: it needs an app that Meta has approved, which a demonstration has not

const notConfigured = "O onboarding guiado do WhatsApp Business não está configurado neste ambiente.";
rule(connections.getEmbeddedSignupConfig, () => ({ configured: false, apiVersion: "v22.0", message: notConfigured }));
rule(connections.exchangeEmbeddedSignupCode, () => {
  throw unavailable("A conexão guiada do WhatsApp Business");
});

// The check is awaited before the transaction, and the connection is then read again, so that
// changes made meanwhile are not overwritten by the older record.
rule(connections.finalizeWhatsAppOnboarding, async ({ id = "" }, context) => {
  const records = context.records(IntegrationSchema);
  const check = await checkConnection(context, officialConnection(context, id), credentialsOf(context, id));
  const integration = context.transaction(() => keepConnection(context, checked(context, records.get(id), check)));
  // Thrown after the result is kept: a failed check still appears on the connection, and the user
  // gets its message.
  if (check.status !== "INTEGRATION_STATUS_CONNECTED") throw invalid(check.message);
  return { integration };
});
