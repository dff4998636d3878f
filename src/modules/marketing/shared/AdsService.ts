/*
 * Reads paid campaigns of Meta and Google and gives their platform and status values a Portuguese
 * label and a colour or type. The display helpers turn a value into an enum number and look it up
 * in a table, with entry 0 for what is not found there. The service adds two reports to the
 * inherited record handling, both with a longer timeout of their own.
 */
import { AdsService as calls } from "#schema/marketing/ads/ads_calls.js";
import type { AdsCampaignJson, GetROIRequestJson } from "#schema/marketing/ads/ads_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { enumNumber, type StatusInfo } from "./constants";

export const platformOptions = [
  { value: "", text: "Todos" },
  { value: 1, text: "Meta Ads" },
  { value: 2, text: "Google Ads" },
];
const platformDisplay: Record<number, { label: string; color: string }> = {
  0: { label: "-", color: "var(--text-muted)" },
  1: { label: "Meta Ads", color: "#1565d8" },
  2: { label: "Google Ads", color: "#188038" },
};

const adsStatusDisplay: Record<number, StatusInfo> = {
  0: { label: "-", type: "default" },
  1: { label: "Ativa", type: "success" },
  2: { label: "Pausada", type: "warning" },
  3: { label: "Concluída", type: "info" },
  4: { label: "Removida", type: "danger" },
  5: { label: "Arquivada", type: "default" },
};

/**
 * The position is the enum number, so the order must agree with `platformDisplay`. getROI also
 * builds the enum name from it: 2 gives ADS_PLATFORM_GOOGLE.
 */
const platforms = ["UNSPECIFIED", "META", "GOOGLE"];
const statuses = ["UNSPECIFIED", "ACTIVE", "PAUSED", "COMPLETED", "REMOVED", "ARCHIVED"];
export const platformOf = (value: unknown) =>
  platformDisplay[enumNumber(value, "ADS_PLATFORM_", platforms)] ?? platformDisplay[0]!;
export const adsStatusOf = (value: unknown) =>
  adsStatusDisplay[enumNumber(value, "ADS_STATUS_", statuses)] ?? adsStatusDisplay[0]!;

/** Paid campaigns as the ad networks report them. */
export class AdsService extends BaseCrudService<AdsCampaignJson> {
  constructor() {
    super({ calls, collectionPath: "/marketing/ads", entityKey: "adsCampaign" });
  }

  getDashboard(dateFrom: string, dateTo: string) {
    return this.call(calls.getDashboard, { dateFrom, dateTo }, { timeout: 60_000 });
  }

  getROI(request: Omit<GetROIRequestJson, "platform"> & { platform?: number | string }) {
    const { platform, ...rest } = request;
    return this.call(
      calls.getROI,
      {
        ...rest,
        ...(platform && { platform: `ADS_PLATFORM_${platforms[Number(platform)]}` as GetROIRequestJson["platform"] }),
      },
      { timeout: 60_000 },
    );
  }
}
