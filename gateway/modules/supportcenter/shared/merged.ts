import { VisitorSchema } from "#schema/supportcenter/visitor/visitor_pb.js";
import type { Store } from "../../../core/store.ts";

/** The contact, or the one into which he was merged. */
export function currentVisitorId({ store, orgId }: { store: Store; orgId: string }, visitorId: string): string {
  let id = visitorId;
  for (let step = 0; id && step < 10; step++) {
    const into = store.get(VisitorSchema.typeName, orgId, id)?.data.mergedIntoId as string | undefined;
    if (!into) break;
    id = into;
  }
  return id;
}
