// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { captureSignupTracking, detectSignupSurface, readSignupTracking } from "./tracking";

const visit = (query: Record<string, string>) => ({ query });

beforeEach(() => localStorage.clear());
// Stubbed globals would otherwise reach the next case and change the surface found there.
afterEach(() => vi.unstubAllGlobals());

it("keeps the first referrer and the newest campaign, and reports those of the visit itself", () => {
  captureSignupTracking(visit({ ref: "A", lp: "X", utm_source: "feira" }));
  const second = visit({ ref: "B", lp: "Y", utm_source: "radio", utm_term: "" });
  // Referrer A and landing page X stay from the first visit, while "radio" replaces "feira"; the
  // empty `utm_term` is not stored.
  captureSignupTracking(second);
  expect(readSignupTracking(visit({}))).toMatchObject({
    referrer: "A",
    landingPage: "X",
    utmSource: "radio",
    utmTerm: "",
  });
  // Values in the address come before stored ones, so B and Y are reported although A and X are
  // kept.
  expect(readSignupTracking(second)).toMatchObject({ referrer: "B", landingPage: "Y" });
  // An empty parameter must not erase the stored campaign.
  captureSignupTracking(visit({ utm_source: "" }));
  expect(readSignupTracking(visit({})).utmSource).toBe("radio");
});

it.each([
  ["web", {}],
  ["pwa", { matchMedia: (query: string) => ({ matches: query === "(display-mode: standalone)" }) }],
  ["app_android", { Capacitor: { isNativePlatform: () => true, getPlatform: () => "android" } }],
  ["app_ios", { Capacitor: { isNativePlatform: () => true, getPlatform: () => "ios" } }],
])("knows where it runs: %s", (surface, globals) => {
  // The "web" case stubs nothing and so shows the result when neither sign of an installed app is
  // present.
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
  expect(detectSignupSurface()).toBe(surface);
});
