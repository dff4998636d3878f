/** Filter fields for receivables and payables. */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { LOCAL } from "../../../src/core/money/currencies.ts";
import { situationText, titleFields } from "../../../src/modules/titles/shared/fields.ts";
import { titleKinds, type TitleKind } from "../../../src/modules/titles/shared/kinds.ts";
import type { Catalog } from "../../core/catalogs.ts";
import { leftOut } from "./shared/debt.ts";
import { currencyMeaning } from "./shared/queries.ts";

/**
 * The overdue, this-week and this-month presets start with this condition, so a title that is
 * already paid doesn't turn up among those due. The value matches the default of the pinned
 * situacao filter below. Without "as const" the literals would widen to string.
 */
const open = { fieldName: "situacao", fieldType: "MULTI_SELECT", operator: "IN", value: "PENDENTE" } as const;

/**
 * Receivables and payables share one record type, so the kind decides the module, the permission,
 * the row condition and one label. For "pag" that gives "contaspagar" and "Fornecedor"; otherwise
 * "contasreceber" and "Cliente".
 */
export const titleCatalog = (kind: TitleKind): Catalog => ({
  module: kind === "pag" ? "contaspagar" : "contasreceber",
  record: ContasSchema,
  permission: `${titleKinds[kind].permission}.consulta`,
  // This condition on tipo keeps the two kinds apart: without it, the list of receivables would
  // hold payables too.
  where: (context) => {
    // Demanded before any condition is handed out, with the same permission that the catalog
    // declares above.
    context.demand(`${titleKinds[kind].permission}.consulta`);
    return { conditions: [{ fieldName: "tipo", value: kind }] };
  },
  leftOut,
  // situationText gets the whole title, not just the stored situacao, so the text can depend on
  // other fields.
  told: (title) => ({ situacao: situationText(title) }),
  meaning: currencyMeaning,
  emptyAs: { tipoMoeda: LOCAL },
  fields: filterFields(titleFields, {
    situacao: { pin: true, defaultValue: "PENDENTE" },
    vencimento: { pin: true },
    pessoaId: { pin: true, label: kind === "pag" ? "Fornecedor" : "Cliente" },
    planoContaId: { pin: true },
    centroCustoId: {},
    descricao: {},
    numDocumento: {},
    numero: {},
    valor: {},
    divida: {},
    tipoPagamento: {},
    dataHoraQuitacao: {},
    ultimoPagamentoEm: {},
    createdAt: {},
    importadaEm: {},
    previsaoPagamento: {},
    periodicidade: {},
    baixaAutomatica: {},
    baixadoSistema: {},
    tipoMoeda: {},
  }),
  presets: [
    {
      id: "atrasadas",
      name: "Atrasadas",
      description: "Em aberto, com o vencimento passado",
      conditions: [open, { fieldName: "vencimento", fieldType: "DATE", operator: "BETWEEN", value: "overdue" }],
    },
    {
      id: "semana",
      name: "Vencem nesta semana",
      conditions: [open, { fieldName: "vencimento", fieldType: "DATE", operator: "BETWEEN", value: "thisweek" }],
    },
    {
      id: "mes",
      name: "Vencem neste mês",
      conditions: [open, { fieldName: "vencimento", fieldType: "DATE", operator: "BETWEEN", value: "currentmonth" }],
    },
    {
      id: "quitadas",
      name: "Quitadas neste mês",
      // Leave out titles that an invoice or a renegotiation has replaced: they were not paid.
      conditions: [
        { fieldName: "dataHoraQuitacao", fieldType: "DATE", operator: "BETWEEN", value: "currentmonth" },
        { fieldName: "baixadoSistema", fieldType: "BOOLEAN", operator: "EQUALS", value: "false" },
      ],
    },
  ],
});
