/** Whoever might change sales could change their prices, until that became a right of its own: once, it goes to all of them. */
import { OrgSchema } from "#schema/org/org_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { documentTypes } from "../../../src/modules/orders/shared/documentTypes.ts";
import { PRICE_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { Context } from "../../core/context.ts";
import { atStart } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";

const DONE = "gateway.PriceRight";
const changing = [...new Set(documentTypes.map(({ permission }) => `${permission}.altera`))];

export function grantPriceRight(store: Store): void {
  if (store.get(DONE, "", "granted")) return;
  store.transaction(() => {
    for (const { id: orgId } of store.list(OrgSchema.typeName, "")) {
      const groups = new Context(store, { orgId }).records(UserGroupSchema);
      for (const group of groups.list()) {
        const { administrator, permissions = {} } = group;
        const source = changing.map((key) => permissions[key]).find(Boolean);
        // A condition on the old right holds for the new one too.
        if (source && !administrator && !permissions[PRICE_RIGHT])
          groups.update(group.id!, { ...group, permissions: { ...permissions, [PRICE_RIGHT]: source } });
      }
    }
    store.put(DONE, "", { id: "granted", data: {} });
  });
}
atStart(grantPriceRight);
