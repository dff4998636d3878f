/** Access to single records, in registers whose records need different permissions, such as quotes and sales. */
import type { Permission } from "#schema/permissions.ts";
import type { DescField, DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { Context } from "./context.ts";
import { forbidden, notFound, unlessRefused } from "./errors.ts";
import { fieldNamed, unknownField } from "./filter.ts";
import type { Json, JsonObject } from "./protoJson.ts";
import { registerByRecord, type Register } from "./schema.ts";

type GuardedRight = "consulta" | "altera" | "exclui";
/** Conditions that all records within the user's reach fulfil; refuses users who may reach none. */
type Reach = Required<Pick<FilterJson, "conditions" | "orConditions">>;
type Guard = (context: Context, right: GuardedRight, register: Register) => FilterConditionJson[] | Partial<Reach>;

const guards = new Map<string, Guard>();
export const guardRecords = (record: DescMessage, guard: Guard): void => void guards.set(record.typeName, guard);
/** Opens the records to all users, in a register that asks for no permission. */
export const openRecords = (record: DescMessage): void => guardRecords(record, () => []);

/** Whether the user may reach any record of the register. If it has neither a permission nor a guard, the answer is no. */
export function mayReach(context: Context, register: Register, right: GuardedRight): boolean {
  const { record, permission } = register;
  if (permission) return context.canKey(`${permission}.${right}`);
  const guard = guards.get(record.typeName);
  return Boolean(unlessRefused(() => guard?.(context, right, register)));
}

export const isGuarded = (record: DescMessage): boolean => guards.has(record.typeName);

export function reachable(context: Context, register: Register, right: GuardedRight): Reach {
  const reach = guards.get(register.record.typeName)?.(context, right, register) ?? [];
  return { conditions: [], orConditions: [], ...(Array.isArray(reach) ? { conditions: reach } : reach) };
}

/** Refuses a record that the user may not read. */
export function demandReadable(context: Context, record: DescMessage, id: string): void {
  const register = registerByRecord.get(record.typeName);
  if (!register || !mayReach(context, register, "consulta")) throw forbidden();
  if (!context.records(record).exists({ ids: [id], ...reachable(context, register, "consulta") })) throw notFound();
}

interface Closed {
  member: string;
  permission: Permission;
}
const closed = new Map<string, Closed[]>();

/** Closes a member of a record to users without the permission, such as the prescription in a sale. */
export const closeMember = (record: DescMessage, member: string, permission: Permission): void =>
  void closed.set(record.typeName, [...(closed.get(record.typeName) ?? []), { member, permission }]);

const isClosed = (context: Context, typeName: string, name: string): boolean =>
  closed.get(typeName)?.some(({ member, permission }) => member === name && !context.can(permission)) ?? false;

/**
 * Whether a path such as "otica.receita.medicoNome" leads through a member that is closed to the user: by filters, orders
 * and counts he would learn its values one by one.
 */
export function isClosedPath(context: Context, desc: DescMessage, path: string): boolean {
  if (!closed.size || !context.caller.user) return false;
  let message: DescMessage | undefined = desc;
  const words = path.split(".").map((part) => part.replace(/\[\*\]$/, ""));
  for (let place = 0; place < words.length; place++) {
    const field: DescField | undefined = fieldNamed(message, words[place]);
    if (!field) return false;
    if (isClosed(context, message!.typeName, field.jsonName)) return true;
    message = field.message;
    // The next part of the path is a key of the map.
    if (field.fieldKind === "map") place++;
  }
  return false;
}

/** The record without the members that are closed to the user. */
export function openTo(context: Context, { typeName }: DescMessage, data: JsonObject): JsonObject {
  const hidden =
    closed.get(typeName)?.filter(({ member }) => member in data && isClosed(context, typeName, member)) ?? [];
  if (!hidden.length) return data;
  const copy = { ...data };
  for (const { member } of hidden) delete copy[member];
  return copy;
}

/** Removes from an answer the members of records that are closed to the caller. */
export function answerOpenTo(context: Context, { fields }: DescMessage, answer: JsonObject): JsonObject {
  const copy = { ...answer };
  for (const { message, jsonName } of fields) {
    const value = copy[jsonName];
    if (!value || !message || !closed.has(message.typeName)) continue;
    copy[jsonName] = Array.isArray(value)
      ? value.map((entry) => openTo(context, message, entry as JsonObject))
      : openTo(context, message, value as JsonObject);
  }
  return copy;
}

/** A member that decides on money, in a record that many may change for other reasons. */
interface MoneyMember {
  /** Such as "cliente.limiteCredito". */
  path: string;
  /** As people read it: "a comissão de um vendedor". */
  words: string;
  /** Any of these permissions allows to change it. */
  permissions: readonly [Permission, ...Permission[]];
  /** Whether the change concerns money at all; missing: always. */
  matters?: (context: Context, value: unknown, before: unknown) => boolean;
}
const moneyMembers = new Map<string, MoneyMember[]>();

/**
 * Asks for a right of its own before a member is changed that decides on money, such as a seller's commission or a customer's
 * credit limit. `records` asks for it whenever it writes for a user, whether by a form, a joint change, a file or a call from
 * outside: who may change the record must not give himself or others what he may not give.
 */
export const guardMoney = (record: DescMessage, ...members: MoneyMember[]): void =>
  void moneyMembers.set(record.typeName, [...(moneyMembers.get(record.typeName) ?? []), ...members]);

/** All of them, by the names of their records. */
export const guardedMoney = (): ReadonlyMap<string, readonly MoneyMember[]> => moneyMembers;

const valueAt = (data: JsonObject | undefined, path: string): Json | undefined =>
  path.split(".").reduce<Json | undefined>((value, name) => (value as JsonObject | undefined)?.[name], data);

export function demandMoneyRights(context: Context, desc: DescMessage, data: JsonObject, before?: JsonObject): void {
  const members = context.caller.user ? moneyMembers.get(desc.typeName) : undefined;
  for (const { path, words, permissions, matters } of members ?? []) {
    const [value, was] = [valueAt(data, path) || 0, valueAt(before, path) || 0];
    if (value === was || permissions.some((key) => context.can(key))) continue;
    if (matters && !matters(context, value, was)) continue;
    throw forbidden(`Você não pode definir ${words}.`, permissions[0]);
  }
}

const withValue = (data: JsonObject, [name = "", ...rest]: readonly string[], value: Json | undefined): JsonObject => ({
  ...data,
  [name]: rest.length ? withValue((data[name] ?? {}) as JsonObject, rest, value) : value!,
});

/**
 * A record as it arrives from another company that shares it. What decides on money stays as it is here, unless it was changed there just
 * now, by somebody who may change it here as well.
 */
export function keepMoney(
  context: Context,
  { typeName }: DescMessage,
  arriving: JsonObject,
  { here, before }: { here?: JsonObject; before?: JsonObject },
): JsonObject {
  const stays = ({ path, permissions, matters }: MoneyMember): boolean => {
    const [value, was] = [valueAt(arriving, path) || 0, valueAt(here, path) || 0];
    if (value === was) return false;
    if (before && value === (valueAt(before, path) || 0)) return true;
    return !permissions.some((key) => context.can(key)) && (matters?.(context, value, was) ?? true);
  };
  return (moneyMembers.get(typeName) ?? [])
    .filter(stays)
    .reduce((data, { path }) => withValue(data, path.split("."), valueAt(here, path)), arriving);
}

/**
 * The few members of a record that users without the permission to read it may see. Forms of other areas choose among these
 * records, which takes a name or an id, not the credit limits of all customers.
 */
interface Glimpse {
  /** Any of these permissions opens the whole records. */
  permissions: readonly [Permission, ...Permission[]];
  members: readonly string[];
  /** Further members in a shortened form. */
  parts?: Record<string, (value: Json, data: JsonObject) => Json | undefined>;
  /** Members of which the filter must name one value, such as the customer of a sale. */
  about?: string;
}

const glimpses = new Map<string, Glimpse>();
export const showOthers = (record: DescMessage, glimpse: Glimpse): void => void glimpses.set(record.typeName, glimpse);

/** The members that the user is limited to; nothing if he may read all, or if a rule acts for the company itself. */
export function glimpseFor(context: Context, { typeName }: DescMessage): Glimpse | undefined {
  const glimpse = glimpses.get(typeName);
  return glimpse && context.caller.user && !glimpse.permissions.some((key) => context.can(key)) ? glimpse : undefined;
}

/** Refuses filters and orders by hidden members, which would reveal their values. */
export function checkGlimpse(context: Context, glimpse: Glimpse, { id, filter = {} }: JsonObject): void {
  const { members, about, permissions } = glimpse;
  const { conditions = [], orConditions = [], orderBy = [] } = filter as FilterJson;
  for (const field of [...conditions, ...orConditions, ...orderBy])
    if (!members.includes(/^\w*/.exec(field.fieldName ?? "")![0])) throw unknownField(field);
  const isAbout = ({ fieldName, operator = "EQUALS", value }: FilterConditionJson) =>
    fieldName === about && operator === "EQUALS" && Boolean(value);
  if (about && (id || !conditions.some(isAbout))) context.demand(permissions[0]);
}

export function shortened(
  { members, parts = {} }: Glimpse,
  { typeName }: DescMessage,
  answer: JsonObject,
  { fields }: DescMessage,
): JsonObject {
  const short = (data: JsonObject): JsonObject =>
    Object.fromEntries(
      Object.entries(data).flatMap(([name, value]) => {
        const left = members.includes(name) ? value : value == null ? undefined : parts[name]?.(value, data);
        return left === undefined ? [] : [[name, left]];
      }),
    );
  const copy = { ...answer };
  for (const { message, jsonName } of fields) {
    const value = copy[jsonName];
    if (message?.typeName !== typeName || !value) continue;
    copy[jsonName] = Array.isArray(value) ? value.map((data) => short(data as JsonObject)) : short(value as JsonObject);
  }
  return copy;
}
