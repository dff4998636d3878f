/** What an AI model can do for the acceptance of a note: link its items, and propose their prices. */
import { reactive, ref, toRef } from "vue";
import { $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { countText } from "@/core/format/numbers";
import { getAiErrorMessage, withAi } from "@/modules/ai/shared/aiErrors";
import type { NfeService } from "@/modules/nfe/shared/NfeService";

interface Wizard {
  service: NfeService;
  /** Something is being saved, or an editor is open. */
  isBusy: () => boolean;
  /** Stores what was typed, and tells whether that worked. */
  saveFirst: () => Promise<boolean>;
  absorb: (step: () => unknown) => Promise<void>;
  /** The note has changed on the server. */
  refresh: () => Promise<void>;
  setPreco: (itemId: string, price: number) => boolean;
}

export function useAcceptanceAi({ service, isBusy, saveFirst, absorb, refresh, setPreco }: Wizard) {
  /** Why an item was linked or priced so, by its id. */
  const motivosIa = reactive(new Map<string, string>());
  const motivosPreco = reactive(new Map<string, string>());
  const erroIa = ref("");
  const linking = useWork("Vínculo com IA");
  const pricing = useWork("Preços com IA");

  async function link(manual: boolean): Promise<void> {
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
  }

  async function vinculaItensComIa(manual: boolean): Promise<void> {
    if (isBusy() || pricing.isBusy || (manual && !(await saveFirst()))) return;
    erroIa.value = "";
    const step = () => absorb(() => link(manual));
    // A run that started automatically shows its failure in place, without a dialog.
    const inPlace = () => step().catch((failure: unknown) => void (erroIa.value = getAiErrorMessage(failure)));
    await linking.run(manual ? () => withAi(step) : inPlace, { as: "Vinculando itens com IA…" });
  }

  async function price(): Promise<void> {
    const found = (await service.sugerePrecosComIa()).filter(({ itemId = "", precoAvista = 0 }) =>
      setPreco(itemId, precoAvista),
    );
    motivosPreco.clear();
    for (const { itemId = "", motivo = "" } of found) motivosPreco.set(itemId, motivo);
    const message = found.length
      ? `${countText(found.length, "preço sugerido", "preços sugeridos")}. Revise antes de avançar: o que ficar aqui vai para o cadastro.`
      : "A IA não sugeriu preço para os itens desta nota.";
    $showMessage({ title: "Preços com IA", type: "success", message });
  }

  async function sugerePrecosComIa(): Promise<void> {
    if (!isBusy() && !pricing.isBusy && (await saveFirst())) await pricing.run(() => withAi(price));
  }

  const sugerindoPrecos = toRef(pricing, "isBusy");
  return { motivosIa, motivosPreco, erroIa, linking, sugerindoPrecos, vinculaItensComIa, sugerePrecosComIa };
}
