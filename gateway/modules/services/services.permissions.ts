import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Serviços",
  resources: { "cadastros.servico": { name: "Serviços" } },
};
export default module;
