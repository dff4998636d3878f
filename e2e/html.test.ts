// The sanitiser needs a real document, so it is tried in the browser.
import assert from "node:assert/strict";
import { it } from "vitest";
import { fileURLToPath } from "node:url";
import { build, type Rolldown } from "vite";
import { launch } from "./browser.ts";

/**
 * Each case holds the input and what must come out. A case with one entry must pass through
 * unchanged.
 */
const cases = [
  ["<script>alert(1)</script>", ""],
  ['<b onclick="alert(1)">a</b>', "<b>a</b>"],
  ['<a href="javascript:alert(1)">a</a>', "<a>a</a>"],
  ['<img src="x" onerror="alert(1)">', '<img src="x">'],
  ["<style>body{display:none}</style><i>a</i>", "<i>a</i>"],
  ["1 < 2 & 3", "1 &lt; 2 &amp; 3"],
  ['<a class="c" style="color: red" title="t" data-action="open-conta" data-id="7">a</a>'],
];

/**
 * Bundles a module in memory into one plain script that puts its exports on the global "tested",
 * since a script tag cannot resolve imports.
 */
async function script(file: string): Promise<string> {
  const entry = fileURLToPath(new URL(file, import.meta.url));
  const lib = { entry, formats: ["iife" as const], name: "tested" };
  // A library build gives one result for each format; only one is asked for, so the first is
  // taken.
  const [{ output }] = (await build({
    configFile: false,
    logLevel: "warn",
    build: { write: false, lib },
  })) as Rolldown.RolldownOutput[];
  return output[0].code;
}

it("stored HTML keeps its look and loses what could run", async () => {
  const browser = await launch();
  try {
    const page = await browser.newPage();
    await page.addScriptTag({ content: await script("../src/core/format/html.ts") });
    // The default applies only to a missing second entry, so the empty string of the first case
    // still counts as the expected result.
    for (const [html, clean = html] of cases) {
      const result = await page.evaluate(
        (text) =>
          (globalThis as unknown as { tested: { sanitizeHtml(text: string): string } }).tested.sanitizeHtml(text),
        html,
      );
      assert.equal(result, clean);
    }
  } finally {
    await browser.close();
  }
});
