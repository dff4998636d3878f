// Lets drawn companies read their bank's files, and counts what becomes of each line: gateway/simulation/README.md
import { install, main, node, run, testEnvironment } from "./project.js";

main(() => {
  install();
  run(
    node,
    ["--disable-warning=ExperimentalWarning", "gateway/simulation/statements/run.ts", ...process.argv.slice(2)],
    {
      env: testEnvironment,
      what: "A company",
    },
  );
});
