/** What an AI model can do for the acceptance of a note: link its items, and propose their prices. */
import { reactive, ref } from "vue";
import { $alert, $showMessage } from "@/core/dialogs";
import { countText } from "@/core/format/numbers";
import { getAiErrorMessage, handleAiFailure } from "@/modules/ai/shared/aiErrors";
import type { NfeService } from "@/modules/nfe/shared/NfeService";

interface Wizard {
  service: NfeService;
  /** Something is being saved, or an editor is open. */
  isBusy: () => boolean;
  /** Stores what was typed, and tells whether that worked. */
  saveFirst: () => Promise<boolean>;
  during: (text: string, step: () => Promise<unknown>) => Promise<void>;
  /** The note has changed on the server. */
  refresh: () => Promise<void>;
  setPreco: (itemId: string, price: number) => boolean;
}

export function useAcceptanceAi({ service, isBusy, saveFirst, during, refresh, setPreco }: Wizard) {
  /** Why an item was linked or priced so, by its id. */
  const motivosIa = reactive(new Map<string, string>());
  const motivosPreco = reactive(new Map<string, string>());
  const erroIa = ref("");
  const sugerindoPrecos = ref(false);

  async function vinculaItensComIa(manual: boolean): Promise<void> {
    if (isBusy() || sugerindoPrecos.value || (manual && !(await saveFirst()))) return;
    erroIa.value = "";
    try {
      await during("Vinculando itens com IA…", async () => {
        const { itens = [], vinculados = 0, categorizados = 0 } = await service.vinculaItensComIa(manual);
        motivosIa.clear();
        for (const { itemId = "", motivo = "" } of itens) motivosIa.set(itemId, motivo);
        await refresh();
        if (!manual) return;
        const parts = [
          vinculados && countText(vinculados, "item vinculado", "itens vinculados"),
          categorizados && `${categorizados} com categoria sugerida para o cadastro`,
        ].filter(Boolean);
        const message = parts.length
          ? `${parts.join(" e ")}. Confira os marcados com IA antes de avançar.`
          : "A IA não achou no estoque o mesmo produto dos itens pendentes.";
        $showMessage({ title: "Vínculo com IA", type: "success", message });
      });
    } catch (failure) {
      const text = getAiErrorMessage(failure);
      if (manual && handleAiFailure(failure)) return;
      if (manual) void $alert({ title: "Vínculo com IA", text, icon: "error" });
      else erroIa.value = text;
    }
  }

  async function sugerePrecosComIa(): Promise<void> {
    if (isBusy() || sugerindoPrecos.value || !(await saveFirst())) return;
    sugerindoPrecos.value = true;
    try {
      const found = (await service.sugerePrecosComIa()).filter(({ itemId = "", precoAvista = 0 }) =>
        setPreco(itemId, precoAvista),
      );
      motivosPreco.clear();
      for (const { itemId = "", motivo = "" } of found) motivosPreco.set(itemId, motivo);
      const message = found.length
        ? `${countText(found.length, "preço sugerido", "preços sugeridos")}. Revise antes de avançar: o que ficar aqui vai para o cadastro.`
        : "A IA não sugeriu preço para os itens desta nota.";
      $showMessage({ title: "Preços com IA", type: "success", message });
    } catch (failure) {
      if (!handleAiFailure(failure))
        void $alert({ title: "Preços com IA", text: getAiErrorMessage(failure), icon: "error" });
    } finally {
      sugerindoPrecos.value = false;
    }
  }

  return { motivosIa, motivosPreco, erroIa, sugerindoPrecos, vinculaItensComIa, sugerePrecosComIa };
}
