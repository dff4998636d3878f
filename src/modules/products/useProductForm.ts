import { computed, watch } from "vue";
import type { ComposicaoItemJson } from "#schema/produto/produto_pb.js";
import { tell } from "@/core/dialogs/useWork";
import { useAlertStore } from "@/core/stores/alert";
import { changePart } from "./composition";
import type { ProdutoService } from "./shared/ProdutoService";
import { precosComAVista } from "./shared/prices";
import { useProductLookUp } from "./useProductLookUp";
import { useProductStock } from "./useProductStock";

/** What the product's form knows beside its record, and what follows from typing into it. */
export function useProductForm(service: ProdutoService) {
  const product = computed(() => service.record);
  const alert = useAlertStore();

  // --- Prices

  // Shown while the cash price is typed, so that whoever wants another one on credit types it beside it.
  watch(
    () => [service.record, service.record.valorUnitario ?? 0] as const,
    ([record, cash], [before, cashBefore]) => {
      if (record !== before) return;
      const [next, expected] = [cash, cashBefore].map((price) => precosComAVista(price, service.oldRecord));
      for (const member of ["precoVendaAprazo", "precoVendaAtacado"] as const)
        if (member in next && (record[member] ?? 0) === expected[member]) record[member] = next[member];
    },
  );

  // --- Batches, serial numbers and controlled medicines

  function setBatchControl(isOn: boolean) {
    product.value.hasBatchControl = isOn;
    if (isOn) product.value.hasSerialControl = false;
  }

  function setSerialControl(isOn: boolean) {
    product.value.hasSerialControl = isOn;
    if (isOn) product.value.hasBatchControl = false;
  }

  watch(
    () => [service.record, service.record.classeTerapeutica] as const,
    ([record, next = 0], [before]) => {
      if (record !== before || !(next > 0) || record.hasBatchControl || next === service.oldRecord.classeTerapeutica)
        return;
      setBatchControl(true);
      alert.show({
        title: "Controle de lote ligado",
        message: "Medicamento controlado exige lote na entrada e na venda, por isso o controle de lote foi ligado.",
        type: "info",
      });
    },
  );

  // --- Composition

  async function atualizaItemComposicao(id: string, changes: Partial<ComposicaoItemJson>) {
    const items = product.value.composicao ?? [];
    const place = items.findIndex((item) => item.id === id);
    if (place < 0) return;
    const { item, warning } = changePart(items[place], changes);
    product.value.composicao = items.with(place, item);
    if (warning) alert.show({ title: "Unidade sem conversão", message: warning, type: "warning" });
    if (!product.value.id) return;
    await service
      .save()
      .catch((failure: unknown) => tell("notice", "Composição", failure, "A composição não foi gravada."));
  }

  return {
    ...useProductStock(service),
    ...useProductLookUp(service),
    setBatchControl,
    setSerialControl,
    atualizaItemComposicao,
  };
}
