import { BaseService, type AnyRecord, type FindFilter, type GridColumn, type ServiceOptions } from "./BaseService";

export interface CrudServiceOptions extends ServiceOptions {
  filterModule?: string;
  entityKey?: string;
  /** Path of the register without "/api", such as "/crm/activities". */
  collectionPath?: string;
  findGridColumns?: GridColumn[];
  findFilters?: FindFilter[];
  findViewModes?: unknown[];
}

/** A register that is described by options alone. */
export class BaseCrudService<RecordType extends object = AnyRecord> extends BaseService<RecordType> {
  declare findViewModes?: unknown[];

  constructor(options: CrudServiceOptions = {}) {
    super(options);
    const { filterModule, entityKey, collectionPath, findGridColumns, findFilters, findViewModes } = options;
    Object.assign(this, { filterModule, entityKey, collectionPath, findGridColumns, findFilters, findViewModes });
  }
}
