import type { Context } from "../../../core/context.ts";
import { secretFor } from "../../../core/vault.ts";

/** Digest of an attendant's credential, always the same for the same text, so that duplicates are found. */
export const credentialDigest = ({ store, orgId }: Context, credential: string): string =>
  secretFor(store, ["frentista", orgId, credential]);
