/*
 * Reads and writes the company's connections on top of BaseService. The open connection lives in
 * record: create and full update set it from the answer, while the narrow changes of name, status,
 * activation, default and pacing send one masked path and leave record alone. Both list methods go
 * through one request helper, and crudList then narrows the answer by category, working state and
 * excluded ids. Webhooks are held by a child service bound to the record, so code that empties
 * them on the record must refresh that child as well.
 */
import { IntegrationsService as calls } from "#schema/integrations/integrations_calls.js";
import type {
  ExchangeEmbeddedSignupCodeRequestJson,
  IntegrationJson,
  IntegrationStatusJson,
  ListRequestJson,
  WebhookJson,
  WhatsAppConfigJson,
  WhatsAppTemplateJson,
} from "#schema/integrations/integrations_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { gridColumns } from "@/core/fields/columns";
import {
  type AnyRecord,
  BaseService,
  type DeleteResult,
  type FindFilter,
  type ListParams,
} from "@/core/services/BaseService";
import { errorRecord, hasErrorCode } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import { cloneDeep } from "@/core/services/records";
import { categoryLabel, integrationFields } from "./fields";
import { categoryNames, categoryNumber, isOperational } from "./integrationEnums";

export { isOperational };

/** A test at the provider may take its time on top of the save. */
const UPDATE_TIMEOUT = 45_000;

/**
 * The order here is the order of the options in the category filter. Each name must also exist in
 * categoryNames, because its position there becomes the option's value; a name missing from that
 * list would get -1.
 */
const filterCategories = [
  "PAYMENT",
  "BANKING",
  "ECOMMERCE",
  "CRM",
  "COMMUNICATION",
  "FISCAL",
  "LOGISTICS",
  "ACCOUNTING",
  "MARKETPLACE",
  "SOCIAL",
  "CLOUD",
  "RENTAL",
  "MONITORING",
  "ANTIFRAUD",
  "ADS",
] as const;

/**
 * Status options carry enum names, which crudList sends on to the server. Category options carry
 * positions in categoryNames, which crudList compares itself after the answer has come.
 */
const findFilters: FindFilter[] = [
  { label: "Consulta por nome ou serviço", name: "main", width: "400px", type: "textbox" },
  {
    label: "Status",
    name: "status",
    width: "200px",
    type: "tagbox",
    pin: true,
    options: [
      { text: "Conectada", value: "INTEGRATION_STATUS_CONNECTED" },
      { text: "Erro", value: "INTEGRATION_STATUS_ERROR" },
    ],
  },
  {
    label: "Categoria",
    name: "category",
    width: "200px",
    type: "tagbox",
    pin: true,
    options: filterCategories.map((name) => ({
      text: categoryLabel(categoryNames.indexOf(name)),
      value: categoryNames.indexOf(name),
    })),
  },
];

/**
 * The options take different routes: main, name, service, status and the conditions go into the
 * request's filter, serviceName, ids, channels and integrationStatus stand beside it, and
 * category, onlyOperational and excludeIds are applied to the answer.
 */
interface IntegrationListParams extends ListParams {
  category?: unknown[];
  /**
   * Several states for the request's filter; the single integrationStatus goes into the request's
   * own status field instead, and both may be sent together.
   */
  status?: IntegrationStatusJson[];
  name?: string;
  service?: string;
  serviceName?: string[];
  channels?: ListRequestJson["channels"];
  /**
   * Null and undefined both mean that no single state is asked for.
   */
  integrationStatus?: IntegrationStatusJson | null;
  /** Connected and switched on. */
  onlyOperational?: boolean;
  excludeIds?: string[];
}

/** A number stays, a text of digits that stands for a category too; names count as they are written. */
function listedCategory(value: unknown): number {
  // A number is taken unchecked, even one that stands for no category.
  if (typeof value === "number") return value;
  const text = String(value ?? "");
  // Digits without a category at that position give 0, the value that wantedCategories throws
  // away.
  if (/^\d+$/.test(text)) return categoryNames[Number(text)] ? Number(text) : 0;
  // "PROVIDER_CATEGORY_PAYMENT" and "PAYMENT" give the same position. An unknown name gives -1
  // from indexOf, which Math.max lifts to 0.
  return Math.max(0, categoryNames.indexOf(text.replace(/^PROVIDER_CATEGORY_/, "") as (typeof categoryNames)[number]));
}

/**
 * Collects categories from both places where a caller can put them: the category option and
 * conditions on the field "category". Filter value ["PAYMENT"] and a condition with value
 * "PROVIDER_CATEGORY_PAYMENT" end up as one entry of the set.
 */
function wantedCategories({ category, conditions = [] }: IntegrationListParams): Set<number> {
  const named = (conditions as FilterConditionJson[]).filter(({ fieldName }) => fieldName === "category");
  // A condition may hold a list or a single entry in value, and further entries in values, either
  // bare or wrapped in an object with a value of its own. All are flattened into one list before
  // they are translated.
  const values = [
    ...(Array.isArray(category) ? category : []),
    ...named.flatMap(({ value, values = [] }) => [
      ...(Array.isArray(value) ? (value as unknown[]) : value ? [value] : []),
      ...values.map((entry) => (typeof entry === "object" && "value" in entry ? entry.value : entry)),
    ]),
  ];
  // Zero is dropped, so unspecified and unknown categories narrow nothing. When no other entry is
  // left the set is empty, and crudList reads that as no restriction.
  return new Set(values.map(listedCategory).filter(Boolean));
}

/** The company's connections to outside providers. */
export class IntegrationsService extends BaseService<IntegrationJson> {
  override calls = calls;
  override entityKey = "integration";
  override filterModule = "integrations";
  override fields = integrationFields;
  filtersModel = { main: "", status: [], category: [] };
  override findGridColumns = [
    ...gridColumns(integrationFields, { name: { width: "*" }, service: { width: 180 }, description: { width: 260 } }),
    { caption: "Status", name: "status", width: 140, cellTemplate: "custom-column-status" },
    { caption: "Categoria", name: "providerInfo.category", width: 160, cellTemplate: "custom-column-category" },
  ];
  override findFilters = findFilters;
  /**
   * Made while the fields are initialised, which happens after super() returns and before the
   * constructor sets the first record, so the child already exists by then.
   */
  webhookSchema = new IntegrationsWebhookService(this);

  constructor() {
    super();
    this.record = this.getModel();
  }

  override getModel(): IntegrationJson {
    // Builds new nested objects on each call, so two records never share an endpoint, a token
    // block or a list. cloneRecord also takes its blank values from here, so a changed default
    // changes what a copy starts with.
    return {
      id: null as unknown as string,
      name: "",
      service: "",
      description: "",
      logoUrl: "",
      clientId: "",
      secretId: "",
      connectionFieldValues: {},
      status: "INTEGRATION_STATUS_UNSPECIFIED",
      authenticationType: "AUTHENTICATION_TYPE_UNSPECIFIED",
      oauth2Type: "OAUTH2_TYPE_UNSPECIFIED",
      integrationType: "INTEGRATION_TYPE_UNSPECIFIED",
      activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
      environment: "ENVIRONMENT_PRODUCTION",
      providerInfo: {
        provider: "PROVIDER_UNSPECIFIED",
        category: "PROVIDER_CATEGORY_UNSPECIFIED",
        configPayment: { publicKey: "" },
      },
      endpoint: { authUrl: "", tokenUrl: "" },
      certificateConfig: {
        certificate: null as unknown as string,
        privateKey: null as unknown as string,
        certificatePassword: "",
        certificateType: "",
      },
      tokenInfo: {
        accessToken: "",
        tokenType: "",
        scope: "",
        refreshToken: "",
        expiresIn: 0,
        expiresAt: null as unknown as string,
      },
      history: [],
      scopes: [],
      webhooks: [],
      basicFields: {
        createdAt: null as unknown as string,
        updatedAt: null as unknown as string,
        createdBy: "",
        updatedBy: "",
      },
    };
  }

  /** A copy is another account: it takes over neither the payments and messages of the first one, nor its phone. */
  override cloneRecord(): void {
    // The base class makes the copy first; the lines below then correct this.record, which by now
    // is the copy.
    super.cloneRecord();
    // The model has no savedSecrets, so that value is undefined here. Object.assign copies
    // undefined too, and that is what clears the secrets note on the copy.
    const { status, savedSecrets, history, basicFields } = this.getModel();
    // Takes the three phone values out and keeps the rest: whatsapp_phone, whatsapp_jid and region
    // "br" leave { region: "br" }. A new field that identifies the account must be added here, or
    // copies will carry it along.
    const {
      whatsapp_phone: _,
      whatsapp_jid: _1,
      whatsapp_account_name: _2,
      ...connectionFieldValues
    } = this.record.connectionFieldValues ?? {};
    const own = { status, savedSecrets, history, basicFields, connectionFieldValues, isDefault: false, webhooks: [] };
    Object.assign(this.record, own);
    // Must follow the assignment, because the webhook service has to pick up the emptied list;
    // otherwise it could still show the first connection's webhooks.
    this.selectChildrenData();
  }

  override async crudList(params: IntegrationListParams = {}): Promise<IntegrationJson[]> {
    const {
      main,
      orConditions,
      limit,
      page,
      name,
      service,
      serviceName,
      ids,
      channels,
      status,
      integrationStatus,
      onlyOperational,
      excludeIds,
    } = params;
    // Categories are compared here and not by the server, so they are read from the params first
    // and their conditions are then left out of the request.
    const categories = wantedCategories(params);
    const conditions = ((params.conditions ?? []) as FilterConditionJson[]).filter(
      ({ fieldName }) => fieldName !== "category",
    );
    // Options without content are left out instead of being sent empty; a limit or page of 0
    // counts as not given. The exception is ids: an empty list is still sent.
    const request: ListRequestJson = {
      filter: {
        ...(main && { main }),
        ...(conditions.length && { conditions }),
        ...(orConditions?.length && { orConditions: orConditions as FilterConditionJson[] }),
        ...(limit && { limit }),
        ...(page && { page }),
        ...(status?.length && { status }),
        ...(name && { name }),
        ...(service && { service }),
      },
      ...(serviceName?.length && { serviceName }),
      ...(ids && { ids }),
      ...(channels?.length && { channels }),
      ...(integrationStatus != null && { status: integrationStatus }),
    };
    // The checks below run on what the server returned for this page, so with a limit the result
    // can hold fewer connections than that limit.
    const found = await this.listed(request);
    // A missing excludeIds gives an empty set, which excludes nothing.
    const excluded = new Set(excludeIds);
    return found.filter((one) => {
      // Some records carry the category directly and not under providerInfo; the direct one counts
      // only when providerInfo has none.
      const category = listedCategory(one.providerInfo?.category ?? (one as AnyRecord).category);
      return (
        (categories.size === 0 || categories.has(category)) &&
        (!onlyOperational || isOperational(one)) &&
        !excluded.has(one.id ?? "")
      );
    });
  }

  /** The connections that serve one of the channels, those that do not work now among them. */
  listAll({
    main,
    channels,
    includeAvailable,
  }: { main?: string } & Pick<ListRequestJson, "channels" | "includeAvailable"> = {}): Promise<IntegrationJson[]> {
    // Compared with undefined and not by truth, so that an explicit false for includeAvailable
    // still reaches the server.
    return this.listed({
      filter: { ...(main && { main }) },
      ...(channels?.length && { channels }),
      ...(includeAvailable !== undefined && { includeAvailable }),
    });
  }

  private async listed(request: ListRequestJson): Promise<IntegrationJson[]> {
    try {
      // An answer without a list becomes an empty array, so callers can filter it without a check.
      return (await this.call(calls.list, request))?.integrationList ?? [];
    } catch (failure) {
      console.error("Erro ao listar integrações:", failure);
      // Thrown on after logging, so that a failed request is not mistaken for a company without
      // connections.
      throw failure;
    }
  }

  /** Creates a connection with an idempotency key, so that a retry goes on with the stored one. */
  override async crudCreate(record: IntegrationJson = this.record): Promise<{ record: IntegrationJson }> {
    // The id is taken off because a new connection has none yet.
    const { id: _id, ...integration } = record;
    try {
      const answer = await this.call(calls.create, { integration }, { once: this.creation });
      // The key is renewed only after success. After a failure the same key goes out again, which
      // lets the server recognise the retry.
      this.creation.renew();
      this.setRecord(answer.integration);
      return { record: this.record };
    } catch (failure) {
      // ALREADY_DONE means that an earlier attempt with this key was stored, and the error's body
      // may carry that connection.
      const stored = hasErrorCode(failure, "ALREADY_DONE")
        ? (failure as { body?: { answer?: { integration?: IntegrationJson } } }).body?.answer?.integration
        : undefined;
      // Without a stored id there is nothing to go on with, so the first failure is passed on.
      if (!stored?.id) throw failure;
      // Joins the stored id with what the form holds now, since the user may have changed it
      // between the attempts. This has to come before crudUpdate, which saves this.record.
      this.setRecord({ ...record, id: stored.id });
      const saved = await this.crudUpdate();
      // Renewed only once the update has gone through; if it throws, the next attempt keeps the
      // key and can take this path again.
      this.creation.renew();
      return saved;
    }
  }

  override async crudUpdate({ updateMaskPaths }: { updateMaskPaths?: string[] } = {}): Promise<{
    record: IntegrationJson;
  }> {
    try {
      // Without mask paths the request names no fields and carries the whole record. The longer
      // timeout applies here alone; the narrow changes pass none.
      this.setRecord(await this.store(this.record, updateMaskPaths, UPDATE_TIMEOUT));
      return { record: this.record };
    } catch (failure) {
      console.error("Erro ao atualizar integração:", failure);
      throw failure;
    }
  }

  /**
   * The one place that calls update. It relies on an id being present, so callers check it or load
   * the connection first.
   */
  private async store(integration: IntegrationJson, paths?: string[], timeout?: number): Promise<IntegrationJson> {
    const id = integration.id!;
    const answer = await this.call(
      calls.update,
      { id, integration, ...(paths?.length && { updateMask: { paths } }) },
      { timeout },
    );
    // If the answer brings no connection, what was sent stands in for it, so callers get a record
    // either way.
    return answer.integration ?? integration;
  }

  /** The stored connection, not the copy that a screen may hold. */
  async stored(id: string): Promise<IntegrationJson> {
    const { integration } = await this.call(calls.get, { id });
    if (!integration) throw errorRecord("Integração não encontrada");
    return integration;
  }

  /**
   * Shared by the changes of a single field. The path must name the field in changes, in the
   * server's spelling: { activationStatus } goes with "activation_status". A missing id rejects
   * the promise before any request is made.
   */
  private async change(
    integration: IntegrationJson,
    changes: IntegrationJson,
    path: string,
    task: string,
    label: string,
  ): Promise<IntegrationJson> {
    if (!integration?.id) throw errorRecord(`ID da integração não informado para ${task}`);
    try {
      // Spreads into a new object, so the caller's connection stays as it was; the changed one is
      // the return value.
      return await this.store({ ...integration, ...changes }, [path]);
    } catch (failure) {
      console.error(`${label}:`, failure);
      throw failure;
    }
  }

  async updateIntegrationName(id: string, name: string): Promise<IntegrationJson> {
    if (!id) throw errorRecord("ID da integração não informado para renomear");
    // Starts from the stored connection, so a stale copy on a screen plays no part, and the mask
    // limits the write to the name.
    return this.store({ ...(await this.stored(id)), name }, ["name"]);
  }

  async updateWhatsAppPacing(id: string, values: WhatsAppConfigJson): Promise<void> {
    const integration = await this.stored(id);
    // Object spread is shallow, so each level is merged by hand. The mask covers the whole of
    // config_whatsapp; passing the new values alone would send it without the settings that the
    // caller left out.
    const providerInfo = {
      ...integration.providerInfo,
      configWhatsapp: { ...integration.providerInfo?.configWhatsapp, ...values },
    };
    await this.store({ ...integration, providerInfo }, ["provider_info.config_whatsapp"]);
  }

  updateIntegrationStatus(integration: IntegrationJson, status: IntegrationStatusJson) {
    return this.change(
      integration,
      { status },
      "status",
      "atualização de status",
      "Erro ao atualizar status da integração",
    );
  }

  updateIntegrationActivation(integration: IntegrationJson, active: boolean) {
    const activationStatus = active ? "INTEGRATION_ACTIVATION_STATUS_ACTIVE" : "INTEGRATION_ACTIVATION_STATUS_INACTIVE";
    return this.change(
      integration,
      { activationStatus },
      "activation_status",
      "atualização de ativação",
      "Erro ao atualizar ativação da integração",
    );
  }

  /**
   * Sends the mark for this one connection only; the previous default is not touched from here.
   */
  setDefaultIntegration(integration: IntegrationJson) {
    return this.change(
      integration,
      { isDefault: true },
      "is_default",
      "definir a conta padrão",
      "Erro ao definir a conta padrão",
    );
  }

  /**
   * Without an id it deletes the open record, and an explicit undefined counts as no id too. A new
   * record has a null id and is turned away before the request.
   */
  override async crudDelete(id = this.record.id): Promise<DeleteResult> {
    if (!id) throw errorRecord("ID da integração não informado para exclusão");
    try {
      await this.call(calls.delete, { id });
      return true;
    } catch (failure) {
      console.error("Erro ao excluir integração:", failure);
      throw failure;
    }
  }

  async testConnection(integrationId: string) {
    return this.call(calls.testConnection, { integrationId });
  }

  async listAvailableIntegrations() {
    return (await this.call(calls.listAvailable, {})).integrations ?? [];
  }

  async syncWebhooks(id: string, webhooks: WebhookJson[]) {
    // Sends the wanted webhooks together with those of receivedRecord, so the request holds both
    // lists; the answer is wrapped in data.
    return { data: await this.call(calls.syncWebhooks, { id, webhooks, read: this.receivedRecord.webhooks ?? [] }) };
  }

  // WhatsApp

  async listWhatsAppTemplates(integrationId: string) {
    return (await this.call(calls.listWhatsAppTemplates, { integrationId })).templates ?? [];
  }

  /**
   * The caller owns the key: passing the same one again marks the call as a retry of the same
   * template.
   */
  async createWhatsAppTemplate(integrationId: string, template: WhatsAppTemplateJson, once?: OnceKey): Promise<void> {
    await this.call(calls.createWhatsAppTemplate, { integrationId, template }, { once });
  }

  async deleteWhatsAppTemplate(integrationId: string, name: string): Promise<void> {
    await this.call(calls.deleteWhatsAppTemplate, { integrationId, name });
  }

  /** Stops what still waits to be sent, of all accounts; answers how many messages that were. */
  async clearWhatsAppQueue(): Promise<number> {
    // An answer without a count is reported as 0.
    return (await this.call(calls.clearWhatsAppQueue, { integrationId: "" })).cancelled ?? 0;
  }

  getWhatsAppPacing(id: string) {
    return this.call(calls.getWhatsAppPacing, { id });
  }

  whatsAppWebStatus(integrationId: string) {
    return this.call(calls.whatsAppWebStatus, { integrationId });
  }

  whatsAppWebQrCode(integrationId: string) {
    return this.call(calls.whatsAppWebQrCode, { integrationId });
  }

  async disconnectWhatsAppWeb(id: string): Promise<void> {
    await this.call(calls.disconnectWhatsAppWeb, { id });
  }

  getWhatsAppEmbeddedSignupConfig() {
    return this.call(calls.getEmbeddedSignupConfig, {});
  }

  exchangeWhatsAppEmbeddedSignupCode(signup: ExchangeEmbeddedSignupCodeRequestJson) {
    return this.call(calls.exchangeEmbeddedSignupCode, signup);
  }

  finalizeWhatsAppOnboarding(id: string) {
    return this.call(calls.finalizeWhatsAppOnboarding, { id });
  }

  // Signing in at a provider

  startOAuth(service: string, integrationId = "") {
    return this.call(calls.startOAuth, { service, integrationId });
  }

  finishOAuth(state: string, code: string) {
    return this.call(calls.finishOAuth, { state, code });
  }
}

/** Webhooks: addresses that a provider calls. They are stored with their connection. */
export class IntegrationsWebhookService extends BaseService<WebhookJson> {
  override findGridColumns = [
    { caption: "Endereço", name: "url", width: "*" },
    {
      caption: "Situação",
      name: "status",
      width: 130,
      // A status missing from webhookStates, such as that of a newly added webhook, reads "Não
      // sincronizado". The table is declared below the class, which works because this function
      // runs only after the module has loaded.
      calculateCellValue: ({ status }: AnyRecord) => webhookStates[String(status ?? "")] ?? "Não sincronizado",
    },
  ];

  constructor(parent: IntegrationsService) {
    // Ties this service to the webhooks field of the parent's record, so the list belongs to the
    // connection that is open there.
    super({ parent, parentField: "webhooks" });
  }

  override getModel(): WebhookJson {
    return { id: "", url: "", status: "WEBHOOK_STATUS_UNSPECIFIED", origin: "WEBHOOK_ORIGIN_USER" };
  }
}

const webhookStates: Record<string, string> = {
  WEBHOOK_STATUS_ACTIVE: "Ativo",
  WEBHOOK_STATUS_PENDING: "Pendente",
  WEBHOOK_STATUS_ERROR: "Erro",
};

/**
 * Looks in the same two places as crudList, providerInfo first, so that a record is not put in
 * different categories by the two.
 */
export const categoryOf = (one: IntegrationJson & { category?: unknown }): number =>
  categoryNumber(one.providerInfo?.category ?? one.category);

/** A copy that a form may change. */
export const editable = (integration: IntegrationJson): IntegrationJson => cloneDeep(integration);

export default IntegrationsService;
