// A running system of its own for each file of journeys: the built client, an empty data folder, a free port.
import { rm } from "node:fs/promises";
import { after, afterEach, before, beforeEach } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { chromium, type Browser, type BrowserContext, type BrowserContextOptions, type Page } from "playwright-core";
import { startGateway } from "../gateway/gateway.ts";
import { copyOfSamples, password, user } from "../gateway/testData.ts";

export { password, user };

export interface System {
  url: string;
  browser: Browser;
  /** A page of a browser of its own, with nothing stored. What the page reports as a fault fails the journey. */
  open(path?: string, options?: BrowserContextOptions): Promise<Page>;
  /** Signs in and waits for the main layout. */
  signIn(options?: BrowserContextOptions & { path?: string; user?: string; password?: string }): Promise<Page>;
}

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

const wholeBrowser = process.env.ORBIVA_CHROMIUM || "/usr/bin/chromium";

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

/** Whoever runs a server knows this year's rate, whatever the day. */
process.env.ORBIVA_CBS ??= [0, 1].map((next) => `${new Date().getFullYear() + next}=8,8`).join(" ");

/** So many days from today, as people write it. */
export const dayAhead = (days: number) =>
  new Date(Date.now() + days * 86_400_000).toLocaleDateString("pt-BR", { timeZone: "America/Sao_Paulo" });

/** Ticks the box that tells people from programs. What checks it answers a moment later. */
export async function passAsPerson(page: Page): Promise<void> {
  await page.getByLabel("Sou uma pessoa").check();
  await page.locator("label[aria-busy]", { hasText: "Sou uma pessoa" }).waitFor({ state: "detached" });
}

/** Asks again until it is so: for what no page shows by itself. */
export async function until(isSo: () => Promise<unknown>): Promise<void> {
  const end = Date.now() + 60_000;
  while (!(await isSo())) {
    if (Date.now() > end) throw new Error(`It did not become so: ${isSo}`);
    await pause(200);
  }
}

export async function openContext(browser: Browser, options: BrowserContextOptions = desktop) {
  const context = await browser.newContext({ locale: "pt-BR", timezoneId: "America/Sao_Paulo", ...options });
  // For its pages, and for `route.fetch()`, which asks the page for no patience.
  context.setDefaultTimeout(60_000);
  if (isOtherDay) await context.clock.install({ time: Date.now() });
  return context;
}

/**
 * Call once at the top of a file of journeys. The browser without windows, which is there for tests, spares a good part of
 * the work; what shows notifications needs the `whole` one, and the site's service worker.
 */
export function useSystem({ whole = false } = {}): System {
  const system = {} as System;
  const faults: string[] = [];
  let windows: BrowserContext[] = [];
  let stop = async () => {};

  before(async () => {
    const dataFolder = await copyOfSamples();
    const gateway = await startGateway({ port: 0, dataFolder });
    const browser = await chromium.launch(whole ? { ...browserOptions, executablePath: wholeBrowser } : browserOptions);
    Object.assign(system, { url: gateway.address, browser });
    stop = async () => {
      await browser.close();
      await gateway.close();
      await rm(dataFolder, { recursive: true, force: true, maxRetries: 5 });
    };
  });

  after(async () => {
    await stop();
    if (faults.length) throw new Error(`The pages reported faults:\n${faults.join("\n")}`);
  });

  // A page left open goes on working, and takes its time from the next journey. Those that a file opens for all its
  // journeys stay.
  beforeEach(() => void (windows = []));
  afterEach(async () => void (await Promise.all(windows.map((context) => context.close()))));

  system.open = async (path = "/", options = desktop) => {
    // Filling the worker's cache anew for each window takes longer than most of what is done in it.
    const serviceWorkers = whole ? "allow" : "block";
    const context = await openContext(system.browser, { serviceWorkers, ...options });
    windows.push(context);
    const page = await context.newPage();
    page.on("pageerror", (error) => faults.push(`${page.url()}: ${error.stack ?? error}`));
    await page.goto(system.url + path);
    return page;
  };

  system.signIn = async ({ path = "/", user: name = user, password: secret = password, ...options } = desktop) => {
    const page = await system.open(path, options);
    await page.getByRole("textbox", { name: "E-mail" }).fill(name);
    await page.getByLabel("Senha", { exact: true }).fill(secret);
    await page.keyboard.press("Enter");
    await page.waitForURL((address) => address.pathname !== "/login");
    return page;
  };

  return system;
}
