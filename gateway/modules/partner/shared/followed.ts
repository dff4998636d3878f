/** Which companies an accountant follows: those that name him, and that he has accepted. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { Context } from "../../../core/context.ts";

export function follows(context: Context, orgId: string): boolean {
  const { email, acompanhamento } = context.records(ConfigSchema, orgId).find(orgId)?.dfe?.contador ?? {};
  return acompanhamento?.situacao === "CONTADOR_ACOMPANHAMENTO_SITUACAO_ATIVO" && Boolean(email) && email?.toLowerCase() === context.user.email?.toLowerCase();
}

export const followedOrgs = (context: Context) => context.orgs.list().filter(({ id = "" }) => follows(context, id));
