/** The chat that companies put on their sites, for whoever puts it on a page: the portal, the store, a customer's own site. */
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

/** What the key of a widget leads to. */
export interface WidgetPlace {
  id: string;
  /** The customer who is signed in where the chat stands. */
  personId?: string;
}

/**
 * Names the widget on pages of strangers. It is no secret, and opens nothing but the chat. The one that a signed-in
 * customer gets is his alone: who writes with it is known to the team, and it ends some days after his last visit.
 */
export const widgetKey = (context: Context, id: string, personId = ""): string =>
  personId
    ? makeLink(context, "site-chat", { id, personId }, { days: 7, same: `${id} ${personId}` })
    : makeLink(context, "site-chat", { id }, { days: Infinity, same: id });

/** The channel that takes what is written there; without one the chat is off. */
export const channelOfWidget = (context: Context, id: string): SupportChannelJson | undefined =>
  context
    .records(SupportChannelSchema)
    .list({ match: { type: "CHANNEL_WEB" } })
    .find(({ widgetConfigId, active = true }) => widgetConfigId === id && active);

interface WidgetCode {
  /** One script element, to be pasted before the end of a page. */
  embedScript: string;
  /** The script's address, which the page's security policy must allow, together with `siteChatOrigin` as a frame. */
  embedScriptUrl: string;
}

export function widgetCode(context: Context, id: string, personId?: string): WidgetCode {
  const embedScriptUrl = `${publicAddress(SITE_CHAT_SCRIPT)}?w=${widgetKey(context, id, personId)}`;
  return { embedScript: `<script src="${escapeHtml(embedScriptUrl)}" async></script>`, embedScriptUrl };
}

/** The company's chat for a customer who is signed in; empty where nobody answers it. */
export function customerChatCode(context: Context, personId: string): string {
  const id = defaultWidget(context)?.id;
  return id && channelOfWidget(context, id) ? widgetCode(context, id, personId).embedScript : "";
}

/** Where script and frame come from. */
export const siteChatOrigin = (): string => publicAddress("");
