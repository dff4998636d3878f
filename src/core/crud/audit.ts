import { AuditService } from "#schema/audit/audit_calls.js";
import type { DeletedRecordJson, VersionJson } from "#schema/audit/audit_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { registerCall } from "@/core/services/register";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import type { ChangeSet } from "./changes";
import type { CrudService } from "./service";

/** How the change log calls the register of a service: by the first part of its path. */
export function auditModule(service: CrudService): string {
  const path = registerCall(service, "list")?.path ?? "";
  return path.replace(/^\/|\/list$/g, "") || service.moduleName || service.filterModule || service.entityKey || "";
}

const transport = () => new ServiceTransport();

export type Version = Omit<VersionJson, "changes"> & ChangeSet;

/** What happened to a record, newest first. */
export async function listVersions(module: string, recordId: string): Promise<Version[]> {
  const { versions = [] } = await transport().call(AuditService.list, { module, recordId });
  // Leave out the id of a new record: it tells people nothing.
  return versions.map((version) => ({
    ...version,
    changes: version.changes?.filter(({ field }) => field !== "id"),
  })) as Version[];
}

export const DELETED_PAGE = 100;

/** Deleted records, the last one first. */
export async function listDeleted(
  module: string,
  page: number,
  conditions?: FilterConditionJson[],
): Promise<DeletedRecordJson[]> {
  const filter = { limit: DELETED_PAGE, ...(page > 1 && { page }), ...(conditions && { conditions }) };
  return (await transport().call(AuditService.listDeleted, { module, filter })).deletedList ?? [];
}

export async function restoreRecord(module: string, recordId: string): Promise<void> {
  await transport().call(AuditService.restore, { module, recordId });
}
