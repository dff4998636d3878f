import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";

/** Segments find people by the texts that records store: a renamed one is renamed in the criteria on this field of a module, too. */
export function renameInSegments(
  context: Context,
  module: string,
  field: string,
  names: ReadonlyMap<string, string>,
): void {
  const known = new Map(Array.from(names, ([before, name]) => [fold(before), name]));
  const segments = context.records(SegmentSchema);
  for (const segment of segments.list()) {
    const criteria = segment.criteria?.map((criterion) =>
      (criterion.module || "person") === module && criterion.field === field
        ? {
            ...criterion,
            value: criterion.value
              ?.split(",")
              .map((value) => known.get(fold(value.trim())) ?? value)
              .join(","),
          }
        : criterion,
    );
    if (JSON.stringify(criteria) !== JSON.stringify(segment.criteria))
      segments.update(segment.id!, { ...segment, criteria }, { version: false });
  }
}
