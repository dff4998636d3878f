/** Opens public document links, for other areas. */
export { openDocument } from "../links.ts";
