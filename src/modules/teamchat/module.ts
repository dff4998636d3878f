/*
 * Registers the internal chat with the application: its route, menu entry, topbar button, unread
 * counter and the answer to clicked notices. The page, the button, the counter and the notice
 * handler are loaded by dynamic import, so that their code is fetched only when needed.
 */
import { afterFirstScreen } from "@/core/guests";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const PATH = "/chat-interno";

export default defineModule({
  key: "teamchat",
  routes: [
    {
      path: PATH,
      name: "TeamChat",
      component: () => import("./TeamChatPage.vue"),
      // In a window of its own the chat stands alone.
      beforeEnter: (to) => {
        if (to.query.janela === "1") to.meta.carregaApp = false;
      },
      meta: { title: "Chat interno", iconClass: "ri-chat-smile-3-line" },
    },
  ],
  menu: {
    // Spreads the shared group and sets its own items, which leaves the shared object unchanged.
    communication: () => ({
      ...menuGroups.communication,
      items: [
        {
          route: PATH,
          description: "Conversas entre colegas e grupos da equipe",
          order: 5,
          searchText: "equipe mensagem colega grupo",
        },
      ],
    }),
  },
  guests: {
    topbar: [{ key: "teamchat", component: () => import("./TeamChatButton.vue"), order: 70 }],
  },
  // The counter starts late, after the first screen and an import. If the returned function runs
  // before that, `end` is still undefined, and `isOver` keeps the counter from starting with
  // nobody left to end it.
  onOrg: (org) => {
    let end: (() => void) | undefined;
    let isOver = false;
    const load = () => import("./counters");
    void afterFirstScreen()
      .then(load)
      .then(({ startTeamChatCounters }) => {
        if (!isOver) end = startTeamChatCounters(org, PATH);
      });
    return () => {
      isOver = true;
      end?.();
    };
  },
  onNotificationClick: async (click) => (await import("./notices")).answerNotice(click),
});
