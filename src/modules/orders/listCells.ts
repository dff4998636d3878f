/** Cells of the lists of sales documents: plain markup, because to draw a component for each row takes several times as long. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { escapeHtml } from "@/core/format/html";
import { formataDinheiro } from "@/core/format/numbers";
import { notasEmitidas } from "./orderTabs";
import { returnedCents } from "./shared/totals";
import { orderWarranty } from "./shared/warranty";
import { tempoEmAberto } from "./timeOpen";

const NOTHING = "—";
const minute = (moment?: string) => formatDatetime(moment, "DD/MM/YYYY HH:mm");

interface Chip {
  text: string;
  hint?: string;
  color?: string;
  isWarning?: boolean;
}

/**
 * Gathers the facts worth a chip, in the order they are shown: release, delivery, returns, step,
 * tags, warranty, notes.
 */
function chipsOf(order: PedidoJson): Chip[] {
  const {
    liberacaoPendente,
    liberacaoRecusada,
    liberacaoNecessaria,
    situacao,
    previsaoEntrega,
    dataHoraEntrega,
    acompanhamento,
    tags = [],
  } = order;
  const list: Chip[] = [];
  // At most one of these three appears: waiting wins over refused, and refused over merely needed.
  if (liberacaoPendente)
    list.push({ text: "Aguarda liberação", hint: "Alguém precisa liberar o desconto ou o preço", isWarning: true });
  else if (liberacaoRecusada)
    list.push({ text: "Liberação recusada", hint: "O desconto ou o preço não foi liberado", isWarning: true });
  else if (liberacaoNecessaria)
    list.push({ text: "Precisa de liberação", hint: "O desconto ou o preço passa do limite", isWarning: true });
  // Late means still pending, promised, not delivered, and past the promised moment. An unreadable
  // date parses to NaN, which is not below now, so it gives no chip.
  if (situacao === "PENDENTE" && previsaoEntrega && !dataHoraEntrega && Date.parse(previsaoEntrega) < Date.now()) {
    list.push({ text: "Entrega atrasada", hint: `Prometida para ${minute(previsaoEntrega)}`, isWarning: true });
  }
  // Counted in cents and divided only for display: 12550 becomes 125.5 before formatting. Zero
  // shows nothing.
  const returned = returnedCents(order);
  if (returned)
    list.push({ text: "Devolvido", hint: `Voltaram produtos de ${formataDinheiro(returned / 100)}`, isWarning: true });
  if (acompanhamento?.name)
    list.push({
      text: acompanhamento.name,
      hint: `Nesta etapa desde ${minute(acompanhamento.enteredAt)}`,
      color: acompanhamento.color,
    });
  for (const { value = "", color } of tags) list.push({ text: value, hint: "Tag", color });
  const warranty = orderWarranty(order);
  // A running warranty is shown only once the document is closed.
  if (warranty.status === "active" && situacao === "FECHADO")
    list.push({ text: `Garantia até ${warranty.dataFim}`, hint: warranty.statusLabel });
  // A note in state INCONSISTENTE warns instead of showing a number. For the others the state
  // becomes the hint, and trim removes the gap left by an empty number.
  for (const { label, numero, situacao: state } of notasEmitidas(order))
    list.push(
      state === "INCONSISTENTE"
        ? { text: `${label} não emitida`, hint: "Há algo a corrigir antes de enviar a nota de novo", isWarning: true }
        : { text: `${label} ${numero}`.trim(), hint: state },
    );
  return list;
}

function chipHtml({ text, hint, color = "", isWarning }: Chip): string {
  // A warning's look wins over a colour. The colour goes into an attribute, so only # and word
  // characters pass: "#2563eb" is used, "rgb(1, 2, 3)" is dropped and the chip stays plain.
  const look = isWarning ? ' class="is-warning"' : /^[#\w]+$/.test(color) ? ` style="border-color:${color}"` : "";
  // Names and tags are typed by users and this string is set as markup, so text and hint are both
  // escaped.
  return `<em${look} title="${escapeHtml(hint)}">${escapeHtml(text)}</em>`;
}

/** What one should know of a document before opening it. */
export function infoHtml(order: PedidoJson): string {
  const chips = chipsOf(order);
  return chips.length ? `<span class="info-cell">${chips.map(chipHtml).join("")}</span>` : NOTHING;
}

/** How long a document has been open, or was. */
export function timeOpenHtml(order: PedidoJson): string {
  const { label, emAberto } = tempoEmAberto(order);
  // An empty label gives the dash. The class is-open is added only while the time is still
  // running.
  return label
    ? `<span class="time-open${emAberto ? " is-open" : ""}"><i class="ri-time-line" aria-hidden="true"></i> ${label}</span>`
    : NOTHING;
}
