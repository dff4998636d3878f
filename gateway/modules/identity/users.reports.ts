/*
 * Defines the default report on users, a list whose columns take name, e-mail and phone from
 * fields named in braces, and exports it as an array.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const reports: ReportDefinition[] = [
  {
    modulo: "user_relatorios",
    categoria: "Equipe",
    datasource: "user",
    nome: "UsuariosLista",
    descricao: "Usuários",
    padrao: true,
    template: listLayout([
      { title: "Nome", value: "{name}" },
      { title: "E-mail", value: "{email}" },
      { title: "Telefone", value: "{phone|telefone}" },
    ]),
  },
];
export default reports;
