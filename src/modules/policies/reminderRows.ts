/** Reminders as their screen shows them. */
import type { RepurchaseJson, RepurchaseStatusJson } from "#schema/pedido/repurchase_pb.js";
import { formatDatetime, toDayDate } from "@/core/format/dates";
import { countText, formataDinheiro } from "@/core/format/numbers";
import { formatPhone, onlyNumber } from "@/core/format/text";
import { CAUGHT_UP_DAYS } from "./shared/repurchase";

/**
 * `as const` keeps each `key` as a literal for the comparisons in `toRow`. The map is partial by
 * type, so a status may be absent and `toRow` needs its fallback.
 */
export const statuses = {
  REPURCHASE_STATUS_PENDING: { key: "aenviar", label: "A enviar", kind: "info" },
  REPURCHASE_STATUS_SENT: { key: "enviado", label: "Enviado", kind: "success" },
  REPURCHASE_STATUS_FAILED: { key: "falhou", label: "Não saiu", kind: "danger" },
  REPURCHASE_STATUS_DISMISSED: { key: "dispensado", label: "Dispensado", kind: "default" },
  REPURCHASE_STATUS_REPURCHASED: { key: "recomprou", label: "Comprou de novo", kind: "success" },
} as const satisfies Partial<Record<RepurchaseStatusJson, { key: string; label: string; kind: string }>>;

const DAY = 86_400_000;
/**
 * Local midnight, so that differences count calendar days and not elapsed hours.
 */
const midnight = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
const dayText = (value: string | undefined) => formatDatetime(value, "DD/MM/YYYY");
const timeText = (value: string | undefined) => formatDatetime(value, "HH:mm");

/**
 * Negative days lie in the past: -1 is "ontem", -3 is "há 3 dias", 3 is "em 3 dias".
 */
function relativeText(days: number): string {
  if (days === 0) return "hoje";
  if (Math.abs(days) === 1) return days > 0 ? "amanhã" : "ontem";
  return days > 0 ? `em ${days} dias` : `há ${-days} dias`;
}

interface TimelineEntry {
  titulo: string;
  detalhe: string;
  futuro?: boolean;
}

/** `tellsCustomers`: the company's round each morning writes to them too, and not to its staff alone. */
export function toRow(reminder: RepurchaseJson, now = new Date(), tellsCustomers = true) {
  const {
    orderId,
    lineId,
    status,
    customerPhone = "",
    customerEmail = "",
    days = 0,
    postponedDays = 0,
    channel,
    detail = "",
  } = reminder;
  // An unlisted status gets an empty key, which matches none of the checks below: its row shows
  // `detail`, plans no notice and cannot be sent.
  const st = statuses[status as keyof typeof statuses] ?? { key: "", label: status ?? "", kind: "default" };
  const lembrete = toDayDate(reminder.remindAt);
  // Rounding absorbs clock changes: across a 23-hour day the quotient is about 0.96 and still
  // gives 1. A reminder without a date counts as 0 and so reads "hoje".
  const dias = lembrete ? Math.round((midnight(lembrete) - midnight(now)) / DAY) : 0;
  // Counts digits only, whatever the punctuation: "(31) 98888-7777" has 11 and passes.
  const whats = onlyNumber(customerPhone).length >= 10;
  const hasContact = whats || Boolean(customerEmail);
  const isReachable = hasContact && tellsCustomers;
  const venda = `${reminder.orderType === "os" ? "OS" : "Pedido"} ${reminder.orderNumber ?? ""}`;
  const dataLembrete = dayText(reminder.remindAt);

  // Contact is checked before lateness, so a reminder that goes by e-mail says so however late it
  // is. With WhatsApp, one overdue by more than `CAUGHT_UP_DAYS` reports that only the staff was
  // told; a future one has no text yet.
  const info = (() => {
    if (st.key === "aenviar") {
      if (!isReachable) return "Só a equipe será avisada";
      if (!whats) return "Vai por e-mail";
      if (dias < -CAUGHT_UP_DAYS) return "Só a equipe foi avisada";
      return dias <= 0 ? "Na fila de hoje" : "";
    }
    // A sent reminder without a handling time falls through to `detail`.
    if (st.key === "enviado" && reminder.handledAt)
      return `às ${timeText(reminder.handledAt)}${channel === "email" ? " · por e-mail" : ""}`;
    return detail;
  })();

  // Stored entries keep the order they arrive in; nothing is sorted. Filtering drops a missing
  // time or text, so no stray " · " is left over.
  const historico: TimelineEntry[] = [
    {
      titulo: "Venda registrada",
      detalhe: `${venda} · ${dayText(reminder.purchasedAt)} · ${formataDinheiro(reminder.total)}`,
    },
    { titulo: "Lembrete de recompra criado", detalhe: `Repor em ${countText(days, "dia", "dias")}` },
    ...(reminder.history ?? []).map(({ at, title = "", detail: text }) => ({
      titulo: title,
      detalhe: [at && `${dayText(at)} às ${timeText(at)}`, text].filter(Boolean).join(" · "),
    })),
  ];
  // Only a pending reminder has a step still to come, pushed last and marked `futuro`.
  if (st.key === "aenviar") {
    historico.push({
      titulo: `Aviso programado para ${dataLembrete}`,
      detalhe: isReachable
        ? "Equipe avisada e mensagem ao cliente"
        : `Só a equipe será avisada${hasContact ? "" : " (cliente sem contato)"}`,
      futuro: true,
    });
  }

  // The reminder is spread first, so a computed field wins over a received one of the same name.
  // `chave` joins order and line because one order can have several lines with reminders.
  return {
    ...reminder,
    chave: `${orderId}:${lineId}`,
    st,
    dias,
    whats,
    lembrete,
    dataLembrete,
    dataCompra: dayText(reminder.purchasedAt),
    relativo: relativeText(dias),
    contato: formatPhone(customerPhone) || customerEmail || "sem celular e e-mail",
    iconeContato: whats ? "ri-whatsapp-line" : customerEmail ? "ri-mail-line" : "ri-phone-line",
    canal: whats ? "WhatsApp" : customerEmail ? "e-mail" : "sem contato",
    qtd: `${Number(reminder.quantity ?? 0).toLocaleString("pt-BR")}×`,
    regra: `a cada ${countText(days, "dia", "dias")}${postponedDays ? ` · adiado ${postponedDays}` : ""}`,
    regraGaveta: `${countText(days, "dia", "dias")}${postponedDays ? ` · adiado ${countText(postponedDays, "dia", "dias")}` : ""}`,
    venda,
    info,
    infoGaveta:
      st.key === "aenviar" ? (isReachable ? "Equipe e cliente serão avisados" : "Só a equipe será avisada") : info,
    podeEnviar: st.key === "aenviar" || st.key === "falhou",
    historico,
  };
}

/**
 * Inferred from `toRow`, so a field added there reaches the row type by itself.
 */
export type ReminderRow = ReturnType<typeof toRow>;

/** What became of a sending, in one sentence. */
export function sendText(sent: number, failures: readonly { motivo: string }[], isLocal: boolean): string {
  // `isLocal` matters only when nothing failed, and then `sent` is not shown. With failures, the
  // counts and the distinct reasons are given, in order of first appearance.
  if (!failures.length)
    return isLocal
      ? "WhatsApp aberto com a mensagem pronta"
      : countText(sent, "lembrete enviado", "lembretes enviados");
  const reasons = [...new Set(failures.map(({ motivo }) => motivo))].join(" · ");
  return `${countText(sent, "venda enviada", "vendas enviadas")}, ${countText(failures.length, "não saiu", "não saíram")}: ${reasons}`;
}

/**
 * The date shown for a single reminder is read from the moved record, so `moved` must hold
 * reminders with their new dates. Otherwise, also when `moved` is empty, the text relies on
 * `count` and `days`.
 */
export const postponedText = (moved: readonly RepurchaseJson[], count: number, days: number): string =>
  moved.length === 1
    ? `Lembrete adiado para ${dayText(moved[0]!.remindAt)}`
    : `${countText(count, "lembrete adiado", "lembretes adiados")} em ${days} dias`;

/**
 * Encoding keeps an "&" or "#" inside the message from cutting the text short.
 */
export const whatsAppLink = (phone = "", text = ""): string =>
  `https://wa.me/${onlyNumber(phone)}?text=${encodeURIComponent(text)}`;
