/** The calls of deals: list, form and steps. */
import { MessageSchema, type MessageJson } from "#schema/apps/message/message_pb.js";
import { DealEventSchema, DealService, type ListRequestJson } from "#schema/crm_deal/crm_deal_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isOpenDeal, outcomeOf } from "../../../src/modules/crm/shared/outcomes.ts";
import { noteOfDeal } from "../../../src/modules/orders/shared/customerNotes.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { demandOwnWork } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { newDocument } from "../orders/shared/documents.ts";
import { orders } from "../orders/shared/orders.ts";
import {
  addInteraction,
  closeDeal,
  createDeal,
  DEAL,
  deleteDeal,
  getDeal,
  messages,
  moveDeal,
  reopenDeal,
  updateDeal,
} from "./shared/deals.ts";
import { placeOf } from "./shared/pipelines.ts";

const { method } = DealService;
const OPEN = "DEAL_OUTCOME_OPEN";

/** Deals among the messages; an outcome of 0 counts as open. */
export function dealFilter({
  ids = [],
  filter = {},
  outcome,
  closeForecastGte,
  closeForecastLte,
  ...names
}: ListRequestJson): FilterJson {
  const conditions: FilterConditionJson[] = [{ fieldName: "type", value: DEAL }];
  for (const name of ["pipelineId", "stageId", "personId", "lossReasonId", "campaignId"] as const) {
    if (names[name]) conditions.push({ fieldName: `dealData.${name}`, value: names[name] });
  }
  if (outcome !== undefined) {
    const wanted = outcomeOf(outcome);
    if (wanted === "DEAL_OUTCOME_OPEN") conditions.push({ fieldName: "status", value: "STATUS_OPEN" });
    else
      conditions.push(
        { fieldName: "status", value: "STATUS_CLOSED" },
        { fieldName: "dealData.outcome", value: wanted },
      );
  }
  if (closeForecastGte)
    conditions.push({ fieldName: "dealData.closeForecast", operator: "GTE", value: closeForecastGte });
  if (closeForecastLte)
    conditions.push({ fieldName: "dealData.closeForecast", operator: "LTE", value: closeForecastLte });
  return {
    ...filter,
    ids: [...(filter.ids ?? []), ...ids],
    conditions: [...conditions, ...(filter.conditions ?? [])],
    orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "createdAt", direction: "DESC" }],
  };
}

rule(method.list, (request, context) => {
  const left = new Set(request.filter?.excludeFields ?? []);
  const deals = messages(context).list(dealFilter(request));
  return {
    dealList: left.size
      ? deals.map((deal) => Object.fromEntries(Object.entries(deal).filter(([name]) => !left.has(name))) as MessageJson)
      : deals,
  };
});
rule(method.get, ({ id }, context) => ({ deal: getDeal(context, id) }));
rule(method.create, ({ deal = {} }, context) => ({ deal: createDeal(context, deal) }));
rule(method.update, ({ id, deal = {}, updateMask }, context) => ({
  deal: updateDeal(context, id || deal.id || "", (stored) => changed(MessageSchema, stored, deal, updateMask)),
}));
rule(method.delete, ({ id = "", hard }, context) => {
  deleteDeal(context, id, hard);
  return { id };
});

/** Moves a restored deal to the first stage if its own was deleted, without running automations or notices. */
beforeRestoring(MessageSchema, (context, deal) => {
  if (deal.type !== DEAL || !isOpenDeal(deal)) return;
  const { stage } = placeOf(context, deal.dealData?.pipelineId, deal.dealData?.stageId);
  if (stage.id === deal.dealData?.stageId) return;
  const place = { stageId: stage.id, stageName: stage.name, stageEnteredAt: new Date().toISOString() };
  messages(context).update(deal.id!, { ...deal, dealData: { ...deal.dealData, ...place } });
});

rule(method.moveStage, ({ id = "", pipelineId, stageId }, context) => ({
  deal: moveDeal(context, id, { pipelineId, stageId }),
}));
rule(method.closeDeal, ({ id = "", outcome, lossReasonId, closeNotes: notes, closeDate: date }, context) =>
  context.transaction(() => {
    const wanted = outcomeOf(outcome);
    const isDone = ({ dealData }: MessageJson) => wanted !== OPEN && outcomeOf(dealData?.outcome) === wanted;
    // Refuse if a colleague has closed the deal already; a retry by the same user succeeds.
    if (isDone(getDeal(context, id))) {
      const state = wanted === "DEAL_OUTCOME_CONCLUDED" ? "ganha" : "perdida";
      demandOwnWork(context, MessageSchema, id, isDone, `A oportunidade já foi marcada como ${state}`);
    }
    return { deal: closeDeal(context, id, { outcome, lossReasonId, notes, date }) };
  }),
);
rule(method.reopenDeal, ({ id = "" }, context) => ({ deal: reopenDeal(context, id) }));

/** The order for a deal, filled in like in the form of quotes. */
export const orderOf = (deal: MessageJson, tipo: string): PedidoJson => {
  const { id, title, dealData: { personId, personName, responsibleId, responsibleName, currency } = {} } = deal;
  return {
    tipo,
    origem: "crm.deal",
    origemId: id,
    tipoMoeda: currency || "BRL",
    origin: { name: "CRM", id, referenceNumber: id, originType: 3 },
    ...(personId && { pessoa: { id: personId, nome: personName } }),
    ...(responsibleId && { vendedor: { id: responsibleId, nome: responsibleName } }),
    obs: noteOfDeal(title),
  };
};

/** Makes an order from a deal, only once. The deal stays open, since the order may still fail. */
rule(method.convertToOrder, ({ id = "", tipo = "ped" }, context) =>
  context.transaction(() => {
    const match = { origem: "crm.deal", origemId: id, tipo: tipo || "ped" };
    const known =
      orders(context).first({ match: { ...match, situacao: "PENDENTE" } }) ??
      orders(context).first({ match: { ...match, situacao: "FECHADO" } });
    if (known?.situacao === "FECHADO")
      throw new Refusal(
        409,
        "DEAL_SOLD",
        `${documentLabel(known)} já foi criado para esta oportunidade, e a venda está fechada. Para vender de novo, crie o pedido em Vendas, Pedidos.`,
      );
    if (known) {
      const what = `${documentLabel(known)} já foi criado para esta oportunidade`;
      demandOwnWork(context, PedidoSchema, known.id!, () => true, what);
    }
    const deal = getDeal(context, id);
    const customerId = known?.pessoa?.id ?? "";
    const wasCustomer = ({ data }: { data: object }) => (data as MessageJson).dealData?.personId === customerId;
    // The deal's customer has changed: do not sell him what was offered to the former one without asking.
    if (customerId && customerId !== deal.dealData?.personId && messages(context).versions(id).some(wasCustomer))
      throw new Refusal(
        409,
        "DEAL_MOVED_ON",
        `${documentLabel(known!)} já foi criado para esta oportunidade, em nome de ${known!.pessoa!.nome}. Cancele o documento, ou troque o cliente nele.`,
      );
    const order = known ?? newDocument(context, orderOf(deal, tipo || "ped"));
    return { orderId: order.id, orderNumber: order.numero };
  }),
);

rule(method.addInteraction, ({ dealId = "", ...said }, context) => ({
  interaction: addInteraction(context, dealId, said),
}));

rule(method.listInteractions, ({ dealId, pageSize = 0, pageToken }, context) => {
  const { interactions = [] } = getDeal(context, dealId);
  const start = Number.parseInt(pageToken || "0");
  if (!(start >= 0)) throw invalid("A página pedida não existe.", "pageToken");
  const end = pageSize > 0 ? start + pageSize : interactions.length;
  return { interactions: interactions.slice(start, end), nextPageToken: end < interactions.length ? String(end) : "" };
});

const DAY = 86_400_000;

/** The time that the deal spent in each stage, from its history; the present stage has its start stored. */
function stagesOf(context: Context, deal: MessageJson, now = Date.now()): Map<string, number> {
  const stays = new Map<string, number>();
  const add = (stageId: string, time: number) => stays.set(stageId, (stays.get(stageId) ?? 0) + Math.max(0, time));
  const states = messages(context).versions(deal.id!).toReversed();
  const end = deal.resolvedAt ? Date.parse(deal.resolvedAt) : now;
  const moves = states.filter(({ data }, index) => {
    const stage = (data as MessageJson).dealData?.stageId;
    return index === 0 || stage !== (states[index - 1].data as MessageJson).dealData?.stageId;
  });
  moves.forEach(({ data, at }, index) => {
    const { stageId = "", stageEnteredAt } = (data as MessageJson).dealData ?? {};
    const next = moves[index + 1];
    if (stageId) add(stageId, (next ? Date.parse(next.at) : end) - Date.parse(stageEnteredAt ?? at));
  });
  return stays;
}

rule(method.stageHistory, ({ id }, context) => ({
  stays: [...stagesOf(context, getDeal(context, id))].map(([stageId, time]) => ({
    stageId,
    days: Math.floor(time / DAY),
  })),
}));

const SHOWN_EVENTS = 20;

rule(method.listEvents, ({ pipelineId }, context) => ({
  events: context.records(DealEventSchema).list({
    match: pipelineId ? { pipelineId } : {},
    orderBy: [{ fieldName: "occurredAt", direction: "DESC" }],
    limit: SHOWN_EVENTS,
  }),
}));
