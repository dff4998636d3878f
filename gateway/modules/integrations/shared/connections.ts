/** Connections: their tests, history, and the default one of each provider. */
import {
  IntegrationSchema,
  type HistoryEntryJson,
  type IntegrationJson,
  type IntegrationStatusJson,
} from "#schema/integrations/integrations_pb.js";
import {
  categoryNumber,
  isActiveStatus,
  isConnectedStatus,
  isOperational,
} from "../../../../src/modules/integrations/shared/integrationEnums.ts";
import { catalogEntry, providerLabel, serviceKey } from "../../../../src/modules/integrations/shared/catalog.ts";
import type { Context } from "../../../core/context.ts";
import { NoAnswer } from "../../../core/counterparts.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { channelOf } from "./channels.ts";
import { AWAY, completeChat } from "./chatCompletions.ts";
import { keyOf, type Credentials } from "./credentials.ts";
import { isPlayedKey, playedProviders } from "./playedProviders.ts";

/** Types of history entries. */
export const event = { made: 1, changed: 2, on: 3, off: 4, passed: 5, failed: 6, renewed: 7 } as const;

const MOST_EVENTS = 100;

/** Stores a changed connection with the time of the change, by which a page that was opened before is recognised. */
export function keepConnection(context: Context, integration: IntegrationJson): IntegrationJson {
  const basicFields = {
    ...integration.basicFields,
    updatedAt: new Date().toISOString(),
    updatedBy: context.caller.user?.name ?? "",
  };
  return context.records(IntegrationSchema).update(integration.id!, { ...integration, basicFields });
}

/** Adds an entry to the history; automatic ones have no user. */
export function withEvent(
  { caller }: Context,
  integration: IntegrationJson,
  action: number,
  description: string,
): IntegrationJson {
  const entry: HistoryEntryJson = {
    createdAt: new Date().toISOString(),
    action,
    triggeredByUserName: caller.user?.name,
    description,
  };
  return { ...integration, history: [...(integration.history ?? []), entry].slice(-MOST_EVENTS) };
}

export interface Check {
  status: IntegrationStatusJson;
  message: string;
  milliseconds: number;
  /** The provider did not answer, which says nothing about the account. */
  isUnanswered?: boolean;
}

const isAi = ({ providerInfo }: IntegrationJson) => providerInfo?.category === "PROVIDER_CATEGORY_AI";

async function ask(
  context: Context,
  integration: IntegrationJson,
  credentials: Credentials,
): Promise<Omit<Check, "milliseconds">> {
  const service = serviceKey(integration.service);
  const name = providerLabel(service);
  // With OAuth the secret is that of an application, and useless before a user has signed in.
  const isSignIn = integration.authenticationType === "AUTHENTICATION_TYPE_OAUTH2";
  const key = isSignIn ? (credentials.accessToken ?? "") : keyOf(credentials);
  // The status comes from the linked phone.
  if (service === "velquor") {
    const isLinked = Boolean(integration.connectionFieldValues?.whatsapp_phone);
    return {
      status: isLinked ? "INTEGRATION_STATUS_CONNECTED" : "INTEGRATION_STATUS_DISCONNECTED",
      message: isLinked ? "O celular está conectado." : "Leia o código com o celular para conectar.",
    };
  }
  if (!key) {
    const message = isSignIn ? `Falta autorizar o acesso na conta de ${name}.` : `Digite a chave de ${name}.`;
    return { status: "INTEGRATION_STATUS_ERROR", message };
  }
  try {
    if (isAi(integration) && !isPlayedKey(key)) {
      await completeChat(integration, key, [{ role: "user", content: "Responda somente: ok" }], { seconds: 10 });
    } else {
      const { refused } = await playedProviders.ask(context, newId(), { service, key });
      if (refused) return { status: "INTEGRATION_STATUS_ERROR", message: refused.text };
    }
    return { status: "INTEGRATION_STATUS_CONNECTED", message: "Conexão verificada com sucesso." };
  } catch (error) {
    if (error instanceof NoAnswer)
      return {
        status: "INTEGRATION_STATUS_ERROR",
        message: `${name} não respondeu. Tente de novo em instantes.`,
        isUnanswered: true,
      };
    if (error instanceof Refusal)
      return { status: "INTEGRATION_STATUS_ERROR", message: error.message, isUnanswered: error.status === AWAY };
    throw error;
  }
}

/** Tests a connection at its provider; call it outside of transactions. */
export async function checkConnection(
  context: Context,
  integration: IntegrationJson,
  credentials: Credentials,
): Promise<Check> {
  const start = Date.now();
  return { ...(await ask(context, integration, credentials)), milliseconds: Date.now() - start };
}

/** The connection after a test; without an answer its status stays. */
export const checked = (
  context: Context,
  integration: IntegrationJson,
  { status, message, isUnanswered }: Check,
): IntegrationJson =>
  withEvent(
    context,
    { ...integration, status: isUnanswered && isConnectedStatus(integration.status) ? integration.status : status },
    status === "INTEGRATION_STATUS_CONNECTED" ? event.passed : event.failed,
    message,
  );

export const connectionsOf = (context: Context, service = ""): IntegrationJson[] =>
  context
    .records(IntegrationSchema)
    .list()
    .filter((one) => serviceKey(one.service) === serviceKey(service));

/** The company's working connection to a provider: the given one, else the default. */
export function workingConnection(context: Context, service: string, id = ""): IntegrationJson | undefined {
  const working = connectionsOf(context, service).filter(isOperational);
  return id ? working.find((one) => one.id === id) : (working.find(({ isDefault }) => isDefault) ?? working[0]);
}

type Follower = (context: Context, before: IntegrationJson, after: IntegrationJson) => void;
const followers: Follower[] = [];
/** Registers work that runs in the transaction that changes a connection. */
export const followConnections = (follower: Follower): void => void followers.push(follower);
export const tellChange: Follower = (context, before, after) =>
  followers.forEach((follow) => follow(context, before, after));

/** Converts a name from snake_case to camelCase. */
const camel = (name: string) => name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());

/** Fields that are stored in snake_case and camelCase, since both are read. */
const TWICE = ["measurement_id", "pixel_id", "phone_number_id", "business_account_id"];

/** Copies a changed value to the other name of its field, and to what is derived from it. */
export function underBothNames(integration: IntegrationJson, before: IntegrationJson = {}): IntegrationJson {
  const values = { ...integration.connectionFieldValues };
  const old = before.connectionFieldValues ?? {};
  const service = serviceKey(integration.service || before.service);
  let { clientId, providerInfo } = integration;
  for (const name of TWICE) {
    const other = camel(name);
    const config = providerInfo?.configWhatsapp as Record<string, string> | undefined;
    const oldConfig = before.providerInfo?.configWhatsapp as Record<string, string> | undefined;
    const isNew = (now?: string, then?: string) => now && now !== then;
    const isCleared = old[name] && name in values && !values[name];
    const value = isCleared
      ? ""
      : isNew(values[name], old[name])
        ? values[name]
        : isNew(values[other], old[other])
          ? values[other]
          : isNew(config?.[other], oldConfig?.[other])
            ? config![other]
            : values[name] || values[other] || config?.[other];
    if (!value && !isCleared) continue;
    // Update the account's identifier too, if it shows this value.
    if (clientId && [old[name], old[other], values[other], values[name]].includes(clientId)) clientId = value;
    Object.assign(values, { [name]: value ?? "", [other]: value ?? "" });
    if (service === "whatsapp")
      providerInfo = { ...providerInfo, configWhatsapp: { ...providerInfo?.configWhatsapp, [other]: value } };
  }
  return { ...integration, clientId, providerInfo, connectionFieldValues: values };
}

/** What the linked phone tells about itself. */
const PHONE = new Set(["whatsapp_phone", "whatsapp_jid", "whatsapp_account_name"]);

/** The connection with the phone that has read its code, whatever the page says of one. */
export function withOwnPhone(integration: IntegrationJson, before: IntegrationJson = {}): IntegrationJson {
  if (serviceKey(integration.service) !== "velquor") return integration;
  const [typed, known] = [integration, before].map((one) => Object.entries(one.connectionFieldValues ?? {}));
  const ofPhone = [...typed!.filter(([name]) => !PHONE.has(name)), ...known!.filter(([name]) => PHONE.has(name))];
  return { ...integration, connectionFieldValues: Object.fromEntries(ofPhone) };
}

export function complete(integration: IntegrationJson): IntegrationJson {
  const service = serviceKey(integration.service);
  if (!service) throw invalid("Escolha o provedor da integração.", "service");
  const entry = catalogEntry(service);
  const info = integration.providerInfo ?? {};
  return {
    ...integration,
    service,
    name: integration.name?.trim() || providerLabel(service),
    integrationType: "INTEGRATION_TYPE_COMPANY",
    activationStatus: isActiveStatus(integration.activationStatus)
      ? "INTEGRATION_ACTIVATION_STATUS_ACTIVE"
      : integration.activationStatus,
    channel:
      integration.channel && integration.channel !== "CHANNEL_UNSPECIFIED" ? integration.channel : channelOf(service),
    providerInfo: {
      ...info,
      provider: !info.provider || info.provider === "PROVIDER_UNSPECIFIED" ? entry?.provider : info.provider,
      category: categoryNumber(info.category) ? info.category : entry?.category,
    },
  };
}

/** Makes a connection the only default of its provider. */
export function makeUsual(context: Context, chosen: IntegrationJson): void {
  for (const other of connectionsOf(context, chosen.service)) {
    if (other.id !== chosen.id && other.isDefault) keepConnection(context, { ...other, isDefault: false });
  }
}
