// Lets a small company live for random weeks, and looks for what is not true in the evening: gateway/simulation/README.md
import { install, main, node, run, testEnvironment } from "./project.js";

main(() => {
  install();
  run(node, ["--disable-warning=ExperimentalWarning", "gateway/simulation/run.ts", ...process.argv.slice(2)], {
    env: testEnvironment,
    what: "A week",
  });
});
