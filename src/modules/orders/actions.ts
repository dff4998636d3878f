/** What can be done with sales documents from the menus of their screens. Other areas add theirs in their `module.ts`. */
import { computed } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Command, Commands } from "@/core/commands";
import { $showMessage } from "@/core/dialogs";
import { copyText, isCopied } from "@/core/dialogs/copyText";
import { useConfigStore } from "@/core/stores/config";
import type { CaixaFuncoes } from "@/modules/cash/shared/useCaixaFuncoes";
import { paymentLink, orderTrackingLink } from "@/modules/orders/publicLinks";
import { isFromStore } from "@/modules/orders/shared/documentTypes";
import type { SaleSubject } from "@/modules/orders/shared/SaleSubject";
import type { OrderForm } from "@/modules/orders/shared/useOrderForm";
import { hasConsumption } from "@/modules/pos/shared/hasConsumption";
import { printers } from "@/modules/pos/shared/productionPrinters";
import type { OrderPrints } from "@/modules/pos/shared/useOrderPrints";
import { type ChargeProps, chargeProps } from "./sendCharge";

/** What the screen itself does. */
export interface SaleScreen {
  isOfContracts: boolean;
  form: OrderForm;
  prints: OrderPrints;
  caixa: CaixaFuncoes;
  criarRegistroByOrcamento: (id: string, tipo: "ped" | "os") => unknown;
  cloneOrder: () => unknown;
  novaOsMesmoCliente: () => unknown;
  enviarProducao: () => unknown;
  takeProposal: (pedido: PedidoJson) => unknown;
  /** Opens the window of another command. */
  choose: (cmd: string) => unknown;
}

type Row = Command<SaleSubject>;

const inForm = ({ inDetail }: SaleSubject) => inDetail;
const inList = ({ inDetail }: SaleSubject) => !inDetail;
const changes = ({ may }: SaleSubject) => may("altera");
const changesSales = ({ may, type }: SaleSubject) => may("altera") && !type.isOffer;
const isRental = ({ type }: SaleSubject) => type.tipo === "TIPO_RENT_CAR";
/** Headings in the menu of the open document. That of the list is short enough without. */
export const formGroups = ["Cliente", "Pagamento", "Impressão", "Documento"] as const;
const underHeading =
  (heading: (typeof formGroups)[number]): Row["group"] =>
  ({ inDetail }) =>
    inDetail ? heading : "";
/** Documents that customers can track. */
const isFollowed = ({ order, type }: SaleSubject) =>
  (type.tipo === "os" || type.tipo === "ped") && order.situacao !== "CANCELADO";
const needsRows = ({ inDetail, orders }: SaleSubject) => !inDetail && !orders.length && "Escolha na lista";
const needsOne = ({ orders, type }: SaleSubject) =>
  orders.length !== 1 && `Escolha um${type.artigo === "a" ? "a" : ""} só na lista`;

/** Kitchen and bar: where there are tables or printers, and wherever something has gone there already. */
const usesKitchen = ({ consumptionControl, produtos }: PedidoJson) =>
  printers.value.some(({ ativo }) => ativo) ||
  hasConsumption(useConfigStore().config?.vendas?.consumo) ||
  Boolean(consumptionControl?.number) ||
  Boolean(produtos?.some(({ producaoEnviada }) => producaoEnviada));

/** Where the browser keeps the clipboard to itself, the address can be copied by hand. */
async function copyTrackingLink(order: PedidoJson, showCode: () => unknown): Promise<unknown> {
  if (!(await isCopied(orderTrackingLink(order)))) return showCode();
  const message = "Link copiado. O cliente abre sem login.";
  return $showMessage({ title: "Link de acompanhamento", type: "success", message });
}

const ofQuotes = ({ criarRegistroByOrcamento }: SaleScreen): Row[] =>
  (
    [
      ["criarPedido", "Criar pedido", "ri-shopping-bag-line", "ped"],
      ["criarOs", "Criar ordem de serviço", "ri-tools-line", "os"],
    ] as const
  ).map(([cmd, text, icon, tipo]) => ({
    cmd,
    // Who has taken a part may come for the rest.
    text: ({ order }) => (order.convertidoParaId ? `${text} com o restante` : text),
    icon,
    order: 10,
    when: (subject) => inForm(subject) && subject.type.tipo === "orc" && changes(subject),
    isOff: ({ order }) => order.situacao !== "PENDENTE" && !(order.situacao === "FECHADO" && order.convertidoParaId),
    run: ({ order }) => criarRegistroByOrcamento(order.id!, tipo),
  }));

const ofForm = ({ enviarProducao, choose }: SaleScreen): Row[] => [
  {
    cmd: "vincularDocumento",
    text: ({ type }) => `Vincular ${type.nome.toLowerCase()}`,
    icon: "ri-link-m",
    group: underHeading("Documento"),
    order: 30,
    when: (subject) => inForm(subject) && changesSales(subject) && subject.order.situacao !== "CANCELADO",
    component: () => import("./tools/VincularDocumento.vue"),
    props: ({ service, renew }) => ({ service, onSuccess: renew }),
  },
  {
    cmd: "enviarProducao",
    text: "Enviar para produção",
    icon: "ri-restaurant-2-line",
    order: 30,
    when: (subject) =>
      inForm(subject) &&
      subject.type.tipo === "ped" &&
      subject.order.situacao === "PENDENTE" &&
      changes(subject) &&
      usesKitchen(subject.order),
    run: enviarProducao,
  },
  {
    cmd: "enviarEmail",
    text: "Enviar ao cliente",
    icon: "ri-send-plane-line",
    group: underHeading("Cliente"),
    order: 30,
    when: inForm,
    component: () => import("./PedidoEnviaModal.vue"),
    props: ({ service, renew }) => ({ service, onSent: renew }),
  },
  {
    cmd: "copiarLinkAcompanhamento",
    text: "Copiar link de acompanhamento",
    icon: "ri-link",
    group: underHeading("Cliente"),
    order: 50,
    when: (subject) => inForm(subject) && isFollowed(subject),
    run: ({ order }) => copyTrackingLink(order, () => choose("qrCodeAcompanhamento")),
  },
  {
    cmd: "qrCodeAcompanhamento",
    text: "QR code de acompanhamento",
    icon: "ri-qr-code-line",
    group: underHeading("Cliente"),
    order: 50,
    when: (subject) => inForm(subject) && isFollowed(subject),
    component: () => import("./LinkCliente.vue"),
    props: ({ order }) => ({
      title: "Link de acompanhamento",
      text: "O cliente vê em que etapa está, sem login.",
      url: orderTrackingLink(order),
    }),
  },
];

const ofBoth = ({ form }: SaleScreen): Row[] => [
  {
    cmd: "enviarCobranca",
    text: "Enviar cobrança",
    icon: "ri-money-dollar-circle-line",
    group: underHeading("Pagamento"),
    order: 60,
    when: (subject) => changesSales(subject) && (inList(subject) || Number(subject.order.divida) > 0),
    isOff: needsRows,
    component: () => import("@/modules/titles/shared/EnviarCobrancaModal.vue"),
    props: chargeProps,
  },
  {
    cmd: "copiarLinkPagamento",
    text: "Copiar link de pagamento",
    icon: "ri-secure-payment-line",
    group: underHeading("Pagamento"),
    order: 61,
    when: (subject) =>
      inForm(subject) &&
      changesSales(subject) &&
      subject.order.situacao === "PENDENTE" &&
      Number(subject.order.divida) > 0,
    run: async ({ order }) => {
      await copyText(paymentLink(order), { message: "Link de pagamento copiado." });
      const { FormaPagamentoService } = await import("@/modules/pos/shared/FormaPagamentoService");
      if ((await new FormaPagamentoService().formasPagamentoDisponivelCheckout()).length) return;
      const message = "A empresa não tem pagamento online: diga ao cliente como pagar.";
      $showMessage({ title: "Link de pagamento", type: "warning", message });
    },
  },
  {
    cmd: "pedirAvaliacao",
    text: "Pedir avaliação",
    icon: "ri-star-line",
    group: underHeading("Cliente"),
    order: 70,
    when: (subject) =>
      inForm(subject) && changes(subject) && subject.order.situacao === "FECHADO" && isFromStore(subject.order),
    isOff: ({ order }) => !order.pessoa?.email,
    run: async ({ service }) => (await import("./askReview")).pedirAvaliacao(service, form.stored),
  },
];

/** Papers of the open document. */
const ofPrints = ({ prints }: SaleScreen): Row[] => {
  const isOs = ({ type }: SaleSubject) => type.tipo === "os";
  const paper = (cmd: string, key: string, text: string, when: Row["when"], icon = "ri-printer-line"): Row => ({
    cmd,
    text,
    icon,
    group: underHeading("Impressão"),
    order: 70,
    when: (subject) => inForm(subject) && when!(subject),
    run: () => prints.imprimirDocumentoOs(key, text),
  });
  return [
    paper("imprimirRecebimento", "os_recebimento", "Nota de recebimento", isOs),
    paper("imprimirOrcamento", "os_orcamento", "Orçamento da OS", isOs),
    {
      cmd: "imprimirOrcamentoComFotos",
      text: (subject) => (isOs(subject) ? "Orçamento da OS com fotos" : "Orçamento com fotos"),
      icon: "ri-printer-line",
      group: underHeading("Impressão"),
      order: 70,
      when: ({ inDetail, type, order }) => inDetail && ["os", "orc"].includes(type.tipo) && order.files?.length,
      run: ({ type }) =>
        prints.imprimirDocumentoOs(
          "os_orcamento",
          type.tipo === "orc" ? "Orçamento com fotos" : "Orçamento da OS",
          true,
        ),
    },
    paper("imprimirRequisicaoPecas", "os_requisicao_pecas", "Requisição de peças", isOs),
    paper("imprimirOsLaboratorio", "pedido_otica_os", "OS de laboratório", ({ order }) => order.otica),
    paper(
      "imprimirTermoGarantia",
      "pedido_termo_garantia",
      "Termo de garantia",
      ({ type }) => !type.isOffer,
      "ri-shield-check-line",
    ),
    {
      cmd: "imprimirCupomSorteio",
      text: "Cupons de sorteio",
      icon: "ri-coupon-line",
      group: underHeading("Impressão"),
      order: 70,
      when: ({ inDetail, order }) => inDetail && order.cuponsSorteios?.length,
      run: () => prints.imprimirCupomSorteio(),
    },
    {
      cmd: "imprimir",
      text: "Imprimir escolhidos",
      icon: "ri-printer-line",
      order: 10,
      when: inList,
      isOff: needsRows,
      run: () => prints.imprimir(),
    },
  ];
};

const ofPeople = ({ form, novaOsMesmoCliente }: SaleScreen): Row[] => [
  {
    cmd: "sincronizaPessoa",
    text: "Atualizar dados do cliente",
    icon: "ri-user-received-line",
    group: underHeading("Cliente"),
    order: 70,
    when: (subject) => inForm(subject) && changes(subject),
    isOff: ({ order }) => !order.pessoa?.id || order.situacao !== "PENDENTE",
    run: () => form.sincronizaPessoa(),
  },
  {
    cmd: "recalcularComissao",
    text: "Recalcular comissão",
    icon: "ri-percent-line",
    group: underHeading("Documento"),
    order: 70,
    when: changesSales,
    isOff: needsRows,
    component: () => import("./tools/RecalcularComissaoModal.vue"),
    props: ({ service, orders, renew }) => ({ service, pedidos: orders, onRecalculado: renew }),
  },
  {
    cmd: "novaOsMesmoCliente",
    text: "Nova OS do mesmo cliente",
    icon: "ri-add-line",
    group: underHeading("Documento"),
    order: 80,
    when: ({ inDetail, type, may }) => inDetail && type.tipo === "os" && may("cria"),
    isOff: ({ order }) => !order.pessoa?.nome,
    run: novaOsMesmoCliente,
  },
  {
    cmd: "cancelarPedido",
    text: ({ type }) => (type.tipo === "TIPO_CONTRACT" ? "Cancelar este ciclo" : `Cancelar ${type.nome.toLowerCase()}`),
    icon: "ri-close-circle-line",
    group: underHeading("Documento"),
    order: 95,
    when: (subject) => inForm(subject) && changes(subject),
    isOff: ({ order }) => order.situacao === "CANCELADO",
    run: () => form.abrirCancelamento(),
  },
];

/** For the rows chosen in the list. */
const ofList = ({ form, cloneOrder }: SaleScreen): Row[] => [
  {
    cmd: "receber",
    text: ({ type }) => `Receber ${type.plural.toLowerCase()} escolhid${type.artigo}s`,
    icon: "ri-hand-coin-line",
    order: 10,
    when: (subject) => inList(subject) && changesSales(subject),
    isOff: needsRows,
    run: () => form.receberDaListagem(),
  },
  {
    cmd: "transportador",
    text: "Definir transportador",
    icon: "ri-truck-line",
    order: 70,
    when: (subject) => inList(subject) && changesSales(subject) && !isRental(subject),
    isOff: needsRows,
    component: () => import("./tools/DefinirTransportador.vue"),
    props: ({ service, orders, reload }) => ({ service, pedidos: orders, onSuccess: reload }),
  },
  {
    cmd: "corrigirProduto",
    text: "Corrigir produto",
    icon: "ri-exchange-line",
    order: 70,
    when: (subject) =>
      inList(subject) &&
      changesSales(subject) &&
      !isRental(subject) &&
      subject.hasPermission("estoque.correcao.efetiva"),
    isOff: needsRows,
    component: () => import("./tools/CorrigirProduto.vue"),
    props: ({ service, orders, reload }) => ({ service, pedidos: orders, onSuccess: reload }),
  },
  {
    cmd: "clonarEscolhido",
    text: ({ type }) => `Clonar ${type.nome.toLowerCase()} escolhid${type.artigo}`,
    icon: "ri-file-copy-line",
    order: 70,
    when: ({ inDetail, may, type }) =>
      !inDetail && may("cria") && !["TIPO_CONTRACT", "TIPO_CONTRACTSALES"].includes(type.tipo),
    isOff: needsOne,
    run: cloneOrder,
  },
  {
    cmd: "mesclarPedidos",
    text: ({ type }) => `Mesclar ${type.plural.toLowerCase()}`,
    icon: "ri-git-merge-line",
    order: 70,
    when: (subject) => inList(subject) && changes(subject) && subject.may("cria") && !isRental(subject),
    component: () => import("./tools/PedidoMescla.vue"),
    props: ({ service, reload }) => ({ service, onSuccess: reload }),
  },
];

/** Files, and other documents that become sales. */
const ofFiles = ({ isOfContracts, takeProposal }: SaleScreen): Row[] => [
  {
    cmd: isOfContracts ? "importacaoContratos" : "importacaoPedidos",
    text: ({ type }) => `Importar ${type.plural.toLowerCase()}`,
    icon: "ri-upload-2-line",
    order: 70,
    when: ({ inDetail, may }) => !inDetail && may("cria"),
    component: () => import("./tools/ImportOrder.vue"),
    props: ({ service, reload }) => ({ service, onSuccess: reload }),
  },
  {
    cmd: "lerDocumentoIa",
    text: "Ler documento com IA",
    icon: "ri-sparkling-line",
    order: 70,
    when: ({ inDetail, may }) => !inDetail && may("cria"),
    component: () => import("./tools/LerPedidoIa.vue"),
    props: ({ service }) => ({ service, onProposta: takeProposal }),
  },
  {
    cmd: "exportacao",
    text: ({ type }) => `Exportar ${type.plural.toLowerCase()}`,
    icon: "ri-download-2-line",
    order: 80,
    when: inList,
    component: () => import("./tools/PedidoExportacao.vue"),
    props: ({ service }) => ({ service }),
  },
  {
    cmd: isOfContracts ? "renumerarContratos" : "renumerar",
    text: "Renumerar",
    icon: "ri-sort-number-asc",
    order: 80,
    when: ({ inDetail, may }) => !inDetail && may("exclui"),
    component: () => import("./tools/RenumerarPedidos.vue"),
    props: ({ service, reload }) => ({ service, tipo: service.tipoDocumento, onSuccess: reload }),
  },
];

const ofTill = ({ caixa }: SaleScreen): Row[] =>
  (
    [
      ["abreCaixa", "Abrir caixa", "ri-safe-2-line"],
      ["suprimentoCaixa", "Suprimento do caixa", "ri-add-circle-line"],
      ["sangriaCaixa", "Sangria do caixa", "ri-indeterminate-circle-line"],
      ["fechamentoCaixa", "Fechar caixa", "ri-lock-line"],
    ] as const
  ).map(([cmd, text, icon]) => ({
    cmd,
    text,
    icon,
    when: (subject) => inList(subject) && changesSales(subject),
    run: () => caixa.handleOpcao(cmd),
  }));

export const saleActions = (screen: SaleScreen): Row[] =>
  [ofQuotes, ofForm, ofBoth, ofPrints, ofPeople, ofList, ofFiles, ofTill].flatMap((rows) => rows(screen));

/** Flags by which the screen tells which of its dialogs is open. */
const flags = {
  mostrarGerarNfDialog: ["gerarNf"],
  mostrarVincularNf: ["vincularNf"],
  mostrarMescla: ["mesclarPedidos"],
  mostrarExportacao: ["exportacao"],
  mostrarImportacao: ["importacaoPedidos", "importacaoContratos"],
  mostraRecalculoComissao: ["recalcularComissao"],
  mostrarRenumeracao: ["renumerar", "renumerarContratos"],
  mostrarQrAcompanhamento: ["qrCodeAcompanhamento"],
  mostraEnvioCobranca: ["enviarCobranca"],
  mostraGeraDevolucao: ["gerarDevolucao"],
} as const;

/** Flags for the open dialogs. */
export function openWindows({ open }: Commands) {
  const charge = computed(() => (open.value?.cmd === "enviarCobranca" ? open.value.props : {}) as ChargeProps);
  const isOpen = (names: readonly string[]) => computed(() => names.includes(open.value?.cmd ?? ""));
  return {
    ...(Object.fromEntries(Object.entries(flags).map(([flag, names]) => [flag, isOpen(names)])) as Record<
      keyof typeof flags,
      ReturnType<typeof isOpen>
    >),
    pedidoIdsEnvioCobranca: computed(() => charge.value.pedidoIds ?? []),
    emailEnvioCobranca: computed(() => charge.value.email ?? ""),
  };
}
