/** Named jobs that the maker runs by hand. A module declares its own with `defineJob`. */
import type { JobJson } from "#schema/maintenance/maintenance_pb.js";
import type { Context } from "./context.ts";
import { notFound } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";
import type { Store } from "./store.ts";

const RUN = "gateway.JobRun";

interface JobDefinition extends Pick<JobJson, "description" | "dataHint"> {
  /** The job's name, such as "dominios.conferir". */
  name: string;
  /** Runs the job and returns its result in one sentence; refuses invalid input. */
  run: (context: Context, data: string) => string | Promise<string>;
}

const jobs = new Map<string, JobDefinition>();

export const defineJob = (job: JobDefinition): void => void jobs.set(job.name, job);

const describe = (store: Store, { run: _, ...job }: JobDefinition): JobJson => ({
  ...job,
  ...store.get(RUN, "", job.name)?.data,
});

export const listJobs = (store: Store): JobJson[] =>
  [...jobs.values()].sort((a, b) => a.name.localeCompare(b.name)).map((job) => describe(store, job));

/** Runs a job and stores its result, also when it fails. */
export async function runJob(context: Context, name: string, data: string): Promise<JobJson> {
  const job = jobs.get(name);
  if (!job) throw notFound(`Não existe o job "${name}".`);
  const started = Date.now();
  const keep = (lastResult: JobJson["lastResult"], lastMessage: string) => {
    const run: JobJson = {
      lastRunAt: new Date(started).toISOString(),
      lastRunBy: context.user.name,
      lastResult,
      lastMessage,
      lastDurationMs: Date.now() - started,
    };
    context.store.put(RUN, "", { id: name, data: run as JsonObject });
  };
  try {
    keep("JOB_RESULT_DONE", await job.run(context, data));
  } catch (error) {
    keep("JOB_RESULT_FAILED", error instanceof Error ? error.message : String(error));
    throw error;
  }
  return describe(context.store, job);
}
