/** The clients of a reseller, or of the maker, with the data that it needs of them. */
import type { LastAccessJson, OrgJson } from "#schema/org/org_pb.js";
import type { Context } from "../../core/context.ts";
import { accessesOf } from "../../core/access/devices.ts";
import { looksAfter } from "../../core/access/support.ts";

/** The last sign-in of each user, by company, the latest first. */
function lastAccesses(context: Context): Map<string, LastAccessJson[]> {
  const byOrg = new Map<string, LastAccessJson[]>();
  for (const { id: userId = "", name: userName } of context.users.list()) {
    const seen = new Set<string>();
    // Sign-ins are sorted, so the first one is the newest.
    for (const { orgId, datetime: lastDate } of accessesOf(context.store, userId)) {
      if (seen.has(orgId)) continue;
      seen.add(orgId);
      byOrg.set(orgId, [...(byOrg.get(orgId) ?? []), { userId, userName, lastDate }]);
    }
  }
  for (const list of byOrg.values()) list.sort((a, b) => b.lastDate!.localeCompare(a.lastDate!));
  return byOrg;
}

export function clientsOf(context: Context): OrgJson[] {
  const accesses = lastAccesses(context);
  return context.orgs
    .list()
    .filter((org) => looksAfter(context.orgId, org) && org.id !== context.orgId)
    .map((org) => ({
      ...org,
      lastAccesses: accesses.get(org.id!) ?? [],
      lastAccess: accesses.get(org.id!)?.[0].lastDate,
    }));
}
