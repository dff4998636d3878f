/**
 * Links of campaigns lead through the gateway, which counts who follows them. Where they go is sealed in the address:
 * nobody can make one that leads somewhere else in the company's name.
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

/** What the recipient of a campaign gets. The stored message keeps the addresses as people know them. */
export function withCountedLinks(
  context: Context,
  { id: messageId, type, channel, content = "" }: MessageJson,
): string {
  if (!messageId || type !== "MESSAGE_TYPE_CAMPAIGN") return content;
  const { store, orgId } = context;
  const isMail = channel === "CHANNEL_EMAIL";
  return withLinks(content, isMail, (url) => {
    // Short messages are paid by their length, so the target of theirs stays here.
    const token = isMail
      ? `m${Buffer.from(seal(store, PURPOSE, JSON.stringify([PURPOSE, orgId, messageId, url])), "base64").toString("base64url")}`
      : `t${makeLink(context, PURPOSE, { messageId, url }, { days: Infinity, same: `${messageId} ${url}` })}`;
    return publicAddress(`${CLICK_PATH}?l=${token}`);
  });
}

const isOfWeb = (url: string) => URL.canParse(url) && /^https?:$/.test(new URL(url).protocol);

/** Where a link leads, and whose it was. Nothing: we have not made it. */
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
