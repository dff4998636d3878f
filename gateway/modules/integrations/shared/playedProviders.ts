/**
 * Simulates the providers that companies connect. Each has a key, and two accounts for signing in; the page /provedores
 * shows them. Nothing leaves this machine.
 */
import { randomBytes } from "node:crypto";
import { catalogEntry, providerLabel } from "../../../../src/modules/integrations/shared/catalog.ts";
import type { Context } from "../../../core/context.ts";
import { defineCounterpart } from "../../../core/counterparts.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import type { Store } from "../../../core/store.ts";
import { secretFor } from "../../../core/vault.ts";
import { digest } from "../../../core/digest.ts";

/** Access that a provider's user has granted. */
export interface Access {
  /**
   * Key of the provider in the catalog. An access counts for this provider alone, so both
   * isPlayedAccess and the counterpart compare it.
   */
  service: string;
  account: string;
  accountName: string;
  grantedAt: string;
  /**
   * Missing on a fresh grant, which means that the access is still valid.
   */
  withdrawn?: boolean;
}

const ACCESS = "gateway.ProviderAccess";

/** The valid key of a simulated provider. */
export const playedKey = (store: Store, service: string): string =>
  `teste-${service}-${secretFor(store, ["provider-key", service])
    .replace(/[^a-z\d]/gi, "")
    .slice(0, 16)}`;

/**
 * Tests the form only: a key with this prefix may still be wrong, which isPlayedAccess decides.
 */
export const isPlayedKey = (key: string): boolean => /^teste-[a-z\d]+-/.test(key);

/**
 * Answers the token once. The entry's id is its digest, so the token cannot be read back from the
 * store, and accessBehind has to digest a presented token to find the entry.
 */
export function grantAccess(store: Store, access: Omit<Access, "grantedAt">): string {
  const token = `acesso-${randomBytes(24).toString("base64url")}`;
  store.put(ACCESS, "", {
    id: digest(token),
    data: { ...access, grantedAt: new Date().toISOString() } as unknown as JsonObject,
  });
  return token;
}

/**
 * Includes withdrawn accesses. The id is the token's digest, enough for withdrawAccess without
 * knowing the token.
 */
export const accesses = (store: Store): (Access & { id: string })[] =>
  store.list(ACCESS, "").map(({ id, data }) => ({ ...(data as unknown as Access), id }));

/**
 * Marks the entry instead of removing it. With the entry gone, the provider would answer CHAVE, as
 * for an unknown token, and the user would not learn that the access was withdrawn. An unknown id
 * changes nothing.
 */
export function withdrawAccess(store: Store, id: string): void {
  const entry = store.get(ACCESS, "", id);
  if (entry) store.put(ACCESS, "", { id, data: { ...entry.data, withdrawn: true } });
}

const accessBehind = (store: Store, token: string): Access | undefined =>
  store.get(ACCESS, "", digest(token))?.data as Access | undefined;

/** Whether a simulated provider accepts the key or access token. */
export function isPlayedAccess(store: Store, service: string, key: string): boolean {
  if (key === playedKey(store, service)) return true;
  // An empty key is not looked up and is refused, because an undefined access never equals the
  // service.
  const access = key ? accessBehind(store, key) : undefined;
  return access?.service === service && !access.withdrawn;
}

interface Question {
  service: string;
  key: string;
}

/** The providers' answers to a key; the page /servicos-externos makes them slow or silent. */
export const playedProviders = defineCounterpart({
  name: "provedores",
  title: "Provedores conectados",
  timeoutSeconds: 10,
  refusals: {
    CHAVE: "A chave não foi aceita.",
    ACESSO: "O acesso foi retirado na conta do provedor. Conecte de novo.",
    DESCONHECIDO: "Este servidor de demonstração não fala com este provedor.",
  },
  decide: ({ service, key }: Question, { store }: Context) => {
    const name = providerLabel(service);
    if (!catalogEntry(service)) return { refused: "DESCONHECIDO" as const };
    // The prefix that grantAccess gives its tokens separates them from typed keys, so a refused
    // token asks for a new sign-in and a refused key asks to check the copy.
    if (key.startsWith("acesso-")) {
      const access = accessBehind(store, key);
      // A token granted for another provider is treated like an unknown one.
      if (!access || access.service !== service)
        return { refused: "CHAVE" as const, detail: `Entre de novo na conta de ${name}.` };
      return access.withdrawn ? { refused: "ACESSO" as const } : { account: access.accountName };
    }
    if (key === playedKey(store, service)) return { account: name };
    return {
      refused: "CHAVE" as const,
      detail: `Confira se ela foi copiada inteira. Neste servidor de demonstração, ${name} aceita a chave que está em /provedores.`,
    };
  },
});
