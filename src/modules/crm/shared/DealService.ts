/*
 * Converts deals between the nested form of the server and a flat one for editing, and carries the
 * calls that move, close, reopen, annotate and analyse them. mapRecord lifts the deal data to the
 * top while keeping a nested copy; prepareRecord reads both and nests them again. Grid rows add
 * display texts on top of the mapped deal. Calls that answer with a deal pass it through
 * mapRecord, so callers get the flat form from them as well.
 */
import { DealService as calls } from "#schema/crm_deal/crm_deal_calls.js";
import type {
  ChannelJson,
  DealDataJson,
  DealOutcomeJson,
  InteractionJson,
  MessageJson,
  PriorityJson,
} from "#schema/apps/message/message_pb.js";
import type { AiSuggestNextStepResponseJson, AiSummarizeResponseJson } from "#schema/crm_deal/crm_deal_pb.js";
import { toDate, toTimestamp } from "@/core/format/dates";
import { toNumber } from "@/core/format/numbers";
import { fieldNameOf } from "@/core/format/text";
import type { FindView } from "@/core/crud/service";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { OnceKey } from "@/core/services/once";
import { changedMembers } from "@/core/services/records";
import { getSelectedAiIntegrationId } from "@/modules/ai/shared/aiSelection";
import { channels, historyTexts, priorityOptions } from "@/modules/messages/shared/vocabulary";
import { dealFields } from "./dealFields";
import { outcomeLabel, outcomeOf } from "./outcomes";

/** What the form edits: every member of the deal data stands at the top as well, and wins over the one inside. */
export type Deal = MessageJson & DealDataJson;

/**
 * The texts that the grid's columns name; mapList makes them, and prepareRecord sends none of them
 * back.
 */
interface DealRow extends Deal {
  personLabel: string;
  pipelineLabel: string;
  stageLabel: string;
  amountFormatted: string;
  sequenceLabel: string;
  responsibleLabel: string;
  campaignLabel: string;
  channelLabel: string;
  outcomeLabel: string;
  priorityLabel: string;
  updatedAtFormatted: string;
  closeForecastFormatted: string;
}

/**
 * The server's times become Date objects or null, and the internal mark is lifted out of the
 * channel's metadata.
 */
export interface DealInteraction extends Omit<InteractionJson, "createdAt" | "updatedAt"> {
  createdAt: Date | null;
  updatedAt: Date | null;
  isInternal: boolean;
}

/**
 * A function and not a constant, so that each record gets objects of its own and a reset in one
 * does not reach another. Required makes the compiler ask for a default whenever the deal data
 * gain a member, apart from the two dates exempted here.
 */
const emptyData = (): Required<Omit<DealDataJson, "closeForecast" | "stageEnteredAt">> &
  Pick<DealDataJson, "closeForecast"> => ({
  personId: "",
  personName: "",
  contactEmail: "",
  pipelineId: "",
  pipelineName: "",
  stageId: "",
  stageName: "",
  probability: 0,
  amount: 0,
  currency: "BRL",
  closeForecast: undefined,
  responsibleId: "",
  responsibleName: "",
  outcome: "DEAL_OUTCOME_OPEN",
  lossReasonId: "",
  lossReasonName: "",
  campaignId: "",
  campaignName: "",
  sequence: 0,
});

/**
 * These three lists decide how prepareRecord writes each member: ids as text, names trimmed,
 * numbers converted. A member that is neither listed nor written out there is not sent, as with
 * stageEnteredAt.
 */
const ids = ["personId", "pipelineId", "stageId", "responsibleId", "lossReasonId", "campaignId"] as const;
const names = ["personName", "pipelineName", "stageName", "responsibleName", "lossReasonName", "campaignName"] as const;
const numbers = ["amount", "probability", "sequence"] as const;

/**
 * Drops empty entries and repeats, keeping the first of each: a, empty, b, a becomes a, b.
 */
const distinct = (values: readonly string[] = []) => [...new Set(values.filter(Boolean))];

export function moneyText(value: unknown, currency = "BRL"): string {
  const amount = toNumber(value);
  try {
    // An empty code counts as BRL. A malformed one such as "R$" makes toLocaleString throw a
    // RangeError, and the text is then put together by hand: 1500 gives "R$ 1.500,00".
    return amount.toLocaleString("pt-BR", { style: "currency", currency: currency || "BRL" });
  } catch {
    return `${currency} ${amount.toLocaleString("pt-BR", { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`;
  }
}

/**
 * 0 and false count as set, so an amount of 0 at the top is not replaced by an older one inside.
 */
const isSet = (value: unknown) => value !== undefined && value !== null && value !== "";

/** Sales opportunities, in the flat form that the screens edit. */
export class DealService extends BaseCrudService<Deal> {
  constructor() {
    super({
      calls,
      entityKey: "deal",
      filterModule: "crm.deal",
      fields: dealFields,
      findViewModes: ["list", "report"],
      findGridColumns: [
        { name: "sequenceLabel", caption: "Nº", width: 70, sortBy: "dealData.sequence" },
        { name: "title", caption: "Oportunidade", width: "*", minWidth: 220 },
        { name: "personLabel", caption: "Cliente", width: 200, sortBy: "dealData.personName", onCard: true },
        { name: "pipelineLabel", caption: "Funil", width: 150, sortBy: "dealData.pipelineName", visible: false },
        { name: "stageLabel", caption: "Etapa", width: 140, sortBy: "dealData.stageName" },
        {
          name: "amountFormatted",
          caption: "Valor",
          width: 120,
          alignment: "right",
          sortBy: "dealData.amount",
          onCard: true,
        },
        { name: "outcomeLabel", caption: "Resultado", width: 120, sortBy: "dealData.outcome" },
        { name: "responsibleLabel", caption: "Responsável", width: 160, sortBy: "dealData.responsibleName" },
        { name: "closeForecastFormatted", caption: "Previsão", width: 110, sortBy: "dealData.closeForecast" },
        { name: "campaignLabel", caption: "Campanha", width: 140, sortBy: "dealData.campaignName", visible: false },
        { name: "channelLabel", caption: "Canal", width: 110, sortBy: "channel", visible: false },
        { name: "priorityLabel", caption: "Prioridade", width: 110, sortBy: "priority", visible: false },
        { name: "updatedAtFormatted", caption: "Última alteração", width: 150, sortBy: "updatedAt", visible: false },
      ],
      findFilters: [{ name: "main", label: "Buscar oportunidade", type: "textbox" }],
    });
    // Runs after the class fields below have been initialised, because those are set as soon as
    // super returns.
    this.setRecord();
  }

  extraFindViewModes: FindView[] = [
    { id: "kanban", icon: "ri-kanban-view", hint: "Quadro por etapa", keepToolbar: true },
  ];
  defaultFindViewMode = "kanban";
  /**
   * ownTexts and AI_TIMEOUT are declared further down, which works because they are read when an
   * instance is made or a method runs, not while the class is being defined. Creating a service
   * above them in this module would throw.
   */
  historyTexts = ownTexts;
  getReportConfig = () => [{ grpcReportCategory: "crm_deal_relatorios" }];
  override dateTimeFormat = "dd/MM/yyyy HH:mm";

  override getModel(): Deal {
    // Deal data are made twice, once spread at the top and once nested, so that a new deal has the
    // same shape as one from mapRecord.
    return {
      id: "",
      type: "MESSAGE_TYPE_DEAL",
      title: "",
      content: "",
      creatorId: "",
      creatorName: "",
      participantIds: [],
      status: "STATUS_OPEN",
      priority: "PRIORITY_MEDIUM",
      tags: [],
      customFields: {},
      channel: "CHANNEL_WEB",
      interactions: [],
      ...emptyData(),
      dealData: emptyData(),
    };
  }

  override mapRecord(deal: AnyRecord): Deal {
    const dealData = { ...emptyData(), ...(deal.dealData as DealDataJson | undefined) };
    // The order matters: defaults come first, then the deal, then its deal data. A nested member
    // therefore replaces one of the same name at the top when a deal is loaded, and both places
    // start out equal.
    return { tags: [], customFields: {}, interactions: [], participantIds: [], ...deal, ...dealData, dealData };
  }

  override mapList(deals: AnyRecord[]): Deal[] {
    return deals.map((record): DealRow => {
      const deal = this.mapRecord(record);
      // Takes the first text that is not empty, so a customer without a name shows the id, and "-"
      // stands where both are missing.
      const label = (...texts: (string | undefined)[]) => texts.find(Boolean) ?? "-";
      // The labels are added beside the raw members, since sorting goes by the latter through
      // sortBy. Ten characters hold dd/MM/yyyy, which leaves the forecast as a date without its
      // time.
      return {
        ...deal,
        personLabel: label(deal.personName, deal.personId),
        pipelineLabel: label(deal.pipelineName, deal.pipelineId),
        stageLabel: label(deal.stageName, deal.stageId),
        amountFormatted: moneyText(deal.amount, deal.currency),
        sequenceLabel: Number(deal.sequence) > 0 ? `#${deal.sequence}` : "",
        responsibleLabel: label(deal.responsibleName),
        campaignLabel: label(deal.campaignName),
        channelLabel: channels[deal.channel as ChannelJson]?.text ?? "-",
        outcomeLabel: outcomeLabel(deal.outcome),
        priorityLabel: priorityOptions.find(({ value }) => value === (deal.priority as PriorityJson))?.text ?? "-",
        updatedAtFormatted: this.formatTimestamp(deal.updatedAt),
        closeForecastFormatted: this.formatTimestamp(deal.closeForecast).slice(0, 10),
      };
    });
  }

  /** A copy of a deal that was won or lost is a new one, on the board with the others. */
  override cloneRecord(): void {
    super.cloneRecord();
    // Only these four are reset; stage, amount, customer and the rest of the copied deal data
    // stay.
    const { outcome, lossReasonId, lossReasonName, sequence } = emptyData();
    const own = { outcome, lossReasonId, lossReasonName, sequence };
    Object.assign(this.record, { status: "STATUS_OPEN", interactions: [], resolvedAt: undefined, ...own });
    // The nested copy needs the reset too. At the top lossReasonId is now an empty text, which
    // prepareRecord takes as not given, so it would fetch the old reason from inside.
    Object.assign(this.record.dealData!, own);
  }

  /** What create and update send: the deal data are nested again, and nothing goes along that the server writes. */
  override prepareRecord(deal: Deal): AnyRecord {
    // The top is asked first and the nested data only where it holds undefined, null or an empty
    // text. With amount 0 at the top and 500 inside, 0 is sent.
    const given = (name: keyof DealDataJson): unknown => (isSet(deal[name]) ? deal[name] : deal.dealData?.[name]);
    const text = (name: keyof DealDataJson) => String(given(name) ?? "");
    // The status follows from the outcome, and deal.status is not read: a lost deal goes out as
    // STATUS_CLOSED whatever its record says.
    const isOpen = outcomeOf(deal.outcome) === "DEAL_OUTCOME_OPEN";
    return {
      id: deal.id ?? "",
      type: "MESSAGE_TYPE_DEAL",
      title: deal.title?.trim() ?? "",
      content: deal.content?.trim() ?? "",
      creatorId: deal.creatorId ?? "",
      creatorName: deal.creatorName?.trim() ?? "",
      participantIds: distinct(deal.participantIds),
      tags: distinct(deal.tags),
      status: isOpen ? "STATUS_OPEN" : "STATUS_CLOSED",
      priority: deal.priority ?? "PRIORITY_MEDIUM",
      customFields: { ...deal.customFields },
      channel: !deal.channel || deal.channel === "CHANNEL_UNSPECIFIED" ? "CHANNEL_WEB" : deal.channel,
      dealData: {
        ...Object.fromEntries(ids.map((name) => [name, text(name)])),
        ...Object.fromEntries(names.map((name) => [name, text(name).trim()])),
        ...Object.fromEntries(numbers.map((name) => [name, toNumber(given(name))])),
        currency: text("currency") || "BRL",
        closeForecast: toTimestamp(given("closeForecast") as string | undefined),
        outcome: given("outcome") ?? "DEAL_OUTCOME_OPEN",
      },
    };
  }

  /** Two people may change different things of one deal. */
  override changedParts(member: string, deal: AnyRecord, stored: AnyRecord): string[] | undefined {
    if (member !== "dealData") return undefined;
    // Each changed member gets a path of its own under deal_data, so that changing the amount does
    // not send along a stage that somebody else has moved meanwhile. A stored deal without data is
    // compared with an empty object.
    return changedMembers(deal.dealData, stored.dealData ?? {}).map((name) => `deal_data.${fieldNameOf(name)}`);
  }

  override buildListRequest({
    pipelineId,
    stageId,
    personId,
    lossReasonId,
    campaignId,
    outcome,
    closeForecastGte,
    closeForecastLte,
    excludeFields,
    ...params
  }: ListParams): AnyRecord {
    // The deal's own filters are taken out above and added to the finished request below, in the
    // form this service needs. excludeFields goes to the base class, but only when given.
    const request = super.buildListRequest({ ...params, ...(excludeFields ? { excludeFields } : {}) });
    const texts = { pipelineId, stageId, personId, lossReasonId, campaignId };
    for (const [name, value] of Object.entries(texts)) if (value) request[name] = value;
    // isSet lets an outcome of 0 through, which a plain truth test would drop. Digits become a
    // number, so "2" is sent as 2, while a name such as "DEAL_OUTCOME_LOST" stays text.
    if (isSet(outcome)) request.outcome = /^\d+$/.test(String(outcome)) ? Number(outcome) : outcome;
    if (closeForecastGte) request.closeForecastGte = toTimestamp(closeForecastGte as string);
    if (closeForecastLte) request.closeForecastLte = toTimestamp(closeForecastLte as string);
    return request;
  }

  mapInteraction({ createdAt, updatedAt, ...interaction }: InteractionJson): DealInteraction {
    // The mark is read under both spellings and as a boolean or a text. Comparing with "true"
    // matters, because the text "false" would count as true in a plain test.
    const { is_internal: one, isInternal: other } = (interaction.channelMetadata ?? {}) as Record<string, unknown>;
    return {
      ...interaction,
      createdAt: toDate(createdAt),
      updatedAt: toDate(updatedAt),
      isInternal: [one, other].some((value) => value === true || value === "true"),
    };
  }

  async moveStage(id: string, stageId: string, pipelineId = ""): Promise<Deal> {
    // The answer holds the deal in nested form; mapping it lets the caller put it in place of the
    // one on screen.
    return this.mapRecord((await this.call(calls.moveStage, { id, pipelineId, stageId })).deal!);
  }

  async closeDeal(
    id: string,
    outcome: DealOutcomeJson,
    lossReasonId = "",
    closeNotes = "",
    closeDate?: string,
  ): Promise<Deal> {
    return this.mapRecord(
      (await this.call(calls.closeDeal, { id, outcome, lossReasonId, closeNotes, closeDate })).deal!,
    );
  }

  async reopenDeal(id: string): Promise<Deal> {
    return this.mapRecord((await this.call(calls.reopenDeal, { id })).deal!);
  }

  convertToOrder(id: string, tipo: string, once: OnceKey) {
    // The key comes from the caller, who thereby decides whether a further call is a repeat or a
    // new order.
    return this.call(calls.convertToOrder, { id, tipo }, { once });
  }

  async addInteraction(dealId: string, content: string, isInternal: boolean, once: OnceKey): Promise<DealInteraction> {
    return this.mapInteraction(
      (await this.call(calls.addInteraction, { dealId, content, isInternal }, { once })).interaction!,
    );
  }

  async listInteractions(dealId: string): Promise<DealInteraction[]> {
    // An answer without interactions gives an empty list, not undefined.
    return ((await this.call(calls.listInteractions, { dealId })).interactions ?? []).map((interaction) =>
      this.mapInteraction(interaction),
    );
  }

  async stageDays(id: string): Promise<Map<string, number>> {
    const { stays = [] } = await this.call(calls.stageHistory, { id });
    // Protobuf's JSON can leave out zero values, so missing days are read as 0. A stage that is
    // listed twice keeps the days of its last entry.
    return new Map(stays.map(({ stageId = "", days = 0 }) => [stageId, days]));
  }

  aiSummarize(id: string, additionalInstructions: string): Promise<AiSummarizeResponseJson> {
    // The selection is read at each call, so another integration chosen in between is used from
    // the next one on.
    const aiIntegrationId = getSelectedAiIntegrationId();
    return this.call(calls.aiSummarize, { id, additionalInstructions, aiIntegrationId }, { timeout: AI_TIMEOUT });
  }

  aiSuggestNextStep(id: string, additionalInstructions: string): Promise<AiSuggestNextStepResponseJson> {
    const aiIntegrationId = getSelectedAiIntegrationId();
    return this.call(calls.aiSuggestNextStep, { id, additionalInstructions, aiIntegrationId }, { timeout: AI_TIMEOUT });
  }

  /**
   * Being arrow functions held as fields, these can be handed over as callbacks without losing
   * this. Those that unwrap a list give an empty one when the answer has none.
   */
  dashboard = async (campaignId = "") => (await this.call(calls.dashboard, { campaignId })).meses ?? [];
  forecast = () => this.call(calls.forecast, {});
  alerts = () => this.call(calls.alerts, {});
  pipelineHealth = async () => (await this.call(calls.pipelineHealth, {})).faixas ?? [];
  recentEvents = async (pipelineId = "") => (await this.call(calls.listEvents, { pipelineId })).events ?? [];
}

/** A model takes its time. */
const AI_TIMEOUT = 60_000;

/** How the history writes what stands in no column; an empty text leaves it out. */
const ownTexts = {
  ...historyTexts,
  title: "Oportunidade",
  content: "Descrição",
  status: "Situação",
  priority: "Prioridade",
  tags: "Tags",
  dealData: "Negócio",
  personName: "Cliente",
  pipelineName: "Funil",
  stageName: "Etapa",
  responsibleName: "Responsável",
  lossReasonName: "Motivo da perda",
  campaignName: "Campanha",
  currency: "Moeda",
  sequence: "Número",
  outcome: "Resultado",
  interactions: "Anotações",
  resolvedAt: "Fechada em",
  creatorName: "Criada por",
  type: "",
  stageEnteredAt: "",
  personId: "",
  pipelineId: "",
  stageId: "",
  responsibleId: "",
  lossReasonId: "",
  campaignId: "",
  creatorId: "",
  STATUS_OPEN: "Em andamento",
  STATUS_CLOSED: "Fechada",
  DEAL_OUTCOME_OPEN: "Em andamento",
  DEAL_OUTCOME_CONCLUDED: "Ganha",
  DEAL_OUTCOME_LOST: "Perdida",
};
