/*
 * Declares the permission resources for people, their groups, sales teams and custom fields.
 * Checks elsewhere join these keys with an action, as in `cadastros.pessoa.credito`, so a renamed
 * key must change there too.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Pessoas",
  resources: {
    "cadastros.pessoa": {
      name: "Pessoas",
      description: "Clientes, fornecedores, vendedores, transportadoras e motoristas",
      further: { credito: "Definir o limite de crédito de um cliente" },
    },
    "cadastros.grupo_pessoa": { name: "Grupos de pessoas" },
    "cadastros.time": { name: "Times de vendas" },
    "cadastros.campo_personalizado": {
      name: "Campos personalizados",
      description: "Campos que a empresa acrescenta aos seus cadastros",
    },
  },
};
export default module;
