/** The simulated authority's page, to which the QR code of consumer notes leads. */
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formatDocument } from "../../../src/core/format/text.ts";
import { definePage, demoPage, escapeHtml } from "../../core/pages.ts";
import { knownNote } from "./shared/authority.ts";

const states: Record<string, string> = { "100": "Autorizada", "101": "Cancelada", "302": "Denegada" };

definePage("/consulta-nfce", (store, request) => {
  const [key = ""] = (new URL(request.url ?? "", "http://localhost").searchParams.get("p") ?? "").split("|");
  const note = /^\w{44}$/.test(key) ? knownNote(store, key) : undefined;
  const rows = note && [
    ["Situação", states[note.cstat]],
    ["Emitente", formatDocument(note.issuer)],
    ["Protocolo", note.protocol],
    ["Autorização", formatDatetime(note.at, "DD/MM/YYYY HH:mm")],
    ["Chave de acesso", key],
  ];
  return demoPage({
    title: "Consulta de NFC-e",
    intro: "Esta página faz o papel da consulta pública da SEFAZ. Notas daqui não têm valor fiscal.",
    body: rows
      ? `<dl>${rows.map(([name, value = ""]) => `<dt>${name}</dt><dd>${escapeHtml(value)}</dd>`).join("")}</dl>`
      : "<p>Esta nota ainda não chegou à SEFAZ. Uma nota emitida em contingência aparece em até 24 horas.</p>",
  });
});
