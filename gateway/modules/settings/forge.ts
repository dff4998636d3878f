/** Loads the library for certificate files when first needed, for a quicker start. */
import { createRequire } from "node:module";
import type forge from "node-forge";

const require = createRequire(import.meta.url);

export const loadForge = (): typeof forge => require("node-forge") as typeof forge;
