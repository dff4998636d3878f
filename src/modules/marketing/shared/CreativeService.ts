/*
 * Keeps the reusable texts of campaigns and offers the channel and source options, the channels
 * also serving the campaign register. Records are edited through the inherited methods, but save
 * first waits for an editor that may still hold back changes. Two imports make creatives from a
 * template or a Canva design; they return what the server answers and do not open it here.
 */
import { CreativeService as calls } from "#schema/marketing/creative/creative_calls.js";
import type { CreativeJson, TemplateJson } from "#schema/marketing/creative/creative_pb.js";
import { setCellHtml } from "@/core/format/html";
import { renderChipsHtml } from "@/core/kit/cells";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKeys } from "@/core/services/once";
import { creativeFields } from "./fields";

/**
 * CampaignService takes its channel labels and its filter options from this list, so a channel
 * added here shows up in both registers.
 */
export const creativeChannels = [
  { text: "E-mail", value: "email" },
  { text: "WhatsApp", value: "whatsapp" },
  { text: "SMS", value: "sms" },
];

export const creativeSources = [
  { text: "Upload", value: "upload" },
  { text: "IA", value: "ai" },
  { text: "Canva", value: "canva" },
  { text: "Biblioteca interna", value: "library" },
];

/** The texts of campaigns, used again and again. */
export class CreativeService extends BaseCrudService<CreativeJson> {
  private readonly once = new OnceKeys();
  /** Flushes an editor that debounces its changes. */
  lastWords?: () => Promise<void> | undefined;

  constructor() {
    super({
      calls,
      collectionPath: "/marketing/creatives",
      entityKey: "creative",
      filterModule: "marketing.creative",
      fields: creativeFields,
      findGridColumns: [
        { name: "name", caption: "Criativo", width: "*", minWidth: 220 },
        {
          name: "templateType",
          caption: "Canal",
          width: 100,
          // A type that is not in the list leaves the cell empty, unlike getChannelLabel of the
          // campaigns, which shows the raw value.
          calculateCellValue: ({ templateType }) =>
            creativeChannels.find(({ value }) => value === templateType)?.text ?? "",
        },
        { name: "folderName", caption: "Pasta", width: 150 },
        {
          name: "tags",
          caption: "Tags",
          width: 220,
          cellTemplate: (cell, { data }) => setCellHtml(cell, renderChipsHtml(data.tags)),
        },
        {
          name: "variables",
          caption: "Variáveis",
          width: 380,
          // `wrap` shows a variable as it is written in the text: nome appears as {{nome}}.
          cellTemplate: (cell, { data }) =>
            setCellHtml(cell, renderChipsHtml(data.variables, { mono: true, wrap: (name) => `{{${name}}}` })),
        },
        { name: "updatedAt", caption: "Alterado em", type: "datetime", width: 150 },
      ],
      findFilters: [
        { name: "main", type: "textbox", width: 340, label: "Buscar por nome" },
        {
          name: "templateType",
          type: "combobox",
          label: "Canal",
          options: [{ value: "", text: "Todos" }, ...creativeChannels],
        },
      ],
    });
    this.setRecord();
  }

  override getModel(): CreativeJson {
    return {
      id: "",
      name: "",
      templateType: "email",
      htmlContent: "",
      textContent: "",
      tags: [],
      variables: [],
      folderId: "",
      folderName: "",
      source: "",
    };
  }

  override async save(params?: Parameters<BaseCrudService<CreativeJson>["save"]>[0]) {
    // The pending changes must be in the record before the base class saves it, or the last words
    // typed would be missing. If no editor has registered, the wait ends at once; if the flush
    // fails, nothing is saved and the error goes to the caller.
    await this.lastWords?.();
    return super.save(params);
  }

  /** Makes a creative from a ready-made model. */
  async importTemplate({ id, name, channel, category, htmlContent }: TemplateJson): Promise<CreativeJson> {
    // Only these five fields of the template are passed on, whatever else the object carries.
    const request = { template: { id, name, channel, category, htmlContent } };
    // An answer without a creative gives an empty object, so the caller has to look for an id
    // before opening it.
    return (await this.call(calls.importTemplate, request, { once: this.once.of("template", id) })).creative ?? {};
  }

  /** Brings a Canva design in as a picture. */
  importCanvaDesign(design: { id?: string } | string) {
    // Takes the design or just its id, and the id then also makes the key for repeated presses.
    const id = typeof design === "string" ? design : design.id;
    return this.call(calls.importCanva, { design_id: id }, { timeout: 90_000, once: this.once.of("canva", id) });
  }
}
