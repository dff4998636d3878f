/** Tests and queries external data sources. Failures are part of the answer, with their reason. */
import { DataSourceSchema, DataSourceService } from "#schema/datasource/datasource_pb.js";
import { Refusal } from "../../core/errors.ts";
import { ReportSchema } from "#schema/report/report_pb.js";
import { rule } from "../../core/rules.ts";
import { livesOn } from "../../core/uses.ts";
import { MOST_RECORDS, reach, readOutside } from "./shared/outsideSources.ts";

livesOn({ of: DataSourceSchema, by: ReportSchema, at: "datasource", words: ["o relatório", "relatórios"] });

/** Message for an error of the external source. */
function reasonOf(error: unknown): string {
  // Only a Refusal becomes an answer. Other errors are thrown on, so that a programming error does
  // not pass for a fault of the source.
  if (error instanceof Refusal) return error.message;
  throw error;
}

rule(DataSourceService.method.testConnection, async ({ id = "" }, context) => {
  const source = context.records(DataSourceSchema).get(id);
  const start = Date.now();
  // Success gives an empty text and a refusal gives its message, so an empty fault means that the
  // source was reached.
  const fault = await reach(context, source).then(() => "", reasonOf);
  return { success: !fault, message: fault || "Conexão verificada com sucesso.", responseTimeMs: Date.now() - start };
});

rule(DataSourceService.method.executeQuery, async ({ id = "", query = "", parameters = {}, limit = 0 }, context) => {
  const source = context.records(DataSourceSchema).get(id);
  const start = Date.now();
  // The source is looked up before the try, so an error of the lookup itself does not become an
  // answer with success false. A limit of 0 or less means MOST_RECORDS, and a larger one is cut
  // down to it.
  try {
    const records = await readOutside(context, source, {
      query,
      parameters,
      limit: limit > 0 ? Math.min(limit, MOST_RECORDS) : MOST_RECORDS,
    });
    return {
      success: true,
      data: JSON.stringify(records),
      totalRecords: records.length,
      executionTimeMs: Date.now() - start,
    };
  } catch (error) {
    return { success: false, error: reasonOf(error), executionTimeMs: Date.now() - start };
  }
});
