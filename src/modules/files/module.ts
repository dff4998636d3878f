import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const FileManagerView = () => import("./shared/FileManagerView.vue");

export default defineModule({
  key: "files",
  routes: [{ path: "/arquivos", name: "FileManagerView", component: FileManagerView, meta: { title: "Arquivos", iconClass: "ri-folder-2-line" } }],
  menu: {
    files: () => ({
      ...menuGroups.reports,
      items: [{ text: "Arquivos", description: "Tudo o que a empresa guardou, por origem", route: "/arquivos", iconClass: "ri-folder-2-line" }],
    }),
  },
  screens: { FileManagerView },
});
