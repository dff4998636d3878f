import { CatalogService } from "@/core/services/CatalogService";

/** A table that comes with the system beneath the company's own rows. Ids are searched as they are, or as codes. */
export class StandardService<RecordType extends object> extends CatalogService<RecordType> {
  override crudListByIds(ids: string[]): Promise<RecordType[]> {
    return this.crudList({ ids });
  }
}
