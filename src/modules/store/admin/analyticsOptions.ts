/*
 * Turns a list of integrations into choices of tracking ids for a store. Each integration gives
 * one option or none: its provider must be known, it must be connected and active, and it must
 * hold an id.
 */
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";

export interface AnalyticsOption {
  id: string;
  maskedId: string;
  provider: string;
  target: "googleAnalyticsId" | "facebookPixelId";
  label: string;
}
/**
 * Loosens the schema type, because the provider is read from either of two places and the label
 * may be absent.
 */
type Loose = Omit<IntegrationJson, "providerInfo"> & {
  provider?: string;
  label?: string;
  providerInfo?: { provider?: unknown };
};

/**
 * For each provider, the store field that receives its id and the spellings under which that id
 * may be kept, in order of preference.
 */
const kinds = {
  PROVIDER_GOOGLE_ANALYTICS: {
    target: "googleAnalyticsId",
    name: "Google Analytics 4",
    fields: ["measurementId", "measurement_id"],
  },
  PROVIDER_META_PIXEL: { target: "facebookPixelId", name: "Meta Pixel", fields: ["pixelId", "pixel_id"] },
} as const;
/**
 * Enum values are taken as the number 1 or as their name.
 */
const isOn = (value: unknown, name: string) => value === 1 || value === name;

/**
 * With six characters or fewer, three from each end would hide nothing, so the id stays whole.
 * "G-ABC1234" becomes "G-A•••234".
 */
const maskId = (id: string): string => (id.length > 6 ? `${id.slice(0, 3)}•••${id.slice(-3)}` : id);

/** The measurement and pixel ids of the connections that work. */
export function analyticsOptions(integrations: readonly IntegrationJson[]): AnalyticsOption[] {
  return (integrations as readonly Loose[]).flatMap(
    ({ status, activationStatus, provider, providerInfo, connectionFieldValues = {}, clientId = "", label, name }) => {
      const key = String(providerInfo?.provider ?? provider ?? "") as keyof typeof kinds;
      const kind = kinds[key];
      if (
        !kind ||
        !isOn(status, "INTEGRATION_STATUS_CONNECTED") ||
        !isOn(activationStatus, "INTEGRATION_ACTIVATION_STATUS_ACTIVE")
      )
        return [];
      // A field holding just spaces trims to "" and gives way to clientId.
      const id =
        (kind.fields.map((field) => connectionFieldValues[field]).find(Boolean) ?? "").trim() || clientId.trim();
      return id
        ? [
            {
              id,
              maskedId: maskId(id),
              provider: key,
              target: kind.target,
              label: `${kind.name} — ${label || name || "sem rótulo"}`,
            },
          ]
        : [];
    },
  );
}
