import { TerminalService as calls } from "#schema/terminal/terminal_calls.js";
import type { TerminalJson } from "#schema/terminal/terminal_pb.js";
import { reactive } from "vue";
import type { Router } from "vue-router";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { BaseService } from "@/core/services/BaseService";
import { signOut } from "@/core/session/signOut";

const MAIN_KEY = "pdv_caixa_principal";
const OWN_KEY = "pdv_caixa_proprio";

/** Registers stand in the shop's own network: nobody is led elsewhere to type a password. */
const privateHost =
  /^(localhost|127\.\d+\.\d+\.\d+|10\.\d+\.\d+\.\d+|192\.168\.\d+\.\d+|172\.(1[6-9]|2\d|3[01])\.\d+\.\d+|[\w-]+(\.local)?)$/i;

/** "192.168.0.10:4000" as the address of a register, or nothing. */
export function registerOrigin(typed: string): string | undefined {
  try {
    const { protocol, hostname, origin } = new URL(
      /^https?:\/\//i.test(typed.trim()) ? typed.trim() : `http://${typed.trim()}`,
    );
    return /^https?:$/.test(protocol) && privateHost.test(hostname) ? origin : undefined;
  } catch {
    return undefined;
  }
}

/**
 * What a till brings along in the address when it changes registers: where it stands itself, so that the way back is
 * known, or that it works on its own data again.
 */
export function takeArrival({ caixaProprio, bancoProprio }: Record<string, unknown>): void {
  const own = typeof caixaProprio === "string" && registerOrigin(caixaProprio);
  if (own && own !== location.origin) localStorage.setItem(OWN_KEY, own);
  if (bancoProprio) localStorage.removeItem(MAIN_KEY);
}

/** Address of the main register whose data this till uses; empty for its own. */
const mainRegister = (): string => registerOrigin(localStorage.getItem(MAIN_KEY) ?? "") ?? "";

/** A till that works on another register's data is led there, unless that one cannot be reached today. */
export async function offerMainRegister(): Promise<void> {
  const main = mainRegister();
  if (!main || main === location.origin) return;
  const question = `Este caixa trabalha no caixa principal, em ${main}.`;
  const options = {
    title: "Caixa principal",
    type: "info" as const,
    confirmButtonText: "Ir para o caixa principal",
    cancelButtonText: "Vender aqui",
  };
  if (await agrees($confirm(question, options)))
    location.assign(`${main}/pdv?caixaProprio=${encodeURIComponent(location.origin)}`);
}

interface TillConfig extends TerminalJson {
  /** Address of the register on whose data this one works; empty: its own. */
  caixaPrincipal: string;
}

/** This machine as a till: the register that it works on, and its series of the NFC-e. */
export class ThisTillService extends BaseService {
  readonly deviceConfig = reactive<TillConfig>({ caixaPrincipal: "" });

  async fetchDevice(): Promise<void> {
    const { terminal } = await this.call(calls.getOwn, {});
    const isAtMain = Boolean(localStorage.getItem(OWN_KEY));
    Object.assign(this.deviceConfig, { nome: "", serieNfce: 0 }, terminal, {
      caixaPrincipal: isAtMain ? location.origin : mainRegister(),
    });
  }

  async defineCaixaPrincipal(endereco: string): Promise<void> {
    if (!endereco) return localStorage.removeItem(MAIN_KEY);
    const origin = registerOrigin(endereco);
    if (!origin) throw new Error("Informe o endereço do caixa principal na rede da loja, como 192.168.0.10.");
    if (origin === location.origin) throw new Error("Este já é o endereço deste caixa.");
    localStorage.setItem(MAIN_KEY, origin);
  }

  /** Signs out and opens the client where the sales are kept from now on. */
  async reinicia(principal: boolean, router: Router): Promise<void> {
    const own = localStorage.getItem(OWN_KEY) ?? "";
    const target = principal
      ? `${mainRegister()}/pdv?caixaProprio=${encodeURIComponent(own || location.origin)}`
      : `${own || location.origin}/pdv?bancoProprio=1`;
    localStorage.removeItem(OWN_KEY);
    await signOut(router);
    location.assign(target);
  }

  async defineTerminal(id: string): Promise<void> {
    const { terminal } = await this.call(calls.chooseOwn, { id });
    Object.assign(this.deviceConfig, { serieNfce: 0 }, terminal);
  }

  async defineSerieNfce(serie: string): Promise<void> {
    const { terminal } = await this.call(calls.setOwnNfceSeries, { serie: Number(serie) || 0 });
    Object.assign(this.deviceConfig, { serieNfce: 0 }, terminal);
  }
}
