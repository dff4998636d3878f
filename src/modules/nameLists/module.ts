import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const NameList = () => import("./NameList.vue");

export default defineModule({
  key: "nameLists",
  routes: [
    {
      path: "/listas",
      name: "NameList",
      component: NameList,
      meta: { title: "Listas de nomes", iconClass: "ri-list-unordered", permission: "cadastros.lista.consulta" },
    },
  ],
  menu: {
    nameLists: () => ({
      ...menuGroups.registers,
      items: [{ description: "Listas curtas usadas nos cadastros", route: "/listas" }],
    }),
  },
  screens: { NameList },
});
