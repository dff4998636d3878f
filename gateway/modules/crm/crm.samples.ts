/** Two funnels with a year of deals, and the team's activities for them. */
import { MessageSchema, type MessageJson } from "#schema/apps/message/message_pb.js";
import { ActivitySchema, type ActivityTypeJson } from "#schema/crm_activity/crm_activity_pb.js";
import { PipelineSchema, type PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { TimelineEventSchema } from "#schema/crm_timeline/crm_timeline_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { pipelineTemplates } from "../../../src/modules/crm/shared/funnelTemplates.ts";
import type { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";

/**
 * Persons and tags have to exist before these samples, because customers and sellers are picked
 * from the stored persons by the value of their tags.
 */
export const after = ["person", "tag"];

const HOUR = 3_600_000;
const DAY = 24 * HOUR;

const subjects = [
  "Cesta de café da manhã para a equipe",
  "Fornecimento semanal de pães",
  "Brindes de fim de ano",
  "Coffee break mensal",
  "Queijos para o novo cardápio",
  "Máquina de café em comodato",
  "Carta de vinhos",
  "Reposição do frigobar",
  "Kit para hóspedes",
  "Degustação para clientes",
  "Contrato de entrega diária",
  "Cestas de Natal",
  "Café especial para o balcão",
];
const todo: [ActivityTypeJson, string][] = [
  ["ACTIVITY_TYPE_CALL", "Ligar para saber da proposta"],
  ["ACTIVITY_TYPE_MEETING", "Visita com degustação"],
  ["ACTIVITY_TYPE_TASK", "Montar a proposta"],
  ["ACTIVITY_TYPE_EMAIL", "Enviar a tabela de preços"],
  ["ACTIVITY_TYPE_WHATSAPP", "Confirmar o horário da entrega"],
  ["ACTIVITY_TYPE_TASK", "Separar as amostras"],
  ["ACTIVITY_TYPE_CALL", "Retomar contato"],
];
/** Due dates of activities in days from today, one or more for each group of the list. */
const dueIn = [-9, -3, -1, 0, 0, 1, 1, 3, 5, 12, 25];

/**
 * Gives the prefixes of a funnel's ids, to which makePipelines adds a position counted from 1: the
 * first stage of funil1 becomes funil1-etapa-1 and its first loss reason funil1-motivo-1.
 */
const stageIds = (name: string) => ({ id: `${name}-etapa`, reason: `${name}-motivo` });

/**
 * Copies the first templates into stored funnels. The ids follow from the position and not from
 * the name, so reordering the templates gives the same ids to other stages.
 */
function makePipelines(context: Context, count: number): PipelineJson[] {
  return pipelineTemplates.slice(0, count).map(({ name, description, stages, lossReasons }, place) => {
    const ids = stageIds(`funil${place + 1}`);
    return context.records(PipelineSchema).create(
      {
        name,
        description,
        stages: stages.map((stage, index) => ({ ...stage, id: `${ids.id}-${index + 1}` })),
        lossReasons: lossReasons.map((reason, index) => ({ ...reason, id: `${ids.reason}-${index + 1}` })),
      },
      `funil${place + 1}`,
    );
  });
}

interface Team {
  dice: Dice;
  customers: PersonJson[];
  sellers: PersonJson[];
}

/**
 * Rolls one deal and stores it. The age decides how likely it is closed; that in turn decides
 * stage, loss reason and dates, so these are worked out first and status, outcome and resolvedAt
 * agree with each other. Customers must not be empty, while without sellers the deal has nobody
 * responsible and "Sistema" as its creator.
 */
function makeDeal(
  context: Context,
  pipeline: PipelineJson,
  sequence: number,
  daysAgo: number,
  { dice, customers, sellers }: Team,
): MessageJson {
  const person = dice.pick(customers);
  const seller = sellers.length ? dice.pick(sellers) : undefined;
  const stages = pipeline.stages!;
  // Older deals are more likely closed: 55 days give a chance of 0.5, and from about 101 days on
  // it stays at 0.92, so that a few old ones remain open.
  const isClosed = dice.chance(Math.min(0.92, daysAgo / 110));
  const isWon = isClosed && dice.chance(0.56);
  // A won deal stands in the last stage. Open and lost ones may stand in any, as a deal can be
  // lost at every point of the funnel.
  const stage = stages[isWon ? stages.length - 1 : dice.between(0, stages.length - 1)];
  const reason = isClosed && !isWon ? dice.pick(pipeline.lossReasons!) : undefined;
  const createdAt = Date.now() - daysAgo * DAY - dice.between(0, 8) * HOUR;
  // Keeps the end out of the future: a deal of 10 days that rolls a length of 30 would end in 20
  // days, and is closed an hour ago instead.
  const end = Math.min(Date.now() - HOUR, createdAt + dice.between(6, 55) * DAY);
  // An open deal entered its stage some days ago, but never before it was created: at an age of 3
  // days, a roll of 11 falls back to createdAt. Repeated numbers in the list make recent changes
  // more frequent.
  const changedAt = isClosed
    ? end
    : Math.max(createdAt, Date.now() - dice.pick([0, 0, 1, 2, 2, 4, 6, 11, 24]) * DAY - 2 * HOUR);
  const stamp = (time: number) => new Date(time).toISOString();
  const deal = context.records(MessageSchema).create({
    type: "MESSAGE_TYPE_DEAL",
    title: dice.pick(subjects),
    content: dice.chance(0.4) ? "Pediu entrega antes das 7h e nota em nome da empresa." : "",
    creatorName: seller?.name ?? "Sistema",
    status: isClosed ? "STATUS_CLOSED" : "STATUS_OPEN",
    priority: dice.pick(["PRIORITY_MEDIUM", "PRIORITY_MEDIUM", "PRIORITY_HIGH", "PRIORITY_LOW"]),
    channel: dice.pick(["CHANNEL_WEB", "CHANNEL_WHATSAPP", "CHANNEL_PHONE", "CHANNEL_EMAIL"]),
    tags: dice.chance(0.3) ? [dice.pick(["QUENTE", "MORNO", "INDICAÇÃO"])] : [],
    createdAt: stamp(createdAt),
    resolvedAt: isClosed ? stamp(end) : undefined,
    dealData: {
      personId: person.id,
      personName: person.name,
      pipelineId: pipeline.id,
      pipelineName: pipeline.name,
      stageId: stage.id,
      stageName: stage.name,
      probability: stage.probability,
      amount: dice.between(4, 240) * 50,
      currency: "BRL",
      closeForecast: stamp(createdAt + dice.between(20, 95) * DAY),
      responsibleId: seller?.id,
      responsibleName: seller?.name,
      outcome: isWon ? "DEAL_OUTCOME_CONCLUDED" : isClosed ? "DEAL_OUTCOME_LOST" : "DEAL_OUTCOME_OPEN",
      lossReasonId: reason?.id,
      lossReasonName: reason?.name,
      sequence,
      stageEnteredAt: stamp(changedAt),
    },
  });
  // Writes the record again under the same id, with updatedAt set to the last change, so that a
  // deal from months ago does not look as if it was touched today.
  const aged = { ...deal, updatedAt: stamp(changedAt) };
  context.store.put(MessageSchema.typeName, context.orgId, { id: deal.id!, data: aged as JsonObject });
  return aged;
}

/**
 * Gives most deals one activity that suits their state, and some a first call as well. Due dates
 * of open deals go through dueIn by position, which spreads them over overdue, today and later.
 */
function makeActivities(context: Context, deals: MessageJson[], { dice }: Team): void {
  const records = context.records(ActivitySchema);
  deals.forEach(({ id, status, dealData, resolvedAt, createdAt }, place) => {
    if (dice.chance(0.15)) return;
    const [type, title] = dice.pick(todo);
    const isOver = status === "STATUS_CLOSED";
    // For a closed deal the work was due the day before its end. For an open one the position
    // chooses: place 12 takes index 1 of the eleven entries, which is 3 days ago. The hour is set
    // afterwards, within the working day.
    const due = isOver ? Date.parse(resolvedAt!) - DAY : Date.now() + dueIn[place % dueIn.length] * DAY;
    const time = new Date(due);
    time.setHours(dice.between(8, 17), dice.pick([0, 30]), 0, 0);
    const isDone = isOver || dice.chance(0.12);
    const common = {
      dealId: id,
      personId: dealData!.personId,
      responsibleId: dealData!.responsibleId,
      responsibleName: dealData!.responsibleName,
    };
    // Leaves a few open activities without a due date, at places 5, 22, 39 and so on.
    const dueAt = !isOver && place % 17 === 5 ? undefined : time.toISOString();
    // An activity may be done ahead of its due date, so completion is capped at an hour ago: one
    // due in 5 days but already done would otherwise be completed in the future.
    records.create({
      ...common,
      type,
      title,
      dueAt,
      completedAt: isDone ? new Date(Math.min(+time, Date.now() - HOUR)).toISOString() : undefined,
    });
    if (dice.chance(0.3))
      records.create({
        ...common,
        type: "ACTIVITY_TYPE_CALL",
        title: "Primeiro contato",
        dueAt: createdAt,
        completedAt: createdAt,
      });
  });
}

/**
 * Creates the funnels first, since deals copy ids and names from them, then the deals, and last
 * the activities and notes that refer to the deals. One dice object serves deals and activities,
 * so an additional roll in one place shifts the results after it.
 */
const sample: Sample = (context, size) => {
  const people = context.records(PersonSchema).list();
  const withRole = (role: string) =>
    people.filter(
      ({ tags = [], status }) => status !== "PERSON_STATUS_INACTIVE" && tags.some(({ value }) => value === role),
    );
  const team: Team = {
    dice: makeDice(`${context.orgId}crm`),
    customers: withRole("customer"),
    sellers: withRole("salesman").slice(0, 6),
  };
  const isFull = size === "full";
  const pipelines = makePipelines(context, isFull ? 2 : 1);
  // Without active customers there is nobody to sell to, so the company gets its funnels and
  // nothing more.
  if (!team.customers.length) return;
  const count = isFull ? 120 : 6;
  // Deals run from oldest to newest, and the exponent crowds them towards today: of 120, place 0
  // is 350 days old, place 60 about 115, and the last is from today. In the full size each third
  // deal goes to the second funnel, while the sequence counts on across both.
  const deals = Array.from({ length: count }, (_, place) =>
    makeDeal(
      context,
      pipelines[place % 3 === 2 && isFull ? 1 : 0],
      place + 1,
      Math.round(((count - place) / count) ** 1.6 * (isFull ? 350 : 20)),
      team,
    ),
  );
  makeActivities(context, deals, team);
  // The last 25 places are the newest deals, so the notes land on customers with recent business.
  // The small size gets none.
  for (const { dealData, createdAt } of isFull ? deals.slice(-25) : []) {
    context.records(TimelineEventSchema).create({
      personId: dealData!.personId,
      eventType: "NOTE",
      origin: "person",
      title: "Prefere falar por WhatsApp, depois das 15h.",
      userName: dealData!.responsibleName,
      occurredAt: createdAt,
    });
  }
};
export default sample;
