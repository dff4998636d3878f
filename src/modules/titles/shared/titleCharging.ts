import type { Charged, ChargingService } from "./charging";
import type { ChargeRow, ContaService } from "./ContaService";

/** The register from which further receivables are added. */
export const RECEIVABLES = "ContaReceberLookup";

/** Receivables for the dialog that sends charges: with the contacts of their customers, and what is owed. */
export const titleCharging = (service: ContaService): ChargingService => ({
  get record() {
    return service.record as ChargingService["record"];
  },
  crudListByIds: (ids) => service.cobrancaListByIds(ids) as unknown as Promise<Charged[]>,
  sendPaymentLink: (items, ...rest) => service.sendPaymentLink(items as (string | ChargeRow)[], ...rest),
});
