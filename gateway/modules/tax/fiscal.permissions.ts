import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Fiscal",
  resources: {
    "fiscal.tributacao": { name: "Tributações", description: "Regras de impostos a que produtos e categorias apontam" },
    "fiscal.cfop": { name: "CFOP", description: "Códigos das operações e como as compras entram" },
    "fiscal.ncm": { name: "NCM", description: "Códigos das mercadorias e a carga de impostos no preço" },
  },
};
export default module;
