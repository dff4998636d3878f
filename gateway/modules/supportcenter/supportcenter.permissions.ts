/*
 * Declares the permissions of the support center as plain data that core code can read: a map from
 * resource keys to the Portuguese texts shown for them, with actions spelled out where a resource
 * names its own.
 */
import type { PermissionModule } from "../../core/permissions.ts";

/**
 * The keys are part of stored permissions: makeOperators in the samples grants
 * "atendimento.conversa.consulta", built from resource and action. Renaming a key here leaves such
 * grants pointing at nothing.
 */
const module: PermissionModule = {
  name: "Atendimento",
  resources: {
    "atendimento.conversa": {
      name: "Conversas",
      description: "Ler e responder o que os clientes escrevem",
      further: { importacao: "Importar de arquivo", exportacao: "Exportar para arquivo" },
    },
    "atendimento.visitante": { name: "Visitantes", description: "Quem escreve à empresa ou está no site dela" },
    "atendimento.canal": { name: "Canais", description: "Números, contas e caixas de e-mail do atendimento" },
    "atendimento.departamento": { name: "Departamentos" },
    "atendimento.operador": { name: "Operadores", description: "Quem atende, e quantas conversas de uma vez" },
    "atendimento.frase": { name: "Respostas rápidas" },
    "atendimento.resposta": { name: "Respostas automáticas" },
    "atendimento.agente": { name: "Agentes de IA", description: "O que os assistentes sabem, e como respondem" },
    "atendimento.automacao": { name: "Automações", description: "O que acontece sozinho quando um cliente escreve" },
    "atendimento.painel": { name: "Painel do atendimento", actions: { consulta: "Consultar" } },
    "atendimento.configuracao": {
      name: "Configurações do atendimento",
      actions: { consulta: "Consultar", altera: "Alterar" },
    },
  },
};
export default module;
