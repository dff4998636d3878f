/*
 * Registers the pages for files and folders, both in the reports group. It also offers a files tab
 * under "Person:tabs" and puts two pickers under `screens`.
 */
import { defineModule, screen } from "@/core/module";

/**
 * The components here sit behind a dynamic `import()`, so registering the module does not load
 * them; each is fetched when its function is called.
 */
const CloudFilePicker = () => import("./shared/CloudFilePicker.vue");

export default defineModule({
  key: "files",
  pages: [
    screen("FileManagerView", {
      path: "/arquivos",
      title: "Arquivos",
      icon: "ri-folder-2-line",
      group: "reports",
      description: "Tudo o que a empresa guardou, por origem",
      searchText: "documentos fotos anexos",
      load: () => import("./shared/FileManagerView.vue"),
    }),
    screen("Folder", {
      path: "/pastas",
      title: "Pastas",
      icon: "ri-folder-settings-line",
      group: "reports",
      description: "Agrupam campanhas, criativos e segmentos",
      load: () => import("./folders/Folder.vue"),
    }),
  ],
  guests: {
    "Person:tabs": [
      { key: "arquivos", text: "Arquivos", icon: "ri-attachment-2", component: () => import("./PersonFiles.vue") },
    ],
  },
  screens: { CloudFilePicker, ExternalMediaPickerDialog: () => import("./shared/ExternalMediaPickerDialog.vue") },
});
