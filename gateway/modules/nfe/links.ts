/** Public links to notes, without sign-in, which open only these notes and expire. */
import { makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import type { Store } from "../../core/store.ts";

const PURPOSE = "notes";
const VALID_DAYS = 365;

/** Path of the public page. */
export const publicPath = (context: Context, ids: string[]): string =>
  `/notas/${makeLink(context, PURPOSE, { ids }, { days: VALID_DAYS })}`;

/** Address of the XML, from that of the note's public page. */
export const xmlAddress = (pageAddress = ""): string =>
  pageAddress && `${pageAddress.replace("/notas/", "/api/public/notas/")}/xml`;

export const openNotes = (store: Store, token: string) => openLink<{ ids: string[] }>(store, PURPOSE, token);
