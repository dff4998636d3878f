import type { GetMigrationResponseJson } from "#schema/maintenance/maintenance_pb.js";
import { MigrationService as calls } from "#schema/maintenance/maintenance_calls.js";
import { ServiceTransport } from "@/core/services/ServiceTransport";

/** Whether the stored data are in the form of the running version. */
export class MigrationService extends ServiceTransport {
  getState(): Promise<GetMigrationResponseJson> {
    return this.call(calls.getMigration, {});
  }
}
