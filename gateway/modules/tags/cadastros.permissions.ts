/*
 * Declares the resources of the general registers for which access can be granted, each under its
 * key with the name and description shown in Portuguese; it holds data and no logic.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Cadastros gerais",
  resources: {
    "cadastros.cidade": { name: "Cidades", description: "Lista de municípios, comum a todas as empresas" },
    "cadastros.tag": { name: "Tags", description: "Marcas coloridas que agrupam registros" },
    "cadastros.etiqueta": { name: "Etiquetas", description: "Modelos com que as etiquetas são impressas" },
    "cadastros.lista": { name: "Listas de nomes", description: "Listas curtas usadas nos cadastros" },
  },
};
export default module;
