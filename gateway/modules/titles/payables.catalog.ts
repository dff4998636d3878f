/*
 * Builds the title catalog of kind "pag" and exports it as default.
 */
import { titleCatalog } from "./catalog.ts";

export default titleCatalog("pag");
