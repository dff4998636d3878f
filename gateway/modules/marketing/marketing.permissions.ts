import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Marketing",
  resources: {
    "marketing.campanha": { name: "Campanhas", description: "Quem inclui campanhas também as envia" },
    "marketing.segmento": { name: "Listas e segmentos", description: "Os contatos que recebem campanhas" },
    "marketing.criativo": { name: "Criativos", description: "Os textos das campanhas" },
  },
};
export default module;
