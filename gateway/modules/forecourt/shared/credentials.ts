import type { Context } from "../../../core/context.ts";
import { secretFor } from "../../../core/vault.ts";

/** The same for the same text, so that nobody has another one's; useless to whoever reads the data. */
export const credentialDigest = ({ store, orgId }: Context, credential: string): string =>
  secretFor(store, ["frentista", orgId, credential]);
