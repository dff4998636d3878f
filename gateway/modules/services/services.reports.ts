import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const common = { modulo: "servico_relatorios", categoria: "Serviços", datasource: "servico" };
const code = { title: "Código", value: "{codigo}", width: 10 };
const name = { title: "Serviço", value: "{nome}", width: 50 };

const reports: ReportDefinition[] = [
  {
    ...common,
    nome: "ServicosPrecos",
    descricao: "Tabela de preços dos serviços",
    padrao: true,
    template: listLayout([
      code,
      name,
      { title: "Un.", value: "{un}", width: 8 },
      { title: "Preço", value: "{valorUnitario|preco}", width: 16 },
    ]),
  },
  {
    ...common,
    nome: "ServicosFiscal",
    descricao: "Dados fiscais dos serviços",
    template: listLayout([
      code,
      name,
      { title: "NFS-e", value: "{tributacao.codigoServicoCodigo}", width: 10 },
      { title: "CNAE", value: "{tributacao.cnaeCodigo}", width: 12 },
      { title: "Tributação", value: "{tributacao.tributacaoNome}", width: 22 },
    ]),
  },
];
export default reports;
