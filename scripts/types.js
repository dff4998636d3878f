// Types of the client, checked as vue-tsc does it, but in pieces: what is learnt about the types of the whole client takes
// more memory than Node gives itself on an ordinary machine. A piece reads what its files import, and checks its own files
// alone. The pieces follow from the size of the files, so a new area falls into one by itself.
// `node scripts/types.js src/a.ts src/b.vue` checks these files only, which is quicker while one works on them.
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { availableParallelism, totalmem } from "node:os";
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { getHeapStatistics } from "node:v8";
import { Failure, main, node, root, runAside } from "./project.js";

/**
 * Letters in the files of a piece: as many as Node has memory for. Fewer pieces are quicker, because each reads nearly the
 * whole client.
 */
const PIECE = getHeapStatistics().heap_size_limit / 900;
const MEMORY_FOR_ONE = 4e9;
const MEMORY_TO_BEGIN = 2e9;

const require = createRequire(import.meta.url);
const vueTsc = createRequire(require.resolve("vue-tsc"));
const ts = require("typescript");
const vue = vueTsc("@vue/language-core");
const { proxyCreateProgram } = vueTsc("@volar/typescript");

const folder = root.replaceAll("\\", "/");
const configFile = `${folder}tsconfig.json`;

function readConfig() {
  const { config, error } = ts.readConfigFile(configFile, ts.sys.readFile);
  if (error) throw new Failure(textOf([error]));
  const vueFiles = [{ extension: ".vue", isMixedContent: true, scriptKind: ts.ScriptKind.Deferred }];
  return ts.parseJsonConfigFileContent(config, ts.sys, folder, {}, configFile, undefined, vueFiles);
}

const textOf = (faults) =>
  ts.formatDiagnosticsWithColorAndContext(ts.sortAndDeduplicateDiagnostics(faults), {
    getCurrentDirectory: () => folder,
    getCanonicalFileName: (file) => file,
    getNewLine: () => "\n",
  });

function piecesOf(files) {
  const texts = files.map((file) => readFileSync(file, "utf8"));
  const total = texts.reduce((sum, text) => sum + text.length, 0);
  const pieces = Array.from({ length: Math.ceil(total / PIECE) }, () => []);
  let before = 0;
  for (const [index, file] of files.entries()) {
    pieces[Math.floor((before / total) * pieces.length)].push(file);
    before += texts[index].length;
  }
  // Files with global declarations, which every piece needs without an import.
  const everywhere = files.filter((_file, index) => /^declare (global|module)\b/m.test(texts[index]));
  return { pieces, everywhere };
}

/** Checks the piece with this number, or the named files. */
function check(names) {
  const config = readConfig();
  const { pieces, everywhere } = piecesOf(config.fileNames);
  const isPiece = /^\d+$/.test(names[0]);
  const wanted = names.map((name) => resolve(name).replaceAll("\\", "/"));
  const own = isPiece ? pieces[names[0]] : config.fileNames.filter((file) => wanted.includes(file));
  const options = { ...config.options, allowNonTsExtensions: true };
  const { vueOptions } = vue.createParsedCommandLine(ts, ts.sys, configFile);
  const createProgram = proxyCreateProgram(ts, ts.createProgram, () => [
    vue.createVueLanguagePlugin(ts, options, vueOptions, (id) => id),
  ]);
  const program = createProgram({
    rootNames: [...new Set([...everywhere, ...own])],
    options,
    host: ts.createCompilerHost(options),
  });
  const faults = [...config.errors, ...program.getOptionsDiagnostics(), ...program.getGlobalDiagnostics()];
  for (const file of own) {
    const source = program.getSourceFile(file);
    faults.push(...program.getSyntacticDiagnostics(source), ...program.getSemanticDiagnostics(source));
  }
  if (faults.length) throw new Failure(textOf(faults));
}

async function checkAll() {
  const waiting = piecesOf(readConfig().fileNames).pieces.map((_piece, index) => index);
  // Run only as many checks at once as fit into the free memory.
  const places = Math.min(totalmem() / MEMORY_FOR_ONE, process.availableMemory() / MEMORY_TO_BEGIN);
  const atOnce = Math.max(1, Math.min(availableParallelism(), Math.floor(places)));
  let failed = false;
  const work = async () => {
    for (let index = waiting.shift(); index !== undefined; index = waiting.shift()) {
      const { status, output } = await runAside(node, [fileURLToPath(import.meta.url), String(index)]);
      if (status === 0) continue;
      failed = true;
      console.error(output);
    }
  };
  await Promise.all(Array.from({ length: atOnce }, work));
  if (failed) throw new Failure("The types of the client have faults.");
}

const names = process.argv.slice(2);
main(() => (names.length ? check(names) : checkAll()));
