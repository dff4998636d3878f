import { TagService as calls } from "#schema/tag/tag_calls.js";
import type { TagJson } from "#schema/tag/tag_pb.js";
import { BaseService } from "@/core/services/BaseService";

export class TagService extends BaseService<TagJson> {
  override calls = calls;
  override entityKey = "tag";

  /** The tags that records of this type are offered. */
  async listActiveByType(type: string): Promise<TagJson[]> {
    const { tagList = [] } = await this.call(calls.list, { type });
    return tagList.filter((tag) => !tag.inactive);
  }
}
