// Formats all files (--write), or names those that are not (--check). What did not change since the last time is left out.
import { main, node, run } from "./project.js";

const mode = process.argv.includes("--write") ? "--write" : "--check";

main(() =>
  run(node, ["node_modules/prettier/bin/prettier.cjs", mode, "--cache", "--log-level=warn", "."], {
    what: mode === "--check" ? "`npm run format` was not run: the check" : "Formatting",
  }),
);
