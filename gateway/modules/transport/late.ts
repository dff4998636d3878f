/** Notifies the sender of a document of its result if he no longer waits for it. */
import type { Context } from "../../core/context.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";

const answered = defineEvent({
  key: "fiscal.transporte.resposta",
  name: "Resposta tardia sobre transporte",
  description: "A SEFAZ ou o Portal GNRE decidiu um manifesto, um CT-e ou uma guia que esperava por resposta",
  group: "fiscal",
  permission: ["fiscal.mdfe.consulta", "fiscal.cte.consulta", "fiscal.gnre.consulta"],
});

/** How long the page waits for a document. Within that time it shows the success itself. */
const FOLLOWED = 120_000;

interface Outcome {
  /** The document's name, such as "MDF-e 12". */
  label: string;
  /** The page that the notification opens. */
  page: string;
  /** When it was sent. Without it, only a refusal is notified. */
  sentAt?: string;
  /** Why it was refused, or "". */
  refusal: string;
}

export function tellLate(context: Context, userId: string, { label, page, sentAt, refusal }: Outcome): void {
  if (!userId || (!refusal && !(Date.now() - Date.parse(sentAt ?? "") >= FOLLOWED))) return;
  const title = refusal ? `${label}: recusa recebida depois do envio` : `${label}: autorização recebida`;
  notifyKeeper(context, { event: answered, title, body: refusal, actionUrl: page }, userId);
}
