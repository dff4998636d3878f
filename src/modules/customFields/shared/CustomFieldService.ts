import { CustomFieldService as calls } from "#schema/customfields/customfields_calls.js";
import type { CustomFieldEntityJson, CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { customFieldTypes } from "@/core/format/ownFields";

/** The fields that a company adds to its records. */
export class CustomFieldService extends BaseCrudService<CustomFieldJson> {
  entities: CustomFieldEntityJson[] = [];

  constructor() {
    super({
      calls: {
        list: calls.listCustomField,
        get: calls.getCustomField,
        create: calls.createCustomField,
        update: calls.updateCustomField,
        delete: calls.deleteCustomField,
      },
      entityKey: "customField",
      findGridColumns: [
        { name: "label", caption: "Campo", width: "*", minWidth: 200 },
        { name: "entityType", caption: "Aparece em", width: 150, calculateCellValue: ({ entityType }) => this.entityName(entityType) },
        { name: "type", caption: "Tipo", width: 190, calculateCellValue: ({ type }) => customFieldTypes.find(({ value }) => value === type)?.label },
        { name: "required", caption: "Obrigatório", type: "boolean", width: 110 },
        { name: "active", caption: "Ativo", type: "boolean", width: 90 },
        { name: "position", caption: "Ordem", type: "number", width: 80 },
      ],
      findFilters: [{ name: "main", label: "Buscar campo", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): CustomFieldJson {
    return { entityType: "person", label: "", type: "STRING", options: [], defaultValue: "", required: false, active: true };
  }

  entityName(type?: string): string {
    return this.entities.find((entity) => entity.type === type)?.label ?? type ?? "";
  }

  /** The kinds of record that take such fields. */
  async loadEntities(): Promise<void> {
    this.entities = (await this.call(calls.listEntityTypes, {})).entities ?? [];
  }

  /** The fields that the form of a kind of record shows, in their order. */
  async fieldsOf(entityType: string): Promise<CustomFieldJson[]> {
    return (await this.call(calls.listCustomField, { entityType, onlyActive: true })).customFieldList ?? [];
  }
}
