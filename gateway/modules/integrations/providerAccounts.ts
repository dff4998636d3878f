/** Accounts at the simulated providers, with their pages, pixels and properties. */
import type { OAuthAccountJson } from "#schema/integrations/integrations_pb.js";
import { catalogEntry } from "../../../src/modules/integrations/shared/catalog.ts";

/**
 * Each `id` is also a key of `pages` below. A person without an entry there can sign in but gets
 * no pages, pixels or properties to choose from.
 */
const people = [
  { id: "1001", given: "Helena", family: "Prado", username: "serraazul", email: "helena@serraazul.example" },
  { id: "1002", given: "Caio", family: "Menezes", username: "serraazul.cafes", email: "caio@serraazul.example" },
];

/** The profile's data in the fields of the connection, named as by the provider. */
function valuesOf(
  service: string,
  { id, given, family, username, email }: (typeof people)[number],
): Record<string, string> {
  const name = `${given} ${family}`;
  const own: Record<string, Record<string, string>> = {
    threads: { profileId: id, profileName: name, username },
    tiktok: { profileId: id, profileName: name },
    x: { profileId: id, profileName: name, username },
    linkedin: { profileId: id, givenName: given, familyName: family, profileName: name, email },
    instagram: {
      instagramUsername: username,
      instagramName: name,
      instagramFollowersCount: id === "1001" ? "1840" : "312",
    },
  };
  // Services without their own entry get the id, name and email, but no username.
  return own[service] ?? { profileId: id, profileName: name, email };
}

/**
 * A service counts if OAuth is its main way to authenticate or one of its alternatives. One that
 * the catalog doesn't know gives a list holding only `undefined`, and so false.
 */
const isConsent = (service: string) => {
  const entry = catalogEntry(service);
  const ways = [
    entry?.authenticationType,
    ...(entry?.authOptions ?? []).map(({ authenticationType }) => authenticationType),
  ];
  return ways.includes("AUTHENTICATION_TYPE_OAUTH2");
};

/**
 * A service without OAuth has no accounts, so its consent page offers nobody to sign in as.
 */
export const accountsOf = (service: string): OAuthAccountJson[] =>
  isConsent(service)
    ? people.map((person) => ({
        id: person.id,
        name: `${person.given} ${person.family}`,
        description: person.email,
        values: valuesOf(service, person),
      }))
    : [];

/**
 * The numeric keys become strings in JavaScript, so the account id "1001" finds the entry written
 * as 1001.
 */
const pages: Record<string, [id: string, name: string][]> = {
  1001: [
    ["501", "Empório Serra Azul"],
    ["502", "Serra Azul Eventos"],
  ],
  1002: [["503", "Cafés da Serra"]],
};

/** The pages or properties that a user can choose after signing in. */
export function choicesOf(service: string, account: string): OAuthAccountJson[] {
  // An unknown account has no pages and gets an empty list, not an error.
  const own = pages[account] ?? [];
  if (service === "facebook")
    return own.map(([id, name]) => ({ id, name, description: "Página", values: { id, name } }));
  if (service === "linkedin")
    return own.map(([id, name]) => ({ id, name, description: "Página da empresa", values: { id, name } }));
  // Each page doubles as a business with one pixel. Page 501 becomes pixel 9501 with `businessId`
  // 501, the value by which `meta.rules.ts` groups pixels.
  if (service === "metapixel")
    return own.map(([id, name]) => ({
      id: `9${id}`,
      name: `Pixel ${name}`,
      description: name,
      values: { pixelId: `9${id}`, pixelName: `Pixel ${name}`, businessId: id, businessName: name },
    }));
  if (service === "googleanalytics") {
    // The ids derive from the page's id, so they stay distinct between pages: 501 gives the
    // measurement `G-SERRA501` and the stream 77501.
    return own.map(([id, name]) => ({
      id: `G-SERRA${id}`,
      name: `Loja ${name}`,
      description: `G-SERRA${id}`,
      values: {
        measurementId: `G-SERRA${id}`,
        propertyId: id,
        propertyDisplayName: name,
        streamId: `77${id}`,
        streamDisplayName: `Loja ${name}`,
      },
    }));
  }
  // Other services have nothing to choose after signing in.
  return [];
}
