/** Automations for visitors of the company's site. Each invites a visitor once in a visit, on whichever page. */
import type { AutomationJson } from "#schema/supportcenter/automation/automation_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import {
  comparaRegras,
  esperaDaRegra,
  type Fatos,
} from "../../../../src/modules/supportcenter/shared/automationRules.ts";
import type { Context } from "../../../core/context.ts";
import { clearAlarm, defineAlarm, setAlarm } from "../alarms.ts";
import { isOnSite } from "../calls/calls.ts";
import { openCaseOf } from "../cases.ts";
import { visitorsOf } from "../contacts.ts";
import { momentOf } from "./following.ts";
import { automations, begin } from "./running.ts";

const LOOK = "automation-visit";
const DONE = "supportcenter.AutomationVisit";

/**
 * Builds what a rule is judged by: the general values of the moment, the page now open and the
 * seconds spent on it.
 */
function factsOf(
  context: Context,
  { currentPage = "", currentPageTitle = "", sessionPages = [], sessionStartedAt }: VisitorJson,
): Fatos {
  // A page can occur several times in one visit, so the latest opening counts. If the page is not
  // in the list, time runs from the start of the visit; without that either, it is 0 seconds.
  const since = sessionPages.findLast(({ url }) => url === currentPage)?.startedAt ?? sessionStartedAt;
  const { values } = momentOf(context);
  return {
    values: { ...values, VISITOR_PAGE_URL: currentPage, VISITOR_PAGE_TITLE: currentPageTitle },
    secondsOnPage: since ? (Date.now() - Date.parse(since)) / 1000 : 0,
  };
}

/**
 * Names both the alarm and the done mark, so a rule has at most one of each for a visitor, and
 * setting it again replaces the earlier one.
 */
const keyOf = (rule: AutomationJson, visitor: VisitorJson) => `${rule.id} ${visitor.id}`;
/**
 * The mark holds the start of the visit in which the rule ran. A new visit has another start, so
 * the old mark no longer matches and needs no removal.
 */
const isDone = ({ store, orgId }: Context, rule: AutomationJson, visitor: VisitorJson) => {
  const done = store.get(DONE, orgId, keyOf(rule, visitor));
  return Boolean(done) && done!.data.visit === (visitor.sessionStartedAt ?? "");
};
/** Visitors who already talk with the company get no invitation. */
const isTalking = (context: Context, { id }: VisitorJson) =>
  Boolean(openCaseOf(context, { visitorId: id, channelOrigin: "CHANNEL_WEB" }));

/** Called when a visitor opens a page: runs the automations for visitors. */
export function followVisit(context: Context, visitor: VisitorJson): void {
  const rules = automations(context).list({ match: { active: true, event: "AUTOMATION_EVENT_VISITOR_BROWSING" } });
  // The place in the sorted order is added as milliseconds. Two rules that both wait 10 seconds
  // are due after 10,000 and 10,001 ms, so the one sorted first goes first.
  for (const [place, rule] of rules.sort(comparaRegras).entries()) {
    // A rule without a widget applies to visitors of every widget.
    if (rule.widgetConfigId && rule.widgetConfigId !== visitor.widgetConfigId) continue;
    if (isDone(context, rule, visitor)) continue;
    // A wait that is not finite means the rule cannot apply on this page, so an alarm left from
    // the previous page is cleared.
    const wait = esperaDaRegra(rule, factsOf(context, visitor));
    if (Number.isFinite(wait))
      setAlarm(context, LOOK, keyOf(rule, visitor), Date.now() + wait * 1000 + place, {
        ruleId: rule.id!,
        visitorId: visitor.id!,
      });
    else clearAlarm(context, LOOK, keyOf(rule, visitor));
  }
}

// The alarm carries only ids and loads both records afresh, because the rule may have been
// switched off, or the visitor may have left or started a conversation, during the wait.
defineAlarm(LOOK, (context, { ruleId, visitorId }) => {
  const rule = automations(context).find(String(ruleId));
  const visitor = visitorsOf(context).find(String(visitorId));
  if (
    !rule?.active ||
    !visitor ||
    isDone(context, rule, visitor) ||
    !isOnSite(context, visitor.id!) ||
    isTalking(context, visitor)
  )
    return;
  // Judges the rule again on the page open now. A finite wait above zero sets the alarm again, an
  // infinite one gives up until the next page opens, and zero goes on to the invitation.
  const wait = esperaDaRegra(rule, factsOf(context, visitor));
  if (wait)
    return Number.isFinite(wait)
      ? setAlarm(context, LOOK, keyOf(rule, visitor), Date.now() + wait * 1000, { ruleId, visitorId })
      : undefined;
  // The mark is stored before the automation begins, so that a check made while it runs already
  // finds this visit done.
  context.store.put(DONE, context.orgId, { id: keyOf(rule, visitor), data: { visit: visitor.sessionStartedAt ?? "" } });
  begin(context, rule, { visitor });
});
