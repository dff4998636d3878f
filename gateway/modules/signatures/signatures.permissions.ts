/*
 * Declares the rights of the legal module; a resource key and an action together form the name
 * that code demands, such as juridico.documento.consulta before a generated contract is printed.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Jurídico",
  resources: {
    "juridico.documento": {
      name: "Contratos gerados",
      description: "Textos jurídicos, cláusulas e modelos",
      further: { aprova: "Aprovar e reabrir" },
    },
    "juridico.assinatura": {
      name: "Assinaturas eletrônicas",
      actions: {
        consulta: "Consultar",
        cria: "Enviar para assinatura",
        altera: "Reenviar e cancelar",
        exclui: "Excluir",
      },
    },
  },
};
export default module;
