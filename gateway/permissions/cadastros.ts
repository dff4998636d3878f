import type { PermissionModule } from "../permissions.ts";

const module: PermissionModule = {
  name: "Cadastros gerais",
  resources: {
    "cadastros.tag": { name: "Tags", description: "Marcas coloridas que agrupam registros" },
    "cadastros.lista": { name: "Listas de nomes", description: "Listas curtas usadas nos cadastros" },
  },
};
export default module;
