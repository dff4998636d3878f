/** What lists and forms of notes of services draw: situation, ways to the customer, RPS and days. Typed texts are escaped. */
import type { EventoJson } from "#schema/nfse/nfse_pb.js";
import { type BadgeKind, escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { formatDatetime } from "@/core/format/dates";
import { owedNowhere } from "@/modules/nfe/shared/owedNowhere";
import type { ShownNfse } from "./shared/display";

const badges: Record<string, [kind: BadgeKind, icon: string]> = {
  CANCELADA: ["danger", "ri-close-circle-line"],
  AUTORIZADA: ["success", "ri-checkbox-circle-line"],
  PROCESSANDO: ["info", "ri-time-line"],
  REJEITADA: ["pending", "ri-error-warning-line"],
  INCONSISTENTE: ["warning", "ri-alert-line"],
  DIGITADA: ["info", "ri-pencil-line"],
};
const other: [BadgeKind, string] = ["default", "ri-question-line"];

export function situationHtml({ situacao, isHomologacao }: Pick<ShownNfse, "situacao" | "isHomologacao">): string {
  if (!situacao) return "";
  const chip = isHomologacao ? '<b class="nfse-chip" title="Nota de homologação, sem validade jurídica">HOM</b>' : "";
  return statusBadgeHtml(situacao, ...(badges[situacao] ?? other)) + chip;
}

const ways = [
  {
    tipo: "TIPO_EVENTO_NFSE_EMAIL_ENVIADO",
    icon: "ri-mail-check-line",
    color: "success",
    to: "Email enviado para",
    alone: "Email enviado",
  },
  {
    tipo: "TIPO_EVENTO_NFSE_EMAIL_FALHA",
    icon: "ri-mail-close-line",
    color: "danger",
    to: "",
    alone: "Falha no envio de email",
  },
  {
    tipo: "TIPO_EVENTO_NFSE_WHATSAPP",
    icon: "ri-whatsapp-line",
    color: "success",
    to: "WhatsApp para",
    alone: "Link WhatsApp gerado",
  },
] as const;

/** At most one sign of each kind; it names whom the first one went to. */
export const sendingIcons = (eventos: readonly EventoJson[] = []): { icon: string; color: string; title: string }[] =>
  ways.flatMap(({ tipo, icon, color, to, alone }) => {
    const event = eventos.find((entry) => entry.tipo === tipo);
    return event ? [{ icon, color, title: to && event.destinatario ? `${to} ${event.destinatario}` : alone }] : [];
  });

/** What did not follow from the note by itself, such as money that the customer gets back. */
export const adviceOf = (eventos: readonly EventoJson[] = []): EventoJson[] =>
  eventos.filter(({ tipo = "TIPO_EVENTO_NFSE_NAO_ESPECIFICADO", descricao }) =>
    Boolean(tipo === "TIPO_EVENTO_NFSE_NAO_ESPECIFICADO" && descricao),
  );

/** That nobody is asked for the money of a typed note. */
export function owedAdvice({ origens = [], importada, situacao = "", tomador, total, impostos }: ShownNfse): string {
  const owed = Number(impostos?.valorLiquido ?? total ?? 0);
  const isOver = ["CANCELADA", "SUBSTITUIDA"].includes(situacao);
  return origens.length || importada || isOver || owed <= 0 ? "" : owedNowhere(owed, tomador?.nome);
}

const sendingHtml = (eventos?: readonly EventoJson[]): string =>
  sendingIcons(eventos)
    .map(
      ({ icon, color, title }) => ` <i class="${icon}" style="color:var(--${color})" title="${escapeHtml(title)}"></i>`,
    )
    .join("");

export const rpsHtml = ({ rps, eventos }: ShownNfse): string =>
  escapeHtml(rps?.numeroRps ? `${rps.numeroRps}, série ${rps.serie ?? ""}` : "") + sendingHtml(eventos);
/** Day of the service; and day of the note, where that is another one. */
export function daysText({ dataCompetencia, dataHoraEmissao }: ShownNfse): string {
  const [day, issued] = [dataCompetencia, dataHoraEmissao].map((moment) => formatDatetime(moment, "DD/MM/YYYY"));
  if (!dataHoraEmissao) return day!;
  return day === issued
    ? `${day} ${formatDatetime(dataHoraEmissao, "HH:mm")}`
    : `${day}, emitida ${formatDatetime(dataHoraEmissao, "DD/MM")}`;
}
