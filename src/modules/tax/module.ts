import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { usesModule } from "@/core/config/modulesInUse";
import type { Command } from "@/core/commands";
import { refusalHelp } from "@/core/dialogs/refusalHelp";
import { defineModule, screen } from "@/core/module";
import { isModuleEnabled, type OrgRecord, useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { isControlled } from "@/modules/tax/shared/farmaciaOpcoes";
import type { ProductSubject } from "@/modules/products/shared/ProductSubject";
import { taxation } from "@/modules/products/shared/taxation";

const Anp = () => import("./Anp.vue");

const AssistenteFiscal = () => import("./AssistenteFiscal.vue");
const DashboardNfStatWs = () => import("./DashboardNfStatWs.vue");

const isPharmacy = (org: OrgRecord) =>
  isModuleEnabled(org, "farmacia") && usesModule(useConfigStore().config, "farmacia");

taxation.load = async () => new (await import("./TributacaoService")).TributacaoService();

refusalHelp.INCONSISTENT = [
  {
    about: /falta o NCM/,
    text: "Produtos sem NCM",
    to: "/produtos?f.semNcm=true",
    when: () => useAppStore().hasPermission("estoque.produto.altera"),
  },
  {
    text: "Pronto para emitir?",
    to: "/assistente-fiscal",
    when: () => useAppStore().hasPermission("sistema.config.consulta"),
  },
];

export default defineModule({
  key: "tax",
  pages: [
    screen("DashboardDfe", {
      path: "/painel-dfe",
      title: "Painel de DF-e",
      icon: "ri-bar-chart-box-line",
      right: "fiscal.dashboard",
      description: "Notas emitidas, impostos e a situação da SEFAZ",
      searchText: "dashboard nota fiscal",
      group: "fiscal",
      load: () => import("./DashboardDfe.vue"),
    }),
    screen("AssistenteFiscalPagina", {
      path: "/assistente-fiscal",
      title: "Pronto para emitir?",
      icon: "ri-checkbox-multiple-line",
      right: "sistema.config",
      description: "O que falta para emitir NFC-e e NFS-e",
      searchText: "nota fiscal certificado configurar",
      group: "fiscal",
      load: () => import("./AssistenteFiscalPagina.vue"),
    }),
    screen("Tributacao", {
      path: "/tributacoes",
      title: "Tributações",
      icon: "ri-percent-line",
      right: "fiscal.tributacao",
      description: "Regras de impostos dos produtos",
      searchText: "imposto icms pis cofins",
      group: "fiscal",
      load: () => import("./Tributacao.vue"),
    }),
    screen("Cfop", {
      path: "/cfops",
      title: "CFOP",
      icon: "ri-arrow-left-right-line",
      right: "fiscal.cfop",
      description: "Códigos das operações fiscais",
      searchText: "natureza da operação",
      group: "fiscal",
      load: () => import("./Cfop.vue"),
    }),
    screen("CfopEntrada", {
      path: "/cfops-entrada",
      title: "CFOP de entrada",
      icon: "ri-login-box-line",
      right: "fiscal.cfop",
      description: "Com que código as compras entram",
      searchText: "natureza da operação",
      group: "fiscal",
      load: () => import("./CfopEntrada.vue"),
    }),
    screen("Ncm", {
      path: "/ncm",
      title: "NCM",
      icon: "ri-barcode-box-line",
      right: "fiscal.ncm",
      description: "Códigos das mercadorias e impostos no preço",
      searchText: "ibpt classificação fiscal",
      group: "fiscal",
      load: () => import("./Ncm.vue"),
    }),
    screen("Emitente", {
      path: "/emitentes",
      title: "Emitentes",
      icon: "ri-building-2-line",
      right: "fiscal.emitente",
      description: "Empresas que emitem documentos fiscais",
      searchText: "certificado digital nota fiscal",
      group: "fiscal",
      load: () => import("./Emitente.vue"),
    }),
    screen("SpedFiscal", {
      path: "/sped-fiscal",
      title: "SPED Fiscal",
      icon: "ri-file-text-line",
      right: "fiscal.sped",
      description: "O arquivo do mês para o contador",
      searchText: "contabilidade escrituração",
      group: "fiscal",
      load: () => import("./SpedFiscal.vue"),
    }),
    screen("SngpcEnvio", {
      path: "/sngpc",
      title: "SNGPC",
      icon: "ri-capsule-line",
      right: "fiscal.sngpc",
      description: "Medicamentos controlados: arquivos para a ANVISA",
      searchText: "farmácia receita",
      group: "fiscal",
      when: isPharmacy,
      load: () => import("./SngpcEnvio.vue"),
    }),
    screen("SngpcMovimento", {
      path: "/sngpc-movimentos",
      title: "Movimentos de controlados",
      icon: "ri-medicine-bottle-line",
      right: "fiscal.sngpc",
      description: "Perdas, transferências e o que mais vai ao SNGPC",
      searchText: "farmácia medicamentos",
      group: "fiscal",
      when: isPharmacy,
      load: () => import("./SngpcMovimento.vue"),
    }),
  ],
  guests: {
    "Pedido:tabs": [
      {
        key: "receita",
        order: 10,
        text: "Receita",
        component: () => import("./PedidoReceita.vue"),
        suits: ({ id, tipo, produtos = [] }: PedidoJson) =>
          Boolean(id) && tipo === "ped" && produtos.some((line) => isControlled(line)),
      },
    ],
  },
  screens: {
    Anp,
    AssistenteFiscal,
    DashboardNfStatWs,
    FarmaciaReceita: () => import("./FarmaciaReceita.vue"),
  },
  commands: {
    Produto: [
      {
        cmd: "fiscalIa",
        text: "Dados fiscais com IA",
        icon: "wand-magic-sparkles",
        group: "Em lote",
        order: 30,
        when: ({ may }) => may("estoque.produto.ai.fiscal"),
        component: () => import("./ProdutoSugestaoFiscalIa.vue"),
        props: ({ service, produtos }) => ({ service, produtos }),
      },
    ] satisfies Command<ProductSubject>[],
  },
});
