import type { ConsumptionControlJson } from "#schema/config/sales_pb.js";

/** The company has tables once it has said where they stand. */
export const hasConsumption = (consumo: ConsumptionControlJson | undefined): boolean =>
  Boolean(consumo?.sectors?.some(({ active }) => active));
