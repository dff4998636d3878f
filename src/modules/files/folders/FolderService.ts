/*
 * Lists, creates, changes and deletes folders, optionally bound to one area. Rows from the server
 * pass through `listed`, which adds the label of their area for the grid, and `sent` takes it off
 * again before a record goes back. Creating and updating make the server's answer the current
 * record through `taken`.
 */
import { FolderService as calls } from "#schema/folder/folder_calls.js";
import type { FolderJson } from "#schema/folder/folder_pb.js";
import { escapeHtml } from "@/core/format/html";
import { BaseService, type DeleteResult, type ListParams } from "@/core/services/BaseService";

export const FolderArea = { marketingCampaign: "marketing.campaign" } as const;

const folderAreaLabels: Record<string, string> = {
  "marketing.campaign": "Campanhas",
  "marketing.creative": "Criativos",
  "marketing.segment": "Segmentos",
};

export const folderAreas = Object.entries(folderAreaLabels).map(([value, text]) => ({ value, text }));

interface ListedFolder extends FolderJson {
  /** What the folder groups. */
  areaLabel?: string;
}

/**
 * An unknown area shows its raw key and a missing one a dash: "x" stays "x", undefined gives "-".
 */
const listed = (folder: FolderJson): ListedFolder => ({
  ...folder,
  areaLabel: folderAreaLabels[folder.area ?? ""] || folder.area || "-",
});

const inUse = { fieldName: "active", fieldType: "BOOLEAN", operator: "EQUALS", value: "true" } as const;

/** The name beside the folder's colour. */
function nameCell({ name = "", color = "", active }: ListedFolder): string {
  // The colour goes into a style attribute without escaping, so only # with six hex digits passes;
  // "#fff" or an empty string takes the faint colour.
  const shade = /^#[\da-f]{6}$/i.test(color) ? color : "var(--text-faint)";
  const state = active ? "" : ' <small style="color:var(--text-muted)">(inativa)</small>';
  return `<i class="ri-folder-2-fill" style="margin-right:6px;color:${shade}"></i>${escapeHtml(name)}${state}`;
}

/** The folders of one area, such as the campaigns; without an area, of all. */
export class FolderService extends BaseService<ListedFolder> {
  readonly area: string;
  /** For a record that is being filed: folders that are no longer used are not offered. */
  private readonly isChoice: boolean;

  constructor(area = "", isChoice = false) {
    super();
    this.area = area;
    this.isChoice = isChoice;
    this.filterModule = "folder";
    this.findGridColumns = [
      { name: "name", caption: "Pasta", width: 320, cellTemplate: (_cell, { data }) => nameCell(data) },
      { name: "areaLabel", sortBy: "area", caption: "Usada em", width: 200 },
    ];
    this.findFilters = [];
    this.setRecord();
  }

  override getModel(): ListedFolder {
    return {
      id: null as unknown as string,
      area: this.area || "",
      name: "",
      color: "",
      active: true,
      fields: null as unknown as undefined,
    };
  }

  override async crudList({ ids, ...filter }: ListParams = {}): Promise<ListedFolder[]> {
    // Ids win over everything else: no filter, area or active condition is sent with them.
    if (ids) return this.crudListByIds(ids);
    // The default replaces only undefined. An `area` of "" from the caller is kept, and the spread
    // below then sends no area at all.
    const { area = this.area, ...asked } = filter as ListParams & { area?: string };
    // Adds the active condition to those of the caller instead of replacing them, and leaves the
    // caller's array unchanged.
    const rest = this.isChoice ? { ...asked, conditions: [...(asked.conditions ?? []), inUse] } : asked;
    const { folderList = [] } = await this.call(calls.list, { filter: rest, ...(area && { area }) });
    return folderList.map(listed);
  }

  override async crudListByIds(ids: string[]): Promise<ListedFolder[]> {
    return ((await this.call(calls.list, { ids })).folderList ?? []).map(listed);
  }

  override async crudCreate(): Promise<{ record: ListedFolder }> {
    return this.taken(
      await this.call(calls.create, { folder: { ...this.sent(), area: this.record.area || this.area } }),
    );
  }

  /**
   * Unlike creation, this sends the record's area as it stands, without falling back to the
   * service's own.
   */
  override async crudUpdate(): Promise<{ record: ListedFolder }> {
    return this.taken(await this.call(calls.update, { id: this.record.id, folder: this.sent() }));
  }

  /**
   * The record is emptied only once the call has succeeded; a failure leaves it in place.
   */
  override async crudDelete(id = this.record.id): Promise<DeleteResult> {
    await this.call(calls.delete, { id });
    this.record = {};
    return {};
  }

  private sent(): FolderJson {
    const { areaLabel: _label, ...folder } = this.record;
    return folder;
  }

  /**
   * An answer without a folder is treated as an empty one, so its label becomes "-".
   */
  private taken({ folder = {} }: { folder?: FolderJson }): { record: ListedFolder } {
    this.setRecord(listed(folder));
    return { record: this.record };
  }
}
