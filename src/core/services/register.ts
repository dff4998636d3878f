import type { Call } from "#schema/call.js";
import type { FieldTable } from "@/core/fields/fields";
import { memberOf } from "@/core/format/text";
import type { AnyService } from "./BaseService";
import { joinChanges } from "./bothChanged";
import type { ErrorRecord } from "./errors";
import { type AnyRecord, changedMembers, cloneDeep, idOf } from "./records";

type AnyCall = Call<AnyRecord, AnyRecord>;

/** The calls of a register as the schema names them, such as `TagService`. */
export interface RegisterCalls {
  readonly list?: Call<object, object>;
  readonly get?: Call<object, object>;
  readonly create?: Call<object, object>;
  readonly update?: Call<object, object>;
  readonly delete?: Call<object, object>;
}

/** Parameters of a list call, with the find filters by name. */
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
  /** Fields that the update changes, as the schema names them; missing: those that differ from the loaded record. */
  updateMaskPaths?: string[];
  /** The user saves without a change: others' changes since must stay. */
  isUnchanged?: boolean;
  /** The user may go on typing during the save; what he changes until the answer comes is kept. */
  isTypedOn?: boolean;
}

export interface DeleteAnswer {
  success?: boolean;
  avisos?: string[];
  [member: string]: unknown;
}

export type DeleteResult = boolean | DeleteAnswer;

/** The call for an operation: that of the schema, else the usual path of the register. Nothing: not offered. */
export function registerCall(service: AnyService, operation: keyof RegisterCalls): AnyCall | undefined {
  if (service.calls) return service.calls[operation] as AnyCall | undefined;
  const root = service.resourceUrl || service.collectionPath;
  if (!root) return undefined;
  const calls: Record<keyof RegisterCalls, AnyCall> = {
    list: { verb: "POST", path: `${root}/list` },
    get: { verb: "GET", path: `${root}/{id}` },
    create: { verb: "POST", path: root },
    update: { verb: "PUT", path: `${root}/{id}` },
    delete: { verb: "DELETE", path: `${root}/{id}` },
  };
  return calls[operation];
}

/**
 * The changed fields, so that one user's save does not undo another's. Nothing means the whole record: if the server accepts nothing else, or if
 * a program put the changed record there.
 */
function changedFields(service: AnyService, prepared: AnyRecord, isUnchanged?: boolean): string[] {
  const { fields } = registerCall(service, "update")!;
  if (!fields || service.updatesWholeRecord || idOf(service.receivedRecord) !== idOf(service.record)) return [];
  const before = cloneDeep(service.receivedRecord);
  service.sanitizeIntFields(before);
  const stored = service.prepareRecord(before);
  const changed = new Set(changedMembers(prepared, stored));
  const named = fields.split(" ").filter((field) => changed.has(memberOf(field)));
  const changes = named.flatMap((field) => service.changedParts?.(memberOf(field), prepared, stored) ?? [field]);
  const paths = [...new Set([...changes, ...service.unanswered])];
  return paths.length === 0 && (isUnchanged || named.length > 0) ? ["id"] : paths;
}

/** Replaces names of the schema's fields in an error by their captions. */
function withCaptions(failure: ErrorRecord, fields: FieldTable = {}): ErrorRecord {
  const told = (text: string) => text.replace(/(?<=O campo ")[\w.]+(?=")/g, (name) => fields[name]?.caption ?? name);
  failure.message = told(failure.message);
  failure.messageList = failure.messageList?.map((entry) => (typeof entry === "string" ? told(entry) : entry));
  return failure;
}

/** A colleague has saved first: merges his changes with the typed ones, for the next save. */
async function takeNews(service: AnyService): Promise<void> {
  const { record, receivedRecord } = service;
  const [newer] = await service.getRecordsByIds([idOf(record)!]);
  if (!newer || service.record !== record) return;
  service.mergeRecord(newer);
  const names = changedMembers(record, receivedRecord).filter((name) => name !== "fields");
  for (const name of names)
    service.record[name] = joinChanges(receivedRecord[name], record[name], service.receivedRecord[name]);
  service.selectChildrenData();
}

async function write(
  service: AnyService,
  operation: "create" | "update",
  record: AnyRecord,
  params: UpdateParams = {},
) {
  service.sanitizeIntFields(record);
  const prepared = service.prepareRecord(record);
  const paths =
    operation === "update" ? (params.updateMaskPaths ?? changedFields(service, prepared, params.isUnchanged)) : [];
  const members = {
    ...(operation === "update" && { id: idOf(record) }),
    ...(paths.length > 0 && { updateMask: { paths } }),
  };
  const body = { ...members, ...(service.entityKey ? { [service.entityKey]: prepared } : prepared) };
  const answer = await service.call(registerCall(service, operation)!, body).catch(async (failure: ErrorRecord) => {
    if (failure.code === "NO_RESPONSE") service.unanswered = paths;
    if (failure.code === "CHANGED_MEANWHILE") await takeNews(service).catch(() => undefined);
    throw withCaptions(failure, service.fields);
  });
  const received = service.getRecordFromResponse(answer);
  if (received) service.setRecord(service.mapRecord(received));
  return { record: service.record };
}

/** The usual operations of a register. */
export const registerOperations = {
  async crudList(this: AnyService, params: ListParams = {}) {
    const answer = await this.call(registerCall(this, "list")!, this.buildListRequest(params));
    const rows = this.entityKey ? answer[`${this.entityKey}List`] : Object.values(answer).find(Array.isArray);
    return this.mapList(rows ?? []);
  },

  async crudGet(this: AnyService, id: string) {
    const received = this.getRecordFromResponse(await this.call(registerCall(this, "get")!, { id }));
    return received && this.mapRecord(received);
  },

  crudCreate(this: AnyService, record: AnyRecord = this.record) {
    return write(this, "create", record);
  },

  crudUpdate(this: AnyService, params?: UpdateParams) {
    return write(this, "update", this.record, params);
  },

  async crudDelete(this: AnyService, id = idOf(this.record)): Promise<DeleteResult> {
    const answer: DeleteAnswer = await this.call(registerCall(this, "delete")!, { id });
    return answer.avisos ? answer : (answer.success ?? true);
  },
};
