/*
 * Picks the connection with which a field starts, and turns connections into the flat options that
 * a picker shows. isOffered decides which ones may be proposed, automaticChoice returns an id or
 * undefined, and toOption replaces missing texts with empty strings, so that the display needs no
 * checks of its own.
 */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { providerLabel, serviceKey } from "./catalog";
import { categoryNames, isOperational, isTestEnvironment } from "./integrationEnums";
import { resolveIntegrationLogo } from "./integrationLogos";
import { categoryOf } from "./IntegrationsService";
import { SYSTEM_SENDER } from "./systemSender";

/** Categories whose providers have a test environment. */
const withEnvironments = new Set(["PAYMENT", "BANKING", "ANTIFRAUD", "FISCAL"]);

export interface IntegrationOption {
  id: string;
  displayName: string;
  accountName: string;
  providerName: string;
  environment: string;
  service: string;
  category: number;
  description: string;
  logoUrl: string;
  icon: string;
  isDefault: boolean;
  phone: string;
}

/**
 * The system's sender is recognised by its id alone, as SYSTEM_SENDER carries no status to judge.
 */
export const isOffered = (one: IntegrationJson): boolean => one.id === SYSTEM_SENDER.id || isOperational(one);

/**
 * What stands in a field for which nobody has chosen, out of all that serve the purpose. A connection that is down for a moment
 * stays chosen: with another in its place, payments would go elsewhere for good.
 */
export function automaticChoice(
  found: readonly IntegrationJson[],
  chosen?: string | null,
  preferredId?: string,
): string | undefined {
  // Undefined means "leave the choice alone" here. This test runs on the full list, before the
  // filter below, so that a chosen connection that is down still counts as present.
  if (chosen && found.some(({ id }) => id === chosen)) return undefined;
  const working = found.filter(isOffered);
  // The first match wins. With two working connections and neither a preferred, a default nor the
  // system's one among them, the result is undefined instead of a guess.
  const own =
    working.find(({ id }) => id === preferredId) ??
    working.find(({ isDefault }) => isDefault) ??
    working.find(({ id }) => id === SYSTEM_SENDER.id) ??
    (working.length === 1 ? working[0] : undefined);
  return own?.id;
}

export function toOption(integration: IntegrationJson & { label?: string }): IntegrationOption {
  const {
    id = "",
    name = "",
    service = "",
    environment,
    isDefault,
    connectionFieldValues,
    label,
    logoUrl,
  } = integration;
  const category = categoryOf(integration);
  const provider = label || providerLabel(serviceKey(service));
  // Empty for categories outside withEnvironments; the filter in providerName then drops it
  // together with its separator.
  const place = withEnvironments.has(categoryNames[category] ?? "")
    ? isTestEnvironment(environment)
      ? "Homologação"
      : "Produção"
    : "";
  // A connection named "Loja" whose provider is labelled "Banco" reads "Loja - Banco", and in
  // production its provider reads "Banco · Produção". Where name and label are equal, the name
  // stands once.
  return {
    id,
    displayName: provider && provider !== name ? `${name} - ${provider}` : name,
    accountName: name,
    providerName: [provider, place].filter(Boolean).join(" · "),
    environment: place,
    service,
    category,
    description: "",
    logoUrl: resolveIntegrationLogo({ service, logoUrl }, "") ?? "",
    icon: "ri-link",
    isDefault: isDefault === true,
    phone: connectionFieldValues?.whatsapp_phone ?? "",
  };
}
