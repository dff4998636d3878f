/*
 * Keeps a list of documents and asks the server to compute their commissions again. Documents
 * enter by takeOver, which loads several at once, or by add, which loads one; both fetch the
 * record by id, let in only eligible situations and go through append. Recalculating sends the ids
 * of the list with the two switches and hands the answer to onDone.
 */
import { computed, ref, shallowRef, toRef } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RecalcularComissaoResponseJson } from "#schema/pedido/tools_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";

const isEligible = ({ situacao }: PedidoJson) => situacao === "PENDENTE" || situacao === "FECHADO";

/** The documents whose commissions are to be computed again. */
export function useCommissionList(
  service: Pick<PedidoService, "crudListByIds" | "recalcularComissao">,
  mayDecide: boolean,
  onDone: (answer: RecalcularComissaoResponseJson) => void,
) {
  // Shallow, so only a new array is noticed. Each change here therefore replaces the list instead
  // of pushing into it.
  const list = shallowRef<PedidoJson[]>([]);
  const sobrescreverManuais = ref(false);
  const incluirFechados = ref(false);
  const load = useLoad("Erro", "notice");
  const work = useWork("Erro", "notice");
  const warn = (message: string) => $showMessage({ title: "Atenção", type: "warning", message });
  const has = (id?: string) => list.value.some((order) => order.id === id);
  const closed = computed(() => list.value.filter(({ situacao }) => situacao === "FECHADO").length);

  function append(orders: PedidoJson[]): void {
    // Checked again here, because another load may have added the same document while this one
    // waited for the server.
    list.value = [...list.value, ...orders.filter(({ id }) => !has(id))];
    // One closed document switches this on, and removing that document later does not switch it
    // off. Without mayDecide it is left as it was.
    if (mayDecide && orders.some(({ situacao }) => situacao === "FECHADO")) incluirFechados.value = true;
  }

  async function takeOver(handed: readonly PedidoJson[] = []): Promise<void> {
    // Handed ids a, a, none and b, with b already listed, leave only a to be fetched.
    const ids = [...new Set(handed.flatMap(({ id }) => (id && !has(id) ? id : [])))];
    if (!ids.length) return;
    await load.run(
      () => service.crudListByIds(ids),
      (found) => {
        const eligible = found.filter(isEligible);
        append(eligible);
        // Counts only what the server returned: 5 found with 3 eligible warns of 2, while an id
        // that it did not return goes unmentioned.
        const left = found.length - eligible.length;
        if (left) warn(`${left} pedido(s) ignorado(s) (situação não elegível)`);
      },
      { failed: "Erro ao carregar pedidos" },
    );
  }

  /** A new `useWork` for each document, so that quick choices are all added. */
  async function add(id?: string): Promise<void> {
    if (!id || has(id)) return;
    await useWork("Erro", "notice").run(
      async () => {
        const [order] = await service.crudListByIds([id]);
        // An empty answer leaves order undefined, and then nothing is added and no warning is
        // shown.
        if (order && isEligible(order)) append([order]);
        else if (order) warn(`Este pedido não pode ser recalculado (situação: ${order.situacao})`);
      },
      { failed: "Erro ao buscar pedido" },
    );
  }

  const remove = (id: string) => (list.value = list.value.filter((order) => order.id !== id));

  async function recalculate(): Promise<void> {
    if (!list.value.length) return;
    await work.run(
      async () => {
        const ids = list.value.map(({ id }) => id);
        const answer = await service.recalcularComissao(ids, sobrescreverManuais.value, incluirFechados.value);
        // With 3 recalculated and 1 ignored the message ends in "3 pedido(s) recalculado(s), 1
        // ignorado(s)"; a missing or zero count drops the second part.
        const ignored = answer.ignorados ? `, ${answer.ignorados} ignorado(s)` : "";
        $showMessage({
          title: "Comissão recalculada",
          type: "success",
          message: `${answer.recalculados ?? 0} pedido(s) recalculado(s)${ignored}`,
        });
        // Reached only when the service call succeeded. The list itself is not emptied here.
        onDone(answer);
      },
      { failed: "Erro ao recalcular comissão" },
    );
  }

  return {
    list,
    closed,
    sobrescreverManuais,
    incluirFechados,
    loading: toRef(load, "isBusy"),
    isBusy: toRef(work, "isBusy"),
    takeOver,
    add,
    remove,
    recalculate,
  };
}
