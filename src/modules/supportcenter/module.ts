/*
 * Declares the support center to the application: its routes, its menu group, a component for the
 * layout, screens and what a click on a notification does. Pages are given as functions that
 * import them, so their code is fetched when first needed and not with this module. Menu entries
 * point to routes by path and carry no title, icon or permission themselves; those stand in the
 * meta of the routes. A path that changes therefore has to change in both places.
 */
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

/**
 * Named because it is used twice, as a route's component and under screens. Both places then hold
 * the same function instead of two separate imports.
 */
const Department = () => import("./registers/Department.vue");
/**
 * Also stands under screens, where the property name is the constant's name; renaming it here
 * renames that key as well.
 */
const QuickReply = () => import("./registers/QuickReply.vue");
const AutoReply = () => import("./registers/AutoReply.vue");

export default defineModule({
  key: "supportcenter",
  routes: [
    {
      path: "/atendimentos/:number(\\d+)?",
      name: "SupportCenterChat",
      // The number in the path is optional and takes digits only. "/atendimentos" and
      // "/atendimentos/123" both lead here, while "/atendimentos/painel" does not match and is
      // left to its own route.
      component: () => import("./console/SupportCenterChat.vue"),
      meta: {
        title: "Atendimento",
        iconClass: "ri-customer-service-2-line",
        singleTab: true,
        permission: "atendimento.conversa.consulta",
      },
    },
    {
      path: "/atendimentos/painel",
      name: "DashboardSupport",
      component: () => import("./dashboard/DashboardSupport.vue"),
      meta: {
        title: "Painel do atendimento",
        iconClass: "ri-bar-chart-box-line",
        permission: "atendimento.painel.consulta",
      },
    },
    {
      path: "/atendimentos/crm",
      name: "CrmIntegration",
      // Asks for the same permission as the general settings and the business hours, so whoever is
      // granted it gets all three pages.
      component: () => import("./crm/CrmIntegration.vue"),
      meta: {
        title: "Integração com CRM",
        iconClass: "ri-contacts-book-2-line",
        permission: "atendimento.configuracao.consulta",
      },
    },
    {
      path: "/atendimentos/importar-exportar",
      name: "CaseImportExport",
      // Two permissions in one text, parted by a space, since the page serves both importing and
      // exporting. The other routes name a single one.
      component: () => import("./dashboard/CaseImportExport.vue"),
      meta: {
        title: "Importar e exportar",
        iconClass: "ri-arrow-up-down-line",
        permission: "atendimento.conversa.importacao atendimento.conversa.exportacao",
      },
    },
    {
      path: "/atendimentos/automacoes",
      name: "SupportAutomations",
      component: () => import("./automations/Automations.vue"),
      meta: { title: "Automações", iconClass: "ri-robot-2-line", permission: "atendimento.automacao.consulta" },
    },
    {
      path: "/atendimentos/visitantes",
      name: "Visitor",
      component: () => import("./visitors/Visitor.vue"),
      meta: { title: "Visitantes", iconClass: "ri-user-location-line", permission: "atendimento.visitante.consulta" },
    },
    {
      path: "/atendimentos/canais",
      name: "SupportChannels",
      component: () => import("./channels/Channels.vue"),
      meta: { title: "Canais", iconClass: "ri-broadcast-line", permission: "atendimento.canal.consulta" },
    },
    {
      path: "/atendimentos/canal",
      name: "ChannelSettings",
      // Has no entry in the menu below, so it must be reached from another page or by its address.
      // Its permission is the one of the channel list.
      component: () => import("./channels/ChannelSettings.vue"),
      meta: { title: "Canal", iconClass: "ri-broadcast-line", permission: "atendimento.canal.consulta" },
    },
    {
      path: "/atendimentos/widget",
      name: "WidgetConfig",
      // Also without a menu entry of its own, and under the same permission as the channel list.
      component: () => import("./channels/WidgetConfig.vue"),
      meta: { title: "Chat do site", iconClass: "ri-chat-smile-2-line", permission: "atendimento.canal.consulta" },
    },
    {
      path: "/atendimentos/configuracoes",
      name: "SupportGeneralConfig",
      component: () => import("./settings/GeneralConfig.vue"),
      meta: {
        title: "Configurações do atendimento",
        iconClass: "ri-settings-3-line",
        permission: "atendimento.configuracao.consulta",
      },
    },
    {
      path: "/atendimentos/horarios",
      name: "SupportBusinessHours",
      component: () => import("./settings/BusinessHours.vue"),
      meta: {
        title: "Horário de atendimento",
        iconClass: "ri-time-line",
        permission: "atendimento.configuracao.consulta",
      },
    },
    {
      path: "/atendimentos/operadores",
      name: "Operators",
      component: () => import("./registers/Operators.vue"),
      meta: { title: "Operadores", iconClass: "ri-team-line", permission: "atendimento.operador.consulta" },
    },
    {
      path: "/atendimentos/departamentos",
      name: "Department",
      component: Department,
      meta: {
        title: "Departamentos",
        iconClass: "ri-organization-chart",
        permission: "atendimento.departamento.consulta",
      },
    },
    {
      path: "/atendimentos/respostas-rapidas",
      name: "QuickReply",
      component: QuickReply,
      meta: { title: "Respostas rápidas", iconClass: "ri-flashlight-line", permission: "atendimento.frase.consulta" },
    },
    {
      path: "/atendimentos/respostas-automaticas",
      name: "AutoReply",
      component: AutoReply,
      meta: {
        title: "Respostas automáticas",
        iconClass: "ri-reply-all-line",
        permission: "atendimento.resposta.consulta",
      },
    },
  ],
  menu: {
    // A function, so the group is put together when it is called. The members of
    // menuGroups.support come first and items after them, so this list would replace one that the
    // group brought along. The entries are not written in the sequence of their order numbers, and
    // two of them share 20, so go by the number and not by the place in the list when adding one.
    // searchText holds further words, such as "dashboard", that the description lacks; some
    // entries do without it.
    supportcenter: () => ({
      ...menuGroups.support,
      items: [
        {
          route: "/atendimentos",
          description: "Conversas com clientes por WhatsApp, e-mail e redes sociais",
          order: 10,
          searchText: "chat whatsapp conversas suporte",
        },
        {
          route: "/atendimentos/painel",
          description: "Quanto chega, quanto demora e quem espera",
          order: 20,
          searchText: "dashboard indicadores números",
        },
        {
          route: "/atendimentos/automacoes",
          description: "O que acontece sozinho quando um cliente escreve",
          order: 50,
          searchText: "regras robô gatilhos",
        },
        {
          route: "/atendimentos/visitantes",
          description: "Quem está no site agora, de onde veio e o que olha",
          order: 20,
          searchText: "site online ao vivo rastreio",
        },
        {
          route: "/atendimentos/canais",
          description: "WhatsApp, chat do site, e-mail, telefone e redes sociais",
          order: 56,
          searchText: "widget chat do site conexão número",
        },
        {
          route: "/atendimentos/horarios",
          description: "Quando a equipe atende",
          order: 70,
          searchText: "expediente fuso",
        },
        { route: "/atendimentos/configuracoes", description: "Avisos, avaliação e encerramento automático", order: 72 },
        { route: "/atendimentos/operadores", description: "Quem atende, e quantas conversas de uma vez", order: 60 },
        { route: "/atendimentos/departamentos", description: "Áreas que recebem as conversas", order: 62 },
        { route: "/atendimentos/respostas-rapidas", description: "Frases prontas por atalho", order: 64 },
        {
          route: "/atendimentos/respostas-automaticas",
          description: "O que os canais respondem quando ninguém pode",
          order: 66,
        },
        {
          route: "/atendimentos/crm",
          description: "Atendimentos registrados no CRM em que estão os clientes",
          order: 80,
          searchText: "pipedrive hubspot negócios",
        },
        { route: "/atendimentos/importar-exportar", description: "Conversas inteiras em um arquivo", order: 90 },
      ],
    }),
  },
  guests: {
    layout: [{ key: "call", component: () => import("./calls/CallHost.vue") }],
  },
  screens: { Department, QuickReply, AutoReply },
  // Imports the code for notices at the click, which keeps it out of what loads with this module.
  // The returned promise settles only when answerNotice has finished, and rejects if the import
  // fails.
  onNotificationClick: async (click) => (await import("./shared/notices")).answerNotice(click),
});
