/** The library that reads and makes certificate files. It comes with the first of them: a start is quicker without it. */
import { createRequire } from "node:module";
import type forge from "node-forge";

const require = createRequire(import.meta.url);

export const loadForge = (): typeof forge => require("node-forge") as typeof forge;
