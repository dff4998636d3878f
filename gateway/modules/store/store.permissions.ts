import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Loja virtual",
  resources: {
    "vendas.loja": { name: "Lojas", description: "Aparência, catálogo, entrega e números das lojas na internet" },
    "vendas.avaliacao": { name: "Avaliações", description: "O que clientes escrevem sobre os produtos" },
    "vendas.favorito": { name: "Favoritos", description: "O que visitantes marcaram com um coração" },
  },
};
export default module;
