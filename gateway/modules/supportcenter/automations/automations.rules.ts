/*
 * Serves the calls of AutomationService: listing rules, storing them, paging through their runs
 * and trying a rule on an existing case. Create and update let the generic handler store a rule
 * after a fault check, while test stores nothing here and works out for each condition how long it
 * would still take to hold. Loading the module is what registers the handlers, pulls in the visits
 * module for its effects and subscribes to failed messages.
 */
import {
  AutomationSchema,
  AutomationService,
  type AutomationJson,
  type AutomationTestLineJson,
} from "#schema/supportcenter/automation/automation_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import {
  comparaRegras,
  copiaRegra,
  esperaDaCondicao,
  falhaDaRegra,
  resumoCondicao,
  type Nomes,
} from "../../../../src/modules/supportcenter/shared/automationRules.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { changed } from "../../../core/registers.ts";
import { rule } from "../../../core/rules.ts";
import { casesOf, messagesOf } from "../cases.ts";
import { followFailures } from "../events.ts";
import { factsOf, isWithin, momentOf } from "./following.ts";
import { automations, messageFailed, runsOf } from "./running.ts";
import "./visits.ts";

const { method } = AutomationService;

/**
 * The fault's field gets the prefix "automation." so that the error names the path within the
 * request.
 */
function check(automation: AutomationJson): void {
  const fault = falhaDaRegra(automation);
  if (fault) throw invalid(fault.text, `automation.${fault.field}`);
}

rule(method.list, ({ filter = {}, widgetConfigId }, context) => {
  // Set after the spread, match replaces one that came in the filter; without a widgetConfigId it
  // is empty and narrows nothing.
  const found = automations(context).list({ ...filter, match: widgetConfigId ? { widgetConfigId } : {} });
  return { automationList: found.sort((a, b) => comparaRegras(copiaRegra(a), copiaRegra(b))) };
});

rule(method.create, (request, _, generic) => {
  check(request.automation ?? {});
  return generic(request);
});

rule(method.update, (request, context, generic) => {
  // The rule is judged as it would stand after the update, because the request may carry just the
  // fields in its mask.
  const next = changed(
    AutomationSchema,
    automations(context).get(request.id!),
    request.automation ?? {},
    request.updateMask,
  );
  // Check only active automations: an incomplete one can still be switched off.
  if (next.active) check(next);
  return generic(request);
});

const PAGE = 20;
rule(method.pageRuns, ({ automationId, beforeId = "" }, context) => {
  // Ids run downwards, so the next page starts strictly below the last id shown; an empty beforeId
  // gives the newest runs.
  const conditions = beforeId ? [{ fieldName: "id", operator: "LT", value: beforeId } as const] : [];
  const runs = runsOf(context).list({
    match: { automationId },
    conditions,
    orderBy: [{ fieldName: "id", direction: "DESC" }],
    limit: PAGE + 1,
  });
  // One run more than a page is fetched: 21 found means 20 returned and hasMore true, 20 found
  // means it is false.
  return { runs: runs.slice(0, PAGE), hasMore: runs.length > PAGE };
});

const namesOf = (context: Context): Nomes => ({
  departments: Object.fromEntries(
    context
      .records(DepartmentSchema)
      .list()
      .map(({ id = "", name = "" }) => [id, name]),
  ),
  operators: Object.fromEntries(
    context
      .records(OperatorSchema)
      .list()
      .map(({ id = "", name = "" }) => [id, name]),
  ),
});

rule(method.test, ({ automation = {}, caseNumber = "0" }, context) => {
  const item = casesOf(context).first({ match: { number: caseNumber } });
  if (!item) throw invalid(`Não há um atendimento com o número ${caseNumber}.`, "caseNumber");
  if (automation.event === "AUTOMATION_EVENT_VISITOR_BROWSING")
    throw invalid("Esta automação olha para quem navega no site, e não para atendimentos.", "automation.event");
  // The highest id is the visitor's newest message. Without one, the channel of the case's origin
  // stands in below.
  const last = messagesOf(context).first({
    match: { caseId: item.id, authorType: "CASE_AUTHOR_TYPE_VISITOR" },
    orderBy: [{ fieldName: "id", direction: "DESC" }],
  });
  const { conditions = [], departmentIds = [], matchAny } = automation;
  const moment = momentOf(context, last?.content, last?.channel ?? item.channelOrigin);
  const facts = factsOf(
    context,
    item,
    moment,
    conditions.map(({ field }) => field),
  );
  const names = namesOf(context);
  // A wait of 0 holds now, a finite one will hold after that many seconds, and Infinity will not
  // come by waiting.
  const waits = conditions.map((condition) => esperaDaCondicao(condition, facts));
  const lines: AutomationTestLineJson[] = conditions.map((condition, index) => {
    const wait = waits[index]!;
    // JSON has no Infinity, so such a wait is sent as 0 and holds: false tells it apart.
    return { text: resumoCondicao(condition, names), holds: wait === 0, waitSeconds: Number.isFinite(wait) ? wait : 0 };
  });
  const fits =
    isWithin(automation, item, moment, last?.channelId) &&
    (!departmentIds.length || departmentIds.includes(item.departmentId ?? ""));
  if (!fits)
    lines.unshift({ text: "O atendimento é de um canal ou departamento em que a automação vale", holds: false });
  // Waits of 0 and 60 are met either way; 0 and Infinity just with matchAny. No conditions count
  // as met, which some() on an empty list would deny.
  const isMet = !waits.length || (matchAny ? waits.some(Number.isFinite) : waits.every(Number.isFinite));
  return { runs: fits && isMet, lines };
});

// Messages that a rule sent carry the id of their run in the metadata; failures of others are
// ignored.
followFailures((context, { channelMetadata = {} }) => {
  if (channelMetadata.automation_run) messageFailed(context, channelMetadata.automation_run);
});
