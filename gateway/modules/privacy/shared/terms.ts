/** Current legal texts, and their acceptances, each of which includes a hash of the exact text. */
import type { TermAcceptedJson } from "#schema/org/org_pb.js";
import { AcceptanceSchema, TermSchema, type AcceptanceJson, type TermJson } from "#schema/privacy/privacy_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { digest } from "../../../core/digest.ts";

/** Publishes a new version, which all users must accept again. */
export function publishTerm(context: Context, term: TermJson, publishedAt = new Date()): TermJson {
  const { slug = "", version = "", content = "" } = term;
  if (versionsOf(context, slug).some((known) => known.version === version))
    throw invalid(`A versão ${version} já foi publicada.`, "term.version");
  const contentHash = digest(content);
  return context.records(TermSchema).create({ ...term, contentHash, publishedAt: publishedAt.toISOString() });
}

const newestFirst = (a: TermJson, b: TermJson) => b.publishedAt!.localeCompare(a.publishedAt!);

export const versionsOf = (context: Context, slug: string): TermJson[] =>
  context.records(TermSchema, "").list({ match: { slug } }).sort(newestFirst);

export function termsInForce(context: Context): TermJson[] {
  const current = new Map<string, TermJson>();
  for (const term of context.records(TermSchema, "").list().sort(newestFirst))
    if (!current.has(term.slug!)) current.set(term.slug!, term);
  return [...current.values()];
}

/** What a person has accepted, newest first. */
export const acceptancesOf = (context: Context, userId: string): AcceptanceJson[] =>
  context
    .records(AcceptanceSchema, "")
    .list({ match: { subjectId: userId }, orderBy: [{ fieldName: "acceptedAt", direction: "DESC" }] });

export function acceptTerm(context: Context, userId: string, term: TermJson, surface = ""): AcceptanceJson {
  const { slug: termSlug, version: termVersion, contentHash } = term;
  const known = acceptancesOf(context, userId).find(
    (acceptance) => acceptance.termSlug === termSlug && acceptance.contentHash === contentHash && !acceptance.revokedAt,
  );
  const acceptance = {
    subjectId: userId,
    termSlug,
    termVersion,
    contentHash,
    surface,
    acceptedAt: new Date().toISOString(),
    ip: context.caller.ip,
  };
  return known ?? context.records(AcceptanceSchema, "").create(acceptance);
}

/** Accepts all required texts, at a registration or an invitation. Answers the proofs by text. */
export function acceptRequiredTerms(
  context: Context,
  { id, name }: UserJson,
  surface?: string,
): Record<string, TermAcceptedJson> {
  const accepted = termsInForce(context)
    .filter(({ optional }) => !optional)
    .map((term) => acceptTerm(context, id!, term, surface));
  return Object.fromEntries(
    accepted.map(({ termSlug, termVersion: version, contentHash, acceptedAt, ip }) => [
      termSlug!,
      {
        version,
        contentHash,
        acceptedAt: String(Date.parse(acceptedAt!)),
        acceptedBy: id,
        acceptedByName: name,
        ip,
        surface,
      },
    ]),
  );
}
