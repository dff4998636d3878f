/** By what lists of notes can be filtered. */
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";

const situation = (values: string[]): FilterFieldJson => ({
  fieldName: "situacao", label: "Situação", fieldType: "SELECT", operator: "EQUALS", pin: true, values: values.map((value) => ({ value, label: value })),
});

const common = (person: string, type: string): FilterFieldJson[] => [
  { fieldName: "dataHoraEmissao", label: "Emissão", fieldType: "DATE", operator: "BETWEEN", pin: true },
  { fieldName: "pessoa.id", label: person, fieldType: "LOOKUP", lookupUrl: "/ui/person", lookupFieldName: "name", lookupFilter: { type } },
  { fieldName: "numero", label: "Número", fieldType: "INT", operator: "EQUALS" },
  { fieldName: "serie", label: "Série", fieldType: "INT", operator: "EQUALS" },
  { fieldName: "total", label: "Total", fieldType: "FLOAT", operator: "GTE" },
  { fieldName: "naturezaOperacao", label: "Natureza da operação", fieldType: "STRING", operator: "CONTAINS" },
  { fieldName: "produtos[*].produtoNomeNfe", label: "Produto", fieldType: "STRING", operator: "CONTAINS" },
  { fieldName: "produtos[*].cfop", label: "CFOP", fieldType: "STRING", operator: "CONTAINS" },
];

const outgoing = situation(["DIGITADA", "PENDENTE", "AUTORIZADA", "CANCELADA", "REJEITADA", "INCONSISTENTE", "INUTILIZADA", "DENEGADA"]);

export const ownNoteFields: FilterFieldJson[] = [outgoing, ...common("Destinatário", "customer")];
export const consumerNoteFields: FilterFieldJson[] = [outgoing, ...common("Cliente", "customer")];
export const incomingNoteFields: FilterFieldJson[] = [
  situation(["PENDENTE", "ACEITA", "REJEITADA", "MANIFESTADA", "FORA DO PRAZO", "INDISPONIVEL SEFAZ"]),
  ...common("Fornecedor", "vendor"),
  { fieldName: "entradaDataHoraAceiteRejeicao", label: "Aceite", fieldType: "DATE", operator: "BETWEEN" },
];
