/*
 * Declares the single permission resource that covers which clients may enter the company's
 * portal.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Portal do cliente",
  resources: {
    "sistema.portal": { name: "Acessos ao portal", description: "Quais clientes entram no portal da empresa" },
  },
};
export default module;
