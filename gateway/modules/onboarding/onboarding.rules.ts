/** First steps of a user, and the example data of his company. */
import { OnboardingService } from "#schema/onboarding/onboarding_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { addExamples, countExamples, removeExamples } from "../../core/samples/examples.ts";
import { rule } from "../../core/rules.ts";
import { loadExamples } from "../../core/samples/samples.ts";

/** Marks a user's first steps as done. */
export function completeOnboarding({ users }: Context, { id, ...user }: UserJson): void {
  // The former metadata is spread first, so its other keys stay and a second call replaces the
  // earlier time. Without settings the spread adds nothing.
  const metadata = { ...user.settings?.metadata, onboardingCompleted: new Date().toISOString() };
  users.update(id!, { ...user, settings: { ...user.settings, metadata } });
}

rule(OnboardingService.method.complete, (_request, context) => {
  completeOnboarding(context, context.user);
  return {};
});

/**
 * Answers both the status request and the one that has just added examples. Zero records give
 * `active: false`.
 */
function statusOf(context: Context) {
  const records = countExamples(context);
  return { active: records > 0, records };
}

rule(OnboardingService.method.getSeedStatus, (_request, context) => statusOf(context));

rule(OnboardingService.method.generateSeedData, async (_request, context) => {
  const samples = await loadExamples();
  // Counted after the await, with no other await before the examples are added. Counted earlier,
  // two requests waiting for the samples at once could both find none and both add theirs.
  if (countExamples(context)) throw invalid("A empresa já tem dados de exemplo.");
  addExamples(context, samples, "small");
  return statusOf(context);
});

rule(OnboardingService.method.removeSeedData, (_request, context) => removeExamples(context));
