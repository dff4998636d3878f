/*
 * Declares the permission resource for custodies, shown in the group "Estoque".
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Estoque",
  resources: { "estoque.custodia": { name: "Custódias", description: "Equipamentos em comodato com clientes" } },
};
export default module;
