/** Tells who sent a document what became of it, when he no longer waited for the answer. */
import type { Context } from "../../core/context.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";

const answered = defineEvent({
  key: "fiscal.transporte.resposta",
  name: "Resposta tardia sobre transporte",
  description: "A SEFAZ ou o Portal GNRE decidiu um manifesto, um CT-e ou uma guia que esperava por resposta",
  group: "fiscal",
  permission: "fiscal.mdfe.consulta fiscal.cte.consulta fiscal.gnre.consulta",
});

/** The page follows a document for so long; what goes well within that time is told there. */
const FOLLOWED = 120_000;

interface Outcome {
  /** Such as "MDF-e 12". */
  label: string;
  /** Where it opens. */
  page: string;
  /** Without it, only a refusal is told. */
  sentAt?: string;
  /** Why it was refused; empty when it was not. */
  refusal: string;
}

export function tellLate(context: Context, userId: string, { label, page, sentAt, refusal }: Outcome): void {
  if (!userId || (!refusal && !(Date.now() - Date.parse(sentAt ?? "") >= FOLLOWED))) return;
  const title = refusal ? `${label}: recusa recebida depois do envio` : `${label}: autorização recebida`;
  notifyKeeper(context, { event: answered, title, body: refusal, actionUrl: page }, userId);
}
