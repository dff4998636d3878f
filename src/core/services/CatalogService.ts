/*
 * Wraps the create, update and delete of the shared base class so that a failure can be logged
 * with the register's own text and still reaches the caller. List requests and answers also pass
 * through here, to place ids twice and to insist on a record.
 */
import { BaseCrudService, type CrudServiceOptions } from "./BaseCrudService";
import type { AnyRecord, DeleteResult, ListParams, UpdateParams } from "./BaseService";
import { errorRecord } from "./errors";

/** Prefixes of error messages in the console, by operation. */
interface FailureTexts {
  create?: string;
  update?: string;
  delete?: string;
}

/**
 * Base of the small registers around products: categories, makers, variations, stock locations. They save records as a whole, and read ids both
 * in the filter and beside it.
 */
export class CatalogService<RecordType extends object> extends BaseCrudService<RecordType> {
  override updatesWholeRecord = true;
  private readonly failureTexts: FailureTexts;

  constructor({ failureTexts = {}, ...options }: CrudServiceOptions & { failureTexts?: FailureTexts }) {
    super(options);
    this.failureTexts = failureTexts;
    this.setRecord();
  }

  override buildListRequest(params: ListParams): AnyRecord {
    const { ids } = params;
    const request = super.buildListRequest(params);
    // An empty `ids` array is truthy too, so it is sent as well; only a missing one leaves the
    // request as it was.
    return ids ? { ...request, filter: { ...(request.filter as object), ids }, ids } : request;
  }

  override getRecordFromResponse(answer: AnyRecord): AnyRecord {
    const record = super.getRecordFromResponse(answer);
    if (!record) throw errorRecord("Resposta inválida do servidor");
    return record;
  }

  private async told<T>(operation: keyof FailureTexts, work: Promise<T>): Promise<T> {
    try {
      // Without `await`, a rejection would bypass the catch and go unlogged.
      return await work;
    } catch (failure) {
      const text = this.failureTexts[operation];
      if (text) console.error(text, failure);
      throw failure;
    }
  }

  override crudCreate(record?: RecordType) {
    return this.told("create", super.crudCreate(record));
  }

  override crudUpdate(params?: UpdateParams) {
    return this.told("update", super.crudUpdate(params));
  }

  override async crudDelete(id?: string): Promise<DeleteResult> {
    // Decided before the wait, as the record on screen may change meanwhile. With record "7" open,
    // deleting "7" or giving no id resets it; deleting "8" leaves it alone.
    const isCurrent = !id || id === (this.record as AnyRecord).id;
    await this.told("delete", super.crudDelete(id));
    if (isCurrent) this.setRecord();
    return {};
  }
}
