import type { Call } from "#schema/call.js";
import type { BaseService } from "./BaseService";
import { type AnyRecord, idOf } from "./records";

type AnyCall = Call<AnyRecord, AnyRecord>;

/** The calls of a register as the schema names them, such as `TagService`. */
export interface RegisterCalls {
  readonly list?: Call<object, object>;
  readonly get?: Call<object, object>;
  readonly create?: Call<object, object>;
  readonly update?: Call<object, object>;
  readonly delete?: Call<object, object>;
}

/** What the list screen hands to a list call: find filters by name beside these. */
export interface ListParams {
  main?: string;
  conditions?: object[];
  orConditions?: object[];
  orderBy?: object[];
  limit?: number;
  page?: number;
  ids?: string[];
  [name: string]: unknown;
}

export interface UpdateParams {
  /** Fields that the update changes, in snake case; missing: the whole record. */
  updateMaskPaths?: string[];
}

export interface DeleteAnswer {
  avisos?: string[];
  [member: string]: unknown;
}

export type DeleteResult = boolean | DeleteAnswer;

type Service<RecordType extends object> = BaseService<RecordType>;

/** The call of one operation: the schema's own, else the usual path below the register's. Nothing: not offered. */
export function registerCall<RecordType extends object>(service: Service<RecordType>, operation: keyof RegisterCalls): AnyCall | undefined {
  if (service.calls) return service.calls[operation] as AnyCall | undefined;
  const root = service.resourceUrl || service.collectionPath;
  if (!root) return undefined;
  return {
    list: { verb: "POST", path: `${root}/list` },
    get: { verb: "GET", path: `${root}/{id}` },
    create: { verb: "POST", path: root },
    update: { verb: "PUT", path: `${root}/{id}` },
    delete: { verb: "DELETE", path: `${root}/{id}` },
  }[operation] as AnyCall;
}

function answered<RecordType extends object>(service: Service<RecordType>, answer: AnyRecord): { record: RecordType } {
  const received = service.getRecordFromResponse(answer);
  const record = received ? service.mapRecord(received) : service.record;
  service.setRecord(record);
  return { record: service.record };
}

function toSend<RecordType extends object>(service: Service<RecordType>, record: RecordType): AnyRecord {
  service.sanitizeIntFields(record);
  const prepared = service.prepareRecord(record);
  return service.entityKey ? { [service.entityKey]: prepared } : prepared;
}

/** The operations of a register that needs no code of its own. */
export const registerOperations = {
  async crudList<RecordType extends object>(this: Service<RecordType>, params: ListParams = {}): Promise<RecordType[]> {
    const answer = await this.call(registerCall(this, "list")!, this.buildListRequest(params));
    const rows = this.entityKey ? answer[`${this.entityKey}List`] : Object.values(answer).find(Array.isArray);
    return this.mapList(rows ?? []);
  },

  async crudGet<RecordType extends object>(this: Service<RecordType>, id: string): Promise<RecordType | undefined> {
    const received = this.getRecordFromResponse(await this.call(registerCall(this, "get")!, { id }));
    return received && this.mapRecord(received);
  },

  async crudCreate<RecordType extends object>(this: Service<RecordType>, record = this.record): Promise<{ record: RecordType }> {
    return answered(this, await this.call(registerCall(this, "create")!, toSend(this, record)));
  },

  async crudUpdate<RecordType extends object>(this: Service<RecordType>, { updateMaskPaths }: UpdateParams = {}): Promise<{ record: RecordType }> {
    const mask = updateMaskPaths?.length ? { updateMask: { paths: updateMaskPaths } } : {};
    const body = { id: idOf(this.record), ...toSend(this, this.record), ...mask };
    return answered(this, await this.call(registerCall(this, "update")!, body));
  },

  async crudDelete<RecordType extends object>(this: Service<RecordType>, id = idOf(this.record)): Promise<DeleteResult> {
    const answer: DeleteAnswer = await this.call(registerCall(this, "delete")!, { id });
    return answer.avisos ? answer : ((answer.success as boolean | undefined) ?? true);
  },
};
