import { MedicaoSchema, type MedicaoJson } from "#schema/medicao/medicao_pb.js";
import type { Context } from "../../../core/context.ts";

/** The last measurement of a tank, up to a moment or now. */
export const lastMeasurement = (
  context: Context,
  tanqueNumero: number,
  until?: string,
  from?: string,
): MedicaoJson | undefined =>
  context.records(MedicaoSchema).first({
    match: { tanqueNumero },
    conditions: [
      ...(until ? [{ fieldName: "dataHora", fieldType: "DATE_TIME", operator: "LTE", value: until } as const] : []),
      ...(from ? [{ fieldName: "dataHora", fieldType: "DATE_TIME", operator: "GTE", value: from } as const] : []),
    ],
    orderBy: [{ fieldName: "dataHora", direction: "DESC" }],
  });

/** The first measurement of a tank within a span. */
export const firstMeasurement = (
  context: Context,
  tanqueNumero: number,
  from: string,
  until: string,
): MedicaoJson | undefined =>
  context.records(MedicaoSchema).first({
    match: { tanqueNumero },
    conditions: [
      { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "GTE", value: from },
      { fieldName: "dataHora", fieldType: "DATE_TIME", operator: "LTE", value: until },
    ],
    orderBy: [{ fieldName: "dataHora" }],
  });
