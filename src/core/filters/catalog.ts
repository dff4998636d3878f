/** The filter catalog of a module, loaded from the server and completed for the editors. */
import type { FilterDataJson } from "#schema/filter/filter_pb.js";
import { TagService } from "@/core/tags/TagService";
import type { FilterCatalogField } from "./conditions";
import { filterService } from "./FilterService";

type FilterCatalog = Omit<FilterDataJson, "conditions"> & { conditions: FilterCatalogField[] };

interface ModuleFilterRecords {
  catalog?: FilterCatalog;
  presets: FilterDataJson[];
  userFilters: FilterDataJson[];
}

const SCREEN_PREFIX = "/ui/";
const TAG_PREFIX = "/tags/";

/** Copy the answer: callers share it, and complete their fields separately. */
const asCatalog = (record: FilterDataJson): FilterCatalog => ({
  ...record,
  conditions: (record.conditions ?? []).flatMap(({ fieldName, ...field }) =>
    fieldName ? [{ ...field, fieldName, values: [...(field.values ?? [])] }] : [],
  ),
});

/** A completed copy of a catalog field. */
export function normalizeFilterField(field: FilterCatalogField): FilterCatalogField {
  const { fieldType = "STRING", operator = "EQUALS", lookupUrl } = field;
  const complete = { ...field, fieldType, operator };
  if (fieldType !== "LOOKUP" || !lookupUrl || field.lookupComponent) return complete;
  const screen = lookupUrl.split("/").pop()!;
  return {
    ...complete,
    lookupComponent: lookupUrl.startsWith(SCREEN_PREFIX) ? screen.charAt(0).toUpperCase() + screen.slice(1) : lookupUrl,
    lookupFieldName: field.lookupFieldName || "name",
  };
}

async function activeTags(field: FilterCatalogField) {
  try {
    return (await new TagService().listActiveByType(field.lookupUrl!.slice(TAG_PREFIX.length))) ?? [];
  } catch (error) {
    console.error(`Erro ao buscar as tags do campo ${field.fieldName}:`, error);
    return [];
  }
}

async function fillFieldValues(field: FilterCatalogField): Promise<void> {
  const tags = await activeTags(field);
  if (!field.values?.length) {
    field.values = tags.map(({ name }) => ({ value: name, label: name }));
    // There are no tags to choose from: use a text field.
    if (tags.length === 0) Object.assign(field, { fieldType: "STRING", operator: "CONTAINS" });
    return;
  }
  const known = new Set(field.values.map(({ value = "" }) => value.toLowerCase()));
  for (const tag of tags) {
    const name = tag.name?.trim();
    if (!name || tag.default || known.has(name.toLowerCase())) continue;
    known.add(name.toLowerCase());
    field.values.push({ value: name, label: name });
  }
}

/** Fields whose options are the company's own tags. */
export const isTagField = ({ lookupUrl }: FilterCatalogField): boolean => lookupUrl?.startsWith(TAG_PREFIX) === true;

/** Adds the company's tags as options to the tag fields, in place. False if there are no such fields. */
export async function fillTagFieldValues(catalog: FilterCatalog): Promise<boolean> {
  const fields = catalog.conditions.filter(isTagField);
  await Promise.all(fields.map(fillFieldValues));
  return fields.length > 0;
}

/** A module's catalog, presets and saved filters; nothing if they could not be loaded. Tags need a second request, and are loaded only if wanted. */
export async function loadModuleFilters(
  module: string,
  { withTags = true } = {},
): Promise<ModuleFilterRecords | undefined> {
  try {
    const records = (await filterService.getByModule(module)) ?? [];
    const system = records.filter((record) => record.padraoSistema);
    const first = system.find((record) => !record.preset) ?? system[0] ?? records[0];
    const catalog = first && asCatalog(first);
    if (catalog && withTags) await fillTagFieldValues(catalog);
    return {
      catalog,
      presets: system.filter((record) => record.preset),
      userFilters: records.filter((record) => !record.padraoSistema),
    };
  } catch (error) {
    console.error("Erro ao buscar filtros por módulo:", error);
    return undefined;
  }
}

/** The fields that a module's records can be selected by, for screens without a list. */
export async function loadFilterFields(module: string): Promise<{ conditions: FilterCatalogField[] } | undefined> {
  const catalog = (await loadModuleFilters(module))?.catalog;
  return catalog && { conditions: catalog.conditions.map(normalizeFilterField) };
}
