/** The history of the records of all registers, and restoring deleted ones. */
import type { JsonValue } from "@bufbuild/protobuf";
import { AuditService, type ChangeJson } from "#schema/audit/audit_pb.js";
import type { Context } from "./context.ts";
import { forbidden, invalid, notFound } from "./errors.ts";
import { glimpseFor, isGuarded, openTo, reachable } from "./guards.ts";
import { mapSealed, withoutSecrets, type JsonObject } from "./protoJson.ts";
import { accessOf } from "./registers.ts";
import { rule } from "./rules.ts";
import { actionOf, findRegister, registers, type Action, type Register } from "./schema.ts";

function open(module: string | undefined, action: Action, context: Context): Register {
  const register = findRegister(module ?? "");
  if (!register) throw invalid(`Não existe o cadastro "${module}".`, "module");
  const [service] = [...registers].find(([, entry]) => entry === register)!;
  const method = service.methods.find((candidate) => actionOf(candidate, register.record) === action);
  if (!method) throw forbidden();
  const access = accessOf(method);
  context.admit(access);
  // Versions hold whole records, also where others see a few members of them.
  const glimpse = glimpseFor(context, register.record);
  if (glimpse) context.demand(glimpse.permissions[0]);
  // Rules of the register's own calls are not run here. Without a permission or a guard, only users who may change any of
  // the records may see their history.
  if (!access.permission && !access.makerOnly && !register.permission && !isGuarded(register.record)) {
    const changing = service.methods.filter((candidate) =>
      ["update", "delete"].includes(actionOf(candidate, register.record) ?? ""),
    );
    const permission = changing.map((candidate) => accessOf(candidate).permission).find(Boolean);
    if (!permission) throw forbidden();
    context.demandKey(permission);
  }
  return register;
}

/** Refuses a record that the user may not reach as if it did not exist. */
function demandReachable(context: Context, register: Register, recordId: string, right: "consulta" | "exclui"): void {
  const { record } = register;
  const reach = reachable(context, register, right);
  if (!reach.conditions.length && !reach.orConditions.length) return;
  const one = { ids: [recordId], ...reach };
  if (!context.records(record).exists(one) && !context.records(record).hidden(one).length) throw notFound();
}

/** Time stamps, which change with every save and are left out of the comparison. */
const stamps = new Set(["fields", "updatedAt"]);

function changesBetween(before: JsonObject, after: JsonObject): ChangeJson[] {
  return [...new Set([...Object.keys(before), ...Object.keys(after)])]
    .filter((field) => !stamps.has(field) && JSON.stringify(before[field]) !== JSON.stringify(after[field]))
    .map((field) => ({ field, old: before[field] as JsonValue, new: after[field] as JsonValue }));
}

/** A stored version without members that the user may not see. */
const shown = (context: Context, { record }: Register, data: JsonObject) =>
  openTo(
    context,
    record,
    mapSealed(record, withoutSecrets(record, data), () => undefined),
  );

rule(AuditService.method.list, ({ module, recordId = "" }, context) => {
  const register = open(module, "get", context);
  const { record } = register;
  demandReachable(context, register, recordId, "consulta");
  const versions = context.records(record).versions(recordId);
  return {
    versions: versions.map(({ version, action, userId, userName, at, data }, index) => ({
      version,
      action,
      userId,
      userName,
      createdAt: at,
      changes: changesBetween(
        shown(context, register, versions[index + 1]?.data ?? {}),
        shown(context, register, data),
      ),
      data: shown(context, register, data) as Record<string, JsonValue>,
    })),
  };
});

rule(AuditService.method.listDeleted, ({ module, filter = {} }, context) => {
  const register = open(module, "delete", context);
  const { record } = register;
  const { orderBy: _, ...asked } = filter;
  const { conditions, orConditions } = reachable(context, register, "exclui");
  const wanted = {
    ...asked,
    conditions: [...conditions, ...(asked.conditions ?? [])],
    orConditions: [
      ...orConditions,
      ...(asked.orConditions ?? []).map((condition, index) =>
        index ? condition : { ...condition, filterOperator: "AND_GROUP" as const },
      ),
    ],
  };
  return {
    deletedList: context
      .records(record)
      .hidden(wanted)
      .map(({ id, data, deletedAt, deletedBy }) => ({
        id,
        deletedAt,
        userName: deletedBy,
        data: shown(context, register, data as JsonObject) as Record<string, JsonValue>,
      })),
  };
});

rule(AuditService.method.restore, ({ module, recordId = "" }, context) => {
  const register = open(module, "delete", context);
  const { record } = register;
  demandReachable(context, register, recordId, "exclui");
  context.records(record).restore(recordId);
  return {};
});
