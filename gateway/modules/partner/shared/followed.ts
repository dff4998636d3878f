/**
 * Which companies an accountant follows: those that invited him, and where both sides still have the address to which
 * the company said yes. Every call asks anew, so that what is taken away is gone with the next click.
 */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type { ContadorAcompanhamentoJson, ContadorJson } from "#schema/config/fiscal_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import { VinculoSchema } from "#schema/parceiro/parceiro_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { channelAddress } from "../../../../src/core/realtime/channels.ts";
import { closedBecause, Context } from "../../../core/context.ts";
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

/** Companies that have ever said yes to the address: what holds of it now, `accountantOf` tells. */
export const orgsNaming = (context: Context, email: string | undefined): OrgJson[] =>
  plainEmail(email)
    ? links(context)
        .list({ match: { email: plainEmail(email) } })
        .flatMap(({ orgId }) => context.orgs.find(orgId!) ?? [])
        .filter((org) => !closedBecause(org))
    : [];

/** For calls of the partners' portal. */
export const followedOrgs = (context: Context): OrgJson[] =>
  orgsNaming(context, context.partner.email).filter(({ id }) =>
    isFollowedBy(accountantOf(context, id!), context.partner),
  );

export function follows(context: Context, orgId: string): boolean {
  const org = orgId ? context.orgs.find(orgId) : undefined;
  return Boolean(org) && !closedBecause(org!) && isFollowedBy(accountantOf(context, orgId), context.partner);
}

/** The records of a company that the accountant follows; all others do not exist for him. */
export function clientOf(context: Context, orgId = ""): Context {
  if (!follows(context, orgId)) throw notFound("Você não acompanha esta empresa.");
  return new Context(context.store, { partner: context.partner, orgId });
}

/** Writes what a company keeps of its accountant; its open pages take it over. */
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

/** An invitation and an access belong to one address: with another one there is neither. */
export function forAddress(
  loaded: ConfigJson | undefined,
  { email, acompanhamento }: ContadorJson,
): ContadorAcompanhamentoJson | undefined {
  return plainEmail(loaded?.dfe?.contador?.email) === plainEmail(email) ? acompanhamento : undefined;
}

/** Whoever has a new address begins anew, also should he take the old one back; `user` still has the old one. */
export function endFollowing(context: Context, { id, email }: UserJson): void {
  for (const { orgId = "" } of links(context).list({ match: { email: plainEmail(email) } })) {
    if (accountantOf(context, orgId).acompanhamento?.parceiroId === id)
      saveAccountant(context, orgId, (contador) => ({ ...contador, acompanhamento: undefined }));
  }
}
