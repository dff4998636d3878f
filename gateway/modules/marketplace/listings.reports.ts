/*
 * Describes two list reports on ads, one showing quantity, price and sync time at the channel and
 * the other the last error; both build on the same base fields and leading columns.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * The report rule in listings.rules.ts passes this same modulo, so change both together.
 */
const common = { modulo: "marketplace_relatorios", categoria: "Vendas", datasource: "marketplace" };
/**
 * Widths total 100 in both reports: 42+17+11+14+16 and 42+17+41.
 */
const title = { title: "Anúncio", value: "{title}", width: 42 };
const code = { title: "Código no canal", value: "{externalId}", width: 17 };

const reports: ReportDefinition[] = [
  {
    ...common,
    nome: "AnunciosPorSituacao",
    descricao: "Anúncios por situação",
    padrao: true,
    template: listLayout(
      [
        title,
        code,
        { title: "No canal", value: "{publishedQuantity|quantidade}", width: 11, align: "right" },
        { title: "Preço", value: "{publishedPrice|moeda}", width: 14, align: "right" },
        { title: "Sincronizado em", value: "{lastSyncAt|dataHora}", width: 16 },
      ],
      ["status"],
    ),
  },
  {
    ...common,
    nome: "AnunciosComErro",
    descricao: "Anúncios com erro no canal",
    template: listLayout([title, code, { title: "Erro", value: "{lastError}", width: 41 }], ["status"]),
  },
];
export default reports;
