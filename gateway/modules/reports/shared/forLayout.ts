import type { ReportJson } from "#schema/report/report_pb.js";
import { BESIDE_AMOUNTS } from "../../../../src/modules/reports/shared/values.ts";

/**
 * Removes members that the layout does not use: a report may have thousands of records, and shows nobody's address unasked. Ask for it once for
 * all records, since it reads the whole layout.
 */
export function forLayout({ template = "" }: ReportJson): <Data>(data: Data) => Data {
  // Collect every word in the layout: a member too many does no harm.
  const named = new Set([...BESIDE_AMOUNTS, ...(template.match(/[\p{L}\d_]+/gu) ?? [])]);
  const keep = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(keep);
    if (typeof value !== "object" || value === null) return value;
    const kept: Record<string, unknown> = {};
    for (const name in value) if (named.has(name)) kept[name] = keep((value as Record<string, unknown>)[name]);
    return kept;
  };
  return <Data>(data: Data) => keep(data) as Data;
}
