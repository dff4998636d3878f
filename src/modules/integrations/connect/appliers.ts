/** What a connection keeps of the account, page, pixel or property that was chosen at the provider. */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";

export type ProviderProfile = Record<string, unknown>;
type Values = Record<string, string>;

/**
 * Tries the names in order and takes the first value that is not blank. Numbers become text, and a
 * missing source, null or undefined counts as empty.
 */
const textOf = (source: ProviderProfile | undefined, ...names: string[]): string =>
  names.map((name) => String(source?.[name] ?? "").trim()).find(Boolean) ?? "";

/**
 * Turns "page_access_token" into "pageAccessToken"; a name without an underscore followed by a
 * lowercase letter stays as it is.
 */
const camel = (name: string) => name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());

/** Stores each value under its name in snake_case and in camelCase. */
const both = (values: Values): Values =>
  Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) => [
      [name, value],
      [camel(name), value],
    ]),
  );

/**
 * What one provider's rule hands to apply: the values to merge, and the parts of the record that
 * may be replaced.
 */
interface Outcome {
  values: Values;
  name?: string;
  clientId?: string;
  token?: string;
  /** An empty token replaces the one before. */
  alsoEmpty?: boolean;
}

/**
 * Changes the given record in place. Entries in values overwrite even when they are empty, while
 * an empty name or clientId leaves the present one standing. An empty token leaves tokenInfo alone
 * unless alsoEmpty is set.
 */
function apply(integration: IntegrationJson, { values, name, clientId, token = "", alsoEmpty }: Outcome): void {
  integration.connectionFieldValues = { ...integration.connectionFieldValues, ...values };
  if (name) integration.name = name;
  if (clientId) integration.clientId = clientId;
  if (token || alsoEmpty)
    integration.tokenInfo = { ...integration.tokenInfo, tokenType: "Bearer", accessToken: token.trim() };
}

/**
 * Without names it looks for the usual two; LinkedIn passes its own. A missing picture is stored
 * as an empty string and so replaces an older address.
 */
const picture = (source: ProviderProfile, ...names: string[]) =>
  both({ profile_image_url: textOf(source, ...(names.length ? names : ["profileImageUrl", "profile_image_url"])) });

function applyGoogleAnalytics(integration: IntegrationJson, property: ProviderProfile, token = ""): void {
  const [measurement, propertyName, streamName] = [
    textOf(property, "measurementId"),
    textOf(property, "propertyDisplayName"),
    textOf(property, "streamDisplayName"),
  ];
  // The property's values are stored in both spellings, and a missing one empties what an earlier
  // property had left.
  const values = both({
    measurement_id: measurement,
    property_id: textOf(property, "propertyId"),
    property_name: propertyName,
    stream_id: String(property.streamId ?? ""),
    stream_name: streamName,
  });
  // The stream names the connection, then the property. The measurement id also becomes the client
  // id.
  apply(integration, { values, name: streamName || propertyName, clientId: measurement, token, alsoEmpty: true });
}

function applyMetaPixel(integration: IntegrationJson, pixel: ProviderProfile, token = ""): void {
  const [id, name, business] = [textOf(pixel, "pixelId"), textOf(pixel, "pixelName"), textOf(pixel, "businessName")];
  const values = both({
    pixel_id: id,
    pixel_name: name,
    business_id: textOf(pixel, "businessId"),
    business_name: business,
  });
  // A pixel without a name is called after its business, "Loja" giving "Loja — Pixel". With
  // neither known the name is empty, and apply keeps the old one.
  apply(integration, {
    values,
    name: name || (business && `${business} — Pixel`),
    clientId: id,
    token,
    alsoEmpty: true,
  });
}

export function applyFacebookPage(integration: IntegrationJson, page: ProviderProfile, userToken = ""): void {
  const [id, name] = [textOf(page, "id"), textOf(page, "name")];
  // The page's own token goes before that of the user. The chosen one is kept both as
  // page_access_token and in tokenInfo.
  const token = textOf(page, "access_token") || userToken.trim();
  apply(integration, {
    values: both({ page_id: id, page_name: name, page_access_token: token }),
    name,
    clientId: id,
    token,
    alsoEmpty: true,
  });
}

function applyThreads(integration: IntegrationJson, profile: ProviderProfile, token = ""): void {
  // Either spelling of the id will do. The user name with an @ becomes the connection's name, and
  // the profile name is used only without it.
  const [id, username] = [textOf(profile, "profileId", "id"), textOf(profile, "username")];
  const name = username ? `@${username}` : textOf(profile, "profileName", "name");
  apply(integration, {
    values: { ...both({ threads_user_id: id }), username, ...picture(profile) },
    name,
    clientId: id,
    token,
  });
}

/**
 * No clientId is passed, so the record keeps whatever it had; the id of the profile is found only
 * among the connection values.
 */
function applyTikTok(integration: IntegrationJson, profile: ProviderProfile, token = ""): void {
  const name = textOf(profile, "profileName");
  apply(integration, {
    values: {
      ...both({ tiktok_open_id: textOf(profile, "profileId") }),
      display_name: name,
      displayName: name,
      ...picture(profile),
    },
    name,
    token,
  });
}

export function applyX(integration: IntegrationJson, profile: ProviderProfile, token = ""): void {
  const [id, name, username] = [
    textOf(profile, "profileId", "id"),
    textOf(profile, "profileName", "name"),
    textOf(profile, "username"),
  ];
  // username has one spelling, and screen_name repeats it in snake_case only, as it does not go
  // through both.
  const values = {
    ...both({ x_profile_id: id, x_profile_name: name }),
    username,
    screen_name: username,
    ...picture(profile),
  };
  // The display name comes first here, with the @ form only as a fallback, the reverse of
  // applyThreads.
  apply(integration, { values, name: name || (username && `@${username}`), clientId: id, token });
}

function applyLinkedIn(integration: IntegrationJson, profile: ProviderProfile, token = ""): void {
  const id = textOf(profile, "profileId", "sub", "id");
  const [given, family, email] = [
    textOf(profile, "givenName", "given_name"),
    textOf(profile, "familyName", "family_name"),
    textOf(profile, "email"),
  ];
  // Without a full name the parts are joined, and the filter avoids a stray space when one is
  // missing: "Ana" alone stays "Ana". If that is empty too, the email names the connection.
  const name = textOf(profile, "profileName", "name") || [given, family].filter(Boolean).join(" ");
  const values = both({
    linkedin_profile_id: id,
    linkedin_profile_name: name,
    linkedin_given_name: given,
    linkedin_family_name: family,
    linkedin_email: email,
  });
  apply(integration, {
    values: { ...values, ...picture(profile, "profileImageUrl", "picture") },
    name: name || email,
    clientId: id,
    token,
  });
}

/** Where posts go: the member's own profile (no id), or a page. */
export function applyLinkedInPage(
  integration: IntegrationJson,
  { id = "", name = "" }: { id?: string; name?: string },
): void {
  // An empty id is written as well, which removes a page chosen earlier, whereas an empty name
  // leaves the member's name. Client id and token are not passed and stay those of the member.
  apply(integration, { values: both({ linkedin_organization_id: id, linkedin_organization_name: name }), name });
}

/** Takes over the account that gave its consent, for providers without a rule of their own. */
export function applyProfile(integration: IntegrationJson, profile: ProviderProfile, token = ""): void {
  // Copies only texts whose key begins with "instagram". Numbers and nested objects are left out
  // because the connection values are a map of strings.
  const texts = Object.fromEntries(
    Object.entries(profile).filter(
      (entry): entry is [string, string] => typeof entry[1] === "string" && entry[0].startsWith("instagram"),
    ),
  );
  const user = textOf(profile, "instagramUsername");
  apply(integration, { values: texts, name: user ? `@${user}` : textOf(profile, "profileName", "name"), token });
}

/**
 * Looked up by the result of serviceKey. chooseProfile uses applyProfile for a service that has no
 * entry.
 */
export const appliers: Record<
  string,
  (integration: IntegrationJson, profile: ProviderProfile, token?: string) => void
> = {
  googleanalytics: applyGoogleAnalytics,
  metapixel: applyMetaPixel,
  facebook: applyFacebookPage,
  threads: applyThreads,
  tiktok: applyTikTok,
  x: applyX,
  linkedin: applyLinkedIn,
};
