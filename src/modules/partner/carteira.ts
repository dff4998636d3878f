import { defineStore } from "pinia";
import { computed, reactive, toRefs } from "vue";
import type { ClienteJson } from "#schema/parceiro/parceiro_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { ParceiroService } from "./ParceiroService";
import { useParceiroPeriodoStore } from "./periodo";
import { onParceiroSessionEnd } from "./session";

const empty = () => ({
  clientes: [] as ClienteJson[],
  totais: null as ClienteJson | null,
  periodoRotulo: "",
  atualizadoEm: "",
  loaded: false,
  refreshCount: 0,
});

/** The companies that the accountant follows, with their figures for the chosen period. */
export const useParceiroCarteiraStore = defineStore("parceiroCarteira", () => {
  const wallet = reactive(empty());
  const reading = useLoad();

  async function load(): Promise<void> {
    const periodo = useParceiroPeriodoStore();
    if (!periodo.valid) return;
    await reading.run(
      () => new ParceiroService().visaoGeral(periodo.payload),
      ({ clientes = [], totais = null, periodoRotulo = "", atualizadoEm = "" }) =>
        Object.assign(wallet, { clientes, totais, periodoRotulo, atualizadoEm, loaded: true }),
      { failed: "Não foi possível carregar os clientes." },
    );
  }

  return {
    ...toRefs(wallet),
    loading: computed(() => reading.isBusy),
    error: computed(() => reading.failure),
    dangerCount: computed(() => wallet.clientes.filter(({ tom }) => tom === "DANGER").length),
    findCliente: (orgId: string): ClienteJson | null =>
      wallet.clientes.find((cliente) => cliente.orgId === orgId) ?? null,
    load,
    refresh(): Promise<void> {
      wallet.refreshCount++;
      return load();
    },
    /** Drops pending answers when another accountant signs in. */
    forget(): void {
      reading.drop();
      Object.assign(wallet, empty());
    },
  };
});

onParceiroSessionEnd(() => useParceiroCarteiraStore().forget());
