import { defineStore } from "pinia";
import type { ClienteJson } from "#schema/parceiro/parceiro_pb.js";
import { getErrorMessage } from "@/core/services/errors";
import { ParceiroService } from "./ParceiroService";
import { useParceiroPeriodoStore } from "./periodo";
import { onParceiroSessionEnd } from "./session";

/** Only the newest of several loads writes the store. */
let newest = 0;

const empty = () => ({
  clientes: [] as ClienteJson[],
  totais: null as ClienteJson | null,
  periodoRotulo: "",
  atualizadoEm: "",
  loading: false,
  loaded: false,
  error: "",
  refreshCount: 0,
});

/** The companies that the accountant follows, with their figures for the chosen period. */
export const useParceiroCarteiraStore = defineStore("parceiroCarteira", {
  state: empty,
  getters: {
    dangerCount: (state): number => state.clientes.filter(({ tom }) => tom === "DANGER").length,
    findCliente:
      (state) =>
      (orgId: string): ClienteJson | null =>
        state.clientes.find((cliente) => cliente.orgId === orgId) ?? null,
  },
  actions: {
    async load(): Promise<void> {
      const periodo = useParceiroPeriodoStore();
      if (!periodo.valid) return;
      const own = ++newest;
      this.loading = true;
      this.error = "";
      try {
        const {
          clientes = [],
          totais = null,
          periodoRotulo = "",
          atualizadoEm = "",
        } = await new ParceiroService().visaoGeral(periodo.payload);
        if (own === newest) Object.assign(this, { clientes, totais, periodoRotulo, atualizadoEm, loaded: true });
      } catch (failure) {
        if (own === newest) this.error = getErrorMessage(failure, "Não foi possível carregar os clientes.");
      } finally {
        if (own === newest) this.loading = false;
      }
    },
    refresh(): Promise<void> {
      this.refreshCount++;
      return this.load();
    },
    /** Answers that are still on their way belong to whoever was here before. */
    forget(): void {
      newest++;
      Object.assign(this, empty());
    },
  },
});

onParceiroSessionEnd(() => useParceiroCarteiraStore().forget());
