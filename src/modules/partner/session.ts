/** The accountant's sign-in, apart from that of the staff; it ends with the browser's tab. */
import { defineStore } from "pinia";
import type { SessaoJson } from "#schema/parceiro/parceiro_pb.js";

const keys = { token: "parceiro_token", sessao: "parceiro_sessao" } as const;

function readSessao(): SessaoJson | null {
  try {
    return JSON.parse(sessionStorage.getItem(keys.sessao) ?? "null") as SessaoJson | null;
  } catch {
    return null;
  }
}

/** What hangs on the accountant, such as his clients, and must not outlast his session. */
const forgetters = new Set<() => void>();
export const onParceiroSessionEnd = (forget: () => void): void => void forgetters.add(forget);

export const useParceiroAuthStore = defineStore("parceiroAuth", {
  state: () => ({ token: sessionStorage.getItem(keys.token) ?? "", sessao: readSessao() }),
  actions: {
    signIn(token = "", sessao: SessaoJson | null = null): void {
      for (const forget of forgetters) forget();
      this.token = token;
      sessionStorage.setItem(keys.token, token);
      this.take(sessao);
    },
    /** Replaces the session's data; the person stays the same. */
    take(sessao: SessaoJson | null): void {
      this.sessao = sessao;
      sessionStorage.setItem(keys.sessao, JSON.stringify(sessao));
    },
    signOut(): void {
      for (const forget of forgetters) forget();
      Object.assign(this, { token: "", sessao: null });
      for (const key of Object.values(keys)) sessionStorage.removeItem(key);
    },
  },
});
