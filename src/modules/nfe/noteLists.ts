/** What the lists of notes show, and their situations. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeEventoJson, NfeJson, NfePagamentoJson } from "#schema/nfe/nfe_pb.js";
import { type BadgeKind, escapeHtml, recordLinkHtml, statusBadgeHtml } from "@/core/format/html";
import { gridColumns } from "@/core/fields/columns";
import type { GridColumn } from "@/core/services/BaseService";
import { noteFields } from "./shared/fields";
import { noteKind, noteKinds, type TipoDocumento } from "./shared/noteKinds";

interface Situation {
  value: string;
  text: string;
  badge?: BadgeKind;
}

const outgoing: Situation[] = [
  { value: "", text: "Todas" },
  { value: "DIGITADA", text: "Digitadas", badge: "info" },
  { value: "PENDENTE", text: "Pendentes", badge: "info" },
  { value: "AUTORIZADA", text: "Autorizadas", badge: "success" },
  { value: "CANCELADA", text: "Canceladas", badge: "danger" },
  { value: "REJEITADA", text: "Rejeitadas", badge: "warning" },
  { value: "INCONSISTENTE", text: "Inconsistentes", badge: "warning" },
  { value: "INUTILIZADA", text: "Inutilizadas", badge: "danger" },
  { value: "DENEGADA", text: "Denegadas", badge: "danger" },
];
const incoming: Situation[] = [
  { value: "", text: "Todos" },
  { value: "PENDENTE", text: "Pendentes", badge: "info" },
  { value: "ACEITA", text: "Aceita", badge: "success" },
  { value: "REJEITADA", text: "Rejeitada", badge: "danger" },
  { value: "MANIFESTADA", text: "Manifestada", badge: "info" },
  { value: "FORA DO PRAZO", text: "Fora do Prazo", badge: "warning" },
  { value: "INDISPONIVEL SEFAZ", text: "Indisponível SEFAZ", badge: "default" },
];

export const situationsOf = (tipo?: string): Situation[] => (noteKind(tipo).isIncoming ? incoming : outgoing);

/** Situations that only the other family knows. */
const foreign = {
  incoming: ["DIGITADA", "DENEGADA", "INCONSISTENTE", "INUTILIZADA"],
  outgoing: ["ACEITA", "MANIFESTADA", "FORA DO PRAZO", "INDISPONIVEL SEFAZ"],
};
export const foreignSituations = (tipo?: string): string[] =>
  noteKind(tipo).isIncoming ? foreign.incoming : foreign.outgoing;

export const situacaoBadgeType = (tipo?: string, situacao = ""): BadgeKind =>
  situationsOf(tipo).find(({ value }) => value === situacao)?.badge ?? (noteKind(tipo).isIncoming ? "info" : "default");

export const situationHtml = (tipo: string | undefined, situacao = ""): string =>
  situacao ? statusBadgeHtml(situacao, situacaoBadgeType(tipo, situacao)) : "";

/** How the note went to people: at most one sign of each kind. */
const sendings = [
  { codigo: "EMAIL_ENVIADO", icon: "ri-mail-check-line", color: "success", text: "E-mail enviado" },
  { codigo: "EMAIL_FALHA", icon: "ri-mail-close-line", color: "danger", text: "Falha no envio de e-mail" },
  { codigo: "WHATSAPP", icon: "ri-whatsapp-line", color: "success", text: "WhatsApp enviado" },
];
export const iconesDeEnvio = ({ eventos = [] }: { eventos?: NfeEventoJson[] }) =>
  sendings.flatMap(({ codigo, icon, color, text }) => {
    const event = eventos.find((entry) => entry.codigo === codigo);
    return event ? [{ icon, color, title: event.descricao || text }] : [];
  });

function first<Row>(rows: readonly Row[] = [], textOf: (row: Row) => string): string {
  if (!rows.length) return "";
  const more =
    rows.length > 1
      ? ` <small title="${escapeHtml(rows.slice(1).map(textOf).join("\n"))}">+${rows.length - 1}</small>`
      : "";
  return `${escapeHtml(textOf(rows[0]!))}${more}`;
}

const drawn = (html: (note: NfeJson) => string): Pick<GridColumn, "cellTemplate"> => ({
  cellTemplate: (_cell, { data }) => html(data as NfeJson),
});
const itemText = ({ quantidade, produtoNomeNfe, produtoNome }: NfeProdutoJson) =>
  `${Number(quantidade ?? 0).toLocaleString("pt-BR")} × ${produtoNomeNfe || produtoNome || ""}`;
const paymentText = ({ formaPagamentoNome = "" }: NfePagamentoJson) => formaPagamentoNome;

const icons = (note: NfeJson) =>
  iconesDeEnvio(note)
    .map(
      ({ icon, color, title }) => ` <i class="${icon}" style="color:var(--${color})" title="${escapeHtml(title)}"></i>`,
    )
    .join("");

export function noteColumns(tipo: TipoDocumento): GridColumn[] {
  const { isIncoming, isConsumerNote } = noteKinds[tipo];
  const time = { format: "dd/MM/yyyy HH:mm", width: 136 };
  // Who is on the other side is called by what he is for the company.
  const person = isIncoming ? "Fornecedor" : isConsumerNote ? "Cliente" : "Destinatário";
  return gridColumns(noteFields, {
    situacao: { width: 168, ...drawn((note) => situationHtml(tipo, note.situacao) + icons(note)) },
    ...(isConsumerNote
      ? { formaEmissaoDescricao: { width: 140 } }
      : {
          naturezaOperacao: { caption: isIncoming ? "Natureza Operação" : "Operação", width: isIncoming ? 110 : 100 },
        }),
    numero: {
      width: 80,
      alignment: "right",
      onCard: true,
      ...drawn(({ id, numero }) => (numero ? recordLinkHtml(numero, id, "open-nfe") : "")),
    },
    "pessoa.nome": { caption: person, width: "*", minWidth: 200, onCard: isConsumerNote || "title" },
    produtos: { width: 190, allowSorting: false, ...drawn(({ produtos }) => first(produtos, itemText)) },
    ...(!isIncoming && {
      pagamentos: { width: 130, allowSorting: false, ...drawn(({ pagamentos }) => first(pagamentos, paymentText)) },
    }),
    dataHoraEmissao: { ...time, onCard: true },
    ...(isIncoming && { entradaDataHoraAceiteRejeicao: time }),
    total: { width: 104 },
  });
}
