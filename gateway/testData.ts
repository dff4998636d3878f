/** For tests: the data of a first start, made once and copied for each test that needs them. */
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { startGateway } from "./gateway.ts";

/** The first user; the colleagues of the samples have the same password. */
export const user = "ana@exemplo.com.br";
export const password = "Jornada-2026";

const root = fileURLToPath(new URL("..", import.meta.url));
const cache = join(root, "node_modules/.cache/orbiva");

/** Cache key of the data: changes with the code that makes them, and each day, because samples have dates around today. */
function stamp(): string {
  const hash = createHash("sha256").update(new Date().toDateString());
  for (const folder of ["gateway", "schema/gen", "src/core", "src/modules"]) {
    for (const entry of readdirSync(join(root, folder), { recursive: true, withFileTypes: true })) {
      if (!/\.(ts|js)$/.test(entry.name) || entry.name.endsWith(".test.ts")) continue;
      const path = join(entry.parentPath, entry.name);
      hash.update(`${path} ${statSync(path).mtimeMs}\n`);
    }
  }
  return hash.digest("hex").slice(0, 16);
}

/** Whether the process that holds the lock is still running. */
function isMadeBy(lock: string): boolean {
  try {
    process.kill(Number(readFileSync(lock, "utf8")), 0);
    return true;
  } catch {
    return false;
  }
}

/** Makes the data if they are missing, and answers their folder, which no test may change. */
export async function prepareSamples(): Promise<string> {
  const folder = join(cache, `data-${stamp()}`);
  const lock = `${folder}.lock`;
  mkdirSync(cache, { recursive: true });
  // One test makes the data, while parallel ones wait.
  while (!existsSync(folder)) {
    try {
      writeFileSync(lock, String(process.pid), { flag: "wx" });
    } catch {
      await pause(100);
      if (!isMadeBy(lock)) rmSync(lock, { force: true });
      continue;
    }
    try {
      if (!existsSync(folder)) await makeData(folder);
    } finally {
      rmSync(lock, { force: true });
    }
  }
  return folder;
}

export const startOnce = async (dataFolder: string): Promise<void> =>
  (await startGateway({ port: 0, dataFolder, email: user, password })).close();

/**
 * All unit tests begin at one fixed moment (`scripts/clock.js`). The data must not be newer, so they are made with a clock
 * two hours behind.
 */
async function fill(folder: string): Promise<void> {
  const clock = process.env.ORBIVA_TEST_CLOCK;
  if (!clock) return startOnce(folder);
  const work = `(await import(${JSON.stringify(import.meta.url)})).startOnce(${JSON.stringify(folder)})`;
  await promisify(execFile)(process.execPath, ["--input-type=module", "--eval", `await ${work}`], {
    env: { ...process.env, ORBIVA_TEST_CLOCK: String(Number(clock) - 7_200_000) },
  });
}

async function makeData(folder: string): Promise<void> {
  const making = mkdtempSync(join(cache, "making-"));
  // Use the disk's time, since the clock of the unit tests is ahead of it.
  const now = statSync(making).mtimeMs;
  for (const name of readdirSync(cache)) {
    const path = join(cache, name);
    // Keep recent folders: another run may still be copying them.
    if (/^(data|making)-/.test(name) && !name.endsWith(".lock") && now - statSync(path).mtimeMs > 3_600_000)
      rmSync(path, { recursive: true, force: true });
  }
  await fill(making);
  try {
    renameSync(making, folder);
  } catch (error) {
    rmSync(making, { recursive: true });
    // A parallel test was quicker.
    if (!existsSync(folder)) throw error;
  }
}

/** A copy of the data for one test, for `startGateway`. */
export async function copyOfSamples(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "orbiva-"));
  cpSync(await prepareSamples(), folder, { recursive: true });
  return folder;
}
