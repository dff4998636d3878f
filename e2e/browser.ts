/** The browser of the journeys, of the bench and of the pictures of the lessons. */
import { chromium, type Browser, type BrowserContextOptions } from "playwright-core";

export const desktop = { viewport: { width: 1366, height: 768 } };
export const phone = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/**
 * What the library turns off by itself, which it names in the same argument, and the lists below the address bar: nobody
 * opens them here, and to draw them anew for each window takes several times as long as our own pages do.
 */
const unused = [
  "AvoidCorsURLLoaderRestartOnRedirect",
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsFirstBalancedModeAutoEnable",
  "HttpsUpgrades",
  "LensOverlay",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  "PaintHolding",
  "PreconnectToSearch",
  "AudioServiceOutOfProcess",
  "SpareRendererForSitePerProcess",
  "AimEnabled",
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
];
export const without = (...features: string[]) => `--disable-features=${[...unused, ...features].join()}`;

/** Under `faketime` the journeys go on another day. A browser can't live with it: its pages get their time apart. */
const isOtherDay = process.env.LD_PRELOAD?.includes("faketime") ?? false;
const browserEnvironment = Object.fromEntries(
  Object.entries(process.env).filter(([name]) => !isOtherDay || !/^(LD_PRELOAD|FAKETIME.*)$/.test(name)),
);

export const wholeBrowser = process.env.ORBIVA_CHROMIUM || "/usr/bin/chromium";

export const browserOptions = {
  executablePath: process.env.ORBIVA_HEADLESS_SHELL || wholeBrowser,
  env: browserEnvironment,
  args: [
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-sync",
    "--no-first-run",
    without(),
  ],
};
export const launch = () => chromium.launch(browserOptions);

export async function openContext(browser: Browser, options: BrowserContextOptions = desktop) {
  const context = await browser.newContext({ locale: "pt-BR", timezoneId: "America/Sao_Paulo", ...options });
  // For its pages, and for `route.fetch()`, which asks the page for no patience.
  context.setDefaultTimeout(60_000);
  if (isOtherDay) await context.clock.install({ time: Date.now() });
  return context;
}
