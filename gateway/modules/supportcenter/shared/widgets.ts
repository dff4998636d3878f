/** The chat widget for pages that embed it: the portal, the store, and customers' own sites. */
import { SupportChannelSchema, type SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import { WidgetConfigSchema, type WidgetConfigJson } from "#schema/supportcenter/widget/widget_pb.js";
import { makeLink } from "../../../core/access/links.ts";
import type { Context } from "../../../core/context.ts";
import { escapeHtml, publicAddress } from "../../../core/pages.ts";

export const SITE_CHAT_SCRIPT = "/chat.js";

export const widgetsOf = (context: Context): WidgetConfigJson[] => context.records(WidgetConfigSchema).list();

export const defaultWidget = (context: Context): WidgetConfigJson | undefined => {
  const widgets = widgetsOf(context);
  return widgets.find(({ isDefault }) => isDefault) ?? widgets[0];
};

/** The company and widget to which a widget key belongs. */
export interface WidgetPlace {
  id: string;
  /** The customer who is signed in on the page with the chat. */
  personId?: string;
}

/**
 * The key that identifies a widget on other sites. It is no secret, and only opens the chat. That of a signed-in customer also identifies him to
 * the team, and expires some days after his last visit.
 */
export const widgetKey = (context: Context, id: string, personId = ""): string =>
  personId
    ? makeLink(context, "site-chat", { id, personId }, { days: 7, same: `${id} ${personId}` })
    : makeLink(context, "site-chat", { id }, { days: Infinity, same: id });

/** The channel that receives the widget's messages; without one the chat is off. */
export const channelOfWidget = (context: Context, id: string): SupportChannelJson | undefined =>
  context
    .records(SupportChannelSchema)
    .list({ match: { type: "CHANNEL_WEB" } })
    .find(({ widgetConfigId, active = true }) => widgetConfigId === id && active);

interface WidgetCode {
  /** The script element that a site has to contain. */
  embedScript: string;
  /** The script's address. The page's Content Security Policy must allow it, and `siteChatOrigin` as a frame. */
  embedScriptUrl: string;
}

export function widgetCode(context: Context, id: string, personId?: string): WidgetCode {
  const embedScriptUrl = `${publicAddress(SITE_CHAT_SCRIPT)}?w=${widgetKey(context, id, personId)}`;
  return { embedScript: `<script src="${escapeHtml(embedScriptUrl)}" async></script>`, embedScriptUrl };
}

/** The company's chat for a signed-in customer; empty if no channel receives its messages. */
export function customerChatCode(context: Context, personId: string): string {
  const id = defaultWidget(context)?.id;
  return id && channelOfWidget(context, id) ? widgetCode(context, id, personId).embedScript : "";
}

/** The origin of the chat's script and frame. */
export const siteChatOrigin = (): string => publicAddress("");
