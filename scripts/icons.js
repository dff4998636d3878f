// The icon font, in two parts of one family: the icons that the sources name, small enough to travel with the
// layout's style sheet, and all others, which the browser fetches only when a record brings one of them.
import { readFileSync, readdirSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import subsetFont from "subset-font";
import { root } from "./kit.js";

const USED = "virtual:icons/used.css";
const OTHERS = "virtual:icons/others.css";

const fonts = join(createRequire(import.meta.url).resolve("remixicon/fonts/remixicon.css"), "..");

/** Icon class → code point, in hexadecimal. */
function codePoints() {
  const css = readFileSync(join(fonts, "remixicon.css"), "utf8");
  return new Map(
    [...css.matchAll(/\.(ri-[\w-]+):before\s*{\s*content:\s*"\\([\da-f]+)"/g)].map(([, name, code]) => [name, code]),
  );
}

function namesInSources(folder) {
  const names = new Set();
  for (const entry of readdirSync(join(root, folder), { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() || !/\.(vue|ts)$/.test(entry.name)) continue;
    for (const [name] of readFileSync(join(entry.parentPath ?? entry.path, entry.name), "utf8").matchAll(
      /\bri-[a-z\d-]+/g,
    ))
      names.add(name);
  }
  return names;
}

const rules = (entries) => entries.map(([name, code]) => `.${name}::before{content:"\\${code}"}`).join("\n");

/** Code points as CSS ranges: neighbours become one. */
function ranges(codes) {
  const list = [];
  for (const code of codes.map((text) => parseInt(text, 16)).sort((a, b) => a - b)) {
    if (code === list.at(-1)?.[1] + 1) list.at(-1)[1] = code;
    else list.push([code, code]);
  }
  return list.map(([from, to]) => `U+${from.toString(16)}${to > from ? `-${to.toString(16)}` : ""}`).join(",");
}

const face = (source, codes) =>
  `@font-face{font-family:remixicon;font-display:block;src:url("${source}") format("woff2");unicode-range:${ranges(codes)}}\n`;

// Each icon is one em wide, also before its font has come.
const base = `[class^="ri-"],[class*=" ri-"]{display:inline-block;min-width:1em;font-family:remixicon!important;font-style:normal;font-weight:400;line-height:1;-webkit-font-smoothing:antialiased}\n`;

async function sheets(folder) {
  const all = [...codePoints()];
  const names = namesInSources(folder);
  const used = all.filter(([name]) => names.has(name));
  const others = all.filter(([name]) => !names.has(name));
  const text = String.fromCodePoint(...used.map(([, code]) => parseInt(code, 16)));
  const font = await subsetFont(readFileSync(join(fonts, "remixicon.ttf")), text, { targetFormat: "woff2" });
  const codes = (entries) => entries.map(([, code]) => code);
  return {
    [USED]: face(`data:font/woff2;base64,${font.toString("base64")}`, codes(used)) + base + rules(used),
    [OTHERS]: face(join(fonts, "remixicon.woff2"), codes(others)) + rules(others),
  };
}

/** Vite plugin: serves both parts as style sheets. `folder` names the sources whose icons are the used ones. */
export function icons({ folder = "src" } = {}) {
  let made;
  return {
    name: "icons",
    resolveId: (id) => (id === USED || id === OTHERS ? id : undefined),
    load: async (id) => {
      if (id === USED || id === OTHERS) return (await (made ??= sheets(folder)))[id];
    },
  };
}
