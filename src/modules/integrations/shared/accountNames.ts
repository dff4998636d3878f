/** By which name people know an account: that of its page or profile, where there is one. */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";

type Values = Record<string, string>;

function labelInDescription({ description }: IntegrationJson): string {
  if (
    !String(description ?? "")
      .trim()
      .startsWith("{")
  )
    return "";
  try {
    const { connection_alias, connectionAlias, name, label } = JSON.parse(description!) as Values;
    return connection_alias || connectionAlias || name || label || "";
  } catch {
    return "";
  }
}

const fullName = (given?: string, family?: string) => [given, family].filter(Boolean).join(" ");

export const profileNames = (values: Values): (string | undefined)[] => [
  values.page_name,
  values.pageName,
  values.linkedin_organization_name,
  values.linkedinOrganizationName,
  values.linkedin_profile_name,
  values.linkedinProfileName,
  fullName(values.linkedin_given_name, values.linkedin_family_name),
  fullName(values.linkedinGivenName, values.linkedinFamilyName),
  values.linkedin_email,
  values.linkedinEmail,
  values.x_profile_name,
  values.xProfileName,
];

const userNames = (values: Values): (string | undefined)[] => [
  values.username,
  values.screen_name,
  values.ad_account_name,
  values.adAccountName,
];

/** The id of the profile that has signed in, whatever its provider calls it. */
export const profileIdOf = ({ connectionFieldValues: values = {} }: IntegrationJson = {}): string =>
  values.profile_id ||
  values.profileId ||
  values.x_profile_id ||
  values.linkedin_profile_id ||
  values.threads_user_id ||
  values.tiktok_open_id ||
  "";

/** What is reached through a connection: a page, a pixel, a property, or the profile itself. */
export const reachedId = (integration: IntegrationJson): string => {
  const { connectionFieldValues: values = {} } = integration;
  const chosen = ["page_id", "pixel_id", "measurement_id", "linkedin_organization_id"];
  return chosen.map((key) => values[key]).find(Boolean) ?? profileIdOf(integration);
};

/** The name of a connection on the cards of providers and in the hub's search. */
export function connectionAlias(integration: IntegrationJson): string {
  const values = integration.connectionFieldValues ?? {};
  return (
    [
      labelInDescription(integration),
      ...profileNames(values),
      integration.name,
      ...userNames(values),
      integration.clientId,
      integration.id,
    ].find(Boolean) ?? ""
  );
}

/** The name of a connection on the cards of one provider's accounts. */
export function accountAlias(integration: IntegrationJson): string {
  const values = integration.connectionFieldValues ?? {};
  return (
    [labelInDescription(integration), ...profileNames(values), ...userNames(values), integration.name].find(Boolean) ??
    ""
  );
}

/** Cards call a connection by the page or profile behind it, so a name that somebody gave goes there too; Instagram keeps its "@" name. */
export function withOwnName(integration: IntegrationJson): IntegrationJson {
  const { name = "", connectionFieldValues: values = {}, description = "" } = integration;
  const keys = [
    "page_name",
    "pageName",
    "linkedin_organization_name",
    "linkedinOrganizationName",
    "linkedin_profile_name",
    "linkedinProfileName",
    "x_profile_name",
    "xProfileName",
    "ad_account_name",
    "adAccountName",
  ];
  const told = keys.filter((key) => values[key]);
  const isLabelled = /^\s*\{/.test(description);
  const named: IntegrationJson = {
    ...integration,
    connectionFieldValues: { ...values, ...Object.fromEntries(told.map((key) => [key, name])), own_name: name },
    ...(isLabelled && { description: withAlias(description, name) }),
  };
  // Some accounts are named by `username` alone: rename that as well.
  if (values.username && accountAlias(named) === values.username) named.connectionFieldValues!.username = name;
  return named;
}

/** The page or profile behind the account calls it so; whatever else it is called, somebody has typed. */
export function hasOwnName({
  name = "",
  connectionFieldValues: { own_name: own, ...values } = {},
}: IntegrationJson): boolean {
  return own === name || !Object.values(values).some((value) => value && (value === name || `@${value}` === name));
}

function withAlias(description: string, name: string): string {
  try {
    return JSON.stringify({ ...(JSON.parse(description) as object), connection_alias: name });
  } catch {
    return description;
  }
}
