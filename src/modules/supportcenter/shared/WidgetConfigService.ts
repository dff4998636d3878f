/*
 * Holds the chat widget being edited, together with the code a site installs for it. Loads and
 * saves end in take, which replaces the record and both script fields at once, so they belong to
 * the same widget. setRecord fills what the answer lacks from the model. The default widget has
 * its own load and save calls, while others go by id; listAll and remove leave the current record
 * untouched.
 */
import { WidgetConfigService as calls } from "#schema/supportcenter/widget/widget_calls.js";
import type { WidgetConfigJson } from "#schema/supportcenter/widget/widget_pb.js";
import { BaseService } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";

interface Answer {
  widgetConfig?: WidgetConfigJson;
  embedScript?: string;
  embedScriptUrl?: string;
}

/** The chats that the company has on its sites. */
export class WidgetConfigService extends BaseService<WidgetConfigJson> {
  override filterModule = "supportcenter.widget";
  /** The code that a site installs for the current one, and the address of that code. */
  embedScript = "";
  embedScriptUrl = "";

  constructor() {
    super();
    // Gives forms a complete record, invitation included, before anything is loaded.
    this.record = this.getModel();
  }

  override getModel(): WidgetConfigJson {
    return {
      id: "",
      name: "",
      allowVideoCalls: false,
      color: "#0f766e",
      position: "WIDGET_POSITION_RIGHT",
      title: "Fale com a gente",
      greeting: "Olá! Como podemos ajudar?",
      outsideHoursText:
        "Agora estamos fora do horário de atendimento. Deixe a sua mensagem: respondemos assim que voltarmos.",
      askName: "WIDGET_QUESTION_OPTIONAL",
      askEmail: "WIDGET_QUESTION_NONE",
      allowFiles: true,
      invitation: { enabled: false, afterSeconds: 30, text: "Posso ajudar?", page: "" },
    };
  }

  override setRecord(record: WidgetConfigJson): void {
    const model = this.getModel();
    // The invitation is merged by itself, since the outer spread would replace it whole. A record
    // with invitation { enabled: true } still gets afterSeconds 30 and the model's text.
    this.record = { ...model, ...record, invitation: { ...model.invitation, ...record.invitation } };
  }

  /**
   * An answer without a widget resets the record to the model, and absent scripts become "", so
   * nothing of the previous widget remains.
   */
  private take({ widgetConfig, embedScript = "", embedScriptUrl = "" }: Answer): void {
    this.setRecord(widgetConfig ?? {});
    Object.assign(this, { embedScript, embedScriptUrl });
  }

  async listAll(): Promise<WidgetConfigJson[]> {
    return (await this.call(calls.list, { filter: {} })).widgetConfigList ?? [];
  }

  async loadById(id: string): Promise<void> {
    this.take(await this.call(calls.get, { id }));
  }

  /** The company's default one; an empty one before there is any. */
  async loadConfig(): Promise<void> {
    this.take(await this.call(calls.getDefault, {}));
  }

  async saveRecord(once?: OnceKey): Promise<void> {
    // An empty id means the widget is not stored yet. After creating it, take puts the answered
    // record in place, and the id in it makes the next save an update. Only the creation passes
    // the once key.
    const { id } = this.record;
    this.take(
      id
        ? await this.call(calls.update, { id, widgetConfig: this.record })
        : await this.call(calls.create, { widgetConfig: this.record }, { once }),
    );
  }

  async saveConfig(once?: OnceKey): Promise<void> {
    this.take(await this.call(calls.saveDefault, { widgetConfig: this.record }, { once }));
  }

  override async remove(widget: string | WidgetConfigJson = this.record): Promise<void> {
    await this.call(calls.delete, { id: typeof widget === "string" ? widget : widget.id });
  }
}
