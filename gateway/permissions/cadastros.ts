/*
 * Declares, as plain data, the names and descriptions of the general resources; each key is the
 * identifier that a permission refers to.
 */
import type { PermissionModule } from "../permissions.ts";

const module: PermissionModule = {
  name: "Cadastros gerais",
  resources: {
    "cadastros.cidade": { name: "Cidades", description: "Lista de municípios, comum a todas as empresas" },
    "cadastros.tag": { name: "Tags", description: "Marcas coloridas que agrupam registros" },
    "cadastros.lista": { name: "Listas de nomes", description: "Listas curtas usadas nos cadastros" },
  },
};
export default module;
