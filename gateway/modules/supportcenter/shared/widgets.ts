/** The chat that companies put on their sites, for whoever puts it on a page: the portal, the store, a customer's own site. */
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

/** Names the widget on pages of strangers. It is no secret, and opens nothing but the chat. */
export const widgetKey = (context: Context, id: string): string => makeLink(context, "site-chat", { id }, { days: Infinity, same: id });

export interface WidgetCode {
  /** One script element, to be pasted before the end of a page. */
  embedScript: string;
  /** Its address, which the page's security policy must allow, together with `siteChatOrigin` as a frame. */
  embedScriptUrl: string;
}

export function widgetCode(context: Context, id: string): WidgetCode {
  const embedScriptUrl = `${publicAddress(SITE_CHAT_SCRIPT)}?w=${widgetKey(context, id)}`;
  return { embedScript: `<script src="${escapeHtml(embedScriptUrl)}" async></script>`, embedScriptUrl };
}

/** Where script and frame come from. */
export const siteChatOrigin = (): string => publicAddress("");
