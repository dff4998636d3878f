import type { JobJson, RunJobResponseJson } from "#schema/maintenance/maintenance_pb.js";
import { JobRunnerService as calls } from "#schema/maintenance/maintenance_calls.js";
import { OnceKeys } from "@/core/services/once";
import { ServiceTransport } from "@/core/services/ServiceTransport";

/** A job may work on the whole installation. */
const PATIENCE_MS = 300_000;

/** The server's named jobs. */
export class JobRunnerService extends ServiceTransport {
  private readonly once = new OnceKeys();

  async listar(): Promise<JobJson[]> {
    return (await this.call(calls.listJobs, {})).jobList ?? [];
  }

  executar(name: string, data = ""): Promise<RunJobResponseJson> {
    return this.call(calls.runJob, { name, data }, { timeout: PATIENCE_MS, once: this.once.of(name, data) });
  }
}
