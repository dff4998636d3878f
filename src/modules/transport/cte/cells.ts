/** Cells of the list of bills of lading. Everything that people typed is escaped. */
import { escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { formatDocument } from "@/core/format/text";
import { stateOf } from "../shared/ladingCodes";

type Row = Record<string, unknown>;

/** Some servers write members with a capital. */
const read = (row: Row, name: string): unknown => row[name] || row[name[0]!.toUpperCase() + name.slice(1)];

/**
 * Puts both pieces in as they are, so callers escape their values first and pass an empty string
 * for a piece that is missing.
 */
const two = (first: string, second: string) => `<span class="transport-two">${first}${second}</span>`;

/**
 * A 0 counts as absent here: with number 0, series 0 and no successor the words stay empty, and
 * the cell shows just the key.
 */
function numberCell(row: Row): string {
  const number = read(row, "numero");
  const series = read(row, "serie");
  const key = String(read(row, "chave") ?? "").slice(0, 44);
  const successor = row.substituidoPor;
  const words = [
    number && `Nº: ${escapeHtml(number)}`,
    series && `Série: ${escapeHtml(series)}`,
    successor && `→ Nº: ${escapeHtml(successor)}`,
  ]
    .filter(Boolean)
    .join(" ");
  return two(
    words && `<span>${words}</span>`,
    key && `<small class="transport-key" title="${escapeHtml(key)}">${escapeHtml(key)}</small>`,
  );
}

function personCell(row: Row, name: string): string | undefined {
  const person = read(row, name) as Row | undefined;
  if (!person) return undefined;
  const [nome, documento] = [read(person, "nome"), read(person, "documento")];
  return two(
    nome ? `<span>${escapeHtml(nome)}</span>` : "",
    documento ? `<small>${escapeHtml(formatDocument(String(documento)))}</small>` : "",
  );
}

function stateCell(row: Row): string | undefined {
  const key = String(read(row, "situacao") ?? "");
  if (!key) return undefined;
  // A successor outranks the code, so a replaced bill shows this badge whatever its own state
  // says. A row without a state has already left with no badge.
  if (row.substituidoPor) return statusBadgeHtml("Substituído", "warning", "ri-file-copy-2-line");
  const state = stateOf(key);
  // A code that stateOf does not know still shows as itself: 77 gives a badge that reads 77.
  return state
    ? statusBadgeHtml(state.label, state.tone, state.icon)
    : statusBadgeHtml(key, "default", "ri-question-line");
}

/**
 * Undefined means that the cell gets no markup from here: no row, another column, or a person or
 * state that is absent.
 */
export function styleCell(column: string, row?: object): string | undefined {
  if (!row) return undefined;
  const data = row as Row;
  if (column === "situacao") return stateCell(data);
  if (column === "numero") return numberCell(data);
  // Dropping the 5 characters of ".nome" leaves the name of the group, so "tomador.nome" reads the
  // person under "tomador".
  if (column === "tomador.nome" || column === "remetente.nome" || column === "destinatario.nome")
    return personCell(data, column.slice(0, -5));
  if (column === "protocolo") {
    const protocol = read(data, "protocolo");
    return protocol
      ? `<code class="transport-chip">${escapeHtml(protocol)}</code>`
      : '<span class="transport-none">-</span>';
  }
  return undefined;
}
