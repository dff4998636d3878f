/** By which name people know an account: that of its page or profile, where there is one. */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";

type Values = Record<string, string>;

export function labelInDescription({ description }: IntegrationJson): string {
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
  values.linkedin_profile_name,
  values.linkedinProfileName,
  fullName(values.linkedin_given_name, values.linkedin_family_name),
  fullName(values.linkedinGivenName, values.linkedinFamilyName),
  values.linkedin_email,
  values.linkedinEmail,
  values.x_profile_name,
  values.xProfileName,
];

export const userNames = (values: Values): (string | undefined)[] => [
  values.username,
  values.screen_name,
  values.ad_account_name,
  values.adAccountName,
];

/** On cards of providers and in the search of the hub. */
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

/** On the cards of one provider's accounts. */
export function accountAlias(integration: IntegrationJson): string {
  const values = integration.connectionFieldValues ?? {};
  return (
    [labelInDescription(integration), ...profileNames(values), ...userNames(values), integration.name].find(Boolean) ??
    ""
  );
}
