/** The accounts that a company has at one provider, as cards. */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { labelOf } from "@/core/fields/fields";
import { formatPhone } from "@/core/format/text";
import { accountAlias } from "../shared/accountNames";
import { serviceKey } from "../shared/catalog";
import { integrationFields } from "../shared/fields";
import { isActiveStatus, isConnectedStatus } from "../shared/integrationEnums";

/** What was learned since the modal opened. */
export interface RuntimeState {
  /**
   * The numbers are positions in the list of status names in accountOf: 1 is connected and 3 is
   * error.
   */
  status?: 1 | 3;
  phone?: string;
}

/**
 * One card, ready to display. The texts are empty strings where nothing is known, and integration
 * keeps a reference to the record from which the card was made.
 */
export interface Account {
  id: string;
  alias: string;
  connectionDetail: string;
  subtitle: string;
  icon: string;
  profilePictureUrl: string;
  statusLabel: string;
  statusVariant: "success" | "danger" | "neutral";
  secondaryBadgeLabel: string;
  secondaryBadgeVariant: string;
  canVerifyStatus: true;
  isDefault: boolean;
  channel: IntegrationJson["channel"] | 0;
  integration: IntegrationJson;
}

/**
 * Up to 12 characters stay whole; a longer id keeps its last 8, so "abcdefghijklm" becomes
 * "…fghijklm".
 */
const shortId = (id = ""): string => (id.length > 12 ? `…${id.slice(-8)}` : id);

/** The first six and the last four characters; of a short one next to nothing. */
export const masked = (value: string): string =>
  value.length > 10 ? `${value.slice(0, 6)}…${value.slice(-4)}` : "••••";

/**
 * The first value that is not blank, trimmed, or an empty string. Order of arguments is order of
 * precedence in the functions below.
 */
const first = (...values: (string | undefined)[]): string => values.map((value) => value?.trim()).find(Boolean) ?? "";

type Details = Pick<Account, "alias" | "connectionDetail" | "subtitle" | "icon" | "profilePictureUrl">;

const identifierOf = ({ id }: IntegrationJson) => `Identificador: ${shortId(id)}`;

function phoneDetails(integration: IntegrationJson, { phone: live }: RuntimeState): Details {
  const { connectionFieldValues: values = {} } = integration;
  // A number learned while the modal is open goes before the stored ones, which are tried under
  // their different spellings.
  const phone = first(live, values.whatsapp_jid, values.whatsappJid, values.whatsapp_phone);
  const account = values.whatsapp_account_name ?? "";
  // Drops what follows the @ and then the country code 55, but only if 10 or 11 digits follow it.
  // "5511987654321@host" becomes "11987654321", whereas "55987654321" stays, because only 9 digits
  // come after its 55.
  const number = phone.replace(/@.*$/, "").replace(/^55(?=\d{10,11}$)/, "");
  // The account name can end up as the alias; the subtitle then leaves it out, so that the card
  // does not show it twice.
  const alias = first(accountAlias(integration), account) || "WhatsApp";
  return {
    alias,
    connectionDetail: phone ? `Telefone: ${formatPhone(number)}` : identifierOf(integration),
    subtitle: account && account !== alias ? `Conta: ${account}` : "",
    icon: "ri-whatsapp-line",
    profilePictureUrl: "",
  };
}

function officialNumberDetails(integration: IntegrationJson): Details {
  const { id, connectionFieldValues: values = {}, providerInfo: { configWhatsapp } = {} } = integration;
  // What the provider's configuration says wins over the connection fields, which are read in both
  // spellings.
  const phoneId = first(configWhatsapp?.phoneNumberId, values.phoneNumberId, values.phone_number_id);
  const businessId = first(configWhatsapp?.businessAccountId, values.businessAccountId, values.business_account_id);
  const account = businessId ? `WABA ID: ${businessId}` : "";
  // Without a phone id the detail shows the business account, and without that the shortened id of
  // the record.
  return {
    alias: first(accountAlias(integration), phoneId, shortId(id)),
    connectionDetail: phoneId ? `Phone Number ID: ${phoneId}` : account || identifierOf(integration),
    subtitle: account,
    icon: "ri-whatsapp-line",
    profilePictureUrl: "",
  };
}

function instagramDetails(integration: IntegrationJson): Details {
  const { id, clientId, connectionFieldValues: values = {} } = integration;
  const user = first(values.instagramUsername).replace(/^@/, "");
  return {
    alias: user ? `@${user}` : first(accountAlias(integration), shortId(id)),
    connectionDetail: values.instagramName ? `Conta: ${values.instagramName}` : `Client ID: ${shortId(clientId || id)}`,
    subtitle: values.instagramFollowersCount ? `${values.instagramFollowersCount} seguidores` : "",
    icon: "ri-instagram-line",
    profilePictureUrl: values.instagramProfilePictureUrl ?? "",
  };
}

function keyDetails(integration: IntegrationJson): Details {
  const { id, name, clientId, providerInfo, tokenInfo, accessToken } = integration;
  // The token in tokenInfo goes before the one on the record itself. It is shown only when there
  // is no client id, and then masked; the public key comes after both.
  const token = tokenInfo?.accessToken || accessToken;
  const publicKey = providerInfo?.configPayment?.publicKey;
  const detail = clientId
    ? `Client ID: ${shortId(clientId)}`
    : token
      ? `Token: ${masked(token)}`
      : publicKey
        ? `Key: ${masked(publicKey)}`
        : identifierOf(integration);
  return {
    alias: first(accountAlias(integration), name, shortId(id)),
    connectionDetail: detail,
    subtitle: "",
    icon: "ri-link",
    profilePictureUrl: "",
  };
}

/**
 * Keys are compared with what serviceKey returns. A service missing here is described by
 * keyDetails.
 */
const detailsBy: Record<string, (integration: IntegrationJson, runtime: RuntimeState) => Details> = {
  velquor: phoneDetails,
  whatsapp: officialNumberDetails,
  instagram: instagramDetails,
};

export function accountOf(integration: IntegrationJson, runtime: RuntimeState = {}): Account | undefined {
  // A record without an id gets no card; accountsOf relies on this undefined to leave it out.
  if (!integration.id) return undefined;
  // What was learned in the modal replaces the stored status. The empty entries at 0 and 2 only
  // keep positions 1 and 3 in place.
  const status = runtime.status
    ? (["", "INTEGRATION_STATUS_CONNECTED", "", "INTEGRATION_STATUS_ERROR"] as const)[runtime.status]
    : integration.status;
  const isOn = isActiveStatus(integration.activationStatus);
  // The status can also come as the number 3, hence the comparison as text. Without an activation
  // status the second badge has no label, although its variant is still set.
  return {
    id: integration.id,
    ...(detailsBy[serviceKey(integration.service)] ?? keyDetails)(integration, runtime),
    statusLabel: labelOf(integrationFields.status, status) || "Desconectada",
    statusVariant: isConnectedStatus(status)
      ? "success"
      : status === "INTEGRATION_STATUS_ERROR" || String(status) === "3"
        ? "danger"
        : "neutral",
    secondaryBadgeLabel: integration.activationStatus ? (isOn ? "Ativa" : "Inativa") : "",
    secondaryBadgeVariant: isOn ? "info" : "neutral",
    canVerifyStatus: true,
    isDefault: integration.isDefault === true,
    channel: integration.channel ?? 0,
    integration,
  };
}

/**
 * The runtime states are keyed by record id. The empty array in place of undefined makes flatMap
 * skip the record, so the result can be shorter than the input.
 */
export const accountsOf = (integrations: IntegrationJson[], runtime: Record<string, RuntimeState> = {}): Account[] =>
  integrations.flatMap((one) => accountOf(one, runtime[one.id ?? ""]) ?? []);
