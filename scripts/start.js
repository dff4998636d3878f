// One command to a running system: installs and builds what is missing, then starts the gateway,
// which serves the client too. With --dev the client is served from its sources, with hot reload.
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build, generate, install, main, node, root } from "./project.js";

main(() => {
  const dev = process.argv.includes("--dev");
  install();
  if (dev) generate();
  else build();
  const gateway = spawn(node, ["--disable-warning=ExperimentalWarning", "gateway/main.ts"], {
    cwd: root,
    stdio: "inherit",
    // Compiled scripts are kept, so that the next start is ready sooner.
    env: { NODE_COMPILE_CACHE: join(root, "node_modules/.cache/node"), ...process.env, ORBIVA_DEV: dev ? "1" : "" },
  });
  for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => gateway.kill(signal));
  gateway.on("exit", (code, signal) => process.exit(code ?? (signal ? 0 : 1)));
});
