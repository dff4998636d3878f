/*
 * Lists and stores the subscriptions by which a report goes out by e-mail, and starts a new one
 * from the signed-in user's address and a fixed schedule.
 */
import { ReportSubscriptionService as calls } from "#schema/report/subscription_calls.js";
import type { ReportSubscriptionJson } from "#schema/report/subscription_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

/** Reports that the user has sent to himself. */
export class ReportSubscriptionService extends BaseCrudService<ReportSubscriptionJson> {
  constructor() {
    super({ calls, entityKey: "subscription" });
    this.setRecord();
  }

  override getModel(): ReportSubscriptionJson {
    return {
      reportName: "",
      email: this.appStore?.infoLogin.email ?? "",
      format: "REPORT_FORMAT_PDF",
      periodicidade: "PERIODICIDADE_SEMANAL",
      hora: 8,
      diaDaSemana: 1,
      diaDoMes: 1,
    };
  }

  /**
   * A reply without a list counts as no subscriptions, so the result can be looped over directly.
   */
  async listOf(reportName: string): Promise<ReportSubscriptionJson[]> {
    return (await this.call(calls.list, { reportName })).subscriptionList ?? [];
  }
}
