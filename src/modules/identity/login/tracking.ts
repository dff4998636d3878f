/*
 * Keeps in localStorage which link or site brought a visitor, and gives it back for the sign-up.
 * `captureSignupTracking` stores the values of a visit; `readSignupTracking` prefers those of the
 * current route and falls back on the stored ones. Both build their keys through `storageKey`, so
 * changing its prefix would cut off the values already kept.
 */
import type { RouteLocationNormalizedLoaded } from "vue-router";
import { isPhoneApp, phonePlatform } from "@/core/phoneApp";
import type { SignupTracking } from "@/modules/identity/AuthService";

/** The newest value wins. */
const campaign = {
  utm_source: "utmSource",
  utm_medium: "utmMedium",
  utm_campaign: "utmCampaign",
  utm_content: "utmContent",
  utm_term: "utmTerm",
  campaign_id: "campaignId",
} as const;

const storageKey = (parameter: string) => `signup:${parameter}`;

type Route = Pick<RouteLocationNormalizedLoaded, "query">;
/**
 * A repeated parameter counts once: `?ref=A&ref=B` gives "A". An absent one gives the empty text.
 */
const valueOf = ({ query }: Route, parameter: string) => String([query[parameter]].flat()[0] ?? "");

/** The site from which the visitor came, when no link names one. */
function fallbackReferrer(): string {
  // `URL.parse` gives null for an empty or malformed referrer instead of throwing.
  const origin = URL.parse(document.referrer)?.origin ?? "";
  return origin === location.origin ? "" : origin;
}

export function detectSignupSurface(): string {
  if (typeof window === "undefined") return "";
  if (isPhoneApp()) return phonePlatform() === "ios" ? "app_ios" : "app_android";
  const isInstalled =
    matchMedia("(display-mode: standalone)").matches || (navigator as { standalone?: boolean }).standalone;
  return isInstalled ? "pwa" : "web";
}

/** Remembers what brought the visitor here, for the day on which he signs up. */
export function captureSignupTracking(route: Route): void {
  if (typeof window === "undefined") return;
  // Empty values store nothing. With `onlyFirst` a stored value stays: ref A and then B keeps A.
  const keep = (parameter: string, value: string, onlyFirst = false) => {
    if (value && !(onlyFirst && localStorage.getItem(storageKey(parameter)))) {
      localStorage.setItem(storageKey(parameter), value);
    }
  };
  for (const parameter of Object.keys(campaign)) keep(parameter, valueOf(route, parameter));
  // The fallback fills the same slot as a link's `ref`, so it too blocks later referrers.
  keep("ref", valueOf(route, "ref") || fallbackReferrer(), true);
  keep("lp", valueOf(route, "lp"), true);
}

/** What the sign-up reports: this visit's own values before those of earlier ones. */
export function readSignupTracking(route: Route): Required<SignupTracking> {
  const read = (parameter: string) => valueOf(route, parameter) || localStorage.getItem(storageKey(parameter)) || "";
  const values = Object.entries(campaign).map(([parameter, field]) => [field, read(parameter)]);
  return {
    ...(Object.fromEntries(values) as Record<(typeof campaign)[keyof typeof campaign], string>),
    signupSurface: detectSignupSurface(),
    referrer: read("ref") || fallbackReferrer(),
    landingPage: read("lp"),
  };
}
