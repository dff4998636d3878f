/** The options menu of sales documents: what is done with the open one, and with those chosen in the list. */
import { computed, reactive, shallowRef } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import type { OptionsMenuEntry } from "@/core/kit/OptionsMenu.vue";
import { afterFirstScreen } from "@/core/guests";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { useCaixaFuncoes } from "@/modules/cash/shared/useCaixaFuncoes";
import { documentType, isFromStore } from "@/modules/orders/shared/documentTypes";
import { trackingLink } from "@/modules/orders/publicLinks";
import type { OrderForm } from "@/modules/orders/shared/useOrderForm";
import { mayOnNotes, mostraEmissaoNf } from "@/modules/orders/shared/noteIssue";
import type { OrderPrints } from "@/modules/pos/shared/useOrderPrints";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { hasConsumption } from "@/modules/pos/shared/hasConsumption";
import { loadPrinters, printers } from "@/modules/pos/shared/productionPrinters";

/**
 * The choice, the place and the permissions come as functions, so the menus ask for them whenever
 * they are computed, not once at setup.
 */
export interface OrderOptions {
  service: PedidoService;
  form: OrderForm;
  prints: OrderPrints;
  /** Chosen in the list, or the open document. */
  chosen: () => PedidoJson[];
  isInForm: () => boolean;
  may: (action: string) => boolean;
  /** The screen's own commands by their id. */
  commands: Record<string, () => unknown>;
}

/** The dialogs that the menu opens, by the flag that holds them open. Chosen again, the entry closes what it opened. */
const dialogs = {
  gerarNf: "mostrarGerarNfDialog",
  vincularNf: "mostrarVincularNf",
  mesclarPedidos: "mostrarMescla",
  exportacao: "mostrarExportacao",
  importacaoPedidos: "mostrarImportacao",
  importacaoContratos: "mostrarImportacao",
  lerDocumentoIa: "mostrarLeituraIa",
  recalcularComissao: "mostraRecalculoComissao",
  renumerar: "mostrarRenumeracao",
  renumerarContratos: "mostrarRenumeracao",
  transportador: "mostraTransportador",
  corrigirProduto: "mostraCorrecaoProduto",
  vincularDocumento: "mostraVinculo",
  qrCodeAcompanhamento: "mostrarQrAcompanhamento",
  enviarAssinatura: "mostrarAssinatura",
} as const;

/** Kitchen and bar: where there are tables or printers, and wherever something has gone there already. */
const usesKitchen = ({ consumptionControl, produtos }: PedidoJson) =>
  printers.value.some(({ ativo }) => ativo) ||
  hasConsumption(useConfigStore().config?.vendas?.consumo) ||
  Boolean(consumptionControl?.number) ||
  Boolean(produtos?.some(({ producaoEnviada }) => producaoEnviada));

/**
 * An entry without a when is offered. One that is offered may still be disabled: when decides
 * whether it appears, disabled whether it can be used.
 */
type Entry = OptionsMenuEntry & { when?: boolean };
/**
 * The default applies only to undefined, so an explicit false takes the entry out. The flag itself
 * is stripped, as the menu has no use for it.
 */
const offered = (entries: Entry[]): OptionsMenuEntry[] =>
  entries.filter(({ when = true }) => when).map(({ when: _1, ...entry }) => entry);

/**
 * Menu entries carry only a command id. handleOpcoes looks that id up among the commands gathered
 * here, and passes an id it does not find to the cash functions. A command flips a dialog flag in
 * state, prints, or calls the form or the screen. A new entry therefore needs two things: a place
 * in documentOptions or listOptions, and its id in dialogs, documents, all, the screen's commands
 * or the cash functions.
 */
export function useOrderOptions({ service, form, prints, chosen, isInForm, may, commands }: OrderOptions) {
  // The flags come from the dialogs table, so a dialog added there gets its state by itself. Both
  // import ids name the same flag, which appears once. The fields below are kept apart because
  // their dialogs open only after checks of their own.
  const state = reactive({
    ...(Object.fromEntries(Object.values(dialogs).map((flag) => [flag, false])) as Record<
      (typeof dialogs)[keyof typeof dialogs],
      boolean
    >),
    mostraGeraDevolucao: false,
    mostraEnvioCobranca: false,
    pedidoIdsEnvioCobranca: [] as string[],
    emailEnvioCobranca: "",
  });
  // Only this type offers sending to production in the document menu, which is where the printers
  // matter. Nothing waits for the loading, so setup goes on before they are there.
  if (service.tipoDocumento === "ped") void afterFirstScreen().then(loadPrinters);
  /** What the open dialog works on: a list that is read anew behind it forgets its choice. */
  const pedidosEscolhidos = shallowRef<PedidoJson[]>([]);
  // Takes the ids that are not among the commands below, such as those for opening and closing the
  // cash register.
  const caixa = useCaixaFuncoes();

  function toggle(id: keyof typeof dialogs): void {
    // Taken at the moment of the click and before the flag changes, so the dialog finds its
    // documents when it opens.
    pedidosEscolhidos.value = chosen();
    state[dialogs[id]] = !state[dialogs[id]];
  }

  /** Nobody pays for what is suspended without having been asked about it. */
  async function confirmsSuspended(orders: readonly PedidoJson[]): Promise<boolean> {
    // Documents without a contract are never held back here.
    const halted = orders.filter(({ contract }) => contract?.status === "CONTRACT_STATUS_SUSPENDED");
    // With nothing suspended the answer is yes at once, and no question appears.
    if (!halted.length) return true;
    const names = halted
      .map(({ contract, numero, pessoa }) => {
        // Contract 12 without a customer, halted with the reason "atraso", reads "nº 12, sem
        // cliente: atraso". Without a reason the colon goes too. A contract that has no number is
        // named by the document's own, and several are joined by semicolons.
        const reason = contract?.statusReason ? `: ${contract.statusReason}` : "";
        return `nº ${contract?.number || numero}, ${pessoa?.nome ?? "sem cliente"}${reason}`;
      })
      .join("; ");
    const text = `${halted.length === 1 ? "Este contrato está suspenso" : "Estes contratos estão suspensos"} (${names}). Enviar a cobrança mesmo assim?`;
    const buttons = { confirmButtonText: "Enviar cobrança", cancelButtonText: "Voltar", type: "warning" } as const;
    // A dialog that rejects is turned into an empty answer, so only an explicit "confirm" lets the
    // charge go on, and closing the question does not surface as an error.
    return (await $confirm(text, "Envio de cobrança", buttons).catch(() => "")) === "confirm";
  }

  // Goes through three steps before the dialog opens: there must be a stored document, suspended
  // contracts must be confirmed, and then the ids and address are set. Leaving at either of the
  // first two keeps the earlier state untouched.
  async function abrirEnvioCobranca(): Promise<unknown> {
    // The dialog is given ids, so a document that has none yet cannot take part.
    const orders = chosen().filter(({ id }) => id);
    if (!orders.length)
      return $showMessage({
        title: "Envio de cobrança",
        type: "warning",
        message: `Selecione ao menos um ${service.tipoDocumento === "TIPO_CONTRACT" ? "contrato" : "pedido"} para enviar a cobrança`,
      });
    if (!(await confirmsSuspended(orders))) return undefined;
    state.pedidoIdsEnvioCobranca = orders.map(({ id }) => id!);
    // Only a single document proposes its customer's e-mail. With two or more, no one customer's
    // address would fit them all, so none is proposed.
    state.emailEnvioCobranca = orders.length === 1 ? (orders[0]!.pessoa?.email ?? "") : "";
    // Raised last, so the ids and the address are in place when the dialog appears.
    return (state.mostraEnvioCobranca = true);
  }

  /** Goods come back from closed sales; one that has a return already shows it. */
  function gerarDevolucaoFromPedido(): void {
    const { id, situacao, devolucaoId } = service.record;
    // The cases are tried in order. Without an id the user is told to open a document. A PENDENTE
    // one without a return is refused, a PENDENTE one with a devolucaoId passes, and a FECHADO one
    // passes either way.
    const problem = !id
      ? "Abra um pedido antes de gerar a devolução."
      : situacao !== "FECHADO" && !devolucaoId
        ? "Só é possível gerar devolução a partir de pedido FECHADO."
        : "";
    // Opening sets the flag to true instead of flipping it, so choosing the entry again does not
    // close the dialog as it would for those in the table.
    if (problem) void $alert({ title: "Gerar Devolução", text: problem, icon: "warning" });
    else state.mostraGeraDevolucao = true;
  }

  /** Where the browser keeps the clipboard to itself, the address can be copied by hand. */
  async function copiarLinkAcompanhamento(): Promise<void> {
    // Both outcomes become a plain true or false, so a refused clipboard is an ordinary case and
    // not an error for the caller.
    const copied = await navigator.clipboard.writeText(trackingLink(service.record)).then(
      () => true,
      () => false,
    );
    if (copied)
      $showMessage({
        title: "Link de acompanhamento",
        type: "success",
        message: "Link copiado. O cliente abre sem login.",
      });
    else state.mostrarQrAcompanhamento = true;
  }

  // Each command id with the key of the printout and its title. The table is turned into commands
  // below, so another plain printout needs only a row here and a menu entry.
  const documents: Record<string, [key: string, title: string]> = {
    imprimirRecebimento: ["os_recebimento", "Nota de recebimento"],
    imprimirOrcamento: ["os_orcamento", "Orçamento da OS"],
    imprimirRequisicaoPecas: ["os_requisicao_pecas", "Requisição de peças"],
    imprimirTermoGarantia: ["pedido_termo_garantia", "Termo de garantia"],
    imprimirOsLaboratorio: ["pedido_otica_os", "OS de laboratório"],
  };

  // Later spreads win over earlier ones. The screen's own commands come last, so a screen that
  // passes an id such as "imprimir" replaces the general one. The values are functions, so nothing
  // runs until an entry is chosen.
  const all: Record<string, () => unknown> = {
    ...Object.fromEntries(Object.keys(dialogs).map((id) => [id, () => toggle(id as keyof typeof dialogs)])),
    ...Object.fromEntries(
      Object.entries(documents).map(([id, [key, title]]) => [id, () => prints.imprimirDocumentoOs(key, title)]),
    ),
    // Shares its key with imprimirOrcamento and differs by the last argument. It stands outside
    // the table because its title depends on the type, which is looked up at the time of the
    // click.
    imprimirOrcamentoComFotos: () =>
      prints.imprimirDocumentoOs(
        "os_orcamento",
        service.tipoDocumento === "orc" ? "Orçamento com fotos" : "Orçamento da OS",
        true,
      ),
    gerarDevolucao: gerarDevolucaoFromPedido,
    enviarCobranca: abrirEnvioCobranca,
    copiarLinkAcompanhamento,
    imprimir: () => prints.imprimir(),
    imprimirCupomSorteio: () => prints.imprimirCupomSorteio(),
    // This flag lives in the form's state, not in the state of this menu.
    cancelarPedido: () => (form.state.mostraCancelamento = true),
    receber: () => form.receberDaListagem(),
    sincronizaPessoa: () => form.sincronizaPessoa(),
    ...commands,
  };

  /** Does what the entry says; an id that nobody knows does nothing. */
  const handleOpcoes = (id: string): unknown => (Object.hasOwn(all, id) ? all[id]!() : caixa.handleOpcao(id));

  // Computed from the open record, so the entries follow its situation, debt and files as they
  // change.
  const documentOptions = computed((): OptionsMenuEntry[] => {
    const { record } = service;
    // The record's own type comes first, and the service's type stands in only when the record has
    // none.
    const { tipo = service.tipoDocumento, pessoa, situacao, otica, cuponsSorteios, files } = record;
    const { nome, isOffer } = documentType(tipo);
    // Asked once here, as many of the entries below depend on the same permission.
    const [isOs, isQuote, changes] = [tipo === "os", tipo === "orc", may("altera")];
    const isOpen = situacao === "PENDENTE";
    // Tracking is offered for service orders and for "ped" documents, closed ones included, until
    // they are cancelled.
    const isFollowed = (isOs || tipo === "ped") && situacao !== "CANCELADO";
    // Creating an order shows the two kinds of refusal: a quote that is no longer PENDENTE still
    // lists the entry but disabled, while another type does not list it at all. The charge needs a
    // debt above zero: "0.00" becomes 0 and a missing value becomes NaN, and neither is greater
    // than 0.
    return offered([
      {
        text: "Criar pedido",
        icon: "ri-shopping-bag-line",
        cmd: "criarPedido",
        disabled: !isOpen,
        when: isQuote && changes,
      },
      {
        text: "Criar ordem de serviço",
        icon: "ri-tools-line",
        cmd: "criarOs",
        disabled: !isOpen,
        when: isQuote && changes,
      },
      {
        text: "Emitir nota fiscal",
        icon: "ri-bill-line",
        cmd: "gerarNf",
        when: changes && mayOnNotes("cria") && mostraEmissaoNf(record),
      },
      {
        text: "Vincular nota fiscal",
        icon: "ri-links-line",
        cmd: "vincularNf",
        when: changes && !isOffer && mayOnNotes("consulta"),
      },
      {
        text: `Vincular ${nome.toLowerCase()}`,
        icon: "ri-link-m",
        cmd: "vincularDocumento",
        when: changes && !isOffer && situacao !== "CANCELADO",
      },
      {
        text: "Enviar para produção",
        icon: "ri-restaurant-2-line",
        cmd: "enviarProducao",
        when: tipo === "ped" && isOpen && changes && usesKitchen(record),
      },
      { text: "Enviar ao cliente", icon: "ri-send-plane-line", cmd: "enviarEmail" },
      {
        text: "Enviar para assinatura",
        icon: "ri-quill-pen-line",
        cmd: "enviarAssinatura",
        when: situacao !== "CANCELADO" && useAppStore().hasPermission("juridico.assinatura.cria"),
      },
      { text: "Copiar link de acompanhamento", icon: "ri-link", cmd: "copiarLinkAcompanhamento", when: isFollowed },
      { text: "QR code de acompanhamento", icon: "ri-qr-code-line", cmd: "qrCodeAcompanhamento", when: isFollowed },
      {
        text: "Enviar cobrança",
        icon: "ri-money-dollar-circle-line",
        cmd: "enviarCobranca",
        when: changes && !isOffer && Number(record.divida) > 0,
      },
      {
        text: "Pedir avaliação",
        icon: "ri-star-line",
        cmd: "pedirAvaliacao",
        disabled: !pessoa?.email,
        when: changes && situacao === "FECHADO" && isFromStore(record),
      },
      { text: "Nota de recebimento", icon: "ri-printer-line", cmd: "imprimirRecebimento", when: isOs },
      { text: "Orçamento da OS", icon: "ri-printer-line", cmd: "imprimirOrcamento", when: isOs },
      {
        text: isOs ? "Orçamento da OS com fotos" : "Orçamento com fotos",
        icon: "ri-printer-line",
        cmd: "imprimirOrcamentoComFotos",
        when: (isOs || isQuote) && Boolean(files?.length),
      },
      { text: "Requisição de peças", icon: "ri-printer-line", cmd: "imprimirRequisicaoPecas", when: isOs },
      { text: "OS de laboratório", icon: "ri-printer-line", cmd: "imprimirOsLaboratorio", when: Boolean(otica) },
      { text: "Termo de garantia", icon: "ri-shield-check-line", cmd: "imprimirTermoGarantia", when: !isOffer },
      {
        text: "Cupons de sorteio",
        icon: "ri-coupon-line",
        cmd: "imprimirCupomSorteio",
        when: Boolean(cuponsSorteios?.length),
      },
      {
        text: "Atualizar dados do cliente",
        icon: "ri-user-received-line",
        cmd: "sincronizaPessoa",
        disabled: !pessoa?.id || !isOpen,
        when: changes,
      },
      { text: "Recalcular comissão", icon: "ri-percent-line", cmd: "recalcularComissao", when: changes && !isOffer },
      {
        text: "Nova OS do mesmo cliente",
        icon: "ri-add-line",
        cmd: "novaOsMesmoCliente",
        disabled: !pessoa?.nome,
        when: isOs && may("cria"),
      },
      { text: "Gerar devolução", icon: "ri-arrow-go-back-line", cmd: "gerarDevolucao", when: changes && !isOffer },
      {
        text: tipo === "TIPO_CONTRACT" ? "Cancelar este ciclo" : `Cancelar ${nome.toLowerCase()}`,
        icon: "ri-close-circle-line",
        cmd: "cancelarPedido",
        disabled: situacao === "CANCELADO",
        when: changes,
      },
    ]);
  });

  /** For the rows chosen in the list. */
  const listOptions = computed(() => {
    const { nome, plural, artigo, isOffer } = documentType(service.tipoDocumento);
    // Being in the form is asked separately, because chosen then gives the open document and would
    // look like a choice made in the list.
    const disabled = isInForm() || !chosen().length;
    // Unlike in the document menu, offers are already excluded here. Entries that should also
    // serve offers, such as merging, ask for the permission directly instead of using this.
    const changes = may("altera") && !isOffer;
    const isRental = service.tipoDocumento === "TIPO_RENT_CAR";
    const isContract = service.tipoDocumento === "TIPO_CONTRACT";
    // needsRows marks what works on one or more chosen rows, needsOne what works on exactly one.
    // Neither takes an entry out of the menu; they only disable it with a hint. Entries with
    // neither mark, such as the export, do not depend on the choice.
    const entries: (Entry & { needsRows?: boolean; needsOne?: boolean })[] = [
      { text: "Imprimir escolhidos", icon: "ri-printer-line", cmd: "imprimir", needsRows: true },
      {
        text: `Receber ${plural.toLowerCase()} escolhidos`,
        icon: "ri-hand-coin-line",
        cmd: "receber",
        needsRows: true,
        when: changes,
      },
      {
        text: "Emitir notas fiscais",
        icon: "ri-bill-line",
        cmd: "gerarNf",
        needsRows: true,
        when: changes && mayOnNotes("cria"),
      },
      {
        text: "Enviar cobrança",
        icon: "ri-money-dollar-circle-line",
        cmd: "enviarCobranca",
        needsRows: true,
        when: changes,
      },
      {
        text: "Recalcular comissão",
        icon: "ri-percent-line",
        cmd: "recalcularComissao",
        needsRows: true,
        when: changes,
      },
      {
        text: "Definir transportador",
        icon: "ri-truck-line",
        cmd: "transportador",
        needsRows: true,
        when: changes && !isRental,
      },
      {
        text: "Corrigir produto",
        icon: "ri-exchange-line",
        cmd: "corrigirProduto",
        needsRows: true,
        when: changes && !isRental && useAppStore().hasPermission("estoque.correcao.efetiva"),
      },
      {
        text: `Clonar ${nome.toLowerCase()} escolhid${artigo}`,
        icon: "ri-file-copy-line",
        cmd: "clonarEscolhido",
        needsOne: true,
        when: may("cria") && !isContract && service.tipoDocumento !== "TIPO_CONTRACTSALES",
      },
      {
        text: `Mesclar ${plural.toLowerCase()}`,
        icon: "ri-git-merge-line",
        cmd: "mesclarPedidos",
        when: may("altera") && may("cria") && !isRental,
      },
      {
        text: `Importar ${plural.toLowerCase()}`,
        icon: "ri-upload-2-line",
        cmd: isContract ? "importacaoContratos" : "importacaoPedidos",
        when: may("cria"),
      },
      { text: "Ler documento com IA", icon: "ri-sparkling-line", cmd: "lerDocumentoIa", when: may("cria") },
      {
        text: "Puxar pedidos do marketplace",
        icon: "ri-download-cloud-2-line",
        cmd: "puxarPedidosMarketplace",
        when:
          service.tipoDocumento === "ped" && may("cria") && useAppStore().hasPermission("vendas.marketplace.consulta"),
      },
      { text: `Exportar ${plural.toLowerCase()}`, icon: "ri-download-2-line", cmd: "exportacao" },
      {
        text: "Renumerar",
        icon: "ri-sort-number-asc",
        cmd: isContract ? "renumerarContratos" : "renumerar",
        when: may("exclui"),
      },
      { text: "Abrir caixa", icon: "ri-safe-2-line", cmd: "abreCaixa", when: changes },
      { text: "Suprimento do caixa", icon: "ri-add-circle-line", cmd: "suprimentoCaixa", when: changes },
      { text: "Sangria do caixa", icon: "ri-indeterminate-circle-line", cmd: "sangriaCaixa", when: changes },
      { text: "Fechar caixa", icon: "ri-lock-line", cmd: "fechamentoCaixa", when: changes },
    ];
    // Stricter than the check above: with 3 rows chosen printing is possible, but cloning is not.
    const isOne = !isInForm() && chosen().length === 1;
    // Holds a hint for each entry that cannot be used now, so being in this map is what disables
    // it. With no rows chosen, the entries of both kinds are in it; with one row in the list none
    // are; with two only cloning is. The double brackets are needed because flatMap removes one
    // level and the Map wants pairs.
    const hints = new Map(
      entries.flatMap(({ cmd, needsRows, needsOne }) =>
        needsRows && disabled
          ? [[cmd, "Escolha na lista"]]
          : needsOne && !isOne
            ? [[cmd, `Escolha um${artigo === "a" ? "a" : ""} só na lista`]]
            : [],
      ),
    );
    // This menu takes other names than the document menu: iconClass for the icon and command for
    // cmd. Building new objects also leaves needsRows and needsOne behind. The hint is undefined
    // for an entry that can be used.
    return offered(entries).map(({ text, icon, cmd }) => ({
      text,
      iconClass: icon,
      command: cmd!,
      disabled: hints.has(cmd),
      hint: hints.get(cmd),
    }));
  });

  return { state, pedidosEscolhidos, caixa, handleOpcoes, documentOptions, listOptions };
}

/**
 * Derived from the function, so it follows when something is added to what is returned.
 */
export type OrderOptionsMenu = ReturnType<typeof useOrderOptions>;
