/** Companies: each user sees and changes his own, the maker all. */
import { OrgSchema, OrgService, type OrgJson } from "#schema/org/org_pb.js";
import { enterOrg, MAKER, openOrgs, type Context } from "../context.ts";
import { forbidden } from "../errors.ts";
import { applyFilter } from "../filter.ts";
import type { JsonObject } from "../messages.ts";
import { changed } from "../registers.ts";
import { rule } from "../rules.ts";

/**
 * Outside the maker's company an id goes through enterOrg together with the user, so knowing an id
 * is not enough to reach the record.
 */
const find = (id: string, context: Context): OrgJson =>
  context.orgId === MAKER ? context.orgs.get(id) : enterOrg(context.store, context.user, id);

rule(OrgService.method.listOrg, ({ ids = [], filter = {} }, context) => {
  const known = context.orgId === MAKER ? context.orgs.list() : openOrgs(context.store, context.user);
  // Ids from both places are joined, so filter.ids [a] with ids [b] asks for a and b.
  return { orgList: applyFilter(OrgSchema, known as JsonObject[], { ...filter, ids: [...(filter.ids ?? []), ...ids] }) };
});

rule(OrgService.method.getOrg, ({ id = "" }, context) => ({ org: find(id, context) }));

rule(OrgService.method.updateOrg, ({ id, org = {}, updateMask }, context) => {
  // An empty id also falls through, first to the id inside org, then to the current company.
  const target = id || org.id || context.orgId;
  // The permission was asked for the current company.
  if (target !== context.orgId && context.orgId !== MAKER) throw forbidden("Troque para a empresa que você quer alterar.");
  // find runs before the write, so a refused lookup changes nothing.
  return { org: context.orgs.update(target, changed(OrgSchema, find(target, context), org, updateMask)) };
});
