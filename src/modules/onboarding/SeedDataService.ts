import { OnboardingService as calls } from "#schema/onboarding/onboarding_calls.js";
import { OnceKeys } from "@/core/services/once";
import { ServiceTransport } from "@/core/services/ServiceTransport";

/** Example data of the current company, and the end of the user's first steps. */
export class SeedDataService extends ServiceTransport {
  private readonly once = new OnceKeys();

  getSeedStatus() {
    return this.call(calls.getSeedStatus, {});
  }

  generateSeedData() {
    return this.call(calls.generateSeedData, {}, { once: this.once.of("generate") });
  }

  /** What somebody has changed or used in the meantime stays. */
  removeSeedData() {
    return this.call(calls.removeSeedData, {}, { once: this.once.of("remove") });
  }

  completeOnboarding() {
    return this.call(calls.complete, {});
  }
}
