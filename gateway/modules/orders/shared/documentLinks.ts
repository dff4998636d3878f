/** Opens public document links, for other areas. */
export { documentToken, openDocument } from "../links.ts";
