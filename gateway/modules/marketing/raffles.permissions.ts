/*
 * Declares the raffle resource that permissions such as "vendas.sorteio.consulta" refer to.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: { "vendas.sorteio": { name: "Sorteios", description: "Cupons que as compras rendem" } },
};
export default module;
