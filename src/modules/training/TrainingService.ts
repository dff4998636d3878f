/*
 * Fetches the lessons that a company can use and stores the user's answers. The codes from
 * `getUserAccessibleModules` go into the request, and every status that comes back is normalized
 * before anybody sees it. The summary is drawn from the same call, so it costs a full load of the
 * lessons.
 */
import { TrainingService as calls } from "#schema/training/training_calls.js";
import type { GetByOrgResponseJson, StepStatusJson, TrainingProgressJson } from "#schema/training/training_pb.js";
import { hasModuleAccess, type useAppStore } from "@/core/stores/app";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { BASE_MODULE, trainingModules } from "./shared/modules";

type AppStore = Pick<ReturnType<typeof useAppStore>, "currentOrg">;

interface ProgressSummary {
  /** Number of lessons. */
  total: number;
  /** 0 to 100 */
  percentage: number;
}

/**
 * PENDING is not listed, as it is what everything else becomes anyway.
 */
const answers: unknown[] = ["COMPLETED", "SKIPPED", "NOT_UNDERSTOOD"];

/** A status that this client does not know leaves the lesson open. */
const normalizeStatus = (status: unknown): StepStatusJson =>
  answers.includes(status) ? (status as StepStatusJson) : "PENDING";

/** Lessons by module, and the user's answers to them. */
export class TrainingService extends ServiceTransport {
  getUserAccessibleModules({ currentOrg }: AppStore): string[] {
    if (!currentOrg.id) return [];
    // One accessible key is enough: a company with only `fiscal.nfse` gets all of `fiscal`.
    const available = Object.keys(trainingModules).filter((code) =>
      trainingModules[code]!.some((key) => hasModuleAccess(currentOrg, key)),
    );
    return [BASE_MODULE, ...available];
  }

  async getByOrg(store: AppStore): Promise<GetByOrgResponseJson> {
    const catalog = await this.call(calls.getByOrg, { orgModules: this.getUserAccessibleModules(store) });
    for (const { steps = [] } of catalog.modules ?? []) {
      // Changes the entries of the answer in place; no copy is made.
      for (const entry of steps) entry.userStatus = normalizeStatus(entry.userStatus);
    }
    return catalog;
  }

  async getPercentage(store: AppStore): Promise<ProgressSummary> {
    const { modules = [], percentage = 0 } = await this.getByOrg(store);
    // Modules with 3 and 2 lessons give a total of 5. The percentage is the server's own and is
    // not worked out again from the statuses.
    return { total: modules.reduce((sum, { steps = [] }) => sum + steps.length, 0), percentage: Number(percentage) };
  }

  getReport() {
    return this.call(calls.getReport, {});
  }

  async saveProgress(trainingProgress: TrainingProgressJson): Promise<TrainingProgressJson> {
    return (await this.call(calls.saveProgress, { trainingProgress })).trainingProgress ?? {};
  }
}
