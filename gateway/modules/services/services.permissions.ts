import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Serviços",
  resources: {
    "cadastros.servico": { name: "Serviços" },
    "vendas.os.marca": { name: "Marcas", description: "Marcas do que entra para serviço" },
    "vendas.os.tipoobjeto": {
      name: "Tipos de objeto",
      description: "O que entra para serviço: máquina, veículo, aparelho",
    },
    "vendas.os.rdo": {
      name: "Relatórios diários de obra",
      description: "Horas da equipe nas ordens de serviço",
      further: { lanca: "Lançar horas na ordem de serviço" },
    },
  },
};
export default module;
