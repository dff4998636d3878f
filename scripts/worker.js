// A Vite plugin: builds the service worker beside the client.
import { createHash } from "node:crypto";
import { existsSync, readFileSync, readdirSync, rmSync, statSync } from "node:fs";
import { join, resolve } from "node:path";
import { build } from "vite";

const fingerprint = (content) => createHash("sha256").update(content).digest("hex").slice(0, 12);

/** The worker keeps files under their address, so those of the public folder get one that changes with them. */
const withVersions = (html, folder) =>
  html.replace(/(src|href)="\/([^"?]+\.(?:js|css|png|ico|svg))"/g, (attribute, name, path) => {
    const file = join(folder, path);
    return existsSync(file) ? `${name}="/${path}?v=${fingerprint(readFileSync(file))}"` : attribute;
  });

/** Inline the scripts that run before the first drawing: a request for them would hold up the page. */
const withScripts = (html, folder) =>
  html.replace(
    /<script src="\/([^"]+)"><\/script>/g,
    (tag, path) => `<script>${readFileSync(join(folder, path), "utf8")}</script>`,
  );

/** What nearly every visit loads soon after its start: the application itself, and the grid of its lists. */
const isSoonNeeded = ({ name, facadeModuleId = "" }) =>
  name === "app" || Boolean(facadeModuleId?.endsWith("/core/kit/grid/engine.ts"));

/** The entry's chunk with everything that it imports at once, and what is needed soon: browsers compile ahead what is kept from the beginning. */
function startFiles(bundle) {
  const files = new Set();
  const add = (name) => {
    if (files.has(name)) return;
    files.add(name);
    const chunk = bundle[name];
    for (const css of chunk?.viteMetadata?.importedCss ?? []) files.add(css);
    for (const other of chunk?.imports ?? []) add(other);
  };
  for (const chunk of Object.values(bundle)) if (chunk.isEntry || isSoonNeeded(chunk)) add(chunk.fileName);
  return [...files].sort().map((name) => `/${name}`);
}

/** When the files that are there were built, or nothing. */
function builtAt(folder) {
  return statSync(join(folder, "index.html"), { throwIfNoEntry: false })?.mtimeMs;
}

export function serviceWorker() {
  let config;
  let files = [];
  let lastBuild;

  return {
    name: "orbiva-service-worker",
    // Pages that are open load further screens from the build with which they started, so its files stay for one more.
    config: () => ({ build: { emptyOutDir: false } }),
    configResolved(resolved) {
      config = resolved;
    },
    transformIndexHtml: {
      order: "post",
      handler: (html) =>
        config.command === "build" ? withVersions(withScripts(html, config.publicDir), config.publicDir) : html,
    },
    buildStart() {
      lastBuild = builtAt(resolve(config.root, config.build.outDir));
    },
    generateBundle(_options, bundle) {
      files = startFiles(bundle);
    },
    async closeBundle(error) {
      if (error || config.command !== "build") return;
      const outDir = resolve(config.root, config.build.outDir);
      const version = fingerprint(files.join());
      await build({
        configFile: false,
        root: config.root,
        publicDir: false,
        logLevel: "warn",
        define: { PRECACHE: JSON.stringify({ version, files }) },
        build: {
          outDir,
          emptyOutDir: false,
          target: config.build.target,
          rolldownOptions: {
            checks: { bundlerTimings: false },
            input: join(config.root, "src/workers/sw.ts"),
            output: { format: "iife", entryFileNames: "sw.js" },
          },
        },
      });
      removeOldFiles(join(outDir, "assets"), lastBuild);
    },
  };
}

/** Every build writes all of its files, so those older than the last build belong to earlier ones. */
function removeOldFiles(folder, lastBuild) {
  if (!lastBuild) return;
  const MINUTE = 60_000;
  for (const name of readdirSync(folder)) {
    const file = join(folder, name);
    // The running system packs files meanwhile, under names that are gone a moment later.
    const known = statSync(file, { throwIfNoEntry: false });
    if (known && known.mtimeMs < lastBuild - MINUTE) rmSync(file, { force: true });
  }
}
