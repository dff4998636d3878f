/*
 * Declares the resource vendas.veiculo, the rental fleet, under the name Vendas.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: { "vendas.veiculo": { name: "Veículos de locação", description: "A frota que a empresa aluga" } },
};
export default module;
