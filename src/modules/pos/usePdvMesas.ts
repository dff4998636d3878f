/** How the counter sells to tables and consumption cards: each has one open order. */
import { computed, nextTick, onScopeDispose, ref, shallowRef, watch } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { tell, useWork } from "@/core/dialogs/useWork";
import { formatDatetime } from "@/core/format/dates";
import type { ErrorRecord } from "@/core/services/errors";
import { errorRecord, hasErrorCode } from "@/core/services/errors";
import type { ItemModel } from "@/modules/orders/shared/PedidoService";
import { MesasService } from "./MesasService";
import { hasConsumption } from "./shared/hasConsumption";
import { perPerson, placeOf, sectorOf, timeOpen, toShare, unitLabel, unitName, type UnitCell } from "./shared/tables";
import type { Pdv } from "./usePdv";
import { useServiceFee } from "./useServiceFee";
import { useSharers } from "./useSharers";

const LONG = 4500;

export function usePdvMesas(pdv: Pdv, refreshPanel: () => unknown) {
  const { service, sale, sales, form } = pdv;
  const fee = useServiceFee(pdv);
  const mesas = new MesasService();
  const mesaNumero = ref<number | string | null>(null);
  const mostraInfoConsumo = ref(false);
  const dividirPara = useSharers(() => sale.value);
  const consumptionControlConfig = computed(() => sales.value?.consumo);
  const temControleConsumo = computed(() => hasConsumption(consumptionControlConfig.value));
  const consumptionTypeLabel = computed(() => unitLabel(consumptionControlConfig.value?.type));
  const control = computed(() => sale.value.consumptionControl);
  /** The sale of a table stands over the tables, on machines that want it so. */
  const vendaEmDialog = computed(
    () => temControleConsumo.value && pdv.state.sempreUsarDialogMesas && Boolean(control.value?.number),
  );
  const now = ref(Date.now());
  const clock = setInterval(() => (now.value = Date.now()), 30_000);
  onScopeDispose(() => clearInterval(clock));
  const tempoMesa = computed(() => timeOpen(control.value?.openedAt ?? sale.value.createdAt, now.value));
  const valorPorPessoa = computed(() =>
    perPerson(toShare(sale.value) + fee.feeOf(fee.taxaDevida.value), dividirPara.value),
  );
  // Guards against a race: of two quick choices the later one counts.
  let turn = 0;
  /** Another table's order is being loaded. */
  const carregandoVendaDialog = ref(false);
  let switching: Promise<unknown> = Promise.resolve();
  /** Items wait for a table that did not open: the next try must not wait for them. */
  let isAwaited = false;
  /** The way to a reserved table that was given up. */
  let declined: Promise<unknown> | undefined;

  /** What was scanned before goes to the sale before; what is scanned from now on waits for the next one. */
  function switchSale(work: (isLast: () => boolean) => Promise<boolean>): Promise<boolean> {
    const own = ++turn;
    const job = (isAwaited ? Promise.resolve(true) : pdv.settled(true)).then(
      (isReady) => isReady && own === turn && work(() => own === turn),
    );
    carregandoVendaDialog.value = true;
    switching = job.catch(() => undefined).finally(() => own === turn && (carregandoVendaDialog.value = false));
    return job;
  }

  const fail = (title: string, failure: unknown) => tell("notice", title, failure, "Erro desconhecido");

  interface Unit {
    type?: string;
    number: number;
    sector?: string;
    sectorName?: string;
    displayName?: string;
  }

  function startFor({
    type = consumptionControlConfig.value?.type || "table",
    number,
    sector,
    sectorName,
    displayName,
  }: Unit) {
    const own = sectorOf(number, consumptionControlConfig.value);
    mesaNumero.value = number;
    pdv.startSale();
    service.record.consumptionControl = {
      type,
      number,
      sector: sector || own.code,
      sectorName: sectorName || own.name,
      displayName: displayName || unitName(type, number),
      guestsCount: 1,
    };
    // The order is made with its first item; until then there is nothing to save.
    service.syncBaseline();
  }

  async function wantsReserved(name: string, guest = "", until = ""): Promise<boolean> {
    const whose = guest && ` A reserva é de ${guest}${until && `, até ${formatDatetime(until, "DD/MM HH:mm")}`}.`;
    const text = `${name} está reservada. Deseja abrir um pedido mesmo assim?${whose}`;
    const options = { confirmButtonText: "Sim, abrir pedido", cancelButtonText: "Cancelar", type: "warning" } as const;
    return agrees($confirm(text, "Mesa Reservada", options));
  }

  const createOrderFromConsumption = async ({ reserved, ...unit }: Unit & { reserved?: UnitCell }) =>
    (!reserved || (await wantsReserved(reserved.display_name, reserved.reserved_by, reserved.reserved_until))) &&
    switchSale(async () => {
      startFor(unit);
      void nextTick(pdv.focusEntry);
      return true;
    });

  async function load(id: string, isLast: () => boolean): Promise<boolean> {
    try {
      const [order] = await service.crudListByIds([id]);
      if (!isLast()) return false;
      if (!order) throw new Error("O pedido não existe mais.");
      service.setRecord(order);
      form.onLoadRecord();
      pdv.currentSelectedRow.value = null;
      void nextTick(pdv.focusEntry);
      return true;
    } catch (failure) {
      if (isLast()) fail("Erro ao abrir pedido", failure);
      return false;
    }
  }

  type OrderOf = { number: number; order_id?: string | null; orderId?: string | null };

  async function openOrderFromConsumption({ number, order_id, orderId }: OrderOf): Promise<boolean> {
    mesaNumero.value = number;
    const id = order_id || orderId;
    return id ? switchSale((isLast) => load(id, isLast)) : false;
  }

  async function openInfoForMesa({ number, order_id, orderId }: OrderOf) {
    const isHere = Number(control.value?.number) === Number(number) && Boolean(sale.value.id);
    const id = order_id || orderId;
    if (!isHere && !id) return $showMessage({ type: "warning", message: "Pedido da mesa não encontrado", time: 2000 });
    if (isHere || (await openOrderFromConsumption({ number, order_id: id }))) mostraInfoConsumo.value = true;
  }

  /** What was scanned for the reserved table has no sale to go to; what comes next belongs to the one on screen. */
  function leaveReserved(): boolean {
    declined = switching;
    switching = Promise.resolve();
    mesaNumero.value = control.value?.number ?? null;
    return false;
  }

  /** Opens the order of the typed number, or begins one. */
  async function consultaMesa(): Promise<boolean> {
    const typed = String(mesaNumero.value ?? "").trim();
    if (!typed) return false;
    const number = Number.parseInt(typed, 10);
    if (Number.isNaN(number) || number < 1) {
      $showMessage({ type: "warning", message: "Digite um número de mesa válido", time: 2000 });
      return false;
    }
    // A sale that was paid stays on screen until its note is there: whoever sits at its table now begins another one.
    if (control.value?.number === number && !control.value.released && pdv.vendaAberta.value) return true;
    const { code, name } = sectorOf(number, consumptionControlConfig.value);
    return switchSale(async (isLast) => {
      try {
        const { hasOpenOrder, order, reservedBy, reservedUntil } = await mesas.getByNumber(number, code);
        if (!isLast()) return false;
        if (hasOpenOrder && order?.id) return await load(order.id, isLast);
        if (reservedBy) {
          carregandoVendaDialog.value = false;
          const isWanted = await wantsReserved(
            unitName(consumptionControlConfig.value?.type, number),
            reservedBy,
            reservedUntil,
          );
          if (!isLast()) return false;
          if (!isWanted) return leaveReserved();
        }
        startFor({ number, sector: code, sectorName: name });
        void nextTick(pdv.focusEntry);
        return true;
      } catch (failure) {
        if (isLast()) fail("Erro ao consultar mesa", failure);
        return false;
      }
    });
  }

  /** Back to the tables. What was entered is stored; the next scan begins a sale of its own. */
  const fechaVendaDialog = () =>
    switchSale(async () => {
      pdv.startSale();
      return true;
    });

  /** "12+" comes before the item. */
  function chooseTable(number: number) {
    mesaNumero.value = number;
    void consultaMesa();
  }

  /** The table on screen was paid at another till. */
  const foiPagaFora = () =>
    Boolean(control.value?.number && sale.value.id) &&
    pdv.fechadaPorColega.value === sale.value.id &&
    pdv.ultimaVenda.value?.id !== sale.value.id;
  /** A colleague has put the table together with another one: what its guests order from now on goes on their common bill. */
  async function vaiParaContaJunta(): Promise<boolean> {
    const { id, consumptionControl: before } = sale.value;
    let order: PedidoJson | undefined = sale.value;
    while (order?.situacao === "USADO EM MESCLAGEM" && order.mesclagemId)
      [order] = await service.crudListByIds([order.mesclagemId]);
    if (!order || order.id === id || order.situacao !== "PENDENTE" || sale.value.id !== id) return false;
    service.setRecord(order);
    form.onLoadRecord();
    $showMessage({
      type: "info",
      message: `${before?.displayName}: a conta foi juntada à de ${order.consumptionControl?.displayName}. O próximo item entra nela.`,
      time: LONG,
    });
    return true;
  }
  /** What is typed waits until it is known to which bill it belongs. */
  let juntando: Promise<unknown> = Promise.resolve();
  watch(pdv.fechadaPorColega, () => {
    if (!foiPagaFora()) return;
    const { displayName } = control.value!;
    const tellClosed = () =>
      $showMessage({
        type: "info",
        message: `${displayName}: a conta foi fechada em outro caixa. O próximo item abre outra.`,
        time: LONG,
      });
    juntando = vaiParaContaJunta().then(
      (isJoined) => isJoined || tellClosed(),
      (failure) => fail("Erro ao abrir pedido", failure),
    );
  });

  const releasing = useWork("", "notice");
  /** Released at another till while it stands on this screen: who sits at the table now has an order of his own. */
  const liberadaFora = ref("");
  const foiLiberadaFora = () => Boolean(control.value?.released) && liberadaFora.value === sale.value.id;
  watch(
    () => ({ id: sale.value.id, ...control.value }),
    ({ id, number, released, displayName }, before) => {
      if (!id || id !== before.id || !before.number || before.released || releasing.isBusy) return;
      if (released) liberadaFora.value = id;
      else if (number === before.number) return;
      $showMessage({
        type: "info",
        message: released
          ? `${before.displayName}: a mesa foi liberada em outro caixa. O próximo item abre outra conta.`
          : `A conta que estava em ${before.displayName} está agora em ${displayName}. O próximo item entra nela.`,
        time: LONG,
      });
    },
  );

  /** A colleague may have opened the table in the same moment: then the item goes to his order. */
  async function addProduto(item: ItemModel) {
    const way = switching;
    await way;
    if (way === declined) throw errorRecord("A mesa continua reservada: o item não entrou em nenhuma venda");
    // If another table cannot be loaded, the former sale is still open: do not charge its guest.
    const wanted = Number.parseInt(String(mesaNumero.value ?? ""), 10);
    isAwaited = Boolean(wanted) && wanted !== control.value?.number;
    if (isAwaited) {
      throw errorRecord(
        `${unitName(consumptionControlConfig.value?.type, wanted)} não abriu: consulte de novo, ou apague o número`,
      );
    }
    await juntando;
    // Without the common bill the item would stand on one that nobody asks these guests for.
    if (foiPagaFora()) await vaiParaContaJunta();
    if (foiPagaFora() || foiLiberadaFora()) startFor(control.value as Unit);
    try {
      await pdv.addProduto(item);
    } catch (failure) {
      if (hasErrorCode(failure, "DOCUMENTO_FECHADO") && control.value?.number) {
        await service.atualizaEtapaEHistorico();
        if (await vaiParaContaJunta()) return pdv.addProduto(item);
      }
      const id = (failure as ErrorRecord & { body?: { orderId?: string } }).body?.orderId;
      if (!hasErrorCode(failure, "MESA_OCUPADA") || !id) throw failure;
      const [order] = await service.crudListByIds([id]);
      service.setRecord(order);
      $showMessage({
        type: "info",
        message: `${order?.consumptionControl?.displayName} já tinha um pedido aberto: o item entrou nele.`,
      });
      await pdv.addProduto(item);
    }
  }

  const reassigning = useWork("Reatribuir mesa", "notice");
  async function liberarMesa() {
    const { id } = sale.value;
    if (!id) return;
    const text =
      "A mesa ficará livre para outro pedido e este continua PENDENTE (não será fechado), ainda vinculado a ela. Você poderá cobrá-lo depois pela tela de Pedidos. Deseja liberar a mesa?";
    const options = { confirmButtonText: "Liberar mesa", cancelButtonText: "Cancelar", type: "warning" as const };
    if (!(await agrees($confirm(text, "Liberar mesa", options)))) return;
    const isFree = await releasing.run(() => mesas.release(id), {
      done: "Mesa liberada. O pedido continua pendente.",
      failed: "Erro ao liberar mesa",
    });
    if (!isFree) return;
    mostraInfoConsumo.value = false;
    pdv.startSale();
    refreshPanel();
  }

  async function reatribuirMesa() {
    const { id } = sale.value;
    if (!id) return;
    const step = async () => {
      const answer = await mesas.reassign(id);
      if (answer.order) service.take(answer.order);
      return answer;
    };
    const isBack = await reassigning.run(step, {
      done: ({ message }) => message || "Mesa reocupada por este pedido.",
      failed: "Erro ao reatribuir a mesa",
    });
    if (isBack) refreshPanel();
  }

  const toUnit = (cell: UnitCell) => ({
    number: cell.number,
    sector: cell.sector,
    sectorName: cell.sector_name,
    displayName: cell.display_name,
    ...(cell.status === "RESERVED" && { reserved: cell }),
  });
  /** Whoever comes back from a table's order finds the table still chosen. */
  const mesaEscolhida = shallowRef<Pick<UnitCell, "number" | "sector">>();
  watch(control, (unit) => {
    const { number = 0, sector } = unit ?? {};
    if (number) mesaEscolhida.value = { number, sector: placeOf(number, sector, consumptionControlConfig.value).code };
  });
  watch(
    () => sale.value.consumptionControl?.number,
    (number) => (mesaNumero.value = number ?? null),
  );

  return {
    vendaEmDialog,
    carregandoVendaDialog,
    fechaVendaDialog,
    mesaNumero,
    mesaEscolhida,
    mostraInfoConsumo,
    dividirPara,
    temControleConsumo,
    consumptionTypeLabel,
    control,
    tempoMesa,
    valorPorPessoa,
    temTaxa: fee.temTaxa,
    addProduto,
    chooseTable,
    consultaMesa,
    createOrderFromConsumption,
    openOrderFromConsumption,
    openInfoForMesa,
    liberarMesa,
    reatribuirMesa,
    toggleTaxaServico: fee.toggleTaxaServico,
    aplicaAcrescimo: fee.aplicaAcrescimo,
    imprimeComanda: fee.imprimeComanda,
    fecharVenda: fee.fecharVenda,
    toUnit,
  };
}

export type PdvMesas = ReturnType<typeof usePdvMesas>;
