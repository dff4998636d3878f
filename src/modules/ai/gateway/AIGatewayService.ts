/*
 * Ties each function to an AI connection and a model, on top of the record handling inherited from
 * BaseCrudService. Gateway records are read and changed through calls, while connections, models
 * and test runs come from catalog. The shared state is integrationOptions: listAIIntegrations
 * returns options without storing them, and the preparation of records, the batch change and the
 * grid cells look connections up there. It therefore has to be filled first; until then names fall
 * back to the stored text and cells show the bare id.
 */
import { AIGatewayCatalogService as catalog, AIGatewayService as calls } from "#schema/ai/gateway/gateway_calls.js";
import type { AiGatewayJson, AiIntegrationJson } from "#schema/ai/gateway/gateway_pb.js";
import { type AnyRecord, BaseService } from "@/core/services/BaseService";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { escapeHtml } from "@/core/format/html";

const TEST_TIMEOUT = 120_000;

/**
 * A connection shaped for a combobox: id becomes value and name becomes text, which is why both
 * are omitted from the base type. The untouched server entry stays reachable in raw.
 */
export interface IntegrationOption extends Omit<AiIntegrationJson, "id" | "name"> {
  text: string;
  value: string;
  raw: AiIntegrationJson;
}

export const functionTypeOptions = [
  { value: "text", text: "Texto" },
  { value: "image", text: "Imagem" },
  { value: "image_with_text", text: "Imagem com texto" },
  { value: "voice_cloning", text: "Clonagem de voz" },
  { value: "video_generation", text: "Geração de vídeo" },
  { value: "music_generation", text: "Geração de música" },
];
export const statusOptions = [
  { value: "GATEWAY_STATUS_ACTIVE", text: "Ativo" },
  { value: "GATEWAY_STATUS_INACTIVE", text: "Inativo" },
];

/**
 * Takes the first non-empty text: the server's message, then the error's own, then the error
 * turned into a string. The fallback to an empty object lets a null or undefined error be
 * destructured without throwing.
 */
const aiErrorOf = (error: unknown): string => {
  const { response, message } = (error ?? {}) as { response?: { data?: { message?: string } }; message?: string };
  return response?.data?.message || message || String(error);
};

/** Which AI answers each function of the system. */
export class AIGatewayService extends BaseCrudService<AiGatewayJson> {
  filtersModel = { main: "", status: "" };
  allowFindWithoutCurrentOrg = true;
  statusOptions = statusOptions;
  functionTypeOptions = functionTypeOptions;
  /**
   * Nothing in this class fills this list; whoever loads the options has to assign them.
   */
  integrationOptions: IntegrationOption[] = [];
  private readonly integrationCatalogService = new BaseService();

  constructor() {
    // The filter's options read the module constant statusOptions, not the member of the same
    // name, because "this" can't be touched before super returns.
    super({
      calls,
      entityKey: "aiGateway",
      filterModule: "ai-gateway",
      findGridColumns: [
        { caption: "Função", name: "functionId", width: 200, visible: false },
        { caption: "Nome", name: "displayName", width: "*" },
        { caption: "Tipo", name: "functionType", width: 150 },
        { caption: "Integração", name: "integrationId", width: 220 },
        { caption: "Modelo", name: "primaryModel", width: 200 },
        { caption: "Status", name: "status", width: 100 },
      ],
      findFilters: [
        { label: "Buscar por nome ou função", name: "main", type: "textbox", width: "300px" },
        {
          label: "Status",
          name: "status",
          type: "combobox",
          options: [{ value: "", text: "Todos" }, ...statusOptions],
        },
      ],
    });
    this.record = this.getModel();
  }

  override getModel(): AiGatewayJson {
    // The cast hides from the compiler that a new record's id is null, so code that reads it can't
    // rely on the declared string.
    return {
      id: null as unknown as string,
      functionId: "",
      displayName: "",
      functionType: "text",
      integrationId: "",
      integrationName: "",
      primaryModel: "",
      fallbackIntegrationId: "",
      fallbackIntegrationName: "",
      fallbackModel: "",
      temperature: 0.7,
      maxTokens: 4096,
      status: "GATEWAY_STATUS_ACTIVE",
      description: "",
    };
  }

  /**
   * Without an id the name is empty too, so clearing a connection also clears its stored name.
   * With an id the loaded option wins: for a stored " Loja " and an id that isn't among the
   * options, the result is "Loja".
   */
  private nameOf(id = "", stored = ""): string {
    return id ? this.getIntegrationOptionById(id)?.text || stored.trim() : "";
  }

  /**
   * Renews both names from their ids on a copy, so a name kept from an earlier choice doesn't
   * outlive it while the options are loaded. The record passed in stays unchanged.
   */
  override prepareRecord(record: AiGatewayJson): AnyRecord {
    const { integrationId, integrationName, fallbackIntegrationId, fallbackIntegrationName } = record;
    return {
      ...record,
      integrationName: this.nameOf(integrationId, integrationName),
      fallbackIntegrationName: this.nameOf(fallbackIntegrationId, fallbackIntegrationName),
    };
  }

  getIntegrationOptionById(id?: string): IntegrationOption | undefined {
    return this.integrationOptions.find(({ value }) => value === id);
  }

  /**
   * Without a function type the request is empty instead of carrying a blank one. The result is
   * meant for integrationOptions, whose value is compared with the integrationId of records.
   */
  async listAIIntegrations(functionType = ""): Promise<IntegrationOption[]> {
    const { items = [] } = await this.integrationCatalogService.call(
      catalog.listIntegrations,
      functionType ? { functionType } : {},
    );
    // An entry without an id couldn't be stored in a record or found again, so it is dropped.
    return items
      .filter(({ id }) => id)
      .map((raw) => {
        // Taking id and name out here keeps them from reaching the option through rest. An entry
        // with no name and the service "abc" gets the text "abc"; with neither, its id is the
        // text.
        const { id = "", name, service = "", provider = "", selectionPriority = 0, ...rest } = raw;
        return { ...rest, text: name || service || id, value: id, service, provider, selectionPriority, raw };
      });
  }

  async sincronizaFuncoesPadrao() {
    return (await this.call(calls.syncDefaults, {})).results ?? [];
  }

  async listCompatibleModels(integrationId: string, functionType: string) {
    return (await this.call(catalog.listModels, { integrationId, functionType })).models ?? [];
  }

  /**
   * Missing counters become 0 and missing content an empty string. If the answer doesn't say which
   * model ran, the one asked for is reported. The call gets 120 seconds, as the AI has to finish
   * its answer within it.
   */
  async testaNaEmpresa(functionId: string, integrationId: string, model: string, prompt: string) {
    const {
      content = "",
      model: used = model,
      inputTokens = 0,
      outputTokens = 0,
      latencyMs = 0,
    } = await this.call(catalog.test, { functionId, integrationId, model, prompt }, { timeout: TEST_TIMEOUT });
    return { content, model: used, inputTokens, outputTokens, latencyMs };
  }

  /**
   * Takes the function from the current record, so that record must be the one being tested.
   */
  testaFuncao(integrationId: string, model: string, prompt: string) {
    return this.testaNaEmpresa(this.record.functionId ?? "", integrationId, model, prompt);
  }

  /** Changes the functions one after the other; answers a line for each that failed. */
  async alteraEmLote(ids: string[], integrationId: string, model: string): Promise<string[]> {
    const failures: string[] = [];
    for (const id of ids) {
      const { aiGateway = {} } = await this.call(calls.get, { id });
      // Spreading the record just read keeps its other members, the fallback connection included.
      // The name comes from the loaded options alone: no stored text is passed, because it would
      // belong to the former connection.
      const changed = { ...aiGateway, integrationId, integrationName: this.nameOf(integrationId), primaryModel: model };
      try {
        await this.call(calls.update, { id, aiGateway: changed });
      } catch (error) {
        // A refused update is noted and the loop goes on with the next id. An error "a|b" on the
        // function "chat" gives the line "chat: a; b".
        failures.push(`${aiGateway.functionId}: ${aiErrorOf(error).replaceAll("|", "; ")}`);
      }
    }
    return failures;
  }

  /**
   * Returns markup, so values that come from records or the server pass through escapeHtml before
   * they are put in. An id without a loaded option is shown as it is.
   */
  renderIntegrationCell(id?: string): string {
    if (!id) return "-";
    const option = this.getIntegrationOptionById(id);
    if (!option)
      return `<span style="font-family:monospace;font-size:11px;color:var(--text-muted)">${escapeHtml(id)}</span>`;
    const { text, service, isOperational } = option;
    const name = text || service || id;
    const dot = `<span style="display:inline-block;width:8px;height:8px;margin-right:6px;border-radius:50%;background:var(${isOperational ? "--success" : "--text-muted"})"></span>`;
    // The service is added only where it says something new: text "Principal" with service "abc"
    // shows "Principal (abc)", but an option whose text already fell back to "abc" shows it once.
    const extra =
      service && text && service !== text
        ? ` <span style="font-size:11px;color:var(--text-muted)">(${escapeHtml(service)})</span>`
        : "";
    return `<span style="white-space:nowrap">${dot}${escapeHtml(name)}${extra}</span>`;
  }

  /**
   * Status, function type and connection get markup or escaped text; other columns get an empty
   * object. A function type that isn't among the options shows its raw value, and an empty one
   * shows "-".
   */
  styleCell(column: string, row: AiGatewayJson): string | object {
    if (column === "status") {
      const isOn = row.status === "GATEWAY_STATUS_ACTIVE";
      return `<i class="${isOn ? "ri-checkbox-circle-fill" : "ri-close-circle-line"}" style="color:var(${isOn ? "--success" : "--text-muted"})"></i> ${isOn ? "Ativo" : "Inativo"}`;
    }
    if (column === "functionType")
      return escapeHtml(
        functionTypeOptions.find(({ value }) => value === row.functionType)?.text || row.functionType || "-",
      );
    return column === "integrationId" ? this.renderIntegrationCell(row.integrationId) : {};
  }
}
