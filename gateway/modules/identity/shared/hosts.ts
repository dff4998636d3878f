/** For pages that look different under an address of a company's own. */
export { resolveHost, type HostOwner } from "../domains.ts";
