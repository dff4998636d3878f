import type { ContasJson } from "#schema/contas/contas_pb.js";

/** Whether the title comes back, such as a monthly rent. */
export const isRecurring = ({ periodicidade }: ContasJson): boolean =>
  Boolean(periodicidade) && periodicidade !== "PERIODICIDADE_UNSPECIFIED" && (periodicidade as unknown) !== 0;
