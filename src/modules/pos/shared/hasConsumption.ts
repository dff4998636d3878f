import type { ConsumptionControlJson } from "#schema/config/sales_pb.js";

/** The company uses tables once a sector for them is set up. */
export const hasConsumption = (consumo: ConsumptionControlJson | undefined): boolean =>
  Boolean(consumo?.sectors?.some(({ active }) => active));
