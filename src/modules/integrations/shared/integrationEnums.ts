/** Members of enums arrive as numbers or as names, depending on the server. These read both. */

/** The names behind the numbers, each at its number. */
export const categoryNames = [
  "UNSPECIFIED",
  "PAYMENT",
  "BANKING",
  "ECOMMERCE",
  "CRM",
  "COMMUNICATION",
  "FISCAL",
  "LOGISTICS",
  "ACCOUNTING",
  "MARKETPLACE",
  "SOCIAL",
  "CLOUD",
  "RENTAL",
  "MONITORING",
  "AI",
  "ADS",
  "CLOUD_STORAGE",
  "STOCK_IMAGES",
  "ANTIFRAUD",
  "DESIGN",
  "",
  "AI_TOOLS",
] as const;

export type CategoryName = Exclude<(typeof categoryNames)[number], "">;

const environments = ["ENVIRONMENT_UNSPECIFIED", "ENVIRONMENT_PRODUCTION", "ENVIRONMENT_TEST"];

const word = (value: unknown): string =>
  String(value ?? "")
    .trim()
    .toUpperCase();
const place = (names: readonly string[], name: string): number => (name ? Math.max(0, names.indexOf(name)) : 0);

export const environmentNumber = (value: unknown): number =>
  typeof value === "number" ? value : place(environments, word(value));

export const categoryNumber = (value: unknown): number =>
  typeof value === "number" ? value : place(categoryNames, word(value).replace(/^PROVIDER_CATEGORY_/, ""));

const isOneOf = (value: unknown, ...texts: string[]): boolean => texts.includes(word(value).toLowerCase());

export const isTestEnvironment = (value: unknown): boolean => isOneOf(value, "2", "environment_test");

export const isConnectedStatus = (value: unknown): boolean => isOneOf(value, "1", "integration_status_connected");

/** Connections are switched on by default. */
export const isActiveStatus = (value: unknown): boolean =>
  isOneOf(value, "", "0", "1", "integration_activation_status_unspecified", "integration_activation_status_active");

/** Connected, and not switched off. */
export const isOperational = ({
  status,
  activationStatus,
}: {
  status?: unknown;
  activationStatus?: unknown;
}): boolean => isConnectedStatus(status) && isActiveStatus(activationStatus);
