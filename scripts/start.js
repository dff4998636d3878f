// One command to a running system: installs and builds what is missing, then starts the gateway,
// which serves the client too. With --dev the client is served from its sources, with hot reload.
import { spawn } from "node:child_process";
import {
  build,
  gatewayEnvironment,
  gatewayOptions,
  generate,
  install,
  main,
  node,
  root,
  whenNpmEnds,
} from "./project.js";

/** A gateway that is asked to end does so within seconds. One that computes too long to hear it loses nothing either. */
const PATIENCE = 10_000;

main(async () => {
  const dev = process.argv.includes("--dev");
  install({ withTests: false });
  await generate();
  // The gateway makes its first data while the client is built.
  const gateway = spawn(node, [...gatewayOptions, "gateway/main.ts"], {
    cwd: root,
    stdio: ["inherit", "inherit", "inherit", "ipc"],
    env: { ...gatewayEnvironment, ...process.env, ORBIVA_DEV: dev ? "1" : "" },
  });
  const end = (signal) => {
    gateway.kill(signal);
    setTimeout(() => gateway.kill("SIGKILL"), PATIENCE);
  };
  for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, end);
  whenNpmEnds(() => end("SIGTERM"));
  gateway.on("exit", (code, signal) => process.exit(code ?? (signal ? 0 : 1)));
  if (!dev)
    await build().catch((failure) => {
      gateway.kill();
      throw failure;
    });
  gateway.send("client built");
});
