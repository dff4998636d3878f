import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { usesModule } from "@/core/config/modulesInUse";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { taxation } from "@/modules/products/shared/taxation";

const Tributacao = () => import("./Tributacao.vue");
const Cfop = () => import("./Cfop.vue");
const CfopEntrada = () => import("./CfopEntrada.vue");
const Ncm = () => import("./Ncm.vue");
const Anp = () => import("./Anp.vue");

const Emitente = () => import("./Emitente.vue");
const AssistenteFiscal = () => import("./AssistenteFiscal.vue");
const DashboardNfStatWs = () => import("./DashboardNfStatWs.vue");

const registers = [
  {
    path: "/painel-dfe",
    name: "DashboardDfe",
    component: () => import("./DashboardDfe.vue"),
    title: "Painel de DF-e",
    icon: "ri-bar-chart-box-line",
    permission: "fiscal.dashboard",
    description: "Notas emitidas, impostos e a situação da SEFAZ",
  },
  {
    path: "/assistente-fiscal",
    name: "AssistenteFiscalPagina",
    component: () => import("./AssistenteFiscalPagina.vue"),
    title: "Pronto para emitir?",
    icon: "ri-checkbox-multiple-line",
    permission: "sistema.config",
    description: "O que falta para emitir NFC-e e NFS-e",
  },
  {
    path: "/tributacoes",
    name: "Tributacao",
    component: Tributacao,
    title: "Tributações",
    icon: "ri-percent-line",
    permission: "fiscal.tributacao",
    description: "Regras de impostos dos produtos",
  },
  {
    path: "/cfops",
    name: "Cfop",
    component: Cfop,
    title: "CFOP",
    icon: "ri-arrow-left-right-line",
    permission: "fiscal.cfop",
    description: "Códigos das operações fiscais",
  },
  {
    path: "/cfops-entrada",
    name: "CfopEntrada",
    component: CfopEntrada,
    title: "CFOP de entrada",
    icon: "ri-login-box-line",
    permission: "fiscal.cfop",
    description: "Com que código as compras entram",
  },
  {
    path: "/ncm",
    name: "Ncm",
    component: Ncm,
    title: "NCM",
    icon: "ri-barcode-box-line",
    permission: "fiscal.ncm",
    description: "Códigos das mercadorias e impostos no preço",
  },
  {
    path: "/emitentes",
    name: "Emitente",
    component: Emitente,
    title: "Emitentes",
    icon: "ri-building-2-line",
    permission: "fiscal.emitente",
    description: "Empresas que emitem documentos fiscais",
  },
  {
    path: "/sped-fiscal",
    name: "SpedFiscal",
    component: () => import("./SpedFiscal.vue"),
    title: "SPED Fiscal",
    icon: "ri-file-text-line",
    permission: "fiscal.sped",
    description: "O arquivo do mês para o contador",
  },
];
const pharmacy = [
  {
    path: "/sngpc",
    name: "SngpcEnvio",
    component: () => import("./SngpcEnvio.vue"),
    title: "SNGPC",
    icon: "ri-capsule-line",
    permission: "fiscal.sngpc",
    description: "Medicamentos controlados: arquivos para a ANVISA",
  },
  {
    path: "/sngpc-movimentos",
    name: "SngpcMovimento",
    component: () => import("./SngpcMovimento.vue"),
    title: "Movimentos de controlados",
    icon: "ri-medicine-bottle-line",
    permission: "fiscal.sngpc",
    description: "Perdas, transferências e o que mais vai ao SNGPC",
  },
];
const all = [...registers, ...pharmacy];

taxation.load = async () => new (await import("./TributacaoService")).TributacaoService();

export default defineModule({
  key: "tax",
  routes: all.map(({ path, name, component, title, icon }) => ({
    path,
    name,
    component,
    meta: { title, iconClass: icon },
  })),
  menu: {
    tax: (org) => ({
      ...menuGroups.fiscal,
      items: (isModuleEnabled(org, "farmacia") && usesModule(useConfigStore().config, "farmacia")
        ? all
        : registers
      ).map(({ path, permission, description }) => ({
        route: path,
        permission: `${permission}.consulta`,
        description,
      })),
    }),
  },
  guests: {
    "Pedido:tabs": [
      {
        key: "receita",
        order: 10,
        text: "Receita",
        component: () => import("./PedidoReceita.vue"),
        suits: ({ id, tipo, produtos = [] }: PedidoJson) =>
          Boolean(id) && tipo === "ped" && produtos.some(({ tipoReceituario }) => Number(tipoReceituario) > 0),
      },
    ],
  },
  screens: {
    Tributacao,
    Cfop,
    CfopEntrada,
    Ncm,
    Anp,
    Emitente,
    AssistenteFiscal,
    DashboardNfStatWs,
    ProdutoSugestaoFiscalIa: () => import("./ProdutoSugestaoFiscalIa.vue"),
    FarmaciaReceita: () => import("./FarmaciaReceita.vue"),
  },
});
