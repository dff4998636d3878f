/** Who wins a deal earns its commission: whoever loses one to a colleague's change hears who has made it. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { dealName } from "../../../src/modules/crm/shared/outcomes.ts";
import { COMMISSION_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { usersOf } from "../people/shared/sellers.ts";
import { followDeals, messages } from "./shared/deals.ts";

const lost = defineEvent({
  key: "crm.deal.perdida",
  name: "Oportunidades que deixaram de ser suas",
  description: "Um colega pôs outro responsável em uma oportunidade sua, ou a excluiu ou marcou como perdida",
  group: "crm",
});

const claimed = defineEvent({
  key: "crm.deal.assumida",
  name: "Oportunidades de quem saiu que alguém assumiu",
  description: "Um vendedor pôs a si mesmo ou a um colega em oportunidades de quem não usa mais o sistema",
  group: "crm",
  permission: COMMISSION_RIGHT,
});

/**
 * Gives an empty string where nobody is responsible, which the follower below takes as nobody to
 * tell.
 */
const responsibleOf = ({ dealData }: MessageJson): string => dealData?.responsibleId ?? "";

/** What has become of somebody's deals, for one of them and for several. */
function fateOf(deal: MessageJson, change: string, former: string): [one: string, more: string] | undefined {
  const name = deal.dealData?.responsibleName || "ninguém";
  // This test stands first, so a deal that gets another responsible and is closed as lost in one
  // change is told as reassigned. A won deal that keeps its responsible falls through to
  // undefined, and no notice is made.
  if (responsibleOf(deal) !== former) return [`agora é de ${name}`, `agora são de ${name}`];
  if (change === "deleted") return ["foi excluída", "foram excluídas"];
  if (change === "closed" && deal.dealData?.outcome === "DEAL_OUTCOME_LOST")
    return ["foi marcada como perdida", "foram marcadas como perdidas"];
  return undefined;
}

/** An automation that runs within this time was set off by whoever has moved the deal. */
const SET_OFF = 10 * 60_000;
/**
 * The empty id keeps an automation out of the `claimed` branch below, which asks for `user.id`.
 */
const AUTOMATION = { id: "", name: "uma automação do funil" };

/** The call as that of whoever has moved the deal. */
function asMover(context: Context, id = ""): Context {
  // A caller with a user is the mover himself; only a call without one is traced through the
  // deal's versions.
  if (context.caller.user) return context;
  const last = messages(context)
    .versions(id)
    .find(({ userId }) => userId);
  // A version stamped 9 minutes ago still names its user; one of exactly 10 minutes ago does not,
  // and the automation is named instead.
  const isNow = last && Date.now() - Date.parse(last.at) < SET_OFF;
  const user = (isNow && context.users.find(last.userId)) || AUTOMATION;
  return new Context(context.store, { orgId: context.orgId, user });
}

// Without a `before` the deal is compared with itself, so its responsible counts as unchanged and
// only a deletion or a loss is told.
followDeals((caller: Context, deal, change, before = deal) => {
  const former = responsibleOf(before);
  const fate = former && fateOf(deal, change, former);
  if (!fate) return;
  const context = asMover(caller, deal.id);
  const { user } = context;
  const formers = usersOf(context, former);
  const of = formers.length ? "suas" : `de ${before.dealData?.responsibleName || "quem saiu"}`;
  const entry = {
    about: `${former} ${fate[0]}`,
    names: [dealName(deal.title)],
    titleOf: (count: number) =>
      count === 1
        ? `A oportunidade "${dealName(deal.title)}" ${fate[0]}`
        : `${countText(count, "oportunidade", "oportunidades")} ${of} ${fate[1]}`,
  };
  // The former responsible's own users are told. Where he has none, the second event needs a mover
  // with an id who changed the responsible and lacks the commission right.
  if (formers.length) countOfDay(context, lost, entry, formers);
  else if (user.id && responsibleOf(deal) !== former && !context.can(COMMISSION_RIGHT)) {
    countOfDay(context, claimed, { ...entry, callsFrom: 2 });
  }
});
