import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { FindView } from "@/core/crud/service";
import type { FieldTable } from "@/core/fields/fields";
import { buildFilterConditions, type FilterValues } from "@/core/filters/conditions";
import { legacyFiltersToCatalog } from "@/core/filters/legacyFilters";
import {
  type AnyRecord,
  BaseService,
  type DeleteResult,
  type FindFilter,
  type GridColumn,
  type ListParams,
  type RegisterCalls,
  type ServiceOptions,
  type UpdateParams,
} from "./BaseService";
import { registerOperations } from "./register";

export interface CrudServiceOptions extends ServiceOptions {
  calls?: RegisterCalls;
  /** Path of the register without "/api", such as "/crm/activities"; not needed beside `calls`. */
  collectionPath?: string;
  entityKey?: string;
  filterModule?: string;
  fields?: FieldTable;
  findGridColumns?: GridColumn[];
  findFilters?: FindFilter[];
  findViewModes?: (string | FindView)[];
}

/** The find filters' values under the keys of the filter model: a bound such as "createdAtGte" ends in "_gte" there. */
function filterValues(filters: FindFilter[], params: ListParams): FilterValues {
  return Object.fromEntries(
    filters.flatMap(({ name, type, campoFiltro }) => {
      const key = campoFiltro || name.replace(/_?(Gte|Lte)$/i, (_, bound: string) => `_${bound.toLowerCase()}`);
      const entry = [[key, params[name]]];
      return type === "lookup" ? [...entry, [`${key}__lookupId`, params[`${name}Id`]]] : entry;
    }),
  );
}

/** Service of a register that is described by options alone. Subclasses convert its records by overriding the hooks. */
export class BaseCrudService<RecordType extends object = AnyRecord> extends BaseService<RecordType> {
  declare findViewModes?: (string | FindView)[];

  constructor(options: CrudServiceOptions = {}) {
    super(options);
    const { calls, collectionPath, entityKey, filterModule, fields, findGridColumns, findFilters, findViewModes } =
      options;
    Object.assign(this, {
      calls,
      collectionPath,
      entityKey,
      filterModule,
      fields,
      findGridColumns,
      findFilters,
      findViewModes,
    });
  }

  override crudList(params?: ListParams): Promise<RecordType[]> {
    return registerOperations.crudList.call(this, params);
  }

  override crudGet(id: string): Promise<RecordType | undefined> {
    return registerOperations.crudGet.call(this, id);
  }

  override crudCreate(record?: RecordType): Promise<{ record: RecordType }> {
    return registerOperations.crudCreate.call(this, record);
  }

  override crudUpdate(params?: UpdateParams): Promise<{ record: RecordType }> {
    return registerOperations.crudUpdate.call(this, params);
  }

  override crudDelete(id?: string): Promise<DeleteResult> {
    return registerOperations.crudDelete.call(this, id);
  }

  /** The values of the find filters travel as conditions too, unless the list already asks something of their field. */
  override buildListRequest(params: ListParams): AnyRecord {
    const filters = this.findFilters ?? [];
    const given = (params.conditions ?? []) as FilterConditionJson[];
    const named = buildFilterConditions(filterValues(filters, params), legacyFiltersToCatalog(filters)).conditions;
    const further = named.filter(({ fieldName }) => !given.some((condition) => condition.fieldName === fieldName));
    // `status` of the filter is a list that only connections use; other registers filter by conditions.
    const own = typeof params.status === "string" ? { ...params, status: undefined } : params;
    return super.buildListRequest({ ...own, conditions: [...given, ...further] });
  }
}
