import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Posto",
  resources: {
    "posto.abastecimento": {
      name: "Abastecimentos",
      description: "O que saiu das bombas",
      actions: {
        consulta: "Consultar",
        cria: "Registrar à mão",
        afere: "Registrar aferição",
        corrige: "Corrigir e excluir",
      },
    },
    "posto.comando": {
      name: "Comandos de bomba",
      actions: { consulta: "Consultar", cria: "Liberar, bloquear e predeterminar", preco: "Trocar preços" },
    },
    "posto.pista": {
      name: "Automação da pista",
      description: "O agente que lê as bombas",
      actions: { consulta: "Consultar", altera: "Parear e desparear" },
    },
    "posto.bico": { name: "Bicos" },
    "posto.bomba": { name: "Bombas", description: "Lacres e intervenções" },
    "posto.tanque": { name: "Tanques" },
    "posto.frentista": { name: "Frentistas" },
    "posto.medicao": { name: "Medição de tanques" },
    "posto.lmc": { name: "LMC", description: "Livro de movimentação de combustíveis" },
    "posto.veiculo": { name: "Veículo", description: "Veículos de clientes com convênio" },
    "posto.convenio": { name: "Convênios de frota", description: "Clientes que abastecem a prazo e pagam por fatura" },
  },
};
export default module;
