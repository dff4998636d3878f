/*
 * Narrows a company's integrations to the working LinkedIn ones and reshapes each into an account
 * entry.
 */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import type { SocialAccountJson } from "#schema/socialpost/socialpost_pb.js";
import { profileNames } from "@/modules/integrations/shared/accountNames";
import { isOperational as normalizeIntegrationConnectedStatus } from "@/modules/integrations/shared/integrationEnums";

/** The LinkedIn profiles that stand with the company's connections, for when the list of accounts does not name them. */
export function buildLinkedInFallbackAccounts(integrations: readonly IntegrationJson[]): SocialAccountJson[] {
  // An integration without an id is dropped, because the id becomes the account's integrationId.
  // Case and outer spaces of the service name do not matter. Connection fields are read under
  // snake case first, then camel case; the account id falls back to clientId and then to an empty
  // string.
  return integrations
    .filter(
      (integration) =>
        integration.id &&
        integration.service?.trim().toLowerCase() === "linkedin" &&
        normalizeIntegrationConnectedStatus(integration),
    )
    .map(({ id, name, clientId, connectionFieldValues: fields = {} }) => ({
      integrationId: id,
      network: "SOCIAL_NETWORK_LINKEDIN",
      accountId: fields.linkedin_profile_id || fields.linkedinProfileId || clientId || "",
      accountName: profileNames(fields).find(Boolean) || name || "LinkedIn",
      isActive: true,
      avatarUrl: fields.profile_image_url || fields.profileImageUrl || "",
    }));
}
