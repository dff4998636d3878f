/** For others who meet the address under which a customer opens his document. */
export { openDocument } from "../links.ts";
