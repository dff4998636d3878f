import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

const CustomFields = () => import("./CustomFields.vue");

const entry = {
  permission: "cadastros.campo_personalizado.consulta",
  description: "Campos que a empresa acrescenta aos seus cadastros",
  route: "/campos-personalizados",
};

export default defineModule({
  key: "customFields",
  routes: [
    {
      path: "/campos-personalizados",
      name: "CustomFields",
      component: CustomFields,
      meta: { title: "Campos personalizados", iconClass: "ri-input-field" },
    },
  ],
  menu: {
    customFields: (org) => ({ ...menuGroups.registers, items: isModuleEnabled(org, "pessoa") ? [entry] : [] }),
  },
  screens: { CustomFields },
});
