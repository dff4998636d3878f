import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const FileManagerView = () => import("./shared/FileManagerView.vue");
const Folder = () => import("./folders/Folder.vue");
const CloudFilePicker = () => import("./shared/CloudFilePicker.vue");

export default defineModule({
  key: "files",
  routes: [
    {
      path: "/arquivos",
      name: "FileManagerView",
      component: FileManagerView,
      meta: { title: "Arquivos", iconClass: "ri-folder-2-line" },
    },
    {
      path: "/pastas",
      name: "Folder",
      component: Folder,
      meta: { title: "Pastas", iconClass: "ri-folder-settings-line" },
    },
  ],
  menu: {
    files: () => ({
      ...menuGroups.reports,
      items: [
        {
          text: "Arquivos",
          description: "Tudo o que a empresa guardou, por origem",
          route: "/arquivos",
          iconClass: "ri-folder-2-line",
        },
        {
          text: "Pastas",
          description: "Agrupam campanhas, criativos e segmentos",
          route: "/pastas",
          iconClass: "ri-folder-settings-line",
        },
      ],
    }),
  },
  guests: {
    "Person:tabs": [
      { key: "arquivos", text: "Arquivos", icon: "ri-attachment-2", component: () => import("./PersonFiles.vue") },
    ],
  },
  screens: {
    FileManagerView,
    Folder,
    CloudFilePicker,
    ExternalMediaPickerDialog: () => import("./shared/ExternalMediaPickerDialog.vue"),
  },
});
