/** Sample automations with their runs, and two webhooks for leads. */
import {
  PipelineAutomationSchema,
  RunSchema,
  type ActionJson,
  type PipelineAutomationJson,
} from "#schema/crm_automation/crm_automation_pb.js";
import { makeDice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { DEAL, messages } from "./shared/deals.ts";
import { pipelines } from "./shared/pipelines.ts";
import { madeWebhook } from "./webhooks.rules.ts";

export const after = ["crm"];

const DAY = 86_400_000;
/**
 * The parameters are stored as a JSON string, so a placeholder such as {{person.first_name}} stays
 * plain text here; this helper fills nothing in.
 */
const action = (type: string, parameters: object): ActionJson => ({ type, configuration: JSON.stringify(parameters) });

/**
 * The number in runs is no field of an automation: it says how many past runs to make up, and is
 * split off before the record is created. Each entry holds one rule with one action, and the code
 * that makes the runs relies on that.
 */
const automations: (Pick<PipelineAutomationJson, "name" | "status" | "rules"> & { runs: number })[] = [
  {
    name: "Primeiro contato no mesmo dia",
    status: "active",
    runs: 24,
    rules: [
      {
        id: "contato",
        stageId: "funil1-etapa-1",
        trigger: { type: "entered_stage" },
        actions: [
          action("create_activity", {
            type: "CALL",
            title: "Ligar para {{person.first_name}}",
            due_in_days: 0,
            use_responsible: true,
          }),
        ],
      },
    ],
  },
  {
    name: "Proposta sem resposta",
    status: "active",
    runs: 9,
    rules: [
      {
        id: "proposta",
        stageId: "funil1-etapa-4",
        trigger: { type: "stuck_in_stage_days", days: 7 },
        actions: [
          action("notify", { title: "{{deal.title}}: proposta sem resposta há 7 dias", only_responsible: true }),
        ],
      },
    ],
  },
  {
    name: "Boas-vindas por e-mail",
    status: "paused",
    runs: 4,
    rules: [
      {
        id: "email",
        stageId: "funil1-etapa-1",
        trigger: { type: "entered_stage" },
        actions: [
          action("send_email", {
            subject: "Recebemos seu contato",
            body: "Olá, {{person.first_name}}!\n\nLogo falamos com você.",
          }),
        ],
      },
    ],
  },
];

/**
 * Does nothing for a size other than "full", or when there is no pipeline "funil1", whose stages
 * the rules name by id. Without deals the automations and webhooks are still created, but no runs.
 */
const sample: Sample = (context, size) => {
  const pipeline = pipelines(context).find("funil1");
  if (size !== "full" || !pipeline) return;
  const dice = makeDice(`${context.orgId}automacoes`);
  const deals = messages(context).list({ match: { type: DEAL, "dealData.pipelineId": pipeline.id! }, limit: 60 });
  const now = new Date().toISOString();
  for (const { runs, rules, ...automation } of automations) {
    // The moment is read once before the loop, so the rules of all three automations carry the
    // same activeSince.
    const { id } = context.records(PipelineAutomationSchema).create({
      ...automation,
      pipelineId: pipeline.id,
      pipelineName: pipeline.name,
      rules: rules!.map((rule) => ({ ...rule, activeSince: now })),
    });
    const [rule] = rules!;
    const type = rule.actions![0].type!;
    // With no deals the loop ends at once, so the dice need not pick from an empty list. Picking
    // takes nothing off the list: one deal can turn up in several runs.
    for (let place = 0; place < runs && deals.length; place++) {
      const hasFailed = dice.chance(0.15);
      // The same text goes into the run and into its action result, so the two agree; it is empty
      // when the run succeeded.
      const error = hasFailed
        ? type === "send_email"
          ? "O cliente está sem e-mail."
          : "Ninguém recebe este aviso."
        : "";
      // A run has a single action here, so its status is simply that of the action. The moments
      // lie between 1 and 40 days back.
      context.records(RunSchema).create({
        automationId: id,
        ruleId: rule.id,
        dealId: dice.pick(deals).id,
        pipelineId: pipeline.id,
        stageId: rule.stageId,
        triggerType: rule.trigger!.type,
        status: hasFailed ? "failed" : "success",
        error,
        triggeredAt: new Date(Date.now() - dice.between(1, 40) * DAY).toISOString(),
        actionResults: [{ actionType: type, status: hasFailed ? "failed" : "success", error }],
      });
    }
  }
  // What both webhooks have in common: they are active and feed the pipeline of the automations
  // above.
  const received = { active: true, pipelineId: pipeline.id, pipelineName: pipeline.name };
  madeWebhook(context, {
    ...received,
    name: "Formulário do site",
    providerType: "PROVIDER_TYPE_SITE",
    receivedCount: 38,
    lastReceivedAt: new Date(Date.now() - DAY).toISOString(),
  });
  madeWebhook(context, {
    ...received,
    name: "Campanha de Natal",
    providerType: "PROVIDER_TYPE_META",
    receivedCount: 12,
    refusedCount: 1,
    lastReceivedAt: new Date(Date.now() - 3 * DAY).toISOString(),
  });
};
export default sample;
