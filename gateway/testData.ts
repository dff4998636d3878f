/** For tests: the data of a first start, made once for everybody and copied for each who needs them. */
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

/** Changes with everything that may make other data, and each day, because samples tell of today. */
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

/** The process that makes the data, while it does. */
function isMadeBy(lock: string): boolean {
  try {
    process.kill(Number(readFileSync(lock, "utf8")), 0);
    return true;
  } catch {
    return false;
  }
}

/** Makes the data if they are not there, and answers with their folder, which belongs to nobody. */
export async function prepareSamples(): Promise<string> {
  const folder = join(cache, `data-${stamp()}`);
  const lock = `${folder}.lock`;
  mkdirSync(cache, { recursive: true });
  // One test makes them, and those beside it wait.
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
 * All processes of the unit tests begin at one moment (`scripts/clock.js`). What they find must not be from later, so it is
 * made by one whose clock is two hours behind.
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
  // Not by the clock: that of the unit tests runs ahead of the disk's.
  const now = statSync(making).mtimeMs;
  for (const name of readdirSync(cache)) {
    const path = join(cache, name);
    // Another run may still copy the ones from before the last change.
    if (/^(data|making)-/.test(name) && !name.endsWith(".lock") && now - statSync(path).mtimeMs > 3_600_000)
      rmSync(path, { recursive: true, force: true });
  }
  await fill(making);
  try {
    renameSync(making, folder);
  } catch (error) {
    rmSync(making, { recursive: true });
    // A test beside this one was quicker after all.
    if (!existsSync(folder)) throw error;
  }
}

/** A folder of one's own, for `startGateway`. */
export async function copyOfSamples(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "orbiva-"));
  cpSync(await prepareSamples(), folder, { recursive: true });
  return folder;
}
