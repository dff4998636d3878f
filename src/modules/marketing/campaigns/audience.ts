import type { ChannelJson } from "#schema/apps/message/message_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { countText } from "@/core/format/numbers";
import type { CampaignRecord, CampaignService } from "../shared/CampaignService";

/** The accounts by which a campaign of this channel can leave. */
export const accountChannel = (channel = ""): ChannelJson | undefined =>
  (({ email: "CHANNEL_EMAIL", sms: "CHANNEL_SMS", whatsapp: "CHANNEL_WHATSAPP" }) as Record<string, ChannelJson>)[
    channel
  ];

const HALF_AN_HOUR = 30 * 60_000;

export interface Reach {
  total: number;
  text: string;
  warning: string;
}

/** Whom a campaign would reach, in words; asked before its last click. */
export async function reachOf(
  service: CampaignService,
  { id, segmentId, channel, integrationId }: CampaignRecord,
): Promise<Reach> {
  const {
    totalRecipients: total = 0,
    totalLeftOut = 0,
    totalRefused = 0,
    refusal = "",
    lastAt,
  } = await service.countAudience(segmentId, channel, integrationId, id);
  const left = totalLeftOut
    ? ` ${countText(totalLeftOut, "contato fica", "contatos ficam")} de fora: sem endereço, repetidos, descadastrados ou que acabaram de receber esta mensagem.`
    : "";
  // Messages leave one after the other, and only by day.
  const isLong = lastAt && Date.parse(lastAt) - Date.now() > HALF_AN_HOUR;
  const until = isLong
    ? ` As últimas mensagens saem em ${formatDatetime(lastAt, "DD/MM")} às ${formatDatetime(lastAt, "HH:mm")}.`
    : "";
  return {
    total,
    text: `${countText(total, "destinatário", "destinatários")}.${left}${until}`,
    warning: totalRefused ? `${countText(totalRefused, "não receberá", "não receberão")}. ${refusal}` : refusal,
  };
}
