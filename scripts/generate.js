// Makes what is generated and not committed: the schema's code and the declarations of the controls.
import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";
import { kitDeclarations, root } from "./kit.js";

export function generate() {
  const bin = join(root, "node_modules/.bin");
  const { status, error } = spawnSync(join(bin, "buf"), ["generate"], {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
    env: { ...process.env, PATH: bin + delimiter + process.env.PATH },
  });
  if (error || status !== 0) throw new Error(`The schema could not be generated${error ? `: ${error.message}` : "."}`);
  plainNumbers(join(root, "schema/gen"));
  writeFileSync(join(root, "src/kit.d.ts"), kitDeclarations());
}

/** JSON may write a number that is none as a text. The gateway takes no such numbers, so records never hold them. */
function plainNumbers(folder) {
  for (const name of readdirSync(folder, { recursive: true }).filter((file) => file.endsWith("_pb.d.ts"))) {
    const file = join(folder, name);
    const text = readFileSync(file, "utf8");
    const plain = text.replaceAll('number | "NaN" | "Infinity" | "-Infinity"', "number");
    if (plain !== text) writeFileSync(file, plain);
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) generate();
