/** The list of everything through which customers reach the company. */
import type { WidgetConfigJson } from "#schema/supportcenter/widget/widget_pb.js";
import { SYSTEM_SENDER } from "@/modules/messages/shared/vocabulary";
import { channelKindOrder, kindOfChannel, WEB_CHANNEL_TYPE, widgetChannel } from "../shared/channelKinds";
import type { SupportChannel } from "../shared/SupportChannelService";

export interface ChannelRow {
  /**
   * The prefix keeps a widget and a channel with the same id apart.
   */
  key: string;
  type: number;
  name: string;
  widget: WidgetConfigJson | null;
  channel: SupportChannel | null;
  /** A site's chat whose widget is gone. */
  semWidget: boolean;
}

export function buildChannelRows(
  widgets: readonly WidgetConfigJson[],
  channels: readonly SupportChannel[],
): ChannelRow[] {
  // Tells a site's channel whose widget still exists from one that has lost it.
  const known = new Set(widgets.map(({ id }) => id));
  const ofWidgets = widgets.map((widget): ChannelRow => ({
    key: `w:${widget.id}`,
    type: WEB_CHANNEL_TYPE,
    name: widget.name || "Chat do site",
    widget,
    channel: widgetChannel([...channels], widget.id!),
    semWidget: false,
  }));
  // A site's channel with a known widget is left out even when inactive, since the widget's row
  // stands for it. One whose widget is unknown stays, marked by `semWidget`.
  const others = channels
    .filter(({ type, widgetConfigId }) => type !== WEB_CHANNEL_TYPE || !known.has(widgetConfigId))
    .map((channel): ChannelRow => ({
      key: `c:${channel.id}`,
      type: channel.type,
      name: channel.name ?? "",
      widget: null,
      channel,
      semWidget: channel.type === WEB_CHANNEL_TYPE,
    }));
  // Names decide only between rows of equal kind order, where the difference is 0. The spread
  // makes a new array, so sorting leaves the caller's lists as they were.
  return [...ofWidgets, ...others].sort(
    (a, b) => channelKindOrder(a.type) - channelKindOrder(b.type) || a.name.localeCompare(b.name, "pt-BR"),
  );
}

/** Whether the channel's connection was deleted, so that nothing reaches it. */
export const isCutOff = ({ channel }: ChannelRow): boolean =>
  Boolean(channel?.integrationId && channel.integrationId !== SYSTEM_SENDER.id && !channel.integrationName);

/**
 * Missing parts are dropped before joining, so a channel without integration but with a department
 * reads "WhatsApp · Vendas", with no doubled separator.
 */
export const channelSubtitle = ({ type, channel, semWidget }: ChannelRow): string =>
  semWidget
    ? "Chat do site cujo widget foi excluído"
    : [kindOfChannel(type)?.label, channel?.integrationName, channel?.departmentName].filter(Boolean).join(" · ");
