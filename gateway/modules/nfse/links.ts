/** Public links to notes or to the file of a month, without sign-in. */
import { makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import type { Store } from "../../core/store.ts";

const NOTES = "nfse";
const VALID_DAYS = 365;

/** Path of the public page. */
export const publicPath = (context: Context, ids: string[]): string =>
  `/notas-servico/${makeLink(context, NOTES, { ids }, { days: VALID_DAYS })}`;
export const openNotes = (store: Store, token: string) => openLink<{ ids: string[] }>(store, NOTES, token);
