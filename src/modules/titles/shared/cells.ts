/*
 * Turns the members of a title into HTML for the lists and picks the colours of its states.
 * `styleCell` is the way in: it chooses by field name, passes the title to a helper where more
 * than one value is involved, and gives back markup or an empty object. The due state is
 * recognised by words in its text, so these checks depend on the wording that `dueText` in debt.ts
 * produces. The colour functions for the situation and for the form can also be used on their own.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { type BadgeKind, escapeHtml, recordLinkHtml, statusBadgeHtml } from "@/core/format/html";
import { formatDocument } from "@/core/format/text";
import { formataDinheiro } from "@/core/format/numbers";
import { periods, situationText } from "./fields";
import { isRecurring } from "./recurring";

/**
 * A situation that is not listed here, or is absent, gets "warning" from `situationKind`.
 */
const situationKinds: Record<string, BadgeKind> = { QUITADO: "success", CANCELADO: "danger", PENDENTE: "info" };

/** The colour of a title's situation, wherever titles are shown. */
export const situationKind = (situacao = ""): BadgeKind => situationKinds[situacao] ?? "warning";

/**
 * One payment with a downloadable receipt is enough; a title without payments has no proof.
 */
const hasProof = ({ pagamentos = [] }: ContasJson): boolean =>
  pagamentos.some(({ comprovante }) => comprovante?.urlDownload);

const clip = '<i class="ri-attachment-2" title="Possui comprovante" role="img" aria-label="Possui comprovante"></i>';

/**
 * Matching is case-sensitive. "Atrasada 3 dias" becomes a red badge, while "A vencer em 5 dias",
 * "Cancelada" and "Substituída" match nothing and get no badge.
 */
function dueCell(text: string): string | object {
  if (text.includes("HOJE")) return statusBadgeHtml(text, "warning", "ri-time-line");
  if (text.includes("Atrasada")) return statusBadgeHtml(text, "danger", "ri-error-warning-line");
  if (text.includes("Quitada")) return statusBadgeHtml(text, "success", "ri-checkbox-circle-line");
  return {};
}

function descriptionCell(title: ContasJson): string {
  const { id, descricao, periodicidade, periodicidadeIndeterminada, pessoaNome, pessoaReferenciaNome, pessoaCpfCnpj } =
    title;
  const period = periods.find(({ value }) => value === periodicidade)?.value ?? periodicidade;
  const hint = `Conta fixa (${period}${periodicidadeIndeterminada ? " · indeterminado" : ""})`;
  // Escapes its text itself, so callers pass it raw; escaping before the call would show the
  // entities to the user.
  const faint = (text: string) => `<span class="title-cell__faint">${escapeHtml(text)}</span>`;
  // Absent parts are filtered out before joining, so no stray separators or spaces remain.
  const person = [
    pessoaNome && escapeHtml(pessoaNome),
    pessoaReferenciaNome && faint(`| ${pessoaReferenciaNome}`),
    pessoaCpfCnpj && faint(`· ${formatDocument(pessoaCpfCnpj)}`),
  ].filter(Boolean);
  const text = [
    isRecurring(title)
      ? `<i class="ri-loop-left-line title-cell__fixed" title="${escapeHtml(hint)}" role="img" aria-label="${escapeHtml(hint)}"></i> `
      : "",
    descricao ? recordLinkHtml(descricao, id, "open-conta") : "",
    person.length ? ` <small class="title-cell__person">${person.join(" ")}</small>` : "",
  ].join("");
  // With no part at all this is the empty text, which `styleCell` replaces by an empty object.
  return text && `<span class="title-cell">${text}</span>`;
}

/**
 * A debt of 0 with 50 paid shows only the paid part. With neither, the zero is written out if the
 * currency is known; otherwise the cell is left alone.
 */
function debtCell({ divida = 0, totalPago = 0, tipoMoeda }: ContasJson): string | object {
  const money = (amount: unknown) => escapeHtml(formataDinheiro(amount, tipoMoeda));
  const pieces = [
    ...(Number(divida) ? [`<span class="title-cell__debt">${money(divida)}</span>`] : []),
    ...(Number(totalPago) > 0 ? [` <small class="title-cell__paid">Pago: ${money(totalPago)}</small>`] : []),
  ];
  return pieces.length
    ? `<span class="title-cell is-amount">${pieces.join("")}</span>`
    : tipoMoeda
      ? money(divida)
      : {};
}

/** A cell of the lists of titles; an empty object leaves it to the grid. */
export function styleCell(field: string, title: ContasJson): string | object {
  switch (field) {
    case "situacao":
      // A title written off by the system is shown in the neutral colour, whatever its situation
      // would give.
      return statusBadgeHtml(
        situationText(title),
        title.baixadoSistema ? "default" : situationKind(title.situacao),
        false,
        hasProof(title) ? ` ${clip}` : "",
      );
    case "situacaoDias":
      return title.situacaoDias ? dueCell(title.situacaoDias) : {};
    case "descricao":
      return descriptionCell(title) || {};
    case "divida":
      return debtCell(title);
    case "valor":
    case "totalPago":
      return title.tipoMoeda ? escapeHtml(formataDinheiro(title[field], title.tipoMoeda)) : {};
    default:
      return {};
  }
}

/** Colour of the due state in the form. */
export function situacaoDiasInputStyle(text = ""): string | undefined {
  // Stems are enough here: "Atra" finds "Atrasada 3 dias" and "Qui" finds "Quitada". A cancelled
  // title matches none of the checks and keeps the field's own colour.
  if (text.includes("Atra")) return "var(--danger)";
  if (text.includes("Qui")) return "var(--success)";
  if (text.includes("HOJE")) return "var(--info)";
  return text.includes("A vencer") ? "var(--text)" : undefined;
}
