/** Legal texts and their acceptance, requests about personal data, and unsubscribing from mailings. */
import {
  AcceptanceSchema,
  PrivacyRequestSchema,
  SubscriptionService,
  TermsService,
  TermVersionService,
  type PendingTermJson,
} from "#schema/privacy/privacy_pb.js";
import { privacyRequestTypes } from "../../../src/modules/privacy/shared/requestTypes.ts";
import { Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { sendMail } from "../../core/outbox.ts";
import { rule } from "../../core/rules.ts";
import { describe, readerOf, setSubscription } from "./shared/subscriptions.ts";
import { acceptancesOf, acceptTerm, publishTerm, termsInForce, versionsOf } from "./shared/terms.ts";

/**
 * Goes to the inbox of the maker's company, not to that of the company whose user asks.
 */
const request = defineEvent({
  key: "sistema.privacidade",
  name: "Pedidos sobre dados pessoais",
  description: "Um usuário pediu acesso, correção ou exclusão dos seus dados",
  group: "sistema",
});

/**
 * Callers take the first version as the current one without checking for an empty list, because an
 * unknown slug has already ended here.
 */
function findVersions(context: Context, slug: string) {
  const versions = versionsOf(context, slug);
  if (!versions.length) throw notFound("Este documento não existe.");
  return versions;
}

/** Users can accept only for themselves. */
function subjectOf({ user }: Context, subjectId?: string): string {
  // Without a subjectId the signed-in user is meant.
  if (subjectId && subjectId !== user.id) throw forbidden("Cada pessoa cuida dos próprios termos.");
  return user.id!;
}

rule(TermsService.method.getCurrent, ({ slug = "" }, context) => ({ term: findVersions(context, slug)[0] }));

rule(TermsService.method.getTerm, ({ slug = "" }, context) => {
  const versions = findVersions(context, slug);
  return { term: versions[0], versions };
});

rule(TermsService.method.accept, ({ subjectId, termSlug = "", termVersion, contentHash, surface }, context) => {
  const userId = subjectOf(context, subjectId);
  const [current] = findVersions(context, termSlug);
  // Both must match: the version alone would let through a right number with the hash of another
  // text, and the proof would then name words that the user never saw.
  if (current.version !== termVersion || current.contentHash !== contentHash) {
    throw invalid("Este texto mudou enquanto você o lia. Abra a versão atual e aceite de novo.", "termVersion");
  }
  return { acceptance: acceptTerm(context, userId, current, surface) };
});

rule(TermsService.method.revoke, ({ subjectId, termSlug = "" }, context) => {
  const userId = subjectOf(context, subjectId);
  // The current version decides whether a term can be withdrawn, whichever one the user had
  // accepted.
  if (!findVersions(context, termSlug)[0].optional) {
    throw invalid(
      "Sem estes termos não é possível usar o sistema. Para encerrar a conta, faça um pedido de exclusão dos dados.",
      "termSlug",
    );
  }
  const revokedAt = new Date().toISOString();
  // A user may have accepted several versions of one term. All of them are withdrawn together with
  // the same time, and those withdrawn before keep theirs. The records stay as proof.
  context.transaction(() => {
    for (const acceptance of acceptancesOf(context, userId)) {
      if (acceptance.termSlug !== termSlug || acceptance.revokedAt) continue;
      context.records(AcceptanceSchema, "").update(acceptance.id!, { ...acceptance, revokedAt });
    }
  });
  return {};
});

// Withdrawn acceptances are listed too, unlike in checkPending, which skips them.
rule(TermsService.method.getAcceptances, ({ subjectId, termSlug }, context) => ({
  acceptances: acceptancesOf(context, subjectOf(context, subjectId)).filter(
    (acceptance) => !termSlug || acceptance.termSlug === termSlug,
  ),
}));

rule(TermsService.method.checkPending, ({ subjectId, requiredOnly }, context) => {
  const accepted = acceptancesOf(context, subjectOf(context, subjectId)).filter(({ revokedAt }) => !revokedAt);
  const pending = termsInForce(context).flatMap(({ id: _, ...term }): PendingTermJson[] => {
    // Takes the first match, so it counts on the newest acceptance coming first; an older one in
    // front would make an accepted text look pending. Whoever accepted version 1 while 2 is in
    // force gets the term back with acceptedVersion "1", since the hashes differ.
    const last = accepted.find(({ termSlug }) => termSlug === term.slug);
    return last?.contentHash === term.contentHash ? [] : [{ ...term, acceptedVersion: last?.termVersion }];
  });
  return { pendingTerms: requiredOnly ? pending.filter(({ optional }) => !optional) : pending };
});

rule(TermsService.method.notifyPrivacy, ({ requestType = "", description = "" }, context) => {
  const { id: userId, name: userName, email } = context.user;
  const type = privacyRequestTypes.find(({ value }) => value === requestType)?.text;
  // An unknown type is turned down before anything is stored or sent.
  if (!type) throw invalid("Escolha o que você quer pedir.", "requestType");
  const createdAt = new Date().toISOString();
  const { id } = context
    .records(PrivacyRequestSchema, "")
    .create({ requestType, description, userId, userName, email, createdAt });
  // The protocol is the end of the record's id, so a number quoted by the user leads back to his
  // request.
  const protocol = id!.slice(-8).toUpperCase();
  // The notice needs a context of the maker's company, as the caller's own would put it in the
  // wrong inbox.
  notify(new Context(context.store, { orgId: MAKER }), {
    event: request,
    title: `${type}: pedido de ${userName}`,
    body: [`Protocolo ${protocol}, ${email}`, description].filter(Boolean).join("\n"),
    priority: "PRIORITY_HIGH",
  });
  sendMail(context, {
    to: email!,
    subject: `Recebemos o seu pedido ${protocol}`,
    text: [`Olá, ${userName}.`, `Pedido: ${type}.`, description, "Respondemos por este e-mail em até 15 dias."]
      .filter(Boolean)
      .join("\n\n"),
  });
  return { protocol };
});

rule(TermVersionService.method.create, ({ term = {} }, context) => ({ term: publishTerm(context, term) }));

// Needs no signed-in user: the token alone tells the company and the address.
rule(SubscriptionService.method.get, ({ token = "" }, { store }) => ({
  subscription: describe(readerOf(store, token)),
}));

// A request without subscribed counts as leaving. The answer is read from the store after the
// change, so it shows what now holds.
rule(SubscriptionService.method.set, ({ token = "", subscribed = false, reason }, { store }) => {
  const reader = readerOf(store, token);
  setSubscription(reader, subscribed, reason);
  return { subscription: describe(reader) };
});
