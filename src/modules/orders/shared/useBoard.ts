import { computed, ref, shallowRef } from "vue";
import type { AcompanhamentoJson } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type { OrderAcompanhamentoJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $showMessage } from "@/core/dialogs";
import { filterService } from "@/core/filters/FilterService";
import { fromCents, toCents } from "@/core/money/money";
import type { ListParams } from "@/core/services/BaseService";
import { getErrorMessage } from "@/core/services/errors";
import { AcompanhamentoService } from "../AcompanhamentoService";
import { BOARD_LIMIT, type BoardColumn, boardColumns, boardParameters, deliveredToday, pipelinesOf } from "../board";
import { documentType, pipelineTypeOf } from "./documentTypes";
import type { PedidoService } from "./PedidoService";

/** Loads the board, and moves its cards. */
export function useBoard(service: PedidoService, search: () => ListParams) {
  const stages = new AcompanhamentoService();
  const type = pipelineTypeOf(service.tipoDocumento);
  const remembered = `orders-board-${type}`;

  const pipelines = shallowRef<AcompanhamentoJson[]>([]);
  const orders = ref<PedidoJson[]>([]);
  const chosenId = ref(service.kanbanEtapas ? "" : (localStorage.getItem(remembered) ?? ""));
  const refreshedAt = ref<Date>();
  const delivered = ref<{ qtd: number; total: number }>();
  /** Documents that pass the search and have no card. */
  const hidden = ref(0);
  const isLoading = ref(false);
  let newest = 0;

  const usable = computed(() => pipelinesOf(pipelines.value, service.kanbanEtapas));
  const pipeline = computed(() => usable.value.find(({ id }) => id === chosenId.value) ?? usable.value[0]);
  const columns = computed<BoardColumn[]>(() =>
    boardColumns(pipeline.value, pipelines.value, orders.value, service.kanbanEtapas),
  );

  function choose(id: string) {
    chosenId.value = id;
    localStorage.setItem(remembered, id);
    void countDelivered(newest);
  }

  async function load(): Promise<void> {
    const run = ++newest;
    isLoading.value = true;
    const request = boardParameters(
      search(),
      Boolean(documentType(service.tipoDocumento).isOffer),
      service.kanbanEtapas,
    );
    try {
      const [found, cards] = await Promise.all([stages.listActive(type), service.crudList(request)]);
      if (run !== newest) return;
      pipelines.value = found;
      // A card on its way keeps the place to which it was dragged.
      orders.value = cards.map((card) =>
        moving.has(card.id!) ? { ...card, acompanhamento: moving.get(card.id!) } : card,
      );
      refreshedAt.value = new Date();
      await Promise.all([countDelivered(run), countHidden(run, request)]);
    } catch (failure) {
      if (run === newest)
        $showMessage({ type: "error", message: getErrorMessage(failure, "Não foi possível carregar o kanban.") });
    } finally {
      if (run === newest) isLoading.value = false;
    }
  }

  async function countHidden(run: number, { main, conditions, orConditions }: ListParams) {
    if (orders.value.length < BOARD_LIMIT) return void (hidden.value = 0);
    const filter = { main, conditions, orConditions } as FilterJson;
    const answer = await filterService.fetchFacets({ module: service.filterModule, filter }).catch(() => undefined);
    // Without a count it is known that there are more, and no number.
    if (run === newest)
      hidden.value = answer ? Number(answer.filteredTotal ?? 0) - orders.value.length : Number.POSITIVE_INFINITY;
  }

  async function countDelivered(run: number) {
    const request = deliveredToday(search(), pipeline.value?.etapas);
    if (!request) return void (delivered.value = undefined);
    try {
      let [qtd, cents] = [0, 0];
      for (let page = 1, isFull = true; isFull; page++) {
        const found = await service.crudList({ ...request, page });
        if (run !== newest) return;
        qtd += found.length;
        cents += found.reduce((sum, { valorTotal }) => sum + toCents(valorTotal), 0);
        isFull = found.length === BOARD_LIMIT;
      }
      delivered.value = { qtd, total: fromCents(cents) };
    } catch (failure) {
      if (run !== newest) return;
      delivered.value = undefined;
      $showMessage({ type: "error", message: getErrorMessage(failure, "Não foi possível contar os entregues hoje.") });
    }
  }

  // --- Cards on their way

  const moving = new Map<string, OrderAcompanhamentoJson>();

  async function move(card: PedidoJson, to: string): Promise<void> {
    const target = columns.value.find(({ key }) => key === to);
    const order = orders.value.find(({ id }) => id && id === card.id);
    if (!order?.id || !target?.key || order.acompanhamento?.id === target.key) return;
    const before = order.acompanhamento;
    const stage = { id: target.key, name: target.title, color: target.color, enteredAt: new Date().toISOString() };
    const { id } = order;
    const put = (acompanhamento: typeof before) => {
      const shown = orders.value.find((other) => other.id === id);
      if (shown) shown.acompanhamento = acompanhamento;
    };
    put(stage);
    moving.set(id, stage);
    try {
      await service.setAcompanhamentoDe(id, target.key);
      const codes = pipeline.value?.etapas?.filter((etapa) => etapa.id === before?.id || etapa.id === target.key);
      if (codes?.some(({ code }) => code === "ENTREGUE")) void countDelivered(newest);
    } catch (failure) {
      // Unless it was dragged on meanwhile.
      if (moving.get(id) === stage) put(before);
      $showMessage({
        title: "Não foi possível mudar a etapa",
        type: "error",
        message: getErrorMessage(failure, "Não foi possível mover o documento."),
      });
    } finally {
      if (moving.get(id) === stage) moving.delete(id);
    }
  }

  return { pipelines: usable, pipeline, columns, choose, refreshedAt, delivered, hidden, isLoading, load, move };
}
