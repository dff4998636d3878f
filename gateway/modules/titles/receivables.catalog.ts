/*
 * Builds the title catalog of kind "rec" and exports it as default.
 */
import { titleCatalog } from "./shared/catalog.ts";

export default titleCatalog("rec");
