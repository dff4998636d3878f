import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { type OrgRecord, useAppStore } from "@/core/stores/app";
import { followEndedSupport } from "./endedSupport";

followEndedSupport();

const OrgAdminConsole = () => import("./OrgAdminConsole.vue");
const AcessosSuporte = () => import("./AcessosSuporte.vue");

/** Companies that look after others. */
const hasClients = ({ isRevenda, isTavensa }: OrgRecord) => Boolean(isRevenda || isTavensa);

export default defineModule({
  key: "resellers",
  routes: [
    {
      path: "/suporte/revendaclientes",
      name: "OrgAdminConsole",
      component: OrgAdminConsole,
      meta: { title: "Empresas clientes", iconClass: "ri-building-2-line" },
    },
    {
      path: "/acessos-suporte",
      name: "AcessosSuporte",
      component: AcessosSuporte,
      meta: { title: "Acessos do suporte", iconClass: "ri-shield-user-line", singleTab: true },
    },
  ],
  guests: {
    topbar: [{ key: "clientChooser", component: () => import("./ClientChooser.vue"), order: 10, visible: hasClients }],
    layout: [{ key: "supportAccess", component: () => import("./SupportAccessHost.vue"), visible: hasClients }],
  },
  menu: {
    clients: (org) =>
      hasClients(org) && useAppStore().hasPermission("sistema.config.consulta")
        ? {
            ...menuGroups.resellers,
            items: [
              {
                description: "Situação, último acesso, suporte e bloqueio das empresas atendidas",
                route: "/suporte/revendaclientes",
              },
            ],
          }
        : null,
    supportAccesses: () => ({
      ...menuGroups.team,
      items: [
        {
          description: "Quem do suporte entrou na empresa, quando e por quê",
          route: "/acessos-suporte",
        },
      ],
    }),
  },
  screens: { OrgAdminConsole, AcessosSuporte },
});
