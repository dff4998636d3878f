import { CampaignService as calls } from "#schema/marketing/campaign/campaign_calls.js";
import type { CampaignJson } from "#schema/marketing/campaign/campaign_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

export class CampaignService extends BaseCrudService<CampaignJson> {
  constructor() {
    super({ calls, collectionPath: "/marketing/campaigns", entityKey: "campaign", filterModule: "marketing.campaign" });
  }

  /** Starts the sending now. A large audience takes the server a while. */
  dispatchCampaign(id = this.record.id) {
    return this.call(calls.dispatch, { id }, { timeout: 60_000 });
  }
}
