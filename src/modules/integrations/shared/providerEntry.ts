/*
 * Describes a provider and the events about its connections, and translates authentication types
 * between schema names and numbers. The position of a name in its list is its number, so the lists
 * and the constants AUTHENTICATION and OAUTH2 have to agree.
 */
import type {
  AuthOptionJson,
  IntegrationConnectionFieldJson,
  IntegrationJson,
  ProviderInfoJson,
} from "#schema/integrations/integrations_pb.js";

/** A provider as the hub and the connect modal know it; from the catalogue alone, members may be missing. */
export interface ProviderEntry {
  key?: string;
  provider?: number | string;
  service?: string;
  name?: string;
  description?: string;
  longDescription?: string;
  modules?: string[];
  logoFile?: string;
  logoUrl?: string;
  category?: number | string;
  credentialInstructions?: string;
  connectionFields?: IntegrationConnectionFieldJson[];
  authOptions?: AuthOptionJson[];
  /**
   * May come as a number or as a schema name; authenticationNumber and oauth2Number bring both
   * forms to a number before they are compared.
   */
  authenticationType?: number | string;
  oauth2Type?: number | string;
  authUrl?: string;
  tokenUrl?: string;
  endpoint?: { authUrl?: string; tokenUrl?: string };
  providerInfo?: ProviderInfoJson;
  primaryFieldLabel?: string;
  secretFieldLabel?: string;
  paymentPublicKeyLabel?: string;
  secretRequired?: boolean;
  status?: number | string;
  /** The connection on which the modal starts. */
  integration?: IntegrationJson | null;
  allIntegrations?: IntegrationJson[];
  totalConnections?: number;
  connectionAlias?: string;
  connectionsLabel?: string;
}

/**
 * The type ties no other member to an action, so a receiver has to check that `integration`,
 * `result` and the rest are there.
 */
export interface ConnectedEvent {
  action: "created" | "updated" | "failed" | "retest" | "renamed" | "default-changed" | "disconnected";
  integration?: IntegrationJson;
  integrationId?: string;
  result?: { success?: boolean; message?: string; responseTimeMs?: string };
  message?: string;
}

/**
 * Has no member for 0, which is what authenticationNumber returns for a missing or unknown name.
 */
export const AUTHENTICATION = { OAUTH2: 1, BASIC: 2, BEARER: 3 } as const;
export const OAUTH2 = { UNSPECIFIED: 0, CLIENT_CREDENTIALS: 1, AUTHORIZATION_CODE: 2 } as const;

/**
 * The order is part of the meaning: a name moved or inserted in the middle would shift the numbers
 * after it.
 */
const authenticationNames = [
  "AUTHENTICATION_TYPE_UNSPECIFIED",
  "AUTHENTICATION_TYPE_OAUTH2",
  "AUTHENTICATION_TYPE_BASIC",
  "AUTHENTICATION_TYPE_BEARER",
] as const;
const oauth2Names = [
  "OAUTH2_TYPE_UNSPECIFIED",
  "OAUTH2_TYPE_CLIENT_CREDENTIALS",
  "OAUTH2_TYPE_AUTHORIZATION_CODE",
] as const;

/**
 * Numbers pass unchanged, even those outside the list. For names, indexOf gives the number, and
 * its -1 for an unknown one is raised to 0: "OAUTH2_TYPE_AUTHORIZATION_CODE" gives 2, undefined
 * gives 0, and so does the string "2".
 */
const numberIn = (names: readonly string[], value: unknown) =>
  typeof value === "number" ? value : Math.max(0, names.indexOf(String(value)));

export const authenticationNumber = (value: unknown): number => numberIn(authenticationNames, value);
export const oauth2Number = (value: unknown): number => numberIn(oauth2Names, value);
/**
 * A number beyond the list finds nothing and falls back: 3 gives the bearer name, 9 the
 * unspecified one.
 */
export const authenticationName = (number: number) => authenticationNames[number] ?? "AUTHENTICATION_TYPE_UNSPECIFIED";
export const oauth2Name = (number: number) => oauth2Names[number] ?? "OAUTH2_TYPE_UNSPECIFIED";
