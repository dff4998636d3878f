/** Updates copies of an integration's account id in stores and portal, when it is changed. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import { followConnections } from "../integrations/shared/connections.ts";

/**
 * Field of the connection, and the member of the store that holds its copy.
 */
const members = { measurement_id: "googleAnalyticsId", pixel_id: "facebookPixelId" } as const;

followConnections((context, before, after) => {
  for (const [name, member] of Object.entries(members)) {
    const [old, now] = [before, after].map(({ connectionFieldValues }) => connectionFieldValues?.[name]);
    // Only a real change from one id to another is passed on. A first id or an emptied field
    // leaves the copies as they are.
    if (!old || !now || old === now) continue;
    const stores = context.records(EcommerceSchema);
    // Stores are found by the old id, so one that has been given a different id keeps it.
    for (const store of stores.list({ match: { [member]: old } }))
      stores.update(store.id!, { ...store, [member]: now });
    // The portal is updated for the analytics id alone, and likewise only if it still holds the
    // old one.
    const config = context.records(ConfigSchema).find(context.orgId);
    if (member === "googleAnalyticsId" && config?.portalSettings?.googleAnalyticsId === old)
      context.records(ConfigSchema).update(config.id!, {
        ...config,
        portalSettings: { ...config.portalSettings, googleAnalyticsId: now },
      });
  }
});
