/** Warns that accounting files are outdated because notes of their month have changed. */
import { SpedFiscalSchema } from "#schema/spedfiscal/spedfiscal_pb.js";
import type { Context } from "../../../core/context.ts";
import { defineEvent, notify } from "../../../core/notifications.ts";
import { dayText } from "../../../../src/core/money/days.ts";
import { endXmlDelivery } from "../../partner/shared/deliveries.ts";

const changed = defineEvent({
  key: "fiscal.livros_mudaram",
  name: "Arquivos do contador desatualizados",
  description: "Notas de um mês mudaram depois que o SPED Fiscal ou os XMLs dele foram enviados",
  group: "fiscal",
  permission: ["fiscal.sped.consulta", "fiscal.nfe.consulta"],
});

/** Adds a warning to each generated file of the month ("2026-12"), once. */
export function tellBooks(context: Context, competencia: string, what = "Notas deste mês mudaram"): void {
  const records = context.records(SpedFiscalSchema);
  const text = `${what} depois da geração. Gere o arquivo de novo.`;
  for (const record of records.list({ match: { competencia } })) {
    const { id = "", geradoEm, enviadoEm, avisos = [] } = record;
    if (!geradoEm || avisos.includes(text)) continue;
    records.update(id, { ...record, avisos: [...avisos, text] }, { version: false });
    if (enviadoEm)
      notify(context, {
        event: changed,
        title: `O SPED Fiscal de ${dayText(competencia)} mudou depois de enviado`,
        body: `${text} Envie-o de novo ao contador.`,
        actionUrl: `/sped-fiscal?id=${id}`,
        tag: id,
      });
  }
}

/** A note of the month was authorised, accepted or cancelled late. */
export function tellMonth(context: Context, competencia: string): void {
  tellBooks(context, competencia);
  tellXmls(context, competencia);
}

/** Service notes and letters of correction are not part of the SPED Fiscal, but of the XML files. */
export function tellXmls(context: Context, competencia: string): void {
  if (endXmlDelivery(context.store, context.orgId, competencia))
    notify(context, {
      event: changed,
      title: `Os XMLs de ${dayText(competencia)} mudaram depois de enviados`,
      body: "Uma nota do mês foi autorizada, aceita, corrigida ou cancelada depois. Envie os XMLs de novo ao contador.",
      actionUrl: "/nfe",
      tag: `xml-${competencia}`,
    });
}

/** Warns about each month whose files change. `before` and `now` hold the month and role of the note, or are empty. */
export function tellMoved(
  before: readonly string[],
  now: readonly string[],
  tell: (competencia: string) => void,
): void {
  if (before.join() !== now.join()) for (const month of new Set([before[0], now[0]])) if (month) tell(month);
}
