import { type AnyRecord, type AnyService, BaseService, type DeleteResult } from "@/core/services/BaseService";
import type { ErrorRecord } from "@/core/services/errors";
import { changedMembers, readPath } from "@/core/services/records";

interface ItemListOptions {
  /** The order or quotation that holds the items. */
  parent: AnyService;
  parentField: string;
}

type Owner = AnyRecord | undefined;

/** Items that the server keeps one by one. Each call answers with their order or quotation as it then stands. */
export abstract class ItemListService<Row extends AnyRecord> extends BaseService<Row> {
  constructor({ parent, parentField }: ItemListOptions) {
    super({ parent, parentField });
    this.setRecord();
  }

  protected abstract add(ownerId: string, item: Row): Promise<Owner>;
  protected abstract change(ownerId: string, item: Row): Promise<Owner>;
  protected abstract drop(ownerId: string, itemId: string): Promise<Owner>;

  private get ownerId(): string {
    return (this.parent!.record as AnyRecord).id as string;
  }

  /** What was typed into the owner meanwhile stays; the item is its answered form. */
  private take(owner: Owner, item: Row, isNew: boolean): { record: Row } {
    if (owner) this.parent!.mergeRecord(owner, this.parentField);
    const rows = (readPath(owner ?? {}, this.parentField!) ?? []) as Row[];
    this.record = rows.find(({ id }) => id === item.id) ?? (isNew ? rows.at(-1) : undefined) ?? item;
    return { record: this.record };
  }

  /** The item's own id serves as idempotency key: a retry does not store it twice. */
  override crudCreate = async (): Promise<{ record: Row }> => {
    const item = this.record;
    if (!this.ownerId) await this.parent!.save();
    return this.take(await this.add(this.ownerId, item), item, true);
  };

  /** Sends the changed members alone: what a colleague has changed in the same item stays. */
  override crudUpdate = async (): Promise<{ record: Row }> => {
    const item = this.record;
    const names = new Set(["id", ...changedMembers(item, this.receivedRecord), ...this.unanswered]);
    const changes = Object.fromEntries([...names].map((name) => [name, item[name]])) as Row;
    const owner = await this.change(this.ownerId, changes).catch((failure: ErrorRecord) => {
      if (failure.code === "NO_RESPONSE") this.unanswered = [...names];
      throw failure;
    });
    return this.take(owner, item, false);
  };

  override crudDelete = async (itemId = this.record.id as string): Promise<DeleteResult> => {
    const owner = await this.drop(this.ownerId, itemId);
    if (owner) this.parent!.mergeRecord(owner, this.parentField);
    this.record = this.getModel!();
    return { record: owner };
  };
}
