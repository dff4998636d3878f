/*
 * Reads and writes short lists of names that share one entity and are told apart by their type.
 * The default type goes into new records and narrows the listing. It can change while the service
 * is in use, and a record not yet saved then takes the new type.
 */
import { CrudService as calls } from "#schema/crud/crud_calls.js";
import type { CrudJson, ListCrudRequestJson } from "#schema/crud/crud_pb.js";
import { BaseService, type FindFilter, type ListParams } from "@/core/services/BaseService";

/** The entries of one list of names. Without a type it serves the entries of all lists. */
export class CrudService extends BaseService<CrudJson> {
  override calls = calls;
  override entityKey = "crud";
  override updatesWholeRecord = true;
  override findGridColumns = [{ caption: "Nome", name: "name" }];
  override findFilters: FindFilter[] = [{ label: "Consulta por nome", name: "main", width: "400px", type: "textbox" }];
  defaultType: string;

  constructor(defaultType = "") {
    super();
    this.defaultType = defaultType;
    // getModel reads defaultType, which can only be assigned after super(), so the record is set
    // last.
    this.setRecord();
  }

  override getModel(): CrudJson {
    return { name: "", type: this.defaultType };
  }

  setDefaultType(type = ""): void {
    this.defaultType = type;
    // A saved entry keeps its type, and clearing the default leaves the type of an unsaved one as
    // it was.
    if (!this.record.id && type) this.record.type = type;
  }

  /**
   * The default type applies only where type is undefined: an empty string asks for the entries of
   * all types.
   */
  override async crudList({ main = "", limit, page, orderBy, type = this.defaultType, ids }: ListParams = {}): Promise<
    CrudJson[]
  > {
    const ofType = { fieldName: "type", operator: "EQUALS", value: String(type) } as const;
    // The page counts only together with a limit, so a limit of 0 drops both.
    const filter = { main, conditions: type ? [ofType] : [], orderBy, ...(limit && { limit, page }) };
    return this.listBy({ filter, ...(ids && { ids }) });
  }

  /** The entries of these identifiers, whatever list they belong to. */
  override crudListByIds(ids: string[]): Promise<CrudJson[]> {
    return this.listBy({ ids });
  }

  override async crudDelete(id = this.record.id): Promise<{ id?: string }> {
    return this.call(calls.delete, { id });
  }

  private async listBy(request: ListCrudRequestJson): Promise<CrudJson[]> {
    return (await this.call(calls.list, request)).crudList ?? [];
  }
}
