// What start, test and bench share. Runs on plain Node 20 before anything is installed.
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));
export const dist = join(root, "dist");
const windows = process.platform === "win32";
const bin = join(root, "node_modules/.bin");

/** The Node that the project brings, so that everything runs on the same one everywhere. */
export const node = join(root, "node_modules/node/bin", windows ? "node.exe" : "node");

/** Environment of the gateway: a cache of compiled scripts for quicker starts and, on Linux, malloc settings that give freed memory back. */
export const gatewayEnvironment = {
  MALLOC_ARENA_MAX: "2",
  MALLOC_TRIM_THRESHOLD_: "1000000",
  NODE_COMPILE_CACHE: join(root, "node_modules/.cache/node"),
};
/**
 * What Node is told for the gateway. Nearly all that it reads at the start stays; with room for it from the beginning, Node needn't copy it from one
 * small place to the next, which took a sixth of the start.
 */
export const gatewayOptions = [
  "--disable-warning=ExperimentalWarning",
  "--min-semi-space-size=16",
  "--import=./gateway/quickImports.ts",
];
/** Environment of tests: data need not survive a power cut, and large memory pages are quicker. */
export const testEnvironment = {
  NODE_COMPILE_CACHE: gatewayEnvironment.NODE_COMPILE_CACHE,
  GLIBC_TUNABLES: "glibc.malloc.hugetlb=1",
  ORBIVA_THROWAWAY_DATA: "1",
};

/** Whoever runs a server knows the rates of this year and the next, whatever the day. */
const years = [0, 1].map((next) => new Date().getFullYear() + next);
export const journeyEnvironment = {
  ...testEnvironment,
  ORBIVA_CBS: years.map((year) => `${year}=8,8`).join(" "),
  ORBIVA_ICMS_COMBUSTIVEIS: years.map((year) => `${year}-01-01=1,57/1,17/1,47`).join(" "),
};

export class Failure extends Error {}

const environment = (more) => ({ ...process.env, ...more, PATH: bin + delimiter + process.env.PATH });

/** Runs a program in the project's folder and waits for it; its output goes straight to the terminal. */
export function run(program, args, { env, what = program } = {}) {
  const { status, error } = spawnSync(program, args, {
    cwd: root,
    stdio: "inherit",
    shell: windows,
    env: environment(env),
  });
  if (error || status !== 0) throw new Failure(`${what} failed${error ? `: ${error.message}` : "."}`);
}

/** Like `run`, beside other work: resolves to the exit code and the whole output, which may be shown at once instead. */
export function runAside(program, args, { env, isShown = false } = {}) {
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      cwd: root,
      stdio: isShown ? "inherit" : "pipe",
      shell: windows,
      env: environment({ FORCE_COLOR: "1", ...env }),
    });
    const output = [];
    child.stdout?.on("data", (part) => output.push(part));
    child.stderr?.on("data", (part) => output.push(part));
    child.on("error", (error) => resolve({ status: 1, output: `${error.message}\n` }));
    child.on("close", (status) => resolve({ status, output: Buffer.concat(output).toString() }));
  });
}

const readPackages = (file) => JSON.parse(readFileSync(join(root, file), "utf8")).packages;

function isInstalled(withTests) {
  if (!existsSync(join(root, "node_modules/.package-lock.json")) || !existsSync(node)) return false;
  const wanted = readPackages("package-lock.json");
  const present = readPackages("node_modules/.package-lock.json");
  return Object.entries(wanted).every(
    ([path, entry]) =>
      path === "" ||
      entry.optional ||
      entry.peer ||
      (entry.dev && !withTests) ||
      present[path]?.version === entry.version,
  );
}

/** Installs the packages. Those that only tests need, a third of all, can be left out. */
export function install({ withTests = true } = {}) {
  if (isInstalled(withTests)) return;
  console.log("Installing what the project needs …");
  const quietly = ["--no-audit", "--no-fund", "--loglevel", "error"];
  // `ci` keeps to the lock file; it starts from an empty folder, so an interrupted installation mends itself.
  const how = isInstalled(false) ? ["install", "--no-save"] : ["ci", ...(withTests ? [] : ["--omit=dev"])];
  run("npm", [...how, ...quietly], { what: "Installing the packages" });
  if (!existsSync(node))
    throw new Failure(
      'The packages are installed, but Node itself is missing: allow install scripts for the package "node".',
    );
}

/** Changes whenever a file below the given paths does. */
function fingerprint(paths) {
  const hash = createHash("sha256");
  const add = (path) => {
    const stat = statSync(path);
    if (stat.isDirectory()) for (const name of readdirSync(path).sort()) add(join(path, name));
    else hash.update(`${path}\0${stat.size}\0${stat.mtimeMs}\0`);
  };
  for (const path of paths) if (existsSync(join(root, path))) add(join(root, path));
  return hash.digest("hex");
}

/** Runs a step again only when one of its sources changed or what it makes is gone. */
async function step(name, { sources, makes, run: work }) {
  const stampFile = join(root, "node_modules/.cache/orbiva", name);
  const stamp = fingerprint(sources);
  const done =
    existsSync(stampFile) &&
    readFileSync(stampFile, "utf8") === stamp &&
    makes.every((path) => existsSync(join(root, path)));
  if (done) return;
  await work();
  mkdirSync(join(stampFile, ".."), { recursive: true });
  writeFileSync(stampFile, stamp);
}

export async function generate() {
  await step("generate", {
    sources: [
      "schema/call.ts",
      ...protoFolders(),
      "buf.gen.yaml",
      "buf.yaml",
      "scripts",
      "src/core",
      "package-lock.json",
    ],
    makes: ["schema/gen", "src/kit.d.ts"],
    run: () => run(node, ["scripts/generate.js"], { what: "Generating the schema's code" }),
  });
  await step("captions", {
    sources: ["src", "scripts"],
    makes: ["schema/gen/captions.ts", "schema/gen/lengths.ts"],
    run: () => run(node, ["scripts/captions.js"], { what: "Reading the captions of fields" }),
  });
  await step("permissions", {
    sources: ["gateway/modules", "scripts"],
    makes: ["schema/gen/permissions.ts"],
    run: () => run(node, ["scripts/permissions.js"], { what: "Reading the keys of permissions" }),
  });
}

const protoFolders = () =>
  readdirSync(join(root, "schema"), { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && entry.name !== "gen")
    .map((entry) => `schema/${entry.name}`);

const viteBuild = async (what, ...args) => {
  const { status, output } = await runAside(node, [
    "node_modules/vite/bin/vite.js",
    "build",
    ...args,
    "--logLevel",
    "warn",
  ]);
  process.stdout.write(output);
  if (status !== 0) throw new Failure(`${what} failed.`);
};

export async function build() {
  await generate();
  await step("build", {
    sources: [
      "src",
      ...protoFolders(),
      "public",
      "index.html",
      "vite.config.ts",
      "loja.html",
      "chat.html",
      "vite.shop.config.ts",
      "package-lock.json",
      "scripts",
    ],
    makes: ["dist/index.html", "dist/loja.html", "dist/chat.html"],
    run: async () => {
      console.log("Building the client …");
      await Promise.all([
        viteBuild("Building the client"),
        // Built apart, so that buyers on slow phones load none of the staff's screens.
        viteBuild("Building the online store and the chat", "--config", "vite.shop.config.ts"),
      ]);
    },
  });
}

/** Runs `work` when npm is ended: npm ends its shell with it, but does not tell this script. */
export function whenNpmEnds(work) {
  if (!process.env.npm_lifecycle_event) return;
  const shell = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === shell) return;
    clearInterval(watch);
    work();
  }, 1000);
  watch.unref();
}

/** One sentence for a failure that has one; the whole trace for a fault of ours. */
export function main(work) {
  Promise.resolve()
    .then(work)
    .catch((error) => {
      console.error(error instanceof Failure ? error.message : error);
      process.exit(1);
    });
}
