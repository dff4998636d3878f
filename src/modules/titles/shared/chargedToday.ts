/** Who of those about to be charged has got a charge today, such as by a plan in the morning. */
import type { BillingJson } from "#schema/billing/billing_pb.js";
import { BillingService as calls } from "#schema/billing/billing_calls.js";
import { formatDatetime } from "@/core/format/dates";
import { startOf, today } from "@/core/money/days";
import { BaseService } from "@/core/services/BaseService";
import { useAppStore } from "@/core/stores/app";

class SentCharges extends BaseService<BillingJson> {
  /** Charges of these documents that left today, and not in vain. */
  async today(ids: string[]): Promise<BillingJson[]> {
    const conditions = [
      { fieldName: "originId", operator: "IN" as const, value: ids.join() },
      { fieldName: "createdAt", operator: "GTE" as const, value: startOf(today()) },
      { fieldName: "status", value: "BILLING_STATUS_FAILED", not: true },
    ];
    return (await this.call(calls.list, { filter: { conditions, limit: 1000 } })).billingList ?? [];
  }
}

/** Ids of the documents with the hour of today's charge. Whoever may not see charges learns nothing, and charges all the same. */
export async function chargedToday(ids: string[]): Promise<Map<string, string>> {
  if (!ids.length || !useAppStore().hasPermission("financeiro.cobranca.consulta")) return new Map();
  const sent = await new SentCharges().today(ids).catch(() => []);
  return new Map(sent.map(({ originId = "", createdAt }) => [originId, formatDatetime(createdAt, "HH:mm")]));
}
