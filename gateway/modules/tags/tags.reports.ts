/*
 * Defines the default report on tags, a plain list whose columns take their values from the name,
 * type and inactive members of each tag.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const reports: ReportDefinition[] = [
  {
    modulo: "tag_relatorios",
    categoria: "Cadastros",
    datasource: "tag",
    nome: "TagsLista",
    descricao: "Tags",
    padrao: true,
    template: listLayout([
      { title: "Tag", value: "{name}" },
      { title: "Tipo", value: "{type}" },
      { title: "Inativa", value: "{inactive}" },
    ]),
  },
];
export default reports;
