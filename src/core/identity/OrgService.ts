import type { OrgJson } from "#schema/org/org_pb.js";
import type { WhiteLabelJson } from "#schema/org/white_label_pb.js";
import { RevendaService } from "#schema/org/white_label_calls.js";
import { BaseService } from "@/core/services/BaseService";

export type Brand = Pick<
  WhiteLabelJson,
  "systemName" | "logoUrl" | "logoSmallUrl" | "faviconUrl" | "domain" | "siteUrl" | "footerText"
>;

/** Companies, and what a reseller offers to its own. */
export class OrgService extends BaseService<OrgJson> {
  /** The support that all companies of this reseller receive. */
  async saveRevendaSupport(support: { chatJavascriptCode: string; supportInfo: string }): Promise<void> {
    await this.call(RevendaService.updateSupport, support);
  }

  /** The reseller's brand, with the name now in force for its companies. */
  async getRevendaWhiteLabel(): Promise<WhiteLabelJson & { activeSystemName?: string }> {
    const { whiteLabel, activeSystemName } = await this.call(RevendaService.getWhiteLabel, {});
    return { ...whiteLabel, activeSystemName };
  }

  /** Sends a brand for the maker's approval. */
  async saveRevendaWhiteLabel(brand: Brand): Promise<WhiteLabelJson> {
    return (await this.call(RevendaService.updateWhiteLabel, brand)).whiteLabel ?? {};
  }
}
