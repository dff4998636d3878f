// How quick the gateway is with the records of a large shop, and the built client in a real browser, beside a bare page
// that fetches the same list into a plain table.
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "./chromium.js";
import { build, gatewayEnvironment, install, main, node, root, run } from "./project.js";

main(async () => {
  install();
  await build();
  run(node, ["--disable-warning=ExperimentalWarning", "e2e/bench/store.ts"], {
    env: gatewayEnvironment,
    what: "The figures of the store",
  });
  const data = mkdtempSync(join(tmpdir(), "orbiva-bench-"));
  const bench = spawn(node, ["--disable-warning=ExperimentalWarning", "e2e/bench/run.ts"], {
    cwd: root,
    stdio: "inherit",
    env: { ...process.env, ORBIVA_CHROMIUM: chromium(), ORBIVA_DATA: data },
  });
  const code = await new Promise((resolve) => bench.on("exit", resolve));
  rmSync(data, { recursive: true, force: true, maxRetries: 5 });
  process.exit(code ?? 1);
});
