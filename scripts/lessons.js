// Records the videos of the training from the built client: all of them, or those whose lessons are named.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "./chromium.js";
import { build, install, main, node, run } from "./project.js";

main(async () => {
  install();
  await build();
  const data = mkdtempSync(join(tmpdir(), "orbiva-lessons-"));
  try {
    run(node, ["--disable-warning=ExperimentalWarning", "e2e/lessons/run.ts", ...process.argv.slice(2)], {
      env: { ORBIVA_CHROMIUM: chromium(), ORBIVA_DATA: data },
      what: "Recording the lessons",
    });
  } finally {
    rmSync(data, { recursive: true, force: true, maxRetries: 5 });
  }
});
