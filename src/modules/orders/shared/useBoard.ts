/*
 * Keeps a board's pipelines and cards in refs and derives the columns from them, so that a new
 * choice or a moved card regroups without fetching the cards again. `load` replaces both lists
 * together and, if its answer was taken, goes on to count deliveries and documents without a card.
 * `move` shows the new stage before the server has answered and notes it in `moving`, which `load`
 * reads to keep the card there.
 */
import { computed, ref, shallowRef, toRef } from "vue";
import type { AcompanhamentoJson } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type { OrderAcompanhamentoJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { filterService } from "@/core/filters/FilterService";
import { fromCents, toCents } from "@/core/money/money";
import type { ListParams } from "@/core/services/BaseService";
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
  // Deep, unlike `pipelines`: `move` sets `acompanhamento` on a card in place, and `columns` must
  // notice. The pipelines are only replaced as a whole.
  const orders = ref<PedidoJson[]>([]);
  const chosenId = ref(service.kanbanEtapas ? "" : (localStorage.getItem(remembered) ?? ""));
  const refreshedAt = ref<Date>();
  const delivered = ref<{ qtd: number; total: number }>();
  /** Documents that pass the search and have no card. */
  const hidden = ref(0);
  const loadCards = useLoad("", "notice");
  const loadDelivered = useLoad("", "notice");
  const loadHidden = useLoad();

  const usable = computed(() => pipelinesOf(pipelines.value, service.kanbanEtapas));
  // An id that is not among the usable ones, such as the empty start value or a remembered
  // pipeline that is gone, falls back to the first. Without usable pipelines this is undefined.
  const pipeline = computed(() => usable.value.find(({ id }) => id === chosenId.value) ?? usable.value[0]);
  const columns = computed<BoardColumn[]>(() =>
    boardColumns(pipeline.value, pipelines.value, orders.value, service.kanbanEtapas),
  );

  function choose(id: string) {
    chosenId.value = id;
    localStorage.setItem(remembered, id);
    void countDelivered();
  }

  async function load(): Promise<void> {
    const request = boardParameters(
      search(),
      Boolean(documentType(service.tipoDocumento).isOffer),
      service.kanbanEtapas,
    );
    const isTaken = await loadCards.run(
      () => Promise.all([stages.listActive(type), service.crudList(request)]),
      ([found, cards]) => {
        pipelines.value = found;
        // Optimistic update: a card that is being moved stays where it was dropped.
        orders.value = cards.map((card) =>
          moving.has(card.id!) ? { ...card, acompanhamento: moving.get(card.id!) } : card,
        );
        refreshedAt.value = new Date();
      },
      { failed: "Não foi possível carregar o kanban." },
    );
    // Only after the load, since `countDelivered` reads the stages of the chosen pipeline and
    // `countHidden` compares its total with the cards just stored.
    if (isTaken) await Promise.all([countDelivered(), countHidden(request)]);
  }

  async function countHidden({ main, conditions, orConditions }: ListParams) {
    loadHidden.drop();
    // A list below the limit counts as complete, so nothing is hidden and no total is asked for. A
    // full one may still hide none: the total then equals its length and the result is 0.
    if (orders.value.length < BOARD_LIMIT) return void (hidden.value = 0);
    const filter = { main, conditions, orConditions } as FilterJson;
    await loadHidden.run(
      () => filterService.fetchFacets({ module: service.filterModule, filter }),
      ({ filteredTotal = 0 }) => (hidden.value = Number(filteredTotal) - orders.value.length),
      // Without a count it is known that there are more, and no number.
      { lost: () => (hidden.value = Number.POSITIVE_INFINITY) },
    );
  }

  /** Counts and sums up documents, page by page. */
  async function sumOf(request: ListParams) {
    let [qtd, cents] = [0, 0];
    // A page that is not full is the last, so the request must ask for pages of BOARD_LIMIT. Twice
    // that many documents take three requests, the third coming back empty.
    for (let page = 1, isFull = true; isFull; page++) {
      const found = await service.crudList({ ...request, page });
      qtd += found.length;
      cents += found.reduce((sum, { valorTotal }) => sum + toCents(valorTotal), 0);
      isFull = found.length === BOARD_LIMIT;
    }
    return { qtd, total: fromCents(cents) };
  }

  async function countDelivered() {
    loadDelivered.drop();
    const request = deliveredToday(search(), pipeline.value?.etapas);
    if (!request) return void (delivered.value = undefined);
    await loadDelivered.run(
      () => sumOf(request),
      (found) => (delivered.value = found),
      { failed: "Não foi possível contar os entregues hoje.", lost: () => (delivered.value = undefined) },
    );
  }

  // --- Cards on their way

  const moving = new Map<string, OrderAcompanhamentoJson>();

  async function move(card: PedidoJson, to: string): Promise<void> {
    const target = columns.value.find(({ key }) => key === to);
    const order = orders.value.find(({ id }) => id && id === card.id);
    if (!order?.id || !target?.key || order.acompanhamento?.id === target.key) return;
    const before = order.acompanhamento;
    // A new object for each move, compared by identity below: if a card goes to B and then to C,
    // `moving` holds C's object when B's answer arrives, so B neither clears nor reverts it. A
    // reactive map would hand out proxies and break that comparison.
    const stage = { id: target.key, name: target.title, color: target.color, enteredAt: new Date().toISOString() };
    const { id } = order;
    const put = (acompanhamento: typeof before) => {
      // Looked up anew, since a `load` during the request replaces the cards and `order` may no
      // longer be the one shown.
      const shown = orders.value.find((other) => other.id === id);
      if (shown) shown.acompanhamento = acompanhamento;
    };
    put(stage);
    moving.set(id, stage);
    const isMoved = await useWork("Não foi possível mudar a etapa", "notice").run(
      () => service.setAcompanhamentoDe(id, target.key),
      { failed: "Não foi possível mover o documento." },
    );
    // Not if the card was dragged on meanwhile.
    if (moving.get(id) === stage) {
      moving.delete(id);
      if (!isMoved) put(before);
    }
    // Both ends matter: a card that enters or leaves ENTREGUE changes the day's total.
    const codes = pipeline.value?.etapas?.filter((etapa) => etapa.id === before?.id || etapa.id === target.key);
    if (isMoved && codes?.some(({ code }) => code === "ENTREGUE")) void countDelivered();
  }

  return {
    pipelines: usable,
    pipeline,
    columns,
    choose,
    refreshedAt,
    delivered,
    hidden,
    isLoading: toRef(loadCards, "isBusy"),
    load,
    move,
  };
}
