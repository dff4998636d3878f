/** Filter fields for lists of notes. */
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { noteFields } from "../../../src/modules/nfe/shared/fields.ts";

/**
 * Each value is its own label, so the lists passed in must spell the states exactly as notes store
 * them: an EQUALS filter on another spelling would match nothing.
 */
const situation = (values: string[]): FilterFieldJson[] =>
  filterFields(noteFields, {
    situacao: {
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: values.map((value) => ({ value, label: value })),
    },
  });

/**
 * The label and the lookup type are independent: own and consumer notes both look up a "customer",
 * but call it Destinatário or Cliente. An empty object adds a field with no settings of its own.
 */
const common = (person: string, type: string): FilterFieldJson[] =>
  filterFields(noteFields, {
    dataHoraEmissao: { label: "Emissão", fieldType: "DATE", operator: "BETWEEN", pin: true },
    "pessoa.id": { label: person, lookupFilter: { type } },
    numero: { operator: "EQUALS" },
    serie: { operator: "EQUALS" },
    total: { operator: "GTE" },
    naturezaOperacao: {},
    "produtos[*].produtoNomeNfe": {},
    "produtos[*].cfop": {},
  });

/**
 * Shared by own and consumer notes. Suppliers' notes go through other states, such as ACEITA or
 * MANIFESTADA, and get a list of their own below.
 */
const outgoing = situation([
  "DIGITADA",
  "PENDENTE",
  "AUTORIZADA",
  "CANCELADA",
  "REJEITADA",
  "INCONSISTENTE",
  "INUTILIZADA",
  "DENEGADA",
]);

export const ownNoteFields: FilterFieldJson[] = [...outgoing, ...common("Destinatário", "customer")];
export const consumerNoteFields: FilterFieldJson[] = [...outgoing, ...common("Cliente", "customer")];
export const incomingNoteFields: FilterFieldJson[] = [
  ...situation(["PENDENTE", "ACEITA", "REJEITADA", "MANIFESTADA", "FORA DO PRAZO", "INDISPONIVEL SEFAZ"]),
  ...common("Fornecedor", "vendor"),
  ...filterFields(noteFields, {
    entradaDataHoraAceiteRejeicao: { label: "Aceite", fieldType: "DATE", operator: "BETWEEN" },
  }),
];
