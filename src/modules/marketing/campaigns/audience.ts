import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { countText } from "@/core/format/numbers";
import type { CampaignRecord, CampaignService } from "../shared/CampaignService";

/** The accounts by which a campaign of this channel can leave. */
export const accountChannel = (channel = ""): ChannelJson | undefined =>
  (({ email: "CHANNEL_EMAIL", sms: "CHANNEL_SMS", whatsapp: "CHANNEL_WHATSAPP" }) as Record<string, ChannelJson>)[
    channel
  ];

export interface Reach {
  total: number;
  text: string;
  warning: string;
}

/** Whom a campaign would reach, in words; asked before its last click. */
export async function reachOf(
  service: CampaignService,
  { segmentId, channel, integrationId }: CampaignRecord,
): Promise<Reach> {
  const {
    totalRecipients: total = 0,
    totalLeftOut = 0,
    totalRefused = 0,
    refusal = "",
  } = await service.countAudience(segmentId, channel, integrationId);
  const left = totalLeftOut
    ? ` ${countText(totalLeftOut, "contato fica", "contatos ficam")} de fora: sem endereço, repetidos ou descadastrados.`
    : "";
  return {
    total,
    text: `${countText(total, "destinatário", "destinatários")}.${left}`,
    warning: totalRefused ? `${countText(totalRefused, "não receberá", "não receberão")}. ${refusal}` : refusal,
  };
}
