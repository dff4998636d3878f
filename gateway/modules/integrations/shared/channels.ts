/*
 * Maps a provider's service key to its messaging channel. The four email providers share one
 * channel, and a service without an entry, such as `metapixel`, gives `CHANNEL_UNSPECIFIED`.
 */
import type { ChannelJson } from "#schema/apps/message/message_pb.js";

const channels: Record<string, ChannelJson> = {
  velquor: "CHANNEL_WHATSAPP",
  whatsapp: "CHANNEL_WHATSAPP_OFFICIAL",
  smtp: "CHANNEL_EMAIL",
  resend: "CHANNEL_EMAIL",
  sendgrid: "CHANNEL_EMAIL",
  mailgun: "CHANNEL_EMAIL",
  twilio: "CHANNEL_SMS",
  telegram: "CHANNEL_TELEGRAM",
  voip: "CHANNEL_PHONE",
  instagram: "CHANNEL_INSTAGRAM",
  facebook: "CHANNEL_FACEBOOK",
  x: "CHANNEL_X",
};

/** The messaging channel that a provider serves. */
export const channelOf = (service: string): ChannelJson => channels[service] ?? "CHANNEL_UNSPECIFIED";
