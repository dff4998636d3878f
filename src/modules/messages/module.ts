import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Message = () => import("./Message.vue");
const MessageDashboard = () => import("./MessageDashboard.vue");
const MessageTemplate = () => import("./templates/MessageTemplate.vue");

const entries = [
  {
    permission: "comunicacao.mensagem.consulta",
    description: "O que foi enviado, e se chegou",
    route: "/mensagens",
  },
  {
    permission: "comunicacao.mensagem.consulta",
    description: "Enviadas, lidas e com falha por dia",
    route: "/mensagens/painel",
  },
  {
    permission: "comunicacao.modelo.consulta",
    description: "Os textos que o sistema envia aos clientes",
    route: "/modelos-mensagem",
  },
];

export default defineModule({
  key: "messages",
  routes: [
    {
      path: "/mensagens",
      name: "Message",
      component: Message,
      meta: { title: "Mensagens", iconClass: "ri-send-plane-line" },
    },
    {
      path: "/mensagens/painel",
      name: "MessageDashboard",
      component: MessageDashboard,
      meta: { title: "Painel de mensagens", iconClass: "ri-bar-chart-2-line" },
    },
    {
      path: "/modelos-mensagem",
      name: "MessageTemplate",
      component: MessageTemplate,
      meta: { title: "Modelos de mensagem", iconClass: "ri-file-text-line" },
    },
  ],
  menu: {
    messages: () => ({
      ...menuGroups.communication,
      items: entries,
    }),
  },
  screens: {
    Message,
    MessageTemplate,
    QuickSendDialog: () => import("./send/QuickSendDialog.vue"),
    TemplateSendDialog: () => import("./send/TemplateSendDialog.vue"),
  },
});
