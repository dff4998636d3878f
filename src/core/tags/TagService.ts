import { TagService as calls } from "#schema/tag/tag_calls.js";
import type { TagJson } from "#schema/tag/tag_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { DEFAULT_TAG_COLOR } from "./entries";
import { tagFields } from "./fields";

/** Counts changes of tags on this page, after which open forms reload them. */
export const tagChanges = { count: 0 };

export class TagService extends BaseCrudService<TagJson> {
  constructor() {
    super({
      calls,
      entityKey: "tag",
      filterModule: "tag",
      fields: tagFields,
      findGridColumns: gridColumns(tagFields, {
        name: { caption: "Tag", width: "*", cellTemplate: "custom-column-tag" },
        type: { width: 200 },
        inactive: { width: 100 },
      }),
      findFilters: [{ name: "main", label: "Buscar tag", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): TagJson {
    return { name: "", color: DEFAULT_TAG_COLOR, type: "PERSON", inactive: false };
  }

  /** Records and filters look tags up in upper case, so they are stored that way. */
  override prepareRecord(tag: TagJson): TagJson {
    return { ...tag, name: tag.name?.trim().toUpperCase() };
  }

  /** The active tags; none for users without the permission, whose forms show only the record's own. */
  async listActiveByType(type: string): Promise<TagJson[]> {
    if (!this.appStore?.hasPermission("cadastros.tag.consulta")) return [];
    const active = { fieldName: "inactive", fieldType: "BOOLEAN", operator: "EQUALS", value: "false" } as const;
    return (await this.call(calls.list, { type, filter: { conditions: [active] } })).tagList ?? [];
  }
}
