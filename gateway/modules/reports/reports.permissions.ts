import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Relatórios",
  resources: {
    "relatorios.relatorio": {
      name: "Modelos de relatório",
      description: "O desenho do que a empresa imprime; para imprimir não é preciso",
    },
    "relatorios.visao": { name: "Visões de relatórios", description: "Seleções de relatórios abertas por um link" },
    "relatorios.plano": {
      name: "Planos de relatórios",
      description: "Relatórios que os clientes recebem de tempos em tempos",
    },
    "relatorios.fonte": {
      name: "Fontes de dados",
      description: "Conexões de onde relatórios leem dados de fora do sistema",
    },
  },
};
export default module;
