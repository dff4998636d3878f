/** Public links to a manifest: whoever has one sees this manifest without signing in. */
import { makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import type { Store } from "../../core/store.ts";

const PURPOSE = "mdfe";
const VALID_DAYS = 365;

/** The path of the public page. */
export const publicPath = (context: Context, id: string): string =>
  `/manifesto/${makeLink(context, PURPOSE, { id }, { days: VALID_DAYS, same: id })}`;
export const openManifestLink = (store: Store, token: string) => openLink<{ id: string }>(store, PURPOSE, token);
