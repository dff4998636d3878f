/** A running system of its own for each file of journeys: the built client, an empty data folder, a free port. */
import assert from "node:assert/strict";
import { rm } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";
import { chromium, type Browser, type BrowserContext, type BrowserContextOptions, type Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach } from "vitest";
import { forgetAll } from "../gateway/core/starting.ts";
import { startGateway } from "../gateway/gateway.ts";
import { copyOfSamples, password, user } from "../gateway/testData.ts";
import { browserOptions, desktop, openContext, phone, wholeBrowser } from "./browser.ts";

export { desktop, password, phone, user };

export interface System {
  url: string;
  browser: Browser;
  /** A page of a browser of its own, with nothing stored. What the page reports as a fault fails the journey. */
  open(path?: string, options?: BrowserContextOptions): Promise<Page>;
  /** Signs in and waits for the main layout. */
  signIn(options?: BrowserContextOptions & { path?: string; user?: string; password?: string }): Promise<Page>;
}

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

/** What the page's user asks the server himself. */
export async function askAs<T>(page: Page, verb: string, path: string, body?: object): Promise<T> {
  const { token, org } = await page.evaluate(() => ({
    token: JSON.parse(sessionStorage.getItem("infoLogin")!).token as string,
    org: JSON.parse(sessionStorage.getItem("currentOrg")!).id as string,
  }));
  const answer = await fetch(new URL(`/api${path}`, page.url()), {
    method: verb,
    headers: { token, org, "grpc-metadata-tenant": org },
    ...(body && { body: JSON.stringify(body) }),
  });
  const text = await answer.text();
  assert.ok(answer.ok, `${verb} ${path}: ${text}`);
  return JSON.parse(text) as T;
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

  beforeAll(async () => {
    const dataFolder = await copyOfSamples();
    const gateway = await startGateway({ port: 0, dataFolder });
    const browser = await chromium.launch(whole ? { ...browserOptions, executablePath: wholeBrowser } : browserOptions);
    Object.assign(system, { url: gateway.address, browser });
    stop = async () => {
      await browser.close();
      await gateway.close();
      forgetAll();
      await rm(dataFolder, { recursive: true, force: true, maxRetries: 5 });
    };
  });

  afterAll(async () => {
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
