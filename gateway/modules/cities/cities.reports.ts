/*
 * Defines the one report on cities, a list with the name and IBGE code of each; the layout takes
 * `uf` as its second argument.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const reports: ReportDefinition[] = [
  {
    modulo: "cidade_relatorios",
    categoria: "Cadastros",
    datasource: "endereco.cidade",
    nome: "CidadesPorUf",
    descricao: "Cidades por UF",
    padrao: true,
    template: listLayout(
      [
        { title: "Cidade", value: "{nome}" },
        { title: "Código IBGE", value: "{codigoIbge}" },
      ],
      ["uf"],
    ),
  },
];
export default reports;
