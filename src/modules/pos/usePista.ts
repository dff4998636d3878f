/** The till of a fuel station: what the nozzles hand over, whose vehicle it is, and what the fleet agreement asks at the end. */
import { computed, onActivated, ref, shallowRef, watch } from "vue";
import type { BicoJson } from "#schema/bico/bico_pb.js";
import type { ComprovanteResponseJson } from "#schema/veiculo/veiculo_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { $showMessage, $showReport } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { isConnected } from "@/core/realtime";
import { getErrorMessage } from "@/core/services/errors";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { isFuelLine } from "@/modules/forecourt/shared/fuel";
import { isStation } from "@/modules/forecourt/shared/isStation";
import type { ItemModel, PedidoService } from "@/modules/orders/shared/PedidoService";
import type { NozzleSale } from "./itemEntry";

const LONG = 10_000;

/** What the panel of the nozzles offers. */
interface NozzlesPanel {
  /** Null when none is needed, false when the operator named none. */
  frentistaDoLancamento: () => Promise<{ pessoaId: string; nome?: string } | null | false>;
}

interface Host {
  service: PedidoService;
  vendaAberta: () => boolean;
  startSale: () => void;
  /** Opened as the till of the nozzles, whether a program reads them or not. */
  modoPista: boolean;
  state: { sempreUsarDialogPista: boolean; mostraVendaDialog: boolean };
  entry: () => { vendaPorBico: (bico: NozzleSale) => Promise<void> } | null | undefined;
}

export function usePista({ service, vendaAberta, startSale, modoPista, state, entry }: Host) {
  const vehicles = async () => new (await import("@/modules/forecourt/shared/VeiculoService")).VeiculoService();
  const panel = shallowRef<NozzlesPanel | null>(null);
  const placaSugeridaFrota = ref("");
  const sale = computed(() => service.record);
  const mostraFrota = computed(() => useAppStore().hasPermission("posto.veiculo.consulta"));
  const faltaPlaca = computed(
    () =>
      Boolean(useConfigStore().config.vendas?.exigePlacaVeiculo) &&
      Boolean(sale.value.produtos?.some(isFuelLine)) &&
      !sale.value.postoPlaca,
  );

  // --- Whether the nozzles are part of this till

  const bicosCadastrados = ref<BicoJson[]>([]);
  const temAutomacaoPista = ref(false);
  const isAsked = ref(false);
  const mostraBicos = computed(() => modoPista || (temAutomacaoPista.value && bicosCadastrados.value.length > 0));
  /** The nozzles have the screen, and the sale opens over them. */
  const usarDialogPista = computed(() => mostraBicos.value && state.sempreUsarDialogPista);

  async function findPista(): Promise<void> {
    if (!isStation(useAppStore().currentOrg)) return;
    try {
      const [{ BicoService }, { PistaService }] = await Promise.all([
        import("@/modules/forecourt/shared/BicoService"),
        import("@/modules/forecourt/shared/PistaService"),
      ]);
      [bicosCadastrados.value, temAutomacaoPista.value] = await Promise.all([
        new BicoService().carregaBicos(),
        new PistaService().temAutomacaoPista(),
      ]);
      isAsked.value = true;
    } catch {
      // Goods are sold all the same. It is asked again with the connection, or when the till is looked at again.
    }
  }
  watch([() => isStation(useAppStore().currentOrg), isConnected], () => !isAsked.value && void findPista(), {
    immediate: true,
  });
  onActivated(() => isAsked.value && void findPista());

  // --- Into the sale

  async function bicoClick(bico: NozzleSale & { postoPlaca?: string }): Promise<void> {
    if (!vendaAberta()) {
      startSale();
      placaSugeridaFrota.value = "";
    }
    if (bico.postoPlaca) placaSugeridaFrota.value = bico.postoPlaca;
    if (usarDialogPista.value) state.mostraVendaDialog = true;
    // What comes from the other nozzles enters all the same, and this one can be chosen again.
    await useWork(`Bico ${bico.numero} não lançado`, "notice").run(() => entry()?.vendaPorBico(bico));
  }

  /** One after the other, so that the items stand as they were chosen. */
  async function bicosClick(bicos: NozzleSale[]): Promise<void> {
    for (const bico of bicos) await bicoClick(bico);
  }

  /** Fuel that is entered past the panel is signed for as well. */
  async function comFrentista(item: ItemModel): Promise<ItemModel> {
    if (!item.postoNumBico || item.postoFrentistaId || !panel.value) return item;
    const attendant = await panel.value.frentistaDoLancamento();
    if (attendant === false) throw new Error("Identifique o frentista para lançar o combustível.");
    return attendant
      ? Object.assign(item, { postoFrentistaId: attendant.pessoaId, postoFrentistaNome: attendant.nome ?? "" })
      : item;
  }

  /** Whether the sale may go on to its payment. */
  async function autorizaFrota(): Promise<boolean> {
    if (faltaPlaca.value) {
      const message = mostraFrota.value
        ? "Informe a placa do veículo no bloco Frota: a empresa exige a placa no abastecimento."
        : "A empresa exige a placa no abastecimento, e o bloco Frota só aparece para quem tem a permissão Consultar do grupo Posto/Veículo.";
      $showMessage({ title: "Placa obrigatória", type: "warning", message, time: LONG });
      return false;
    }
    const { id, postoVeiculoId } = sale.value;
    if (!id || !postoVeiculoId) return true;
    try {
      await (await vehicles()).autoriza(id);
      return true;
    } catch (failure) {
      $showMessage({
        title: "Venda do convênio recusada",
        type: "warning",
        message: getErrorMessage(failure),
        time: LONG,
      });
      return false;
    }
  }

  async function alternaEncerranteNaNota(): Promise<void> {
    const order = service.record;
    order.postoSemEncerranteNota = !order.postoSemEncerranteNota;
    if (order.id && !(await useWork("Encerrante na nota", "notice").run(() => service.save())))
      order.postoSemEncerranteNota = !order.postoSemEncerranteNota;
  }

  /** The agreement's rule for the sale's receipt; nothing if it cannot be loaded, and the sale stays open. */
  async function regraDoConvenio(order: PedidoJson): Promise<ComprovanteResponseJson | undefined> {
    if (!order.postoPlaca && !order.postoVeiculoId) return {};
    let rule: ComprovanteResponseJson | undefined;
    await useWork("Venda do convênio", "notice").run(
      async () => void (rule = await (await vehicles()).comprovante(order.id!)),
      { failed: (reason) => `Não foi possível consultar a regra do convênio: ${reason}` },
    );
    const copies = Number(rule?.vias ?? 0);
    for (let copy = 1; copy <= copies; copy++) {
      const title = copies > 1 ? `Comprovante, via ${copy}` : "Comprovante";
      $showReport("frota_comprovante", rule?.response?.data ?? "", "", title);
    }
    return rule;
  }

  const vinculaCliente = (person: PersonJson): Promise<void> => service.setPessoa(person);

  return {
    modoPista,
    bicosCadastrados,
    temAutomacaoPista,
    mostraBicos,
    usarDialogPista,
    panel,
    placaSugeridaFrota,
    mostraFrota,
    bicoClick,
    bicosClick,
    comFrentista,
    autorizaFrota,
    alternaEncerranteNaNota,
    regraDoConvenio,
    vinculaCliente,
  };
}
