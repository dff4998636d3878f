import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Department = () => import("./registers/Department.vue");
const QuickReply = () => import("./registers/QuickReply.vue");
const AutoReply = () => import("./registers/AutoReply.vue");

export default defineModule({
  key: "supportcenter",
  routes: [
    {
      path: "/atendimentos/:number(\\d+)?",
      name: "SupportCenterChat",
      component: () => import("./console/SupportCenterChat.vue"),
      meta: { title: "Atendimento", iconClass: "ri-customer-service-2-line", singleTab: true, permission: "atendimento.conversa.consulta" },
    },
    {
      path: "/atendimentos/automacoes",
      name: "SupportAutomations",
      component: () => import("./automations/Automations.vue"),
      meta: { title: "Automações", iconClass: "ri-robot-2-line", permission: "atendimento.automacao.consulta" },
    },
    { path: "/atendimentos/operadores", name: "Operators", component: () => import("./registers/Operators.vue"), meta: { title: "Operadores", iconClass: "ri-team-line", permission: "atendimento.operador.consulta" } },
    { path: "/atendimentos/departamentos", name: "Department", component: Department, meta: { title: "Departamentos", iconClass: "ri-organization-chart", permission: "atendimento.departamento.consulta" } },
    { path: "/atendimentos/respostas-rapidas", name: "QuickReply", component: QuickReply, meta: { title: "Respostas rápidas", iconClass: "ri-flashlight-line", permission: "atendimento.frase.consulta" } },
    { path: "/atendimentos/respostas-automaticas", name: "AutoReply", component: AutoReply, meta: { title: "Respostas automáticas", iconClass: "ri-reply-all-line", permission: "atendimento.resposta.consulta" } },
  ],
  menu: {
    supportcenter: () => ({
      ...menuGroups.support,
      items: [
        { route: "/atendimentos", description: "Conversas com clientes por WhatsApp, e-mail e redes sociais", order: 10, searchText: "chat whatsapp conversas suporte" },
        { route: "/atendimentos/automacoes", description: "O que acontece sozinho quando um cliente escreve", order: 50, searchText: "regras robô gatilhos" },
        { route: "/atendimentos/operadores", description: "Quem atende, e quantas conversas de uma vez", order: 60 },
        { route: "/atendimentos/departamentos", description: "Áreas que recebem as conversas", order: 62 },
        { route: "/atendimentos/respostas-rapidas", description: "Frases prontas por atalho", order: 64 },
        { route: "/atendimentos/respostas-automaticas", description: "O que os canais respondem quando ninguém pode", order: 66 },
      ],
    }),
  },
  guests: {
    layout: [{ key: "call", component: () => import("./calls/CallHost.vue") }],
  },
  screens: { Department, QuickReply, AutoReply },
  onNotificationClick: async (click) => (await import("./shared/notices")).answerNotice(click),
});
