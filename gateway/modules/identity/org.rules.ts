/** Companies: each user sees and changes his own, a reseller those that it serves, the maker all. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { OrgSchema, OrgService, type OrgJson } from "#schema/org/org_pb.js";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import { companyName } from "../../../src/core/config/companyName.ts";
import { companyDocument, createCompany, memberOf } from "../../core/access/companies.ts";
import { asRead } from "../../core/colleagues.ts";
import { Context, enterOrg, openOrgs } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { applyFilter } from "../../core/filter.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly } from "../../core/records.ts";
import { publish } from "../../core/realtime.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { openBooks } from "../cash/shared/standardChart.ts";
import { doubtsAbout, noteAttempt, withNewDocument } from "./shared/signupTraces.ts";
import { looksAfter } from "../../core/access/support.ts";
import { pick } from "../../core/pick.ts";

/** Members that a user still sees of a company that is closed to him, with the reason. */
const cardOf = (org: OrgJson): OrgJson =>
  pick(org, ["id", "name", "name2", "orgCodinome", "cpfCnpj", "status", "blockedReason", "signupReview", "groupId"]);

function visibleOrgs(context: Context, onlyOwn: boolean): OrgJson[] {
  const { store, user, caller } = context;
  const open = new Map(openOrgs(store, user, caller.session?.deviceId).map((org) => [org.id, org]));
  const isOwn = ({ id }: OrgJson) => user.orgs?.[id!]?.status === "USER_STATUS_ACTIVE";
  const mayAdminister = !onlyOwn && context.can("sistema.config.consulta");
  return context.orgs.list().flatMap((org) => {
    if (open.has(org.id) || (mayAdminister && looksAfter(context.orgId, org))) return [org];
    return isOwn(org) ? [cardOf(org)] : [];
  });
}

function find(id: string, context: Context): OrgJson {
  const org = context.orgs.find(id);
  if (org && looksAfter(context.orgId, org)) {
    context.demand("sistema.config.consulta");
    return org;
  }
  return enterOrg(context.store, context.user, id, context.caller.session?.deviceId);
}

rule(OrgService.method.listOrg, ({ ids = [], filter = {}, own = false }, context) => ({
  orgList: applyFilter(OrgSchema, visibleOrgs(context, own) as JsonObject[], {
    ...filter,
    ids: [...(filter.ids ?? []), ...ids],
  }),
}));

/** Adds the company's users, for callers who may see them. */
function withUsers(context: Context, org: OrgJson): OrgJson {
  if (org.id !== context.orgId || !context.can("sistema.usuario.consulta")) return org;
  const members = context.users.list().filter(({ orgs }) => orgs?.[org.id!]?.status === "USER_STATUS_ACTIVE");
  return { ...org, users: Object.fromEntries(members.map(({ id = "", name, email }) => [id, { id, name, email }])) };
}

rule(OrgService.method.getOrg, ({ id = "" }, context) => ({ org: withUsers(context, find(id, context)) }));

/** Prepares a company for storing: checks its CPF or CNPJ, and fills in missing names. */
const settle = (org: OrgJson): OrgJson => ({
  ...org,
  cpfCnpj: companyDocument(org.cpfCnpj, "org.cpfCnpj"),
  name: org.name?.trim(),
  name2: org.name2?.trim(),
});

rule(OrgService.method.createOrg, ({ org = {} }, context) => {
  const { user } = context;
  const owner = context.orgs.get(context.orgId);
  const { identification: _code, ...given } = settle(keepReadOnly(OrgSchema, org as JsonObject, undefined) as OrgJson);
  return context.transaction(() => {
    const reasons = doubtsAbout(given, context);
    const created = createCompany(context, {
      ...given,
      id: undefined,
      orgCodinome: given.orgCodinome || given.name2 || given.name,
      // A reseller serves what it adds; others get the reseller of their first company.
      ...(owner.revenda
        ? { revendaId: owner.id, revendaNome: companyName(owner) }
        : { revendaId: owner.revendaId, revendaNome: owner.revendaNome }),
      ...(reasons.length && { signupReview: { reasons } }),
    });
    const orgId = created.id!;
    openBooks(new Context(context.store, { orgId }));
    context.users.update(user.id!, { ...user, orgs: { ...user.orgs, [orgId]: memberOf(orgId, "admin") } });
    noteAttempt(context, {
      operation: "company",
      companyName: created.name,
      cpfCnpj: created.cpfCnpj,
      email: user.email,
      reasons,
      orgId,
      userId: user.id,
    });
    return { org: created };
  });
});

/** Normalises a code for links; refuses one that another company has. */
function freeAddress(context: Context, text: string, orgId: string, member: "identification" | "portalSlug"): string {
  const code = text.trim().toLowerCase();
  if (!/^[a-z0-9](?:[a-z0-9-]{1,58})[a-z0-9]$/.test(code)) {
    throw invalid("Use de 3 a 60 letras sem acento, números e hifens, como em minha-loja.", member);
  }
  if (context.orgs.list({ match: { [member]: code } }).some(({ id }) => id !== orgId)) {
    throw invalid(`"${code}" já é de outra empresa. Escolha outro.`, member);
  }
  return code;
}

rule(OrgService.method.updateOrg, ({ id, org = {}, updateMask, acceptsReview = false }, context) => {
  const target = id || org.id || context.orgId;
  // The permission was checked for the current company only.
  if (target !== context.orgId && context.orgId !== MAKER)
    throw forbidden("Troque para a empresa que você quer alterar.");
  const before = find(target, context);
  const next = changed(OrgSchema, before, org, updateMask);
  // An older page must not restore a former tax regime.
  const read = updateMask?.paths?.length ? undefined : asRead(context, OrgSchema, before, org, "");
  if (read && Boolean(read.simples) === Boolean(next.simples)) next.simples = before.simples;
  if (context.orgId !== MAKER) Object.assign(next, { status: before.status, identification: before.identification });
  if (next.identification !== before.identification) {
    next.identification = freeAddress(context, next.identification ?? "", target, "identification");
  }
  const status = next.status === "STATUS_UNSPECIFIED" || target === MAKER ? before.status : next.status;
  return context.transaction(() => {
    if (Boolean(next.simples) !== Boolean(before.simples)) changeRegime(context, target, Boolean(next.simples));
    const settled =
      next.cpfCnpj === before.cpfCnpj ? next : withNewDocument(context, { ...settle(next), id: target }, acceptsReview);
    return { org: context.orgs.update(target, withStatus(context, { ...settled, status: before.status }, status)) };
  });
});

/** Copies the tax regime to the settings, by which fiscal notes are issued. */
function changeRegime(context: Context, orgId: string, isSimples: boolean): void {
  const settings = context.records(ConfigSchema, orgId);
  const config = settings.find(orgId) ?? {};
  const regime = config.dfe?.regimeTributario;
  // A MEI is in the Simples Nacional, too.
  if (!regime || isSimples === (regime !== "NORMAL")) return;
  settings.update(orgId, { ...config, dfe: { ...config.dfe, regimeTributario: isSimples ? "SIMPLES" : "NORMAL" } });
  context.afterwards(() => publish(channelAddress("settings", { org: orgId }), "changed", {}));
}

/** Changes a company's status; only a blocked one keeps the reason and who blocked it. */
function withStatus(
  { user, orgId }: Context,
  org: OrgJson,
  status: OrgJson["status"],
  reason = org.blockedReason,
): OrgJson {
  if (status !== "STATUS_BLOCKED") {
    return {
      ...org,
      status,
      blockedReason: "",
      blockedBy: "",
      blockedByOrgId: "",
      statusBeforeBlock: "STATUS_UNSPECIFIED",
    };
  }
  const { blockedBy, blockedByOrgId, statusBeforeBlock } =
    org.status === status ? org : { blockedBy: user.name, blockedByOrgId: orgId, statusBeforeBlock: org.status };
  return { ...org, status, blockedReason: reason, blockedBy, blockedByOrgId, statusBeforeBlock };
}

/** Refuses a reseller that wants to lift or change a block by the maker. */
function demandOwnBlock({ orgId }: Context, { status, blockedByOrgId }: OrgJson): void {
  if (orgId === MAKER || status !== "STATUS_BLOCKED" || blockedByOrgId !== MAKER) return;
  throw forbidden("Esta empresa foi bloqueada pela fabricante. Fale com ela para desbloquear.");
}

function lookedAfter(context: Context, orgId: string): OrgJson {
  const org = context.orgs.find(orgId);
  if (!org || !looksAfter(context.orgId, org)) throw notFound("Esta empresa não está entre as que você administra.");
  if (orgId === MAKER) throw invalid("A empresa da fabricante não pode ser bloqueada.");
  return org;
}

rule(OrgService.method.blockOrg, ({ orgId = "", reason = "" }, context) => {
  const org = lookedAfter(context, orgId);
  demandOwnBlock(context, org);
  const { updatedAt } = context.orgs.update(orgId, withStatus(context, org, "STATUS_BLOCKED", reason.trim()));
  return { blockedAt: updatedAt };
});

rule(OrgService.method.unblockOrg, ({ orgId = "" }, context) => {
  const org = lookedAfter(context, orgId);
  demandOwnBlock(context, org);
  if (org.status !== "STATUS_BLOCKED") throw invalid("Esta empresa não está bloqueada.");
  const { statusBeforeBlock = "STATUS_UNSPECIFIED" } = org;
  context.orgs.update(
    orgId,
    withStatus(context, org, statusBeforeBlock === "STATUS_UNSPECIFIED" ? "STATUS_ACTIVE" : statusBeforeBlock),
  );
  return {};
});

rule(OrgService.method.changeOrgCode, ({ orgId = "", code = "" }, context) => {
  const identification = freeAddress(context, code, orgId, "identification");
  context.orgs.update(orgId, { ...context.orgs.get(orgId), identification });
  return { code: identification };
});

rule(OrgService.method.updatePortalSlug, ({ slug = "" }, context) => {
  const { orgId } = context;
  const portalSlug = freeAddress(context, slug, orgId, "portalSlug");
  context.orgs.update(orgId, { ...context.orgs.get(orgId), portalSlug });
  return { slug: portalSlug };
});
