/** Daily reports of service orders. */
import { LancamentoSchema, RdoSchema, RdoService, type RdoJson } from "#schema/rdo/rdo_pb.js";
import { equipeConjunta } from "../../../src/modules/services/shared/crew.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { Records } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { filesOf, lockFiles } from "../files/shared/ownerFiles.ts";
import { readOrder } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { postings } from "./postings.ts";
import { suggestHours } from "./overtime.ts";
import { createReport, demandDraft, demandFree, demandUnsent, finished, reports, settled } from "./reports.ts";
import { shower } from "./shared/ofOrder.ts";

const { method } = RdoService;

rule(method.list, ({ ids = [], pedidoId, filter = {} }, context) => {
  const query = { ...filter, ids: [...(filter.ids ?? []), ...ids] };
  const found = pedidoId
    ? reports(context).list({
        ...query,
        match: { pedidoId },
        orderBy: [{ fieldName: "dataExecucao" }, { fieldName: "sequencia" }],
      })
    : reports(context).list({
        ...query,
        orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "dataExecucao", direction: "DESC" }],
      });
  return { rdoList: found.map(shower(context)) };
});

rule(method.get, ({ id = "" }, context) => {
  const rdo = shower(context)(reports(context).get(id));
  const fotos = filesOf(context, id).map(({ id: fileId, link, name, fileName }) => ({
    id: fileId,
    fileId,
    url: link || `/api/filemanager/${fileId}`,
    displayName: name || fileName,
  }));
  return { rdo: { ...rdo, fotos } };
});

rule(method.create, ({ rdo = {} }, context) => {
  const { pedidoId = "", status: _status, lancamentoId: _posting, ...given } = rdo;
  if (!pedidoId) throw invalid("Escolha a ordem de serviço do relatório.", "rdo.pedidoId");
  return { rdo: createReport(context, readOrder(context, pedidoId), given) };
});

/** Changes a report, if that is still allowed. */
const change = (context: Context, id: string, demand: (rdo: RdoJson) => void, work: (rdo: RdoJson) => RdoJson) =>
  context.transaction(() => {
    const stored = reports(context).get(id);
    demand(stored);
    return { rdo: shower(context)(reports(context).update(id, work(stored))) };
  });

/** Merges the crew if two people edit it at the same time. */
function withColleagues(context: Context, stored: RdoJson, sent: RdoJson, next: RdoJson): RdoJson {
  const openedAt = sent.fields?.updatedAt;
  if (!openedAt || openedAt === stored.fields?.updatedAt) return next;
  const opened = reports(context)
    .versions(stored.id!)
    .find(({ data }) => (data as RdoJson).fields?.updatedAt === openedAt)?.data as RdoJson | undefined;
  return opened
    ? { ...next, equipe: equipeConjunta(stored.equipe ?? [], opened.equipe ?? [], next.equipe ?? []) }
    : next;
}

rule(method.update, ({ id = "", rdo = {}, updateMask }, context) =>
  change(context, id || rdo.id || "", demandDraft, (stored) => {
    demandUnsent(context, stored);
    const next = settled(withColleagues(context, stored, rdo, changed(RdoSchema, stored, rdo, updateMask)));
    if (!next.dataExecucao) throw invalid("Informe a data do serviço.", "rdo.dataExecucao");
    return { ...next, pedidoId: stored.pedidoId, codigo: next.codigo || stored.codigo };
  }),
);

rule(method.delete, ({ id = "", hard }, context) => {
  context.transaction(() => {
    const stored = reports(context).get(id);
    demandDraft(stored);
    demandUnsent(context, stored);
    reports(context).delete(id, hard);
  });
  return {};
});

lockFiles("rdo", (context, id) => {
  demandDraft(reports(context).get(id));
  demandUnsent(context, reports(context).get(id));
});

rule(method.finaliza, ({ id = "" }, context) =>
  // Finished already: a double click, or a retry after a lost answer.
  reports(context).get(id).status === "RDO_STATUS_FINALIZADO"
    ? { rdo: shower(context)(reports(context).get(id)) }
    : change(context, id, demandDraft, (rdo) => finished(context, rdo)),
);

rule(method.reabre, ({ id = "" }, context) =>
  change(context, id, demandFree, ({ finalizadoEm: _, ...rdo }) => {
    demandUnsent(context, rdo);
    return { ...rdo, status: "RDO_STATUS_RASCUNHO" };
  }),
);

rule(method.sugereHoras, ({ equipe = [] }) => ({ itens: suggestHours(equipe) }));

joinSales("dailyReports", {
  /** Moves the reports of merged orders to the new one, so that their open hours can be billed. */
  merged: (context, sources, { id: pedidoId }) => {
    for (const { id } of sources) {
      for (const rdo of reports(context).list({ match: { pedidoId: id }, orderBy: [{ fieldName: "sequencia" }] })) {
        reports(context).update(
          rdo.id!,
          { ...rdo, pedidoId, sequencia: reports(context).nextNumber("sequencia", { pedidoId }) },
          { version: false },
        );
      }
      for (const posting of postings(context).list({ match: { pedidoId: id } }))
        postings(context).update(posting.id!, { ...posting, pedidoId }, { version: false });
    }
  },
  /** Each part has the hours again that were posted to it before the merge; all others are to be billed anew. */
  separated: (context, { id: pedidoId }, parts) => {
    const ids = new Set(parts.map(({ id }) => id));
    const formerOf = (records: Records<typeof RdoSchema> | Records<typeof LancamentoSchema>, id = "") =>
      records.versions(id).find(({ data }) => ids.has(data.pedidoId as string))?.data.pedidoId as string | undefined;
    const posted = new Map<string, string>();
    for (const { id = "", ...posting } of postings(context).listWithHidden({ match: { pedidoId } })) {
      const own = formerOf(postings(context), id);
      if (!own) {
        if (postings(context).find(id)) postings(context).hide(id);
        continue;
      }
      postings(context).restore(id);
      postings(context).update(id, { ...posting, pedidoId: own }, { version: false });
      for (const report of posting.relatorioIds ?? []) posted.set(report, id);
    }
    for (const rdo of reports(context).list({ match: { pedidoId }, orderBy: [{ fieldName: "sequencia" }] })) {
      // What was written since the merge can only be billed in one of them.
      const own = formerOf(reports(context), rdo.id) ?? parts[0]!.id;
      const sequencia = reports(context).nextNumber("sequencia", { pedidoId: own });
      const lancamentoId = posted.get(rdo.id!) ?? "";
      reports(context).update(rdo.id!, { ...rdo, pedidoId: own, sequencia, lancamentoId }, { version: false });
    }
  },
});
