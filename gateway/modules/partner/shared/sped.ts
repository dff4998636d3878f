import { SpedFiscalSchema, type SpedFiscalJson } from "#schema/spedfiscal/spedfiscal_pb.js";
import type { Context } from "../../../core/context.ts";

/** The newest file of a month, which may be a correction. */
export const newestSped = (context: Context, competencia: string): SpedFiscalJson | undefined =>
  context.records(SpedFiscalSchema).first({
    match: { competencia },
    conditions: [{ fieldName: "geradoEm", operator: "NOT_NULL" }],
    orderBy: [{ fieldName: "geradoEm", direction: "DESC" }],
  });
