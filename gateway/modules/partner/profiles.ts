/** Profiles of accountants, whose accounts are ordinary user accounts. */
import { ParceiroSchema, type ParceiroJson, type SessaoJson } from "#schema/parceiro/parceiro_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import type { Context } from "../../core/context.ts";

/**
 * Stores one profile per accountant under the id of the user account. Until one is saved, reads
 * fall back to the account's id and name, and saving starts from the same fallback, so a partial
 * change keeps the rest.
 */
export const profiles = (context: Context) => context.records(ParceiroSchema, "");

export const profileOf = (context: Context, { id, name }: UserJson): ParceiroJson =>
  profiles(context).find(id!) ?? { id, nome: name };

/**
 * Only changes to these fields renew dadosDesde; a new escritorio alone does not.
 */
const told = ["nome", "crc", "cpfCnpj", "cnpjEscritorio", "telefone"] as const satisfies (keyof ParceiroJson)[];

export function saveProfile(context: Context, user: UserJson, changes: ParceiroJson): ParceiroJson {
  const before = profiles(context).find(user.id!);
  // The id comes last, so that changes cannot replace it.
  const next: ParceiroJson = { ...profileOf(context, user), ...changes, id: user.id };
  // A missing value equals an empty one, so clearing an unset field is no news.
  const isNews = told.some((name) => (before?.[name] ?? "") !== (next[name] ?? ""));
  const record = { ...next, dadosDesde: isNews ? new Date().toISOString() : before?.dadosDesde };
  return before ? profiles(context).update(user.id!, record) : profiles(context).create(record, user.id!);
}

export function sessionView(context: Context, user: UserJson): SessaoJson {
  const { nome, escritorio, crc } = profileOf(context, user);
  return { id: user.id, nome, email: user.email, escritorio, crc };
}
