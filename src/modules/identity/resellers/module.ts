/*
 * Registers the support log and the list of clients, together with two components placed in the
 * top bar and the layout. hasClients decides on both components and, along with a permission, on
 * the list; the log has no such condition here. Importing this module also starts the handling of
 * ended support accesses.
 */
import { defineModule, screen } from "@/core/module";
import { type OrgRecord, useAppStore } from "@/core/stores/app";
import { followEndedSupport } from "./endedSupport";

// Runs as the module is evaluated, which happens once, so the failure handler is not added again
// by later imports.
followEndedSupport();

/** Companies that look after others. */
const hasClients = ({ isRevenda, isTavensa }: OrgRecord) => Boolean(isRevenda || isTavensa);

export default defineModule({
  key: "resellers",
  pages: [
    screen("AcessosSuporte", {
      path: "/acessos-suporte",
      title: "Acessos do suporte",
      icon: "ri-shield-user-line",
      group: "team",
      description: "Quem do suporte entrou na empresa, quando e por quê",
      searchText: "ajuda",
      meta: { singleTab: true },
      load: () => import("./AcessosSuporte.vue"),
    }),
    screen("OrgAdminConsole", {
      path: "/suporte/revendaclientes",
      title: "Empresas clientes",
      icon: "ri-building-2-line",
      group: "resellers",
      description: "Situação, último acesso, suporte e bloqueio das empresas atendidas",
      when: (org) => hasClients(org) && useAppStore().hasPermission("sistema.config.consulta"),
      load: () => import("./OrgAdminConsole.vue"),
    }),
  ],
  guests: {
    topbar: [{ key: "clientChooser", component: () => import("./ClientChooser.vue"), order: 10, visible: hasClients }],
    layout: [{ key: "supportAccess", component: () => import("./SupportAccessHost.vue"), visible: hasClients }],
  },
});
