/** Finds online stores by the name in their address. */
import { EcommerceSchema, type EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { Context } from "../../../core/context.ts";
import { closedBecause } from "../../../core/access/companyState.ts";
import type { Store } from "../../../core/store.ts";

export interface StorePlace {
  /** Context of the company, without a signed-in user. */
  context: Context;
  record: EcommerceJson;
}

const known = new WeakMap<Store, Map<string, { orgId: string; id: string }>>();

const liveRecord = (store: Store, orgId: string, id: string): EcommerceJson | undefined => {
  const entry = store.get(EcommerceSchema.typeName, orgId, id);
  return entry && !entry.deletedAt ? (entry.data as EcommerceJson) : undefined;
};

/** Finds a store by its name, in any company. */
export function findStoreBySlug(store: Store, slug = ""): StorePlace | undefined {
  const name = slug.trim().toLowerCase();
  if (!name) return undefined;
  const places = known.get(store) ?? new Map<string, { orgId: string; id: string }>();
  known.set(store, places);
  const place = places.get(name);
  const record = place && liveRecord(store, place.orgId, place.id);
  if (record?.storeSlug === name) return { context: new Context(store, { orgId: place!.orgId }), record };
  for (const { id: orgId } of store.list(OrgSchema.typeName, "")) {
    const context = new Context(store, { orgId });
    const found = context.records(EcommerceSchema).first({ match: { storeSlug: name } });
    if (!found) continue;
    places.set(name, { orgId, id: found.id! });
    return { context, record: found };
  }
  places.delete(name);
  return undefined;
}

/** Whether people can buy there. While the company is blocked, nobody would see their orders. */
export function isStoreOpen({ context, record }: StorePlace): boolean {
  const org = context.orgs.find(context.orgId);
  return Boolean(record.enabled && org && !closedBecause(org));
}

export const slugOfStore = (store: Store, orgId: string, id = ""): string =>
  id ? (liveRecord(store, orgId, id)?.storeSlug ?? "") : "";
