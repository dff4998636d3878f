import { SegmentService as calls } from "#schema/marketing/segment/segment_calls.js";
import type { SegmentJson } from "#schema/marketing/segment/segment_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

export class SegmentService extends BaseCrudService<SegmentJson> {
  constructor() {
    super({ calls, collectionPath: "/marketing/segments", entityKey: "segment", filterModule: "marketing.segment" });
  }

  /** The contacts that a list or a segment stands for now. */
  resolveContacts(id: string) {
    return this.call(calls.resolveContacts, { id });
  }
}
