import { RdoService } from "#schema/rdo/rdo_pb.js";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { numbered } from "../orders/shared/lines.ts";
import { withAlteration } from "../orders/shared/orders.ts";
import { changeSale } from "../orders/shared/sale.ts";
import { postHours, postings } from "./postings.ts";
import { reports } from "./reports.ts";

const { method } = RdoService;

rule(method.lancaHoras, (request, context) => ({ lancamento: postHours(context, request) }));

rule(method.desfazLancamento, ({ id = "" }, context) => {
  context.transaction(() => {
    const { pedidoId = "", relatorioIds = [], itens = [] } = postings(context).get(id);
    const posted = new Set(itens.map((item) => item.id));
    changeSale(context, pedidoId, (order) => {
      const gone = order.servicos?.filter((line) => posted.has(line.id)) ?? [];
      const left = gone.reduce((next, line) => withAlteration(context, next, newId(), "Exclusão", line.servicoNome, Number(line.quantidade)), order);
      return { ...left, servicos: numbered((order.servicos ?? []).filter((line) => !posted.has(line.id))) };
    });
    for (const reportId of relatorioIds) {
      const rdo = reports(context).find(reportId);
      if (rdo?.lancamentoId === id) reports(context).update(reportId, { ...rdo, lancamentoId: "" });
    }
    postings(context).hide(id);
  });
  return {};
});

rule(method.listLancamentos, ({ pedidoId }, context) => ({ lancamentos: postings(context).list({ match: { pedidoId }, orderBy: [{ fieldName: "fields.createdAt" }] }) }));
