/**
 * Companies to which an accountant has access: invited by them, and with the same address on both sides. This is checked at every call, so that a
 * withdrawn access ends at once.
 */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type { ContadorAcompanhamentoJson, ContadorJson } from "#schema/config/fiscal_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import { VinculoSchema } from "#schema/parceiro/parceiro_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { channelAddress } from "../../../../src/core/realtime/channels.ts";
import { Context } from "../../../core/context.ts";
import { closedBecause } from "../../../core/access/companyState.ts";
import { notFound } from "../../../core/errors.ts";
import { publish } from "../../../core/realtime.ts";

export const plainEmail = (email = ""): string => email.trim().toLowerCase();

export const accountantOf = (context: Context, orgId: string): ContadorJson =>
  context.records(ConfigSchema, orgId).find(orgId)?.dfe?.contador ?? {};

const isFollowedBy = ({ email, acompanhamento }: ContadorJson, user: UserJson): boolean =>
  acompanhamento?.situacao === "CONTADOR_ACOMPANHAMENTO_SITUACAO_ATIVO" &&
  acompanhamento.parceiroId === user.id &&
  Boolean(plainEmail(email)) &&
  plainEmail(email) === plainEmail(acompanhamento.email) &&
  plainEmail(email) === plainEmail(user.email);

const links = (context: Context) => context.records(VinculoSchema, "");

/** Companies that have named the address at some time; `accountantOf` tells whether it is still valid. */
export const orgsNaming = (context: Context, email: string | undefined): OrgJson[] =>
  plainEmail(email)
    ? links(context)
        .list({ match: { email: plainEmail(email) } })
        .flatMap(({ orgId }) => context.orgs.find(orgId!) ?? [])
        .filter((org) => !closedBecause(org))
    : [];

/** The companies of the signed-in accountant. */
export const followedOrgs = (context: Context): OrgJson[] =>
  orgsNaming(context, context.partner.email).filter(({ id }) =>
    isFollowedBy(accountantOf(context, id!), context.partner),
  );

export function follows(context: Context, orgId: string): boolean {
  const org = orgId ? context.orgs.find(orgId) : undefined;
  return Boolean(org) && !closedBecause(org!) && isFollowedBy(accountantOf(context, orgId), context.partner);
}

/** Context of a client company; all others are treated as missing. */
export function clientOf(context: Context, orgId = ""): Context {
  if (!follows(context, orgId)) throw notFound("Você não acompanha esta empresa.");
  return new Context(context.store, { partner: context.partner, orgId });
}

/** Stores a company's data of its accountant, and updates its open pages. */
export function saveAccountant(
  context: Context,
  orgId: string,
  change: (contador: ContadorJson) => ContadorJson,
): ContadorJson {
  return context.transaction(() => {
    const configs = context.records(ConfigSchema, orgId);
    const config = configs.get(orgId);
    const contador = change(config.dfe?.contador ?? {});
    configs.update(orgId, { ...config, dfe: { ...config.dfe, contador } });
    const { email } = contador.acompanhamento ?? {};
    const id = `${orgId} ${email}`;
    if (email && !links(context).find(id)) links(context).create({ orgId, email }, id);
    context.afterwards(() => publish(channelAddress("settings", { org: orgId }), "changed", {}));
    return contador;
  });
}

/** Ends invitation and access if the address has changed, since they belong to one address. */
export function forAddress(
  loaded: ConfigJson | undefined,
  { email, acompanhamento }: ContadorJson,
): ContadorAcompanhamentoJson | undefined {
  return plainEmail(loaded?.dfe?.contador?.email) === plainEmail(email) ? acompanhamento : undefined;
}

/** Ends all accesses when the accountant's address changes, even if he returns to the old one later; `user` still has the old one. */
export function endFollowing(context: Context, { id, email }: UserJson): void {
  for (const { orgId = "" } of links(context).list({ match: { email: plainEmail(email) } })) {
    if (accountantOf(context, orgId).acompanhamento?.parceiroId === id)
      saveAccountant(context, orgId, (contador) => ({ ...contador, acompanhamento: undefined }));
  }
}
