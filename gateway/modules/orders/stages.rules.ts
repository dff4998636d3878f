/** Automatic actions of stages: messages to customer and seller, and moves to another stage, at once or after some days. */
import {
  AcompanhamentoSchema,
  type StageActionJson,
  type StageJson,
  type StageRuleJson,
} from "#schema/acompanhamento/acompanhamento_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentLabel, pipelineTypeOf } from "../../../src/modules/orders/shared/documentTypes.ts";
import { customerMessage, USUAL_TIME } from "../../../src/modules/orders/shared/stageRules.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { isTimeFor } from "../../core/night.ts";
import { defineEvent } from "../../core/notifications.ts";
import { everyMinute, forEachCompany, whileRunning } from "../../core/starting.ts";
import { localDay } from "../../core/zone.ts";
import { automaticWhatsApp } from "../messages/shared/sending.ts";
import { isWholeBack } from "../nfe/shared/kept.ts";
import { trySending } from "./sending.rules.ts";
import { newsAddresses } from "./shared/newsOf.ts";
import { changeOrder, ENTERED, orders, withEvent } from "./shared/orders.ts";
import { joinSales } from "./shared/joining.ts";
import { tellSeller } from "./seller.ts";
import { isSettled } from "./settledQuotes.ts";
import { firstStage, inStage, isOver } from "./shared/stages.ts";

const DAY = 86_400_000;
/** Number of days for which missed actions are made up after the server was off. */
const MOST_DAYS_LATE = 3;

const entered = defineEvent({
  key: "vendas.pedido.etapa",
  name: "Documento mudou de etapa",
  description: "Um pedido, orçamento ou ordem de serviço seu chegou a uma etapa que avisa o vendedor",
  group: "vendas",
});

async function tellCustomer(
  context: Context,
  order: PedidoJson,
  { message, channels = [] }: StageActionJson,
  mark: object,
): Promise<void> {
  for (const name of channels) {
    const isMail = name === "CHANNEL_EMAIL";
    const addresses = newsAddresses(context, order, isMail ? "email" : "phone");
    const channel = isMail ? "CHANNEL_EMAIL" : automaticWhatsApp(context);
    const { evento: eventType } = customerMessage(message);
    for (const to of addresses.length ? addresses : [""]) {
      const problem = to
        ? await trySending(context, { order, channel, to, eventType }, "nenhuma conta de WhatsApp está conectada")
        : `o cliente está sem ${isMail ? "e-mail" : "telefone"}`;
      const [type, text] = problem
        ? (["PEDIDO_EVENT_TYPE_NOTICE_FAILED", `O aviso da etapa não foi enviado: ${problem}`] as const)
        : ([
            "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER",
            `Avisado da etapa por ${isMail ? "e-mail" : "WhatsApp"}: ${to}`,
          ] as const);
      const details = { canal: isMail ? "email" : "whatsapp", destino: to, ...mark };
      changeOrder(context, order.id!, (stored) => withEvent(context, stored, type, text, details), { right: null });
    }
  }
}

/** Moves a document to the next stage. A refusal, such as for unpaid glasses, is noted in its history, and the others go on. */
function passOn(context: Context, order: PedidoJson, { stageId }: StageActionJson, mark: object): void {
  const change = (work: (stored: PedidoJson) => PedidoJson) => changeOrder(context, order.id!, work, { right: null });
  try {
    change((stored) =>
      stored.acompanhamento?.id === order.acompanhamento?.id && !isOver(stored)
        ? inStage(context, stored, { id: stageId })
        : stored,
    );
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure;
    const text = `A automação não mudou a etapa: ${failure.message}`;
    change((stored) => withEvent(context, stored, "PEDIDO_EVENT_TYPE_NOTICE_FAILED", text, mark));
  }
}

/** Who has given all of it back would come for goods that are no longer his. */
const isAllBack = (context: Context, order: PedidoJson): boolean =>
  !order.servicos?.length && isWholeBack(context, order);

const tellsCustomer = ({ type, onlySeller }: StageActionJson): boolean => type !== "MOVE" && !onlySeller;

/** Runs the actions of a rule. `mark` is stored in the document's history, with the rule and its day. */
async function act(context: Context, order: PedidoJson, { actions = [] }: StageRuleJson, mark: object): Promise<void> {
  for (const action of actions) {
    if (action.type === "MOVE") passOn(context, order, action, mark);
    else if (action.onlySeller) {
      const title = `${documentLabel(order)}: ${order.acompanhamento?.name}`;
      tellSeller(context, order, { event: entered, title, body: order.pessoa?.nome });
    } else if (!isAllBack(context, order)) await tellCustomer(context, order, action, mark);
  }
}

function* stagesWith(
  context: Context,
  trigger: string,
): Generator<{ type: string; stage: StageJson; rules: StageRuleJson[] }> {
  for (const { active, type = "", etapas = [] } of context.records(AcompanhamentoSchema).list()) {
    for (const stage of active ? etapas : []) {
      const rules = stage.active
        ? (stage.regras ?? []).filter((entry) => entry.trigger === trigger && entry.actions?.length)
        : [];
      if (rules.length) yield { type, stage, rules };
    }
  }
}

// --- On entering

/** Limit for stages that move documents to each other in a circle. */
const MOST_STEPS = 20;
const steps = whileRunning(new Map<string, { count: number; at: number }>());

function isRunningInCircles(id: string): boolean {
  const last = steps.get(id);
  const count = last && Date.now() - last.at < 10_000 ? last.count + 1 : 1;
  steps.set(id, { count, at: Date.now() });
  if (steps.size > 1000) steps.delete(steps.keys().next().value!);
  return count > MOST_STEPS;
}

const running = whileRunning(new Set<Promise<void>>());
/** Resolves when all running actions are done. */
export async function stagesAtRest(): Promise<void> {
  while (running.size) await Promise.all(running);
}

const hasItems = ({ produtos, servicos }: PedidoJson) => Boolean(produtos?.length || servicos?.length);
/** Whether the document has just got its first item; a new one sends no messages before that. */
const isFirstItem = (order: PedidoJson, before: PedidoJson) =>
  hasItems(order) && !hasItems(before) && !before.alteracoes?.some(({ tipo }) => tipo === ENTERED);

/** Whether a document merged into this one had reached the stage before, so that the customer was told already. */
const wasThere = (context: Context, { id, acompanhamento, pedidosVinculados = [] }: PedidoJson) =>
  pedidosVinculados.some(({ pedidoId = "" }) => {
    const part = orders(context).find(pedidoId);
    return part?.mesclagemId === id && part?.acompanhamento?.enteredAt === acompanhamento?.enteredAt;
  });

/** A document that is back so soon had left its stage by mistake. */
const SLIP = 10 * 60_000;

/** Whether the rule has written to the customer already, and the document was away from its stage for a moment only. */
function isKnownToCustomer({ events = [], acompanhamento }: PedidoJson, { id }: StageRuleJson): boolean {
  const facts = events.map((event) => ({
    ...event,
    ...(JSON.parse(event.details || "{}") as { etapa?: string; regra?: string }),
  }));
  const isTold = facts.some(({ type, regra }) => type === "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER" && regra === id);
  if (!isTold) return false;
  const moves = facts.filter(({ etapa }) => etapa);
  const arrival = moves.slice(0, -1).findLastIndex(({ etapa }) => etapa === acompanhamento?.id);
  return Date.now() - Date.parse(moves[arrival + 1]?.createdAt ?? "") < SLIP;
}

joinSales("stageAutomations", {
  // Whatever makes a document: without a stage, what was paid would count as handed over.
  complete: (context, order, before) =>
    before || order.acompanhamento ? order : { ...order, acompanhamento: firstStage(context, order.tipo) },
  stored: (context, order, before) => {
    const { id, enteredAt } = order.acompanhamento ?? {};
    const isSame = before && id === before.acompanhamento?.id;
    const hasEntered = before ? !isSame || isFirstItem(order, before) : hasItems(order) && !wasThere(context, order);
    // A quote whose sale was cancelled is where it was before, and its customer knows it.
    const isBack = (enteredAt ?? "") < (before?.acompanhamento?.enteredAt ?? "");
    if (!id || !hasEntered || isBack) return;
    const { store, orgId } = context;
    context.afterwards(() => {
      const own = new Context(store, { orgId });
      const found = [...stagesWith(own, "ON_ENTER")].find(({ stage }) => stage.id === id);
      if (!found || isRunningInCircles(order.id!)) return;
      const work = (async () => {
        for (const entry of found.rules) {
          const current = orders(own).find(order.id!);
          // Stop if somebody has moved the document on.
          if (!current || isOver(current)) return;
          if (current.acompanhamento?.id !== id || current.acompanhamento.enteredAt !== enteredAt) return;
          const actions = isKnownToCustomer(current, entry)
            ? entry.actions?.filter(({ type }) => type === "MOVE")
            : entry.actions;
          await act(own, current, { ...entry, actions }, { regra: entry.id });
        }
      })();
      const kept = work
        .catch((failure: unknown) => console.error("A automação da etapa falhou:", failure))
        .finally(() => running.delete(kept));
      running.add(kept);
    });
  },
});

// --- After some days

const RUNS = "gateway.StageRuleRun";
const dayText = (time: number) => new Date(localDay(time).start).toISOString();

/** Runs the rules that count days, each once a day at its time, and once for each document. */
export async function runTimedRules(context: Context, now = Date.now()): Promise<void> {
  const { store, orgId } = context;
  const today = dayText(now);
  for (const { type, stage, rules } of stagesWith(context, "DAYS_IN_STAGE")) {
    for (const entry of rules) {
      const last = store.get(RUNS, orgId, entry.id!)?.data.day as string | undefined;
      // Where the system is always off at the rule's time, it runs on a later morning.
      const isMissed = last && last < dayText(now - DAY);
      const time = entry.sendAtTime || USUAL_TIME;
      const [hours, minutes] = (isMissed && time > USUAL_TIME ? USUAL_TIME : time).split(":").map(Number);
      const isDue = now >= localDay(now).start + (hours * 60 + minutes) * 60_000 && isTimeFor(hours, new Date(now));
      const keep = (day: string) => store.put(RUNS, orgId, { id: entry.id!, data: { day } });
      // A new rule first runs at its next time, and does not make up for earlier days.
      if (!last) keep(isDue ? today : dayText(now - DAY));
      if (!last || !isDue || last >= today) continue;
      await runForDay(context, { type, stage, entry, last, now });
      keep(today);
    }
  }
}

async function runForDay(
  context: Context,
  {
    type,
    stage,
    entry,
    last,
    now,
  }: { type: string; stage: StageJson; entry: StageRuleJson; last: string; now: number },
) {
  const days = Number(entry.days ?? 0);
  const late = Math.min(Math.round((localDay(now).start - Date.parse(last)) / DAY), MOST_DAYS_LATE);
  const from = new Date(localDay(now - (days + late - 1) * DAY).start).toISOString();
  const to = new Date(localDay(now - days * DAY).end).toISOString();
  const conditions = [
    { fieldName: "acompanhamento.enteredAt", operator: "LTE" as const, value: to },
    ...(entry.repeatDaily ? [] : [{ fieldName: "acompanhamento.enteredAt", operator: "GTE" as const, value: from }]),
  ];
  // Whoever has bought is no longer asked about the quote that he got. Daily repetitions apply only to open documents.
  const isForOpen = entry.repeatDaily || (type === "QUOTE" && stage.code !== "APROVADO");
  const situacao = isForOpen ? ["PENDENTE"] : ["PENDENTE", "FECHADO"];
  const mark = { regra: entry.id, dia: dayText(now) };
  const ids = orders(context)
    .list({ match: { "acompanhamento.id": stage.id, situacao }, conditions })
    .filter(({ tipo }) => pipelineTypeOf(tipo) === type)
    .map(({ id }) => id!);
  for (const id of ids) {
    const order = orders(context).find(id);
    if (!order || order.acompanhamento?.id !== stage.id) continue;
    // The action may have been done already, before the gateway was stopped.
    const isDone = order.events?.some(({ details }) =>
      details?.includes(`"regra":"${mark.regra}","dia":"${mark.dia}"`),
    );
    if (isDone) continue;
    const isAsked = isForOpen && type === "QUOTE" && entry.actions?.some(tellsCustomer);
    const isOnlyOurs = isAsked && isSettled(context, order);
    await act(
      context,
      order,
      isOnlyOurs ? { actions: entry.actions?.filter((one) => !tellsCustomer(one)) } : entry,
      mark,
    );
  }
}

everyMinute((store) => forEachCompany(store, runTimedRules));
