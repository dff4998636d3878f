/** Generic list, get, create, update and delete for every register, derived from the shape of their requests and answers. */
import type { DescField, DescMessage, DescMethod, JsonValue } from "@bufbuild/protobuf";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { FieldMaskJson, RecordFieldsJson } from "#schema/metadata/metadata_pb.js";
import { besideWriters, wholeBesideColleagues, withOthersParts } from "./colleagues.ts";
import { Context } from "./context.ts";
import { invalid, unavailable } from "./errors.ts";
import { fieldNamed } from "./filter.ts";
import type { JsonObject } from "./protoJson.ts";
import { companiesLosing, warningsAfterDelete } from "./access/orgGroups.ts";
import { keepReadOnly } from "./records.ts";
import { demandLiving, demandUnused } from "./uses.ts";
import { actionOf, recordField, registers, routeOf, type Access, type Action, type Register } from "./schema.ts";

type Operation = (request: JsonObject, context: Context) => JsonObject;

/** Names of the actions in permission keys. */
const permissionActions: Record<Action, string> = {
  list: "consulta",
  get: "consulta",
  create: "cria",
  update: "altera",
  delete: "exclui",
};

/** Who may call a method. */
export function accessOf(method: DescMethod): Access {
  const register = registers.get(method.parent);
  const action = register && actionOf(method, register.record);
  const { public: isPublic, permission, makerOnly, aside, portal, partner, largestBody, open } = routeOf(method);
  const isRead = action === "list" || action === "get";
  return {
    public: isPublic,
    aside,
    portal,
    partner,
    largestBody,
    // Records shared by all companies are written by the maker only.
    makerOnly: makerOnly || (register?.shared === true && !isRead),
    permission:
      permission ||
      (action && register.permission && !(isRead && (register.open || open))
        ? `${register.permission}.${permissionActions[action]}`
        : ""),
  };
}

/** What anybody may save is read by all colleagues, and they would wait for it: so many letters one user's records of a kind have. */
const MOST_OWN = 300_000;

function demandRoom(context: Context, record: DescMessage, next: JsonObject, stored?: JsonObject): void {
  const userId = (stored?.fields as RecordFieldsJson | undefined)?.userId ?? context.caller.user?.id;
  if (!userId || JSON.stringify(next).length <= JSON.stringify(stored ?? {}).length) return;
  const own = context.records(record).list({ conditions: [{ fieldName: "fields.userId", value: userId }] });
  const others = own.filter((one) => (one as JsonObject).id !== stored?.id);
  if (JSON.stringify([...others, next]).length > MOST_OWN)
    throw invalid("Você já salvou muito aqui. Exclua antes o que não usa mais.");
}

export function genericOperation(action: Action, method: DescMethod, { record }: Register): Operation {
  const { input, output } = method;
  const sent = recordField(input, record)?.jsonName ?? "";
  const answered = recordField(output, record)?.jsonName ?? "";
  const isAnybodys = !accessOf(method).permission && record.fields.some(({ jsonName }) => jsonName === "fields");
  /** The answer to a delete; some name the deleted record. */
  const answer = (id: string, data?: unknown) =>
    ({
      ...(answered ? { [answered]: data } : {}),
      ...(output.fields.some((field) => field.name === "id") ? { id } : {}),
    }) as JsonObject;

  /** The record in a request; without this check an empty one would replace the stored record. */
  const recordIn = (request: JsonObject) => {
    if (!request[sent]) throw invalid(`A chamada não traz o registro em "${sent}".`, sent);
    return request[sent] as JsonObject;
  };

  const operations: Record<Action, Operation> = {
    list: (request, context) => ({
      [answered]: context.records(record).list(listFilter(input, record, request)) as JsonObject[],
    }),
    get: (request, context) => answer(idOf(request), context.records(record).get(idOf(request))),
    create: (request, context) => {
      const given = keepReadOnly(record, recordIn(request), undefined);
      demandLiving(context, record, given);
      if (isAnybodys) demandRoom(context, record, given);
      const created = context.records(record).create(given as JsonValue);
      return answer((created as JsonObject).id as string, created);
    },
    update: (request, context) => {
      const changes = recordIn(request);
      const id = idOf(request.id ? request : changes);
      const records = context.records(record);
      const mask = request.updateMask as FieldMaskJson | undefined;
      const stored = records.get(id) as JsonObject;
      const sent = mask?.paths?.length ? besideWriters(context, record, stored, changes, mask) : changes;
      const next = changed(record, stored, sent, mask);
      demandLiving(context, record, next, stored);
      if (isAnybodys) demandRoom(context, record, next, stored);
      return answer(id, records.update(id, next as JsonValue));
    },
    delete: (request, context) => {
      const id = idOf(request);
      if (context.records(record).find(id)) {
        demandUnused(context, record, id);
        // A shared record is deleted in all companies of the group, where it may be in use.
        for (const { id: orgId, name } of companiesLosing(context.store, record, context.orgId))
          if (new Context(context.store, { orgId }).records(record).find(id))
            demandUnused(new Context(context.store, { orgId }), record, id, name);
      }
      context.records(record).delete(id, Boolean(request.hard));
      const warnings =
        output.fields.some((field) => field.name === "avisos") &&
        warningsAfterDelete(context.store, record, context.orgId, id);
      return { ...answer(id), ...(warnings && { avisos: warnings }) };
    },
  };
  return operations[action];
}

/** An update request, merged with what others have changed since: in the parts and lists of its mask, or in the whole record. */
export function besideOthers({ input }: DescMethod, { record }: Register, request: JsonObject, context: Context) {
  const name = recordField(input, record)?.jsonName ?? "";
  const mask = request.updateMask as FieldMaskJson | undefined;
  const sent = request[name] as JsonObject | undefined;
  if (!sent) return request;
  const whole = { ...sent, id: (request.id || sent.id) as string };
  const joined = mask?.paths?.length
    ? withOthersParts(context, record, whole, mask)
    : wholeBesideColleagues(context, record, whole);
  return { ...request, [name]: joined };
}

function idOf(request: JsonObject): string {
  if (!request.id) throw invalid("A chamada não diz qual é o registro.", "id");
  return request.id as string;
}

const paging = new Set(["pageSize", "pageToken"]);

/**
 * Pagination for other programs, by `pageSize` and the token of the last answer; screens have the page in their filter. One
 * record more than the page is read, to tell whether any are left.
 */
export function pageByPage(
  { output }: DescMethod,
  record: DescMessage,
  request: JsonObject,
): { request: JsonObject; cut: (answer: JsonObject) => JsonObject } | undefined {
  const { pageSize, pageToken, ...rest } = request;
  if (!(pageSize || pageToken) || !output.fields.some(({ name }) => name === "next_page_token")) return undefined;
  const filter = (request.filter ?? {}) as FilterJson;
  if (filter.limit && !pageToken) return undefined;
  const size = Number(pageSize || filter.limit || 0);
  if (size < 0) throw invalid("O tamanho da página não pode ser negativo.", "pageSize");
  const start = Number(pageToken || size * (Math.max(filter.page ?? 1, 1) - 1) + (filter.skip ?? 0));
  if (!Number.isSafeInteger(start) || start < 0) throw invalid("A página pedida não existe.", "pageToken");
  const listed = recordField(output, record)!.jsonName;
  return {
    request: { ...rest, filter: { ...filter, page: 1, skip: start, limit: size && size + 1 } as JsonObject },
    cut(answer) {
      const found = (answer[listed] ?? []) as JsonObject[];
      const isMore = size > 0 && found.length > size;
      return {
        ...answer,
        [listed]: isMore ? found.slice(0, size) : found,
        nextPageToken: isMore ? String(start + size) : "",
      };
    },
  };
}

/** Conditions for "query by example": records must match all members that are not empty. */
const likeExample = (record: DescMessage, example: JsonObject): FilterConditionJson[] =>
  record.fields.flatMap((field) => {
    const value = example[field.jsonName];
    if (!["scalar", "enum"].includes(field.fieldKind) || !value || value === "0" || isFirstValue(field, value))
      return [];
    return [{ fieldName: field.jsonName, operator: "EQUALS", value: String(value) }];
  });

/** The filter of a list, with the request's own members (`type`, `uf`) as conditions. */
function listFilter(input: DescMessage, record: DescMessage, request: JsonObject): FilterJson {
  const filter = (request.filter ?? {}) as FilterJson;
  const conditions: FilterConditionJson[] = [];
  for (const field of input.fields) {
    const value = request[field.jsonName];
    if (field.fieldKind === "message" && field.message === record && value)
      conditions.push(...likeExample(record, value as JsonObject));
    if (field.fieldKind === "message" || paging.has(field.jsonName) || field.jsonName === "ids") continue;
    if (!value || value === "0" || (Array.isArray(value) && value.length === 0) || isFirstValue(field, value)) continue;
    const own = record.fields.find(
      ({ name }) => name === field.name || (field.fieldKind === "list" && `${name}s` === field.name),
    );
    if (!own || own.message || own.fieldKind === "map" || field.fieldKind === "map")
      throw unavailable(`A consulta por "${field.jsonName}"`);
    const values = [value].flat().map(String);
    if (values.length === 1) conditions.push({ fieldName: own.jsonName, operator: "EQUALS", value: values[0] });
    // Matches records with any of the values.
    else conditions.push({ fieldName: own.jsonName, operator: "IN", value: `'${values.join("','")}'` });
  }
  return {
    ...filter,
    conditions: [...(filter.conditions ?? []), ...conditions],
    ids: [...(filter.ids ?? []), ...((request.ids ?? []) as string[])],
  };
}

const isFirstValue = (field: DescField, value: unknown) => field.enum?.values[0].name === value;

/** Applies an update to the stored record: the fields of the mask, or without one the whole record. */
export function changed<T extends object>(desc: DescMessage, stored: T, changes: T, mask?: FieldMaskJson): T {
  const [before, after] = [stored as JsonObject, changes as JsonObject];
  const paths = mask?.paths ?? [];
  const entries = Map.groupBy(paths, (path) => ENTRY.exec(path)?.[1] ?? "");
  const whole = (entries.get("") ?? []).reduce((result, path) => applyPath(desc, result, after, path), before);
  entries.delete("");
  const merged =
    paths.length === 0
      ? after
      : [...entries].reduce((result, [name, named]) => withEntries(desc, result, after, name, named), whole);
  return keepReadOnly(desc, merged, before) as T;
}

/** A path in the mask to the list entry with this id: "contacts[17]". */
const ENTRY = /^(\w+)\[(.+)\]$/s;

/** Merges single list entries, so that two people can change different entries of one list. */
function withEntries(
  desc: DescMessage,
  target: JsonObject,
  source: JsonObject,
  name: string,
  paths: readonly string[],
): JsonObject {
  const field = fieldNamed(desc, name);
  if (field?.fieldKind !== "list" || field.listKind !== "message")
    throw invalid(`A alteração cita o campo "${paths[0]}", que este cadastro não tem.`, name);
  const listOf = (record: JsonObject) => (record[field.jsonName] ?? []) as JsonObject[];
  const named = new Set(paths.map((path) => ENTRY.exec(path)![2]));
  const given = new Map(
    listOf(source)
      .filter(({ id }) => named.has(id as string))
      .map((entry) => [entry.id, entry]),
  );
  const kept = listOf(target).flatMap((entry) => {
    if (!named.has(entry.id as string)) return [entry];
    const next = given.get(entry.id);
    given.delete(entry.id);
    return next ? [next] : [];
  });
  return { ...target, [field.jsonName]: [...kept, ...given.values()] };
}

/** Applies one path of an update mask: copies its value from the new record into a copy of the stored one. */
function applyPath(desc: DescMessage, target: JsonObject, source: JsonObject, path: string): JsonObject {
  const [name, ...rest] = path.split(".");
  const field = fieldNamed(desc, name);
  if (!field) throw invalid(`A alteração cita o campo "${path}", que este cadastro não tem.`, path);
  const key = field.jsonName;
  const value = source[key];
  if (rest.length && field.fieldKind === "map") {
    // The path names one entry of a map, so that two people can change different ones.
    const entry = rest.join(".");
    const { [entry]: _, ...others } = (target[key] ?? {}) as JsonObject;
    const next = (value as JsonObject | undefined)?.[entry];
    return { ...target, [key]: next === undefined ? others : { ...others, [entry]: next } };
  }
  if (rest.length === 0 || field.fieldKind !== "message") return { ...target, [key]: value };
  const inner = applyPath(
    field.message,
    (target[key] ?? {}) as JsonObject,
    (value ?? {}) as JsonObject,
    rest.join("."),
  );
  return { ...target, [key]: inner };
}
