/** Tells the company's Slack channel about customers who wait for the team, once for each wait. The page "/slack" simulates Slack. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { Context } from "../../core/context.ts";
import { defineCounterpart, NoAnswer } from "../../core/counterparts.ts";
import { defineEvent, members, notify } from "../../core/notifications.ts";
import { definePage, demoPage, escapeHtml } from "../../core/pages.ts";
import { unseal } from "../../core/vault.ts";
import { workingConnection } from "../integrations/shared/connections.ts";
import { credentialsOf, keyOf } from "../integrations/shared/credentials.ts";
import { isPlayedAccess } from "../integrations/shared/playedProviders.ts";
import { clearAlarm, defineAlarm, setAlarm } from "./alarms.ts";
import { casesOf, isOpen, numberText } from "./cases.ts";

const AGAIN = 60_000;
/** The start of the wait that was last posted, by case. */
const TOLD = "supportcenter.SlackWait";
const POSTED = "gateway.SlackMessage";
const MOST_SHOWN = 100;

interface Post {
  token: string;
  channel: string;
  text: string;
}

const slack = defineCounterpart({
  name: "slack",
  title: "Slack",
  refusals: { invalid_auth: "O token não foi aceito." },
  decide: ({ token, channel, text }: Post, { store, orgId }: Context) => {
    if (!isPlayedAccess(store, "slack", token))
      return {
        refused: "invalid_auth" as const,
        detail: "O Slack de demonstração aceita a chave que está em /provedores.",
      };
    const ts = String(Date.now());
    store.put(POSTED, "", { id: `${ts} ${orgId} ${channel}`, data: { channel, text, at: new Date().toISOString() } });
    return { ts };
  },
});

definePage("/slack", (store) => {
  const posts = store.list(POSTED, "").slice(-MOST_SHOWN).toReversed();
  const rows = posts.map(
    ({ data }) =>
      `<li><strong>${escapeHtml(String(data.channel))}</strong> ${escapeHtml(new Date(String(data.at)).toLocaleString("pt-BR"))}<br>${escapeHtml(String(data.text))}</li>`,
  );
  return demoPage({
    title: "Slack de demonstração",
    intro: "O que o sistema escreveu nos canais das empresas. Nada sai deste servidor.",
    body: posts.length ? `<ul>${rows.join("")}</ul>` : "<p>Nada foi escrito ainda.</p>",
  });
});

/** The Slack channel to post to: by the settings, else by the Slack connection. */
function placeOf(context: Context): Omit<Post, "text"> | undefined {
  const { slackToken = "", suporte } = context.records(ConfigSchema).find(context.orgId) ?? {};
  const connection = workingConnection(context, "slack");
  const token = slackToken
    ? unseal(context.store, "settings", slackToken)
    : connection
      ? keyOf(credentialsOf(context, connection.id!))
      : "";
  const channel = (suporte?.canalSlack || connection?.connectionFieldValues?.channel || "").trim();
  return token && channel ? { token, channel } : undefined;
}

/** Schedules a post about a waiting case. Repeated calls about the same wait post once. */
export function tellSlack(context: Context, { id = "", waitingSince }: CaseJson): void {
  if (waitingSince && placeOf(context)) setAlarm(context, "slack", id, Date.now(), { id, waitingSince });
}

/** Escapes the customer's text, so that it cannot mention the whole Slack channel. */
const plain = (text = "") => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

const refusedByIt = defineEvent({
  key: "atendimento.slack",
  name: "Slack não aceitou os avisos",
  description: "Os clientes que esperam não são avisados no canal, até que o token seja trocado",
  group: "atendimento",
  permission: "sistema.config.altera",
});

defineAlarm("slack", (context, { id, waitingSince }) => {
  const item = casesOf(context).find(String(id));
  const place = placeOf(context);
  const isWaiting =
    item && isOpen(item) && !item.operatorId && !item.mergedIntoCaseId && item.waitingSince === waitingSince;
  if (!isWaiting || !place) return;
  // Schedule a retry, which is cancelled when Slack has answered. It survives a restart.
  setAlarm(context, "slack", item.id!, Date.now() + AGAIN, { id: item.id!, waitingSince: String(waitingSince) });
  // Only a retry has to look whether the post has arrived already.
  const { store, orgId } = context;
  const isFirst = store.get(TOLD, orgId, item.id!)?.data.waitingSince !== waitingSince;
  store.put(TOLD, orgId, { id: item.id!, data: { waitingSince: String(waitingSince) } });
  context.afterwards(() => void post(context, item, place, isFirst));
});

async function post(context: Context, item: CaseJson, place: Omit<Post, "text">, isFirst: boolean): Promise<void> {
  const name = plain(item.visitorName || item.title || "Cliente");
  const text = `${name} espera por atendimento (${numberText(item).trim()})${item.lastMessagePreview ? `: ${plain(item.lastMessagePreview)}` : ""}`;
  try {
    const { refused } = await slack.askOnce(context, `${item.id} ${item.waitingSince}`, () => ({ ...place, text }), {
      isFirst,
    });
    if (!context.store.isOpen) return;
    clearAlarm(context, "slack", item.id!);
    if (refused) tellRefusal(context, place.token, refused.text);
  } catch (error) {
    // No answer: the alarm retries while the customer waits.
    if (!(error instanceof NoAnswer)) console.error(error);
  }
}

const REFUSED = "supportcenter.SlackRefusal";

/** Notifies the administrators that Slack refuses the posts, once for each token. */
function tellRefusal(context: Context, token: string, reason: string): void {
  const { store, orgId } = context;
  const last = token.slice(-4);
  if (store.get(REFUSED, orgId, "token")?.data.last === last) return;
  store.put(REFUSED, orgId, { id: "token", data: { last } });
  const title = "Avisos no Slack";
  notify(
    context,
    { event: refusedByIt, title, body: `O Slack recusou os avisos. ${reason}`, actionUrl: "/configuracoes" },
    members(context).map(({ id }) => id!),
  );
}
