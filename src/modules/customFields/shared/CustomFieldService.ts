import { CustomFieldService as calls } from "#schema/customfields/customfields_calls.js";
import type { CustomFieldEntityJson, CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";
import { customFieldTypes } from "@/core/format/ownFields";

/** How often fields were changed on this page: forms that were open before then read them anew. */
export const customFieldChanges = { count: 0 };

/** The fields that a company adds to its records. */
export class CustomFieldService extends BaseCrudService<CustomFieldJson> {
  entities: CustomFieldEntityJson[] = [];
  private reading?: Promise<void>;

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
        {
          name: "entityType",
          caption: "Aparece em",
          width: 290,
          calculateCellValue: ({ entityType }) => this.entityName(entityType),
        },
        {
          name: "type",
          caption: "Tipo",
          width: 190,
          calculateCellValue: ({ type }) => customFieldTypes.find(({ value }) => value === type)?.label,
        },
        { name: "required", caption: "Obrigatório", type: "boolean", width: 110 },
        { name: "active", caption: "Ativo", type: "boolean", width: 90 },
        { name: "position", caption: "Ordem", type: "number", width: 80 },
      ],
      findFilters: [{ name: "main", label: "Buscar campo", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): CustomFieldJson {
    return {
      entityType: "person",
      label: "",
      type: "STRING",
      options: [],
      defaultValue: "",
      required: false,
      active: true,
    };
  }

  entityName(type?: string): string {
    return this.entities.find((entity) => entity.type === type)?.label ?? type ?? "";
  }

  /** Rows name their kind of record, so the kinds come first. */
  override async crudList(params?: ListParams): Promise<CustomFieldJson[]> {
    const [rows] = await Promise.all([super.crudList(params), this.loadEntities()]);
    return rows;
  }

  /** The kinds of record that take such fields. Without them the list shows their keys. */
  loadEntities(): Promise<void> {
    return (this.reading ??= this.call(calls.listEntityTypes, {}).then(
      ({ entities = [] }) => void (this.entities = entities),
      (error) => {
        this.reading = undefined;
        console.error("Cadastros com campos personalizados não carregados:", error);
      },
    ));
  }

  /** The fields that the form of a kind of record shows, in their order. */
  async fieldsOf(entityType: string): Promise<CustomFieldJson[]> {
    return (await this.call(calls.listCustomField, { entityType, onlyActive: true })).customFieldList ?? [];
  }
}
