import { CreativeService as calls } from "#schema/marketing/creative/creative_calls.js";
import type { CreativeJson } from "#schema/marketing/creative/creative_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

export const creativeChannels = [
  { text: "E-mail", value: "email" },
  { text: "WhatsApp", value: "whatsapp" },
  { text: "SMS", value: "sms" },
];

export class CreativeService extends BaseCrudService<CreativeJson> {
  constructor() {
    super({ calls, collectionPath: "/marketing/creatives", entityKey: "creative", filterModule: "marketing.creative" });
  }
}
