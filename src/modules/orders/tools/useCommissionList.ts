import { computed, ref, shallowRef } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RecalcularComissaoResponseJson } from "#schema/pedido/tools_pb.js";
import { $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";

const isEligible = ({ situacao }: PedidoJson) => situacao === "PENDENTE" || situacao === "FECHADO";

/** The documents whose commissions are to be computed again. */
export function useCommissionList(
  service: Pick<PedidoService, "crudListByIds" | "recalcularComissao">,
  onDone: (answer: RecalcularComissaoResponseJson) => void,
) {
  const list = shallowRef<PedidoJson[]>([]);
  const sobrescreverManuais = ref(false);
  const incluirFechados = ref(false);
  const loading = ref(false);
  const isBusy = ref(false);
  const has = (id?: string) => list.value.some((order) => order.id === id);
  const closed = computed(() => list.value.filter(({ situacao }) => situacao === "FECHADO").length);

  function append(orders: PedidoJson[]): void {
    list.value = [...list.value, ...orders.filter(({ id }) => !has(id))];
    if (orders.some(({ situacao }) => situacao === "FECHADO")) incluirFechados.value = true;
  }

  async function takeOver(handed: readonly PedidoJson[] = []): Promise<void> {
    const ids = [...new Set(handed.flatMap(({ id }) => (id && !has(id) ? id : [])))];
    if (!ids.length) return;
    loading.value = true;
    try {
      const found = await service.crudListByIds(ids);
      const eligible = found.filter(isEligible);
      append(eligible);
      const left = found.length - eligible.length;
      if (left)
        $showMessage({
          title: "Atenção",
          type: "warning",
          message: `${left} pedido(s) ignorado(s) (situação não elegível)`,
        });
    } catch (failure) {
      $showMessage({ title: "Erro", type: "error", message: getErrorMessage(failure) || "Erro ao carregar pedidos" });
    } finally {
      loading.value = false;
    }
  }

  async function add(id?: string): Promise<void> {
    if (!id || has(id)) return;
    try {
      const [order] = await service.crudListByIds([id]);
      if (!order) return;
      if (isEligible(order)) append([order]);
      else
        $showMessage({
          title: "Atenção",
          type: "warning",
          message: `Este pedido não pode ser recalculado (situação: ${order.situacao})`,
        });
    } catch (failure) {
      $showMessage({ title: "Erro", type: "error", message: getErrorMessage(failure) || "Erro ao buscar pedido" });
    }
  }

  const remove = (id: string) => (list.value = list.value.filter((order) => order.id !== id));

  async function recalculate(): Promise<void> {
    if (!list.value.length || isBusy.value) return;
    isBusy.value = true;
    try {
      const answer = await service.recalcularComissao(
        list.value.map(({ id }) => id),
        sobrescreverManuais.value,
        incluirFechados.value,
      );
      const ignored = answer.ignorados ? `, ${answer.ignorados} ignorado(s)` : "";
      $showMessage({
        title: "Comissão recalculada",
        type: "success",
        message: `${answer.recalculados ?? 0} pedido(s) recalculado(s)${ignored}`,
      });
      onDone(answer);
    } catch (failure) {
      $showMessage({
        title: "Erro",
        type: "error",
        message: getErrorMessage(failure) || "Erro ao recalcular comissão",
      });
    } finally {
      isBusy.value = false;
    }
  }

  return { list, closed, sobrescreverManuais, incluirFechados, loading, isBusy, takeOver, add, remove, recalculate };
}
