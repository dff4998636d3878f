// One command to a running system: installs and builds what is missing, then starts the gateway,
// which serves the client too. With --dev the client is served from its sources, with hot reload.
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build, generate, install, main, node, root, whenNpmEnds } from "./project.js";

/** A gateway that is asked to end does so within seconds. One that computes too long to hear it loses nothing either. */
const PATIENCE = 10_000;

main(() => {
  const dev = process.argv.includes("--dev");
  install();
  if (dev) generate();
  else build();
  const gateway = spawn(node, ["--disable-warning=ExperimentalWarning", "gateway/main.ts"], {
    cwd: root,
    stdio: "inherit",
    // Compiled scripts are kept, so that the next start is ready sooner. On Linux every thread would hold on to freed
    // memory of its own, and all of them to that of large files.
    env: { MALLOC_ARENA_MAX: "2", MALLOC_TRIM_THRESHOLD_: "1000000", NODE_COMPILE_CACHE: join(root, "node_modules/.cache/node"), ...process.env, ORBIVA_DEV: dev ? "1" : "" },
  });
  const end = (signal) => {
    gateway.kill(signal);
    setTimeout(() => gateway.kill("SIGKILL"), PATIENCE);
  };
  for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, end);
  whenNpmEnds(() => end("SIGTERM"));
  gateway.on("exit", (code, signal) => process.exit(code ?? (signal ? 0 : 1)));
});
