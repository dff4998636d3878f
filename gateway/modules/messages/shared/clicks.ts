/**
 * Click tracking: links of campaigns go through the gateway, which counts them. The target is encrypted in the link, so that
 * nobody can forge one in the company's name (open redirect).
 */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { makeLink, openLink } from "../../../core/access/links.ts";
import type { Context } from "../../../core/context.ts";
import { publicAddress } from "../../../core/pages.ts";
import type { Store } from "../../../core/store.ts";
import { seal, unseal } from "../../../core/vault.ts";
import { withLinks } from "./links.ts";

export const CLICK_PATH = "/ir";
const PURPOSE = "click";

interface Target {
  orgId: string;
  messageId: string;
  url: string;
}

/** Replaces the links in the sent text by tracked ones; the stored message keeps the originals. */
export function withCountedLinks(
  context: Context,
  { id: messageId, type, channel, content = "" }: MessageJson,
): string {
  if (!messageId || type !== "MESSAGE_TYPE_CAMPAIGN") return content;
  const { store, orgId } = context;
  const isMail = channel === "CHANNEL_EMAIL";
  return withLinks(content, isMail, (url) => {
    // Text messages need short links, so their target is stored here.
    const token = isMail
      ? `m${Buffer.from(seal(store, PURPOSE, JSON.stringify([PURPOSE, orgId, messageId, url])), "base64").toString("base64url")}`
      : `t${makeLink(context, PURPOSE, { messageId, url }, { days: Infinity, same: `${messageId} ${url}` })}`;
    return publicAddress(`${CLICK_PATH}?l=${token}`);
  });
}

const isOfWeb = (url: string) => URL.canParse(url) && /^https?:$/.test(new URL(url).protocol);

/** Target and message of a tracked link; nothing if it is not ours. */
export function targetOf(store: Store, link: string): Target | undefined {
  const [kind, token] = [link[0], link.slice(1)];
  try {
    if (kind === "t") {
      const { context, data } = openLink<Omit<Target, "orgId">>(store, PURPOSE, token);
      return isOfWeb(data.url) ? { ...data, orgId: context.orgId } : undefined;
    }
    const [purpose, orgId, messageId, url] = JSON.parse(unseal(store, PURPOSE, token)) as [
      string,
      string,
      string,
      string,
    ];
    return purpose === PURPOSE && isOfWeb(url) ? { orgId, messageId, url } : undefined;
  } catch {
    return undefined;
  }
}
