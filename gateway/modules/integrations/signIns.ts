/**
 * OAuth sign-in at a provider. Its state is random, belongs to the user and his company, can be used once and expires after
 * ten minutes. The browser gets a receipt instead of the provider's token.
 */
import { createHash, randomBytes } from "node:crypto";
import {
  IntegrationsService,
  type IntegrationJson,
  type OAuthAccountJson,
} from "#schema/integrations/integrations_pb.js";
import { providerLabel, serviceKey } from "../../../src/modules/integrations/shared/catalog.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { seal, unseal } from "../../core/vault.ts";
import type { Credentials } from "./shared/credentials.ts";
import { grantAccess } from "./shared/playedProviders.ts";
import { accountsOf, choicesOf } from "./providerAccounts.ts";

const STATE = "gateway.OAuthState";
const RECEIPT = "gateway.OAuthReceipt";
const MINUTE = 60_000;

/**
 * A sign-in between startOAuth and finishOAuth, stored under its state. The verifier stays here;
 * the browser sees only its digest.
 */
interface SignIn {
  user: string;
  org: string;
  service: string;
  verifier: string;
  until: number;
  /** Id of the account that has agreed. */
  account?: string;
  /**
   * Set by consent together with the account. Until then finishOAuth refuses the sign-in.
   */
  code?: string;
}

/**
 * What finishOAuth keeps for a receipt. The token is sealed under the label "sign-in", and
 * spendReceipt must unseal it with the same label.
 */
interface Receipt {
  user: string;
  org: string;
  service: string;
  account: string;
  token: string;
  scope: string;
  until: number;
}

const random = () => randomBytes(24).toString("base64url");
/**
 * SHA-256 in base64url, the form that the S256 method requires of a code challenge. It also makes
 * the ids of receipts, so a change here orphans the stored ones.
 */
const digest = (text: string) => createHash("sha256").update(text).digest("base64url");

/**
 * Removes expired entries whenever a new one of the kind is about to be stored. Readers check the
 * time themselves and do not depend on this.
 */
function tidy(store: Store, kind: string): void {
  for (const { id, data } of store.list(kind, "")) if ((data.until as number) < Date.now()) store.remove(kind, "", id);
}

export const CONSENT = "/provedores/consentimento";

rule(IntegrationsService.method.startOAuth, ({ service: named }, context) => {
  const { store, orgId, user } = context;
  const service = serviceKey(named);
  // A provider without accounts for signing in can be connected only with a key, so no state is
  // created for it.
  if (accountsOf(service).length === 0)
    throw invalid(`${providerLabel(service)} não oferece a autorização pela conta.`, "service");
  tidy(store, STATE);
  const [state, verifier] = [random(), random()];
  const signIn: SignIn = { user: user.id!, org: orgId, service, verifier, until: Date.now() + 10 * MINUTE };
  store.put(STATE, "", { id: state, data: signIn as unknown as JsonObject });
  const query = new URLSearchParams({
    client_id: "orbiva",
    response_type: "code",
    service,
    state,
    code_challenge: digest(verifier),
    code_challenge_method: "S256",
  });
  return { authUrl: `${CONSENT}?${query.toString()}`, state };
});

/**
 * An expired sign-in counts as unknown, even while its entry is still stored.
 */
const signInOf = (store: Store, state: string): SignIn | undefined => {
  const found = store.get(STATE, "", state)?.data as unknown as SignIn | undefined;
  return found && found.until > Date.now() ? found : undefined;
};

/** The provider's part: an account agrees. Answers the code that is exchanged for the token. */
export function consent(store: Store, state: string, account: string, challenge: string): string {
  // The state may be unknown here. The lookup of the account then runs without a service, and the
  // check below refuses the request.
  const signIn = signInOf(store, state);
  const chosen = accountsOf(signIn?.service ?? "").find(({ id }) => id === account);
  if (!signIn || !chosen || digest(signIn.verifier) !== challenge)
    throw invalid("Este pedido de autorização já terminou. Volte ao sistema e comece de novo.");
  // A second click on the provider's page agrees to the same.
  if (signIn.code && signIn.account === account) return signIn.code;
  // Agreeing with another account replaces the code. If the user picks A and then B, the code for
  // A no longer matches in finishOAuth, and the token is granted for B.
  const code = random();
  store.put(STATE, "", { id: state, data: { ...signIn, account, code } as unknown as JsonObject });
  return code;
}

rule(IntegrationsService.method.finishOAuth, ({ state = "", code = "" }, context) => {
  const { store, orgId, user } = context;
  // The state must have been started by this user in this company. Otherwise a link from someone
  // else's sign-in could attach a foreign account to this session.
  const signIn = signInOf(store, state);
  const isOwn = signIn && signIn.user === user.id && signIn.org === orgId;
  if (!isOwn || !signIn.code || signIn.code !== code)
    throw invalid("A autorização terminou ou não é desta sessão. Conecte de novo.");
  return context.transaction(() => {
    // Makes the state usable once: a repeated call finds no sign-in and is refused above.
    store.remove(STATE, "", state);
    tidy(store, RECEIPT);
    const { service } = signIn;
    // Found for certain as long as the provider's accounts stay the same, because consent stores
    // only an account from this list.
    const profile = accountsOf(service).find(({ id }) => id === signIn.account)!;
    const token = grantAccess(store, { service, account: profile.id!, accountName: profile.name! });
    const receipt = `recibo-${random()}`;
    const scope = "perfil leitura publicacao";
    const kept: Receipt = {
      user: user.id!,
      org: orgId,
      service,
      account: profile.id!,
      token: seal(store, "sign-in", token),
      scope,
      until: Date.now() + 60 * MINUTE,
    };
    // The receipt itself goes only to the browser. The store keeps its digest, by which
    // accountBehind and spendReceipt find the entry.
    store.put(RECEIPT, "", { id: digest(receipt), data: kept as unknown as JsonObject });
    // Meta lists pages and pixels itself, and accepts the receipt in place of the token.
    const accounts: OAuthAccountJson[] = ["facebook", "metapixel"].includes(service)
      ? []
      : choicesOf(service, profile.id!);
    return { receipt, profile, accounts, scope };
  });
});

/** The account behind a receipt, for the lists that the browser asks of the provider. */
export const accountBehind = (store: Store, receipt: string): string | undefined => {
  // Receipts last 60 minutes from finishOAuth; after that there is no account to list for.
  const found = store.get(RECEIPT, "", digest(receipt))?.data as unknown as Receipt | undefined;
  return found && found.until > Date.now() ? found.account : undefined;
};

/** Replaces the receipt sent by the browser with the provider's token. */
export function spendReceipt(
  { store, orgId, user }: Context,
  facts: IntegrationJson,
  brought: Credentials,
): { facts: IntegrationJson; credentials: Credentials } {
  const entries = Object.entries(brought);
  // Credentials typed by hand contain no receipt and pass unchanged, without token facts being
  // added.
  if (!entries.some(([, value]) => value.startsWith("recibo-"))) return { facts, credentials: brought };
  let known: Receipt | undefined;
  const credentials = Object.fromEntries(
    entries.map(([name, value]) => {
      // A receipt may stand in any credential field, so each value is examined; the others are
      // kept as they were sent.
      if (!value.startsWith("recibo-")) return [name, value];
      const receipt = store.get(RECEIPT, "", digest(value))?.data as unknown as Receipt | undefined;
      // The receipt must come from this user, in this company, for the provider of this very
      // connection, and be unexpired. One failing receipt refuses the whole connection.
      const isOwn =
        receipt &&
        receipt.user === user.id &&
        receipt.org === orgId &&
        receipt.service === serviceKey(facts.service) &&
        receipt.until > Date.now();
      if (!isOwn) throw invalid("A autorização na conta do provedor terminou. Conecte de novo.");
      // Remembered for its scope below. It is set by then, since the early return has excluded
      // credentials without a receipt and a bad receipt throws.
      known = receipt;
      return [name, unseal(store, "sign-in", receipt.token)];
    }),
  );
  // Sixty days from now: 60 × 24 × 60 minutes.
  const expiresAt = new Date(Date.now() + 60 * 24 * 60 * MINUTE).toISOString();
  return {
    facts: { ...facts, tokenInfo: { ...facts.tokenInfo, tokenType: "Bearer", scope: known!.scope, expiresAt } },
    credentials,
  };
}
