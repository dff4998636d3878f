/*
 * Builds a list of documents for merging and sends it to the merge service. A document is first
 * picked, which checks it, and then added, which checks it against the list; a search by customer
 * can fill an empty list in one go. The first added document that has a customer fixes the
 * customer filter if none is set, and later ones are held to it. After a successful merge the
 * whole state starts afresh.
 */
import { computed, reactive, ref, toRef, toRefs } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { mergeProblem, mergeWords } from "@/modules/orders/shared/merge";
import type { PedidoMesclaService } from "./PedidoMesclaService";

interface MergeRow {
  id: string;
  numero?: number;
  nome: string;
  total: number;
}

const nothing = { pedidoId: null, pedidoNumero: null, pessoaId: null, pessoaNome: null, pedidoTotal: null };
/**
 * A function, so that each start gets its own array and pick instead of sharing them with the
 * state before.
 */
const empty = () => ({
  pessoaFilterId: null as string | null,
  pessoaFilterNome: null as string | null,
  vendedorFilterId: null as string | null,
  vendedorFilterNome: null as string | null,
  pedidoSelecionado: { ...nothing } as {
    /**
     * The values of nothing are all null, so their inferred type would admit nothing else. This
     * mapping widens them: number for the two numeric names, string for the others.
     */
    [Name in keyof typeof nothing]: Name extends "pedidoNumero" | "pedidoTotal" ? number | null : string | null;
  },
  list: [] as MergeRow[],
});

/**
 * The total becomes a number whatever form it arrives in: "12.50" gives 12.5, and a missing one
 * gives 0.
 */
const rowOf = ({ id = "", numero, pessoa, valorTotal }: PedidoJson): MergeRow => ({
  id,
  numero,
  nome: pessoa?.nome ?? "",
  total: Number(valorTotal ?? 0),
});

/** The list of documents to be merged, and what may enter it. */
export function useMergePanel(service: PedidoMesclaService, onSuccess: () => void) {
  const state = reactive(empty());
  const selectedRecords = ref<MergeRow[]>([]);
  const ids = computed(() => state.list.map(({ id }) => id));
  const { titulo, Singular, plural, Plural, a } = mergeWords(service.tipoDocumento);
  const work = useWork(titulo, "notice");

  const refuse = (message: string) => $showMessage({ title: titulo, type: "error", message });
  const clearPick = () => (state.pedidoSelecionado = { ...nothing });

  function selectPedido(order?: PedidoJson | null): void {
    // Clearing the picker arrives here as no order, and empties the pick without a message.
    if (!order?.id) return void clearPick();
    const problem = mergeProblem(order, state.pessoaFilterId);
    // A refused document leaves the earlier pick in place.
    if (problem) return refuse(problem);
    const { id, numero = null, pessoa, valorTotal } = order;
    state.pedidoSelecionado = {
      pedidoId: id,
      pedidoNumero: numero,
      pessoaId: pessoa?.id || null,
      pessoaNome: pessoa?.nome || null,
      pedidoTotal: Number(valorTotal ?? 0),
    };
  }

  function addPedido(): void {
    // Taken out before clearPick below, which replaces the pick by nulls.
    const { pedidoId, pedidoNumero, pessoaId, pessoaNome, pedidoTotal } = state.pedidoSelecionado;
    if (!pedidoId) return;
    // This must come before the customer check: with no filter yet, the first document sets it and
    // so agrees with it.
    if (!state.pessoaFilterId && pessoaId)
      Object.assign(state, { pessoaFilterId: pessoaId, pessoaFilterNome: pessoaNome });
    // Emptied ahead of the two refusals, so a refused document does not stay picked either.
    clearPick();
    if (pessoaId && pessoaId !== state.pessoaFilterId)
      return refuse(`${Singular} a ser adicionad${a} deve pertencer ao mesmo cliente d${a}s demais`);
    if (ids.value.includes(pedidoId)) return refuse(`${Singular} já está na lista!`);
    state.list = [
      ...state.list,
      { id: pedidoId, numero: pedidoNumero ?? undefined, nome: pessoaNome ?? "", total: pedidoTotal ?? 0 },
    ];
  }

  async function getPedidosByFilter(): Promise<void> {
    const { pessoaFilterId: pessoaId, vendedorFilterId: vendedorId } = state;
    // A search replaces the list, so it runs only while that is empty and a customer is set.
    // Otherwise it ends silently.
    if (state.list.length || !pessoaId) return;
    await work.run(
      async () => {
        const found = await service.getPedidosByFilter({ pessoaId, vendedorId });
        // What could not be picked is not merged either. What the customer has already waits for nothing.
        state.list = found.filter((order) => !order.dataHoraEntrega && !mergeProblem(order, pessoaId)).map(rowOf);
      },
      {
        title: `${titulo}: busca`,
        done: `Sucesso ao buscar ${plural}!`,
        failed: (reason) => `Falha ao buscar ${plural} : ${reason}`,
      },
    );
  }

  function removePedidos(): void {
    // Matched by id, not by object, so the selected rows need not be the same objects as those in
    // the list.
    const gone = new Set(selectedRecords.value.map(({ id }) => id));
    state.list = state.list.filter(({ id }) => !gone.has(id));
    // Emptied as well, or the selection would still hold rows that are gone from the list.
    selectedRecords.value = [];
  }

  async function mesclaPedido(): Promise<void> {
    const question = `Mesclar est${a === "a" ? "a" : "e"}s ${plural}?`;
    const buttons = { confirmButtonText: "Sim", cancelButtonText: "Não", type: "info" } as const;
    if (!(await agrees($confirm(question, titulo, buttons)))) return;
    // Counted after the question was answered, just before sending. One document alone cannot be
    // merged, so the list needs at least 2.
    if (state.list.length < 2) return refuse(`Adicione pelo menos ${a === "a" ? "duas" : "dois"} ${plural} à lista.`);
    const isMerged = await work.run(() => service.mesclaPedido(ids.value, state.pessoaFilterId), {
      done: `${Plural} mesclad${a}s com sucesso!`,
      failed: (reason) => `${Plural} não foram mesclad${a}s : ${reason}`,
    });
    // After a failure the list and filters stay, so the user can try again without gathering them
    // anew.
    if (!isMerged) return;
    // Assigned into the same reactive object, because the refs handed out by toRefs point at it.
    // Replacing the object would cut them off.
    Object.assign(state, empty());
    onSuccess();
  }

  return {
    ...toRefs(state),
    ids,
    selectedRecords,
    isBusy: toRef(work, "isBusy"),
    selectPedido,
    addPedido,
    getPedidosByFilter,
    removePedidos,
    mesclaPedido,
  };
}
