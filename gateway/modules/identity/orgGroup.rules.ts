/** Groups of companies: their members, and the registers that they share. */
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { OrgGroupSchema, OrgGroupService, type OrgGroupJson, type OrgGroupSyncJson } from "#schema/org/org_group_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { joinChanges } from "../../../src/core/services/bothChanged.ts";
import { asRead } from "../../core/colleagues.ts";
import { Context } from "../../core/context.ts";
import { forbidden, invalid } from "../../core/errors.ts";
import { compareGroup, groupOfOrg, settleCopies } from "../../core/access/orgGroups.ts";
import { pick } from "../../core/pick.ts";
import { rule } from "../../core/rules.ts";
import { sellsFor } from "../people/shared/sellers.ts";

/** Data of a company that the others in its group see. */
const cardOf = (org: OrgJson): OrgJson =>
  pick(org, ["id", "name", "name2", "orgCodinome", "cpfCnpj", "status", "groupId"]);

/**
 * Ids without a company are dropped silently, so the result can be shorter than the input.
 */
const companiesOf = (context: Context, ids: string[]): OrgJson[] => ids.flatMap((id) => context.orgs.find(id) ?? []);

/** Refuses a group unless the user administers all of its companies, since each opens its registers to the others. */
function demandEverywhere(context: Context, orgIds: string[]): void {
  const { store, user } = context;
  // An unknown company id counts as closed too, because the user has no membership in it.
  const closed = orgIds.filter((orgId) => {
    const isMember = user.orgs?.[orgId]?.status === "USER_STATUS_ACTIVE";
    return !isMember || !new Context(store, { user, orgId }).can("sistema.config.altera");
  });
  if (!closed.length) return;
  // Names only companies in which the user has some membership. For others the refusal stays
  // general: with no names left, the second sentence is omitted, so the message does not reveal a
  // foreign company.
  const names = companiesOf(context, closed)
    .filter(({ id }) => user.orgs?.[id!])
    .map(companyName)
    .join(", ");
  throw forbidden(
    `Só quem configura todas as empresas do grupo pode fazer isto.${names && ` Você não tem a permissão em: ${names}.`}`,
  );
}

function ownGroup(context: Context): OrgGroupJson {
  const group = groupOfOrg(context.store, context.orgId);
  if (!group) throw invalid("Esta empresa não faz parte de um grupo.");
  return group;
}

/** Stores the group's id in its companies. */
function assign(context: Context, groupId: string, orgIds: string[], before: string[] = []): void {
  // Walks over former and new members together. With before [A, B] and orgIds [B, C], A is
  // cleared, C gets the id, and B, which already has it, is not written again.
  for (const org of companiesOf(context, [...new Set([...before, ...orgIds])])) {
    const next = orgIds.includes(org.id!) ? groupId : "";
    if ((org.groupId ?? "") !== next) context.orgs.update(org.id!, { ...org, groupId: next });
  }
}

/**
 * Expects orgIds without duplicates, since it only counts them; the save rule removes repeats
 * first. For a new group the id is empty, so a company with any groupId counts as taken.
 */
function checkGroup(context: Context, { id = "", orgIds = [], sync = [] }: OrgGroupJson): void {
  if (orgIds.length < 2) throw invalid("Escolha pelo menos duas empresas para o grupo.", "group.orgIds");
  const taken = companiesOf(context, orgIds).find(({ groupId }) => groupId && groupId !== id);
  if (taken) throw invalid(`${companyName(taken)} já faz parte de outro grupo.`, "group.orgIds");
  const collections = sync.map(({ collection }) => collection);
  if (new Set(collections).size < collections.length || collections.includes("ORG_GROUP_COLLECTION_UNSPECIFIED")) {
    throw invalid("Cada cadastro compartilhado deve aparecer uma vez.", "group.sync");
  }
}

/** Merges the sent group with what others have changed since the page read it; each shared register is merged by itself. */
function withOthersChanges(context: Context, stored: OrgGroupJson, sent: OrgGroupJson): OrgGroupJson {
  // Without a version that the page had read there is nothing to compare with, and the sent group
  // is taken as it is.
  const read = asRead(context, OrgGroupSchema, stored, sent, "");
  if (!read) return sent;
  const byRegister = ({ sync = [], ...group }: OrgGroupJson) => ({
    ...group,
    sync: Object.fromEntries(sync.map((entry) => [entry.collection, entry])) as Record<string, OrgGroupSyncJson>,
  });
  // The registers are keyed by collection for the merge. If one user changes the settings for
  // people while another changes those for products, both changes survive, which a comparison of
  // whole lists could not ensure.
  const { sync, ...group } = joinChanges(byRegister(read), byRegister(sent), byRegister(stored));
  // Turns the keyed registers back into a list and leaves out those that the merge has emptied.
  return { ...group, sync: Object.values(sync).filter(Boolean) };
}

rule(OrgGroupService.method.get, (_request, context) => {
  const group = groupOfOrg(context.store, context.orgId);
  // Show members and settings only to users who may configure the group.
  if (!context.can("sistema.config.altera"))
    return { group: group && { id: group.id, name: group.name, sync: group.sync } };
  return { group, orgs: companiesOf(context, group?.orgIds ?? []).map(cardOf) };
});

rule(OrgGroupService.method.save, ({ group = {} }, context) => {
  const stored = groupOfOrg(context.store, context.orgId);
  // Refuse if the group was changed since the page was opened.
  if ((group.id ?? "") !== (stored?.id ?? ""))
    throw invalid("O grupo desta empresa mudou. Recarregue a página.", "group.id");
  // The merge comes first, so that the checks below judge the group that will really be stored,
  // not merely what the page sent.
  const joined = stored ? withOthersChanges(context, stored, group) : group;
  const next = { ...joined, name: joined.name?.trim(), orgIds: [...new Set(joined.orgIds)] };
  checkGroup(context, next);
  // Applies only to a new group. An existing one may be saved without the current company, which
  // is how a company can leave it.
  if (!stored && !next.orgIds.includes(context.orgId))
    throw invalid("A empresa atual precisa fazer parte do grupo.", "group.orgIds");
  // Former members are included, so taking a company out needs the permission there just as adding
  // it does.
  demandEverywhere(context, [...new Set([...next.orgIds, ...(stored?.orgIds ?? [])])]);
  return context.transaction(() => {
    const groups = context.records(OrgGroupSchema, "");
    const saved = stored ? groups.update(stored.id!, next) : groups.create(next);
    // The saved id is needed here, because a new group has none until it is created.
    assign(context, saved.id!, next.orgIds, stored?.orgIds);
    return { group: saved };
  });
});

rule(OrgGroupService.method.delete, (_request, context) => {
  const { id = "", orgIds = [] } = ownGroup(context);
  demandEverywhere(context, orgIds);
  context.transaction(() => {
    // An empty group id and no remaining companies make assign clear the groupId of all former
    // members.
    assign(context, "", [], orgIds);
    context.records(OrgGroupSchema, "").hide(id);
  });
  return {};
});

// The permission is demanded even for a dry run. The answer counts as corrected only the
// divergences marked so by the comparison, hence those that remain are still listed.
rule(OrgGroupService.method.verify, async ({ dryRun = false }, context) => {
  const group = ownGroup(context);
  demandEverywhere(context, group.orgIds!);
  const { id = "", name = "" } = context.user;
  const { checked, divergences } = await compareGroup(context.store, group, { id, name }, dryRun);
  return {
    verificados: checked,
    divergencias: divergences,
    corrigidas: divergences.filter(({ corrigida }) => corrigida).length,
  };
});

/** Removes a deleted company from its group; a group of one is dissolved. */
export function leaveGroup(context: Context, orgId: string): void {
  // Does nothing for a company without a group, so callers need not ask first. It opens no
  // transaction itself; both callers in the deletion rules run it inside theirs.
  const group = groupOfOrg(context.store, orgId);
  if (!group) return;
  // From three companies two remain and the group is updated. From two only one remains, so the
  // group is hidden and the last company loses its groupId as well.
  const rest = group.orgIds!.filter((id) => id !== orgId);
  const groups = context.records(OrgGroupSchema, "");
  if (rest.length > 1) groups.update(group.id!, { ...group, orgIds: rest });
  else groups.hide(group.id!);
  assign(context, group.id!, rest.length > 1 ? rest : [], group.orgIds);
}

/** Each company may have salespeople of its own, who look after the same customers. */
function withOwnSeller(there: Context, person: PersonJson, known?: PersonJson): PersonJson {
  const { vendedorId = "" } = person.cliente ?? {};
  const own = known?.cliente ?? {};
  // The incoming salesperson is accepted if unchanged or if he sells for the receiving company.
  // Otherwise that company keeps its own, also when the other side has cleared the field; on a
  // first copy there is none to keep, so the field stays empty.
  if (vendedorId === (own.vendedorId ?? "") || (vendedorId && sellsFor(there, vendedorId))) return person;
  return { ...person, cliente: { ...person.cliente, vendedorId: own.vendedorId, vendedorNome: own.vendedorNome } };
}

// Adapts a person to the receiving company before the copy is stored there. The adapted fields are
// spread last, so they override what came with the copy.
settleCopies(PersonSchema, (person, { store, orgId, source }) => {
  const there = new Context(store, { orgId });
  const { grupoNome } = person;
  const known = there.records(PersonSchema).find(person.id!);
  // Ids of person groups differ between companies, so the receiver's group is looked up by name.
  // If it has none of that name, the copy gets an empty grupoId.
  const group = grupoNome ? there.records(GrupoPessoaSchema).first({ match: { nome: grupoNome } }) : undefined;
  // Only a first copy takes the source's status; after that a person can be inactive in one
  // company and active in another.
  const status = known ? person.status : source.status;
  return { ...withOwnSeller(there, person, known), status, grupoId: group?.id ?? "" };
});
