/*
 * Declares the two permission resources of the AI module and their actions: the assistant can only
 * be consulted, while outside applications can be consulted and altered.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Inteligência artificial",
  resources: {
    "ia.assistente": {
      name: "Assistente",
      description: "Conversar com o assistente, que só vê e propõe o que o próprio usuário pode",
      actions: { consulta: "Usar" },
    },
    "ia.acesso_externo": {
      name: "Aplicativos de IA de fora",
      description: "Ferramentas e acessos dos aplicativos que trabalham com os dados da empresa",
      actions: { consulta: "Consultar", altera: "Alterar" },
    },
  },
};
export default module;
