/*
 * Declares the permissions for messages and their templates. Messages label their actions
 * themselves, so `altera` is shown as commenting, not as changing.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Comunicação",
  resources: {
    "comunicacao.mensagem": {
      name: "Mensagens",
      description: "O que a empresa envia por e-mail, WhatsApp e SMS",
      actions: { consulta: "Consultar", cria: "Enviar", altera: "Comentar", exclui: "Excluir" },
    },
    "comunicacao.modelo": { name: "Modelos de mensagem", description: "Os textos que o sistema envia aos clientes" },
  },
};
export default module;
