// A running system of its own for each file of journeys: the built client, an empty data folder, a free port.
import { spawn } from "node:child_process";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before } from "node:test";
import { fileURLToPath } from "node:url";
import { chromium, type Browser, type BrowserContextOptions, type Page } from "playwright-core";

export const user = "ana@exemplo.com.br";
export const password = "Jornada-2026";

const root = fileURLToPath(new URL("..", import.meta.url));

function freePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const probe = createServer().once("error", reject);
    probe.listen(0, "127.0.0.1", () => {
      const { port } = probe.address() as { port: number };
      probe.close(() => resolve(port));
    });
  });
}

async function startGateway(data: string, env: Record<string, string>) {
  const port = await freePort();
  const child = spawn(process.execPath, ["--disable-warning=ExperimentalWarning", "gateway/main.ts"], {
    cwd: root,
    env: { ...process.env, PORT: String(port), ORBIVA_DATA: data, ORBIVA_USER: user, ORBIVA_PASSWORD: password, ...env },
    stdio: ["ignore", "pipe", "pipe"],
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) stream.on("data", (part) => (output += part));
  const url = `http://127.0.0.1:${port}`;
  for (let tries = 0; ; tries++) {
    if (child.exitCode !== null || tries > 300) throw new Error(`The gateway did not start:\n${output}`);
    const ready = await fetch(`${url}/api/health`).then((answer) => answer.ok, () => false);
    if (ready) return { url, child };
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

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

/** Call once at the top of a file of journeys. */
export function useSystem(env: Record<string, string> = {}): System {
  const system = {} as System;
  const faults: string[] = [];
  let stop = async () => {};

  before(async () => {
    const data = await mkdtemp(join(tmpdir(), "orbiva-"));
    const gateway = await startGateway(data, env);
    const browser = await chromium.launch({
      executablePath: process.env.ORBIVA_CHROMIUM || "/usr/bin/chromium",
      args: ["--disable-background-networking", "--disable-component-update", "--disable-sync", "--no-first-run"],
    });
    system.url = gateway.url;
    system.browser = browser;
    stop = async () => {
      await browser.close();
      gateway.child.kill();
      await rm(data, { recursive: true, force: true, maxRetries: 5 });
    };
  });

  after(async () => {
    await stop();
    if (faults.length) throw new Error(`The pages reported faults:\n${faults.join("\n")}`);
  });

  system.open = async (path = "/", options = desktop) => {
    const context = await system.browser.newContext({ locale: "pt-BR", timezoneId: "America/Sao_Paulo", ...options });
    const page = await context.newPage();
    page.setDefaultTimeout(15_000);
    page.on("pageerror", (error) => faults.push(`${page.url()}: ${error.stack ?? error}`));
    await page.goto(system.url + path);
    return page;
  };

  system.signIn = async ({ path = "/", user: name = user, password: secret = password, ...options } = desktop) => {
    const page = await system.open("/login", options);
    await page.getByRole("textbox", { name: "E-mail" }).fill(name);
    await page.getByLabel("Senha", { exact: true }).fill(secret);
    await page.keyboard.press("Enter");
    await page.getByRole("navigation").first().waitFor();
    if (path !== "/") await page.goto(system.url + path);
    return page;
  };

  return system;
}
