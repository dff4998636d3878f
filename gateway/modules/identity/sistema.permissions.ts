/*
 * Declares, as plain data, the permission resources of the system area. Their keys are the first
 * part of the names that handlers ask for, such as "sistema.usuario.altera". Settings and files
 * list their own actions, while the other resources leave them out.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Sistema",
  resources: {
    "sistema.usuario": {
      name: "Usuários",
      description: "Convites, situação, grupo, segurança e dispositivos dos usuários",
    },
    "sistema.grupo": { name: "Grupos de usuários", description: "Permissões e horários de acesso de cada grupo" },
    "sistema.config": {
      name: "Configurações da empresa",
      description: "Dados da empresa, vendas, fiscal, financeiro e integrações",
      actions: { consulta: "Consultar", altera: "Alterar" },
    },
    "sistema.arquivo": {
      name: "Arquivos de todos",
      description: "Sem esta permissão, cada usuário vê os arquivos que enviou e os dos cadastros que pode consultar",
      actions: { consulta: "Consultar", exclui: "Excluir" },
    },
    "sistema.sequencial": { name: "Sequenciais", description: "Numeração de documentos e controles" },
  },
};
export default module;
