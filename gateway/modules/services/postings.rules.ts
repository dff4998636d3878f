/** Hours that were posted to an order: how they are removed, and that this happens only as a whole. */
import { RdoService } from "#schema/rdo/rdo_pb.js";
import { fromCents, proportion, sum, toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { numbered } from "../orders/shared/lines.ts";
import { withAlteration } from "../orders/shared/orders.ts";
import { changeSale } from "../orders/shared/sale.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { hoursLeft, postHours, postings } from "./postings.ts";
import { reports } from "./reports.ts";

const { method } = RdoService;

rule(method.lancaHoras, (request, context) => ({ lancamento: postHours(context, request) }));

rule(method.desfazLancamento, ({ id = "" }, context) => {
  context.transaction(() => {
    const { pedidoId = "", relatorioIds = [], itens = [] } = postings(context).get(id);
    const posted = new Set(itens.map((item) => item.id));
    postings(context).hide(id);
    changeSale(context, pedidoId, (order) => {
      const gone = order.servicos?.filter((line) => posted.has(line.id)) ?? [];
      const left = gone.reduce(
        (next, line) => withAlteration(context, next, newId(), "Exclusão", line.servicoNome, Number(line.quantidade)),
        order,
      );
      return { ...left, servicos: numbered((order.servicos ?? []).filter((line) => !posted.has(line.id))) };
    });
    for (const reportId of relatorioIds) {
      const rdo = reports(context).find(reportId);
      if (rdo?.lancamentoId === id) reports(context).update(reportId, { ...rdo, lancamentoId: "" });
    }
  });
  return {};
});

joinSales("postedHours", {
  /**
   * An order that has ended takes no more hours: what its reports prove and nobody was charged may have been paid to a colleague.
   * Services at a fixed price stand for the hours.
   */
  changed: (context, order, before) => {
    if (order.tipo !== "os" || before?.situacao !== "PENDENTE" || order.situacao === "USADO EM MESCLAGEM") return;
    const { codes, worth } = hoursLeft(context, order.id!);
    const posted = new Set(
      postings(context)
        .list({ match: { pedidoId: order.id! } })
        .flatMap(({ itens = [] }) => itens.map(({ id }) => id)),
    );
    const charged = order.servicos?.filter(({ id }) => !posted.has(id)).map(({ total }) => total) ?? [];
    tellTakenBack(context, {
      what: `${documentLabel(order)}: horas não cobradas (${codes.join(", ")})`,
      // With what has left the order, such as a posting that was undone.
      amount: worth - toCents(sum(charged)) - toCents(order.totalVisto?.contado),
      actionUrl: documentPath(order),
      isUsual: true,
    });
  },
  /** Refuse to remove such a line by itself: its hours could not be billed any more. */
  check: (context, order, before) => {
    const left = new Set(order.servicos?.map(({ id }) => id));
    const gone = new Map(before?.servicos?.filter(({ id }) => !left.has(id)).map((line) => [line.id, line]));
    if (order.tipo !== "os" || !gone.size) return;
    for (const { codigos = [], itens = [] } of postings(context).list({ match: { pedidoId: order.id! } })) {
      const line = itens.map(({ id }) => gone.get(id)).find(Boolean);
      if (!line) continue;
      const text = `${line.servicoNome} de ${line.tecnicoNome} vem dos relatórios diários ${codigos.join(", ")}. Para tirar, desfaça o lançamento na aba "Relatórios diários".`;
      throw new Refusal(409, "HORAS_LANCADAS", text);
    }
  },
  /**
   * A copy has no posted hours, which would be billed twice; a copy of a cancelled order takes them over. Their share of the discount stays with
   * them.
   */
  copy: (context, order) => {
    const { produtos = [], servicos = [], descontoValor } = order;
    if (order.tipo !== "os" || order.situacao === "CANCELADO" || !servicos.length) return order;
    const posted = new Set(
      postings(context)
        .list({ match: { pedidoId: order.id! } })
        .flatMap(({ itens = [] }) => itens.map(({ id }) => id)),
    );
    const left = servicos.filter(({ id }) => !posted.has(id));
    if (left.length === servicos.length) return order;
    const worth = (lines: typeof servicos) =>
      sum([...produtos.map(({ valorTotal }) => valorTotal), ...lines.map(({ total }) => total)]);
    return {
      ...order,
      servicos: left,
      descontoValor: fromCents(proportion(toCents(descontoValor), worth(left), worth(servicos))),
    };
  },
});

rule(method.listLancamentos, ({ pedidoId }, context) => ({
  lancamentos: postings(context).list({ match: { pedidoId }, orderBy: [{ fieldName: "fields.createdAt" }] }),
}));
