/*
 * Declares the CRM's permission resources and the Portuguese labels that describe them. The key of
 * a resource is its identifier, while name and description are only text: "crm.deal" is also the
 * datasource of the CRM reports and the module of the deal catalog, so renaming a key means
 * changing those too. Prospecting alone gives its own wording to the actions consulta, cria and
 * altera.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "CRM",
  resources: {
    "crm.deal": {
      name: "Oportunidades",
      description: "Negócios em andamento, ganhos e perdidos, com quadro e indicadores",
    },
    "crm.activity": { name: "Atividades", description: "Tarefas, ligações e reuniões do time" },
    "crm.pipeline": { name: "Funis", description: "Etapas e motivos de perda" },
    "crm.automation": {
      name: "Automações do funil",
      description: "O que acontece sozinho quando uma oportunidade muda de etapa",
    },
    "crm.webhook": { name: "Entrada de leads", description: "Endereços que recebem contatos de sites e anúncios" },
    "crm.prospect": {
      name: "Prospecção",
      description: "Busca de empresas que podem virar clientes",
      actions: { consulta: "Buscar e revelar contatos", cria: "Salvar leads", altera: "Conectar a fonte de contatos" },
    },
    "crm.inactivity": { name: "Clientes inativos", description: "Avisos sobre clientes que pararam de comprar" },
  },
};
export default module;
