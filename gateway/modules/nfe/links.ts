/** Links with which people outside open their notes: a page without sign-in, for those notes only, and not for ever. */
import { makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import type { Store } from "../../core/store.ts";

const PURPOSE = "notes";
const VALID_DAYS = 365;

/** The path of the page. */
export const publicPath = (context: Context, ids: string[]): string =>
  `/notas/${makeLink(context, PURPOSE, { ids }, { days: VALID_DAYS })}`;

/** Where the XML of a note lies whose page has this address. */
export const xmlAddress = (pageAddress = ""): string =>
  pageAddress && `${pageAddress.replace("/notas/", "/api/public/notas/")}/xml`;

export const openNotes = (store: Store, token: string) => openLink<{ ids: string[] }>(store, PURPOSE, token);
