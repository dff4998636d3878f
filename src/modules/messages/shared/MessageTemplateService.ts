/*
 * Manages message templates: listing, saving, copying, approval by Meta, test sending and the
 * choice of account. The events that trigger messages are loaded once and kept for the whole
 * module, outside any instance. Listing templates waits for those events first, because the grid
 * shows each event's name through a lookup that they fill. Saving and copying keep the system's
 * templates apart from the company's own. The remaining methods pass requests on and mostly
 * replace a missing part of the answer with an empty value.
 */
import { MessageTemplateService as calls } from "#schema/message_template/message_template_calls.js";
import type {
  EventTypeJson,
  ImportWhatsAppOfficialRequestJson,
  MessageTemplateJson,
  MetaTemplateJson,
  PreviewRequestJson,
  PreviewResponseJson,
  SendTestRequestJson,
  SetIntegrationRequestJson,
  SubmitWhatsAppOfficialResponseJson,
} from "#schema/message_template/message_template_pb.js";
import { type FindFilter, BaseService, type GridColumn, type ListParams } from "@/core/services/BaseService";
import { registerOperations } from "@/core/services/register";
import { templateChannelLabel, templateKindLabel } from "./templateTexts";
import { historyTexts } from "./vocabulary";

/** Cache of the events that send messages, with their variables: they are the same for every company. */
let events: Promise<EventTypeJson[]> | undefined;
/**
 * Filled by listEvents and read by eventName. It lives outside the class because the grid's column
 * function gets only the row.
 */
const eventNames = new Map<string, string>();

/**
 * Falls back to the event's id while the names are not loaded, or when the event is unknown.
 */
const eventName = ({ eventType = "" }: MessageTemplateJson) => eventNames.get(eventType) ?? eventType;

/**
 * The sequence matters: systemDefault leads so that the company's own texts are grouped before the
 * system's, and the other two order each group.
 */
const USUAL_ORDER = ["systemDefault", "eventType", "channel"].map((fieldName) => ({ fieldName }));

export class MessageTemplateService extends BaseService<MessageTemplateJson> {
  readonly historyTexts = historyTexts;
  override calls = calls;
  override entityKey = "messageTemplate";
  override filterModule = "message_template";
  override findGridColumns: GridColumn[] = [
    { name: "name", caption: "Modelo", width: "*", minWidth: 220 },
    { name: "eventType", caption: "Quando é enviado", width: 200, calculateCellValue: eventName },
    {
      name: "channel",
      caption: "Canal",
      width: 160,
      // A channel without a label is shown by its code, and an empty one as "-".
      customizeText: ({ value }) => templateChannelLabel(value as string),
    },
    { name: "isDefault", caption: "Texto", width: 380, calculateCellValue: templateKindLabel },
  ];
  override findFilters: FindFilter[] = [{ name: "main", label: "Buscar modelo", type: "textbox" }];

  constructor() {
    super();
    this.setRecord();
  }

  override getModel(): MessageTemplateJson {
    // A new template starts on the WhatsApp channel and marked as in use.
    return { name: "", eventType: "", channel: "CHANNEL_WHATSAPP", subject: "", content: "", isDefault: true };
  }

  /**
   * The events come first so that eventName finds its names when the rows are drawn. A failure to
   * load them therefore makes the list fail too.
   */
  override crudList = async (params?: ListParams) => {
    await this.listEvents();
    return registerOperations.crudList.call(this, params) as Promise<MessageTemplateJson[]>;
  };

  /** The system's own templates never change: saving one stores a copy for the company. */
  override crudUpdate = async () => {
    if (!this.record.systemDefault) return registerOperations.crudUpdate.call(this);
    // Without the id and the system mark, the rest is created as a new record. The copy is marked
    // as in use whatever the original was.
    const { id: _, systemDefault: _1, ...own } = this.record;
    return registerOperations.crudCreate.call(this, { ...own, isDefault: true });
  };

  /** A copy is the company's own, and Meta has not seen it. */
  override cloneRecord(): void {
    // The copy has to exist before the fields are reset, as the line below changes this.record.
    super.cloneRecord();
    Object.assign(this.record, { systemDefault: false, isDefault: false, whatsappOfficial: undefined });
  }

  /** Unless the user sorts the list, the company's own texts come first, and then it goes by event. */
  override buildListRequest({ orderBy = USUAL_ORDER, ...params }: ListParams) {
    // A default in the destructuring also applies when orderBy is passed as undefined, so the
    // usual order holds then as well.
    return super.buildListRequest({ orderBy, ...params });
  }

  async listEvents(): Promise<EventTypeJson[]> {
    // Keeps the promise, not the list, so callers that arrive during the first request share it
    // instead of sending another.
    events ??= this.call(calls.listEvents, {}).then((answer) => answer.events ?? []);
    try {
      const list = await events;
      // Runs on each call, not only after loading; setting the same names again changes nothing.
      for (const { id = "", name = "" } of list) eventNames.set(id, name);
      return list;
    } catch (error) {
      // A rejected promise left here would fail every later call. Clearing it lets the next one
      // ask again, while this caller still gets the error.
      events = undefined;
      throw error;
    }
  }

  /** The templates of a channel, or of one event too. */
  async listFor(use: { eventType?: string; channel: string }): Promise<MessageTemplateJson[]> {
    return (await this.call(calls.list, use)).messageTemplateList ?? [];
  }

  submitWhatsAppOfficial(id: string): Promise<SubmitWhatsAppOfficialResponseJson> {
    return this.call(calls.submitWhatsAppOfficial, { id });
  }

  async syncWhatsAppOfficial(ids: string[]): Promise<MessageTemplateJson[]> {
    return (await this.call(calls.syncWhatsAppOfficial, { ids })).messageTemplateList ?? [];
  }

  async modelosDaMeta(integrationId: string): Promise<MetaTemplateJson[]> {
    return (await this.call(calls.listMetaTemplates, { integrationId })).templates ?? [];
  }

  async importWhatsAppOfficial(request: ImportWhatsAppOfficialRequestJson): Promise<MessageTemplateJson> {
    // An answer without a template gives an empty object, so callers should check for an id.
    return (await this.call(calls.importWhatsAppOfficial, request)).messageTemplate ?? {};
  }

  sendTest(request: SendTestRequestJson) {
    return this.call(calls.sendTest, request);
  }

  preview(request: PreviewRequestJson): Promise<PreviewResponseJson> {
    return this.call(calls.preview, request);
  }

  setDefault(id: string) {
    return this.call(calls.setDefault, { id });
  }

  /**
   * An empty string means that the answer names no account for this event and channel.
   */
  async contaDeEnvio(eventType: string, channel: string): Promise<string> {
    return (await this.call(calls.getIntegration, { eventType, channel })).integrationId ?? "";
  }

  setIntegration(request: SetIntegrationRequestJson) {
    return this.call(calls.setIntegration, request);
  }
}
