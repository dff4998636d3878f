/*
 * Creates the starting tags of a company, whatever size it wants; each key of the table becomes
 * the `type` of the tags under it.
 */
import { TagSchema } from "#schema/tag/tag_pb.js";
import type { Sample } from "../samples.ts";

const tags: Record<string, [name: string, color: string][]> = {
  PERSON: [["VIP", "#7c3aed"], ["ATACADO", "#2563eb"], ["INADIMPLENTE", "#dc2626"]],
};

const sample: Sample = (context) => {
  const records = context.records(TagSchema);
  for (const [type, entries] of Object.entries(tags)) for (const [name, color] of entries) records.create({ type, name, color });
};
export default sample;
