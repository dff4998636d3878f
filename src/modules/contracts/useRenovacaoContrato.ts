import { computed } from "vue";
import { useConfigStore } from "@/core/stores/config";

export type PricingMode = "current" | "clone";

interface Entry {
  command: string;
  text: string;
  icon: string;
  help: string;
}

/** The two ways to renew a contract; the company's usual one comes first with the button itself. */
export function useRenovacaoContrato({ onRenew }: { onRenew?: (mode: PricingMode) => unknown } = {}) {
  const pricingMode = computed<PricingMode>(() =>
    useConfigStore().config?.vendas?.contractSettings?.renewPricingMode === "CONTRACT_RENEW_PRICING_CURRENT"
      ? "current"
      : "clone",
  );
  const usual = (text: string, mode: PricingMode) => (pricingMode.value === mode ? `${text} (padrão)` : text);
  const items = computed<Entry[]>(() => [
    {
      command: "renew-current",
      text: usual("Valores atuais do cadastro", "current"),
      icon: "fa-solid fa-tags",
      help: "Usa o preço atual cadastrado em produtos/serviços",
    },
    {
      command: "renew-clone",
      text: usual("Clonar valores existentes", "clone"),
      icon: "fa-solid fa-copy",
      help: "Mantém os valores do ciclo atual",
    },
  ]);
  const run = async (mode: PricingMode) => {
    if (typeof onRenew === "function") await onRenew(mode);
  };
  const modes: Record<string, PricingMode> = { "renew-current": "current", "renew-clone": "clone" };

  return {
    pricingMode,
    items,
    renewDefault: () => run(pricingMode.value),
    /** Takes a menu's event, or the entry itself. */
    async handleItemClick(event?: { itemData?: { command?: string }; command?: string }) {
      const mode = modes[event?.itemData?.command ?? event?.command ?? ""];
      if (mode) await run(mode);
    },
  };
}
