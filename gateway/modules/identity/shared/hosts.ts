/** Finds the company of a host name, for pages that look different on its own address. */
export { resolveHost, type HostOwner } from "../domains.ts";
