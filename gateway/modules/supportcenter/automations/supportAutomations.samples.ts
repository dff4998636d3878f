/** Six automations with some recent runs. */
import type { AutomationJson, AutomationRunJson } from "#schema/supportcenter/automation/automation_pb.js";
import {
  actionOf,
  type ActionName,
  regraDoModelo,
  resumoAcao,
  type RegraAutomacao,
} from "../../../../src/modules/supportcenter/shared/automationRules.ts";
import type { Context } from "../../../core/context.ts";
import { makeDice } from "../../../core/samples/dice.ts";
import type { Sample } from "../../../core/samples/samples.ts";
import { casesOf, messageId } from "../cases.ts";
import { automations, runsOf } from "./running.ts";

export const after = ["supportcenter"];
export const demoOnly = true;

/**
 * Added to a case's creation time, so that a sample run starts one minute after its case opened.
 */
const MINUTE = 60_000;
const act = (type: ActionName, ...params: string[]) => ({ type: actionOf(type), params });

/**
 * Each entry holds an id, the template to start from and the fields that replace the template's
 * own. The order matters: makeRuns picks rules by their index here.
 */
const rules: [id: string, template: string, changes: Partial<RegraAutomacao>][] = [
  ["convite", "convite", { position: 1 }],
  ["sem-resposta", "sem-resposta", { position: 2 }],
  [
    "boletos",
    "boleto",
    { position: 3, actions: [act("ASSIGN_DEPARTMENT", "financeiro", "Financeiro"), act("ADD_TAG", "financeiro")] },
  ],
  ["fora-do-expediente", "fora-do-expediente", {}],
  [
    "espera-longa",
    "espera-longa",
    { actions: [act("SET_PRIORITY", "4"), act("NOTIFY_EMAIL", "gerencia@serraazul.example")] },
  ],
  ["retomada", "retomada", { active: false }],
];

/**
 * Writes one run for each listed case and copies its moment and outcome to the automation that
 * ran.
 */
function makeRuns(context: Context, made: readonly AutomationJson[]): void {
  const dice = makeDice(`${context.orgId} automations`);
  const cases = casesOf(context).list({ orderBy: [{ fieldName: "lastActivityAt", direction: "DESC" }], limit: 60 });
  // The query returns the latest activity first, which the limit of 60 needs. Reversing it stores
  // the runs from the least to the most recently active case.
  for (const item of cases.reverse()) {
    // Indexes 1 to 4 leave out the invitation at 0, which is for site visitors and not for cases,
    // and the inactive rule at 5.
    const rule = made[dice.between(1, 4)]!;
    const at = Date.parse(item.createdAt as string) + MINUTE;
    const moment = new Date(at).toISOString();
    const fails = dice.chance(0.1);
    // On failure only the first action carries the error, and the later ones still read as done.
    const steps = (rule.actions ?? []).map((action, index) => ({
      type: action.type,
      at: moment,
      ...(fails && !index ? { error: "O contato bloqueou a empresa." } : { text: resumoAcao(action) }),
    }));
    // A failed run with two actions, such as "boletos", is "partial" because its second step
    // worked. With a single action nothing worked, so it is "failed".
    const outcome = !fails ? "success" : steps.length > 1 ? "partial" : "failed";
    const run: AutomationRunJson = {
      automationId: rule.id,
      automationName: rule.name,
      caseId: item.id,
      caseNumber: item.number,
      visitorId: item.visitorId,
      visitorName: item.visitorName,
      startedAt: moment,
      endedAt: moment,
      outcome,
      steps,
      actions: rule.actions,
    };
    runsOf(context).create(run, messageId(at));
    // Reads the automation again instead of using the copy in made, which lacks the results of
    // earlier passes through this loop.
    automations(context).update(
      rule.id!,
      { ...automations(context).get(rule.id!), lastRunAt: moment, lastOutcome: outcome },
      { version: false },
    );
  }
}

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  // The changes are spread after the template so that they win, and the id comes last.
  const made = rules.map(([id, template, changes]) =>
    automations(context).create({ ...regraDoModelo(template), ...changes, id } as AutomationJson, id),
  );
  makeRuns(context, made);
};
export default sample;
