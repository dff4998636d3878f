import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "messages",
  pages: [
    screen("Message", {
      path: "/mensagens",
      title: "Mensagens",
      icon: "ri-send-plane-line",
      right: "comunicacao.mensagem",
      group: "communication",
      description: "O que foi enviado, e se chegou",
      searchText: "whatsapp sms e-mail enviar",
      load: () => import("./Message.vue"),
    }),
    screen("MessageDashboard", {
      path: "/mensagens/painel",
      title: "Painel de mensagens",
      icon: "ri-bar-chart-2-line",
      right: "comunicacao.mensagem",
      group: "communication",
      description: "Enviadas, lidas e com falha por dia",
      searchText: "dashboard",
      load: () => import("./MessageDashboard.vue"),
    }),
    screen("MessageTemplate", {
      path: "/modelos-mensagem",
      title: "Modelos de mensagem",
      icon: "ri-file-text-line",
      right: "comunicacao.modelo",
      group: "communication",
      description: "Os textos que o sistema envia aos clientes",
      searchText: "texto whatsapp sms e-mail",
      load: () => import("./templates/MessageTemplate.vue"),
    }),
  ],
  screens: {
    QuickSendDialog: () => import("./send/QuickSendDialog.vue"),
    TemplateSendDialog: () => import("./send/TemplateSendDialog.vue"),
  },
});
