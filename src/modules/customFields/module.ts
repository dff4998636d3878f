/*
 * Registers the page for custom fields as a module, with its path, menu texts and required right.
 */
import { defineModule, screen } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

export default defineModule({
  key: "customFields",
  pages: [
    screen("CustomFields", {
      path: "/campos-personalizados",
      title: "Campos personalizados",
      icon: "ri-input-field",
      right: "cadastros.campo_personalizado",
      group: "registers",
      description: "Campos que a empresa acrescenta aos seus cadastros",
      searchText: "campo extra",
      // Asked per organisation: it holds only where the "pessoa" module is enabled.
      when: (org) => isModuleEnabled(org, "pessoa"),
      load: () => import("./CustomFields.vue"),
    }),
  ],
});
