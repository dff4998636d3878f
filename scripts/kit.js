// The names under which screens use the system's own controls, without imports.
// Every .vue file below these folders is one, under its file name; src/core/kit/names.json adds further names.
import { readFileSync, readdirSync } from "node:fs";
import { basename, join, relative } from "node:path";
import { fileURLToPath } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));
const folders = ["src/core"];

const pascal = (name) => name.replace(/(?:^|-)(\w)/g, (_, letter) => letter.toUpperCase());

/** Control name in PascalCase → file, relative to the project. */
export function kitControls() {
  const controls = new Map();
  for (const folder of folders) {
    for (const entry of readdirSync(join(root, folder), { recursive: true, withFileTypes: true })) {
      if (!entry.isFile() || !entry.name.endsWith(".vue")) continue;
      const name = basename(entry.name, ".vue");
      const file = relative(root, join(entry.parentPath ?? entry.path, entry.name));
      if (controls.has(name)) throw new Error(`Two controls are called ${name}: ${controls.get(name)} and ${file}`);
      controls.set(name, file);
    }
  }
  const names = JSON.parse(readFileSync(join(root, "src/core/kit/names.json"), "utf8"));
  for (const [control, others] of Object.entries(names)) {
    const file = controls.get(control);
    if (!file) continue;
    for (const other of others) controls.set(pascal(other), file);
  }
  return controls;
}

/** Declarations that let the type checker know the controls in templates. */
export function kitDeclarations() {
  const lines = [...kitControls()]
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([name, file]) => `    ${name}: typeof import("./${relative("src", file)}")["default"];`);
  return `// Written by scripts/generate.js\nexport {};\ndeclare module "vue" {\n  export interface GlobalComponents {\n${lines.join("\n")}\n  }\n}\n`;
}
