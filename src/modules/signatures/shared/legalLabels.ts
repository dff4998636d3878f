/** The words of legal texts and documents. */
import type { BadgeKind } from "@/core/format/html";

/**
 * The value is what records keep as their source type, and lookup is the path of the screen module
 * where such a record is chosen. Changing a value would leave stored records without their label.
 */
export const legalSourceTypes = [
  { value: "pessoa", label: "Pessoa", lookup: "person/Person" },
  { value: "pedido", label: "Pedido", lookup: "vendas/pedido/Pedido" },
  { value: "orcamento", label: "Orçamento", lookup: "vendas/orcamento/Orcamento" },
  { value: "os", label: "Ordem de serviço", lookup: "vendas/ordemservico/OrdemServico" },
  { value: "contrato", label: "Contrato recorrente", lookup: "vendas/contract/Contract" },
];
/**
 * An unknown type is shown by its own value, so nothing is hidden: "xyz" gives "xyz".
 */
export const sourceTypeLabel = (value = ""): string =>
  legalSourceTypes.find((type) => type.value === value)?.label ?? value;

export const documentKinds = [
  { value: "DOCUMENT_KIND_CONTRACT", label: "Contrato" },
  { value: "DOCUMENT_KIND_AMENDMENT", label: "Aditivo" },
  { value: "DOCUMENT_KIND_TERMINATION", label: "Distrato" },
];
/**
 * Here the fallback is a fixed word instead: a missing or unknown kind reads "Contrato", the kind
 * that new documents start with.
 */
export const documentKindLabel = (value = ""): string =>
  documentKinds.find((kind) => kind.value === value)?.label ?? "Contrato";

/**
 * Shared by document statuses and note severities, as both need a label with a badge colour.
 */
interface Status {
  value: string;
  label: string;
  color: BadgeKind;
}
/**
 * The document filter lists its options in this order, after "Todas".
 */
export const documentStatuses: Status[] = [
  { value: "DOCUMENT_STATUS_DRAFT", label: "Rascunho", color: "warning" },
  { value: "DOCUMENT_STATUS_PENDING_APPROVAL", label: "Aguardando aprovação", color: "info" },
  { value: "DOCUMENT_STATUS_APPROVED", label: "Aprovado", color: "primary" },
  { value: "DOCUMENT_STATUS_SIGNED", label: "Assinado", color: "success" },
  { value: "DOCUMENT_STATUS_TERMINATED", label: "Encerrado", color: "default" },
  { value: "DOCUMENT_STATUS_CANCELED", label: "Cancelado", color: "danger" },
];
/**
 * A document without a status reads as a draft.
 */
export const documentStatusLabel = (value = ""): string =>
  documentStatuses.find((status) => status.value === value)?.label ?? "Rascunho";
/**
 * The fallback is not the colour of a draft: a missing status gives the label "Rascunho" in
 * "default", while DOCUMENT_STATUS_DRAFT gives the same label in "warning".
 */
export const documentStatusColor = (value = ""): BadgeKind =>
  documentStatuses.find((status) => status.value === value)?.color ?? "default";

export const partyRoles = [
  { value: "PARTY_ROLE_CONTRACTOR", label: "Contratante" },
  { value: "PARTY_ROLE_CONTRACTED", label: "Contratada" },
  { value: "PARTY_ROLE_WITNESS", label: "Testemunha" },
  { value: "PARTY_ROLE_GUARANTOR", label: "Fiador" },
  { value: "PARTY_ROLE_OTHER", label: "Outro" },
];
/**
 * Ordered from mild to grave, with the colour rising from info to danger.
 */
export const noteSeverities: Status[] = [
  { value: "NOTE_SEVERITY_INFO", label: "Informação", color: "info" },
  { value: "NOTE_SEVERITY_WARNING", label: "Atenção", color: "warning" },
  { value: "NOTE_SEVERITY_RISK", label: "Risco", color: "danger" },
];

/** As selection fields take them. */
export const asOptions = (list: readonly { value: string; label: string }[]) =>
  list.map(({ value, label }) => ({ value, text: label }));

/**
 * The help tells how a block is numbered or used, which the label alone does not show. In a table
 * block the first row is the header.
 */
export const blockTypes = [
  { value: "BLOCK_TYPE_CLAUSE", label: "Cláusula", help: "Numerada, com título" },
  { value: "BLOCK_TYPE_PARAGRAPH", label: "Parágrafo", help: "§ dentro da cláusula" },
  { value: "BLOCK_TYPE_ITEM", label: "Item", help: "I, II, III" },
  { value: "BLOCK_TYPE_TEXT", label: "Texto", help: "Sem número" },
  { value: "BLOCK_TYPE_HEADING", label: "Título", help: "Separa partes do texto" },
  { value: "BLOCK_TYPE_TABLE", label: "Tabela", help: "A primeira linha é o cabeçalho" },
];
