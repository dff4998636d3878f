import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

const Caixa = () => import("./Caixa.vue");
const CentroCusto = () => import("./CentroCusto.vue");
const PlanoConta = () => import("./PlanoConta.vue");

const ConciliacaoCartao = () => import("./ConciliacaoCartao.vue");
const VendasCartao = () => import("./VendasCartao.vue");
const ConciliacaoBanco = () => import("./ConciliacaoBanco.vue");
const Dre = () => import("./Dre.vue");
const FechamentoCaixa = () => import("./FechamentoCaixa.vue");
const FechamentoGeral = () => import("./FechamentoGeral.vue");
const MovimentoCaixa = () => import("./MovimentoCaixa.vue");

const entries = [
  {
    route: "/movimento-caixa",
    permission: "financeiro.movimento_caixa.consulta",
    description: "Entradas, saídas e saldo de cada conta",
    searchText: "caixa saldo sangria suprimento transferência",
  },
  {
    route: "/fechamentos-caixa",
    permission: "financeiro.fechamento_caixa.consulta",
    description: "O que os operadores contaram, para aceitar ou rejeitar",
    searchText: "conferência diferença falta sobra",
  },
  {
    route: "/fechamento-geral",
    permission: "financeiro.fechamento_caixa.consulta",
    description: "Todos os caixas de um período em uma página",
  },
  {
    route: "/conciliacao",
    permission: "financeiro.conciliacao.consulta",
    description: "O extrato do banco ao lado do que está no sistema",
    searchText: "ofx extrato banco",
  },
  {
    route: "/cartoes",
    permission: "financeiro.venda_cartao.consulta",
    description: "O que a adquirente informa ao lado do que está no caixa",
    searchText: "maquininha acerto crédito débito",
  },
  {
    route: "/vendas-cartao",
    permission: "financeiro.venda_cartao.consulta",
    description: "Cada venda informada pelas adquirentes, com as datas de recebimento",
    searchText: "maquininha nsu parcelas",
  },
  {
    route: "/dre",
    permission: "financeiro.dre.consulta",
    description: "Receitas, despesas e resultado do período",
    searchText: "demonstração do resultado lucro",
  },
  {
    route: "/caixas",
    permission: "financeiro.caixa.consulta",
    description: "Gavetas, bancos e cartões da empresa",
    searchText: "saldo banco conta corrente",
  },
  {
    route: "/plano-contas",
    permission: "cadastros.plano_contas.consulta",
    description: "Como receitas e despesas são classificadas",
    searchText: "categorias",
  },
  {
    route: "/centros-custo",
    permission: "cadastros.centro_custo.consulta",
    description: "A que parte da empresa cabe cada lançamento",
  },
];

export default defineModule({
  key: "cash",
  routes: [
    {
      path: "/dre",
      name: "Dre",
      component: Dre,
      meta: { title: "DRE", iconClass: "ri-line-chart-line", permission: "financeiro.dre.consulta" },
    },
    {
      path: "/conciliacao",
      name: "ConciliacaoBanco",
      component: ConciliacaoBanco,
      meta: {
        title: "Conciliação bancária",
        iconClass: "ri-git-merge-line",
        permission: "financeiro.conciliacao.consulta",
      },
    },
    {
      path: "/cartoes",
      name: "ConciliacaoCartao",
      component: ConciliacaoCartao,
      meta: {
        title: "Conciliação de cartões",
        iconClass: "ri-bank-card-line",
        permission: "financeiro.venda_cartao.consulta",
      },
    },
    {
      path: "/vendas-cartao",
      name: "VendasCartao",
      component: VendasCartao,
      meta: { title: "Vendas em cartão", iconClass: "ri-bank-card-2-line" },
    },
    {
      path: "/fechamentos-caixa",
      name: "FechamentoCaixa",
      component: FechamentoCaixa,
      meta: { title: "Fechamentos de caixa", iconClass: "ri-safe-2-line" },
    },
    {
      path: "/fechamento-geral",
      name: "FechamentoGeral",
      component: FechamentoGeral,
      meta: {
        title: "Fechamento geral",
        iconClass: "ri-file-chart-line",
        permission: "financeiro.fechamento_caixa.consulta",
      },
    },
    {
      path: "/movimento-caixa",
      name: "MovimentoCaixa",
      component: MovimentoCaixa,
      meta: { title: "Movimento de caixa", iconClass: "ri-exchange-dollar-line" },
    },
    {
      path: "/caixas",
      name: "Caixa",
      component: Caixa,
      meta: { title: "Contas de caixa e banco", iconClass: "ri-bank-line" },
    },
    {
      path: "/plano-contas",
      name: "PlanoConta",
      component: PlanoConta,
      meta: { title: "Plano de contas", iconClass: "ri-node-tree" },
    },
    {
      path: "/centros-custo",
      name: "CentroCusto",
      component: CentroCusto,
      meta: { title: "Centros de custo", iconClass: "ri-pie-chart-line" },
    },
  ],
  menu: { cash: (org) => ({ ...menuGroups.finance, items: isModuleEnabled(org, "financeiro") ? entries : [] }) },
  screens: {
    Caixa,
    CentroCusto,
    PlanoConta,
    MovimentoCaixa,
    FechamentoCaixa,
    VendasCartao,
    TransferenciaCaixa: () => import("./TransferenciaCaixa.vue"),
    AberturaCaixa: () => import("./shared/AberturaCaixa.vue"),
    SuprimentoCaixa: () => import("./shared/SuprimentoCaixa.vue"),
    SangriaCaixa: () => import("./shared/SangriaCaixa.vue"),
    FechamentoCaixaValores: () => import("./shared/FechamentoCaixaValores.vue"),
  },
});
