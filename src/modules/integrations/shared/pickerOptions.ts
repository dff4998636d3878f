import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { providerLabel, serviceKey } from "./catalog";
import { categoryNames, isOperational, isTestEnvironment } from "./integrationEnums";
import { resolveIntegrationLogo } from "./integrationLogos";
import { categoryOf } from "./IntegrationsService";

/** Only with these it matters whether money and notes are real. */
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

export const isOffered = (one: IntegrationJson): boolean => isOperational(one);

export function toOption(integration: IntegrationJson & { label?: string }): IntegrationOption {
  const { id = "", name = "", service = "", environment, isDefault, connectionFieldValues, label, logoUrl } = integration;
  const category = categoryOf(integration);
  const provider = label || providerLabel(serviceKey(service));
  const place = withEnvironments.has(categoryNames[category] ?? "") ? (isTestEnvironment(environment) ? "Homologação" : "Produção") : "";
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
