import { computed, reactive, toRef } from "vue";
import { $alert } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { isControlled, unprescribed } from "@/modules/tax/shared/farmaciaOpcoes";

/** Controlled medicines leave the shop with their batch and a prescription. */
export function usePrescription(service: PedidoService) {
  const saving = useWork("Receita não gravada", "notice");
  const state = reactive({ mostraReceita: false, salvandoReceita: toRef(saving, "isBusy") });
  const itensControlados = computed(() => (service.record.produtos ?? []).filter((line) => isControlled(line)));
  const pendenciasReceita = computed(() => unprescribed(service.record));

  /** True when the sale may go on. */
  function validaFarmacia(): boolean {
    const withoutBatch = itensControlados.value
      .filter(({ batch }) => !batch?.id && !batch?.batchNumber)
      .map(({ nome }) => nome);
    if (withoutBatch.length) {
      const text = `Informe o lote de ${withoutBatch.join(", ")}: medicamento controlado sai do estoque por lote e o SNGPC escritura registro e lote. Lance o item de novo escolhendo o lote.`;
      void $alert({ title: "Lote obrigatório", text, icon: "warning" });
      return false;
    }
    state.mostraReceita = pendenciasReceita.value.length > 0;
    return !state.mostraReceita;
  }

  async function confirmaReceita(form?: {
    validate: () => Promise<{ isValid: boolean }> | { isValid: boolean };
  }): Promise<void> {
    if (!(await form?.validate())?.isValid) return;
    if (!service.record.id || (await saving.run(() => service.save()))) state.mostraReceita = false;
  }

  return { state, itensControlados, pendenciasReceita, validaFarmacia, confirmaReceita };
}
