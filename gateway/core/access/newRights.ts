/** A right that others held without knowing it, until it became one of its own: once, it goes to all of them. */
import { OrgSchema } from "#schema/org/org_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "../context.ts";
import type { Store } from "../store.ts";

/** `done` is the kind under which the store remembers it; `sources` are the rights that brought the new one along. */
export function grantOnce(store: Store, done: string, right: string, sources: readonly string[]): void {
  if (store.get(done, "", "granted")) return;
  store.transaction(() => {
    for (const { id: orgId } of store.list(OrgSchema.typeName, "")) {
      const groups = new Context(store, { orgId }).records(UserGroupSchema);
      for (const group of groups.list()) {
        const { administrator, permissions = {} } = group;
        const source = sources.map((key) => permissions[key]).find(Boolean);
        // A condition on the old right holds for the new one too.
        if (source && !administrator && !permissions[right])
          groups.update(group.id!, { ...group, permissions: { ...permissions, [right]: source } });
      }
    }
    store.put(done, "", { id: "granted", data: {} });
  });
}
