/** Reads and changes daily reports. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { RdoSchema, type RdoJson } from "#schema/rdo/rdo_pb.js";
import { erroDaLinha, horasRepetidas } from "../../../src/modules/services/shared/crew.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { pick } from "../../core/pick.ts";
import { orders } from "../orders/shared/orders.ts";
import { tellWhereToPay } from "../orders/shared/payees.ts";
import { isBeingSigned } from "../signatures/shared/signing.ts";
import { ofOrder } from "./shared/ofOrder.ts";

export const reports = (context: Context) => context.records(RdoSchema);

const refusal = (text: string) => new Refusal(409, "RELATORIO_TRAVADO", text);

/** Refuses changes of billed hours and signed reports. */
export function demandFree({ codigo, status, lancamentoId }: RdoJson): void {
  if (status === "RDO_STATUS_ASSINADO")
    throw refusal(`O relatório ${codigo} foi assinado e não pode mais ser alterado.`);
  if (lancamentoId)
    throw refusal(
      `As horas do relatório ${codigo} estão lançadas na ordem de serviço. Desfaça o lançamento antes de alterar.`,
    );
}

/** Refuses changes while signatures are pending. */
export function demandUnsent(context: Context, { id, codigo }: RdoJson): void {
  if (isBeingSigned(context, id))
    throw refusal(
      `O relatório ${codigo} foi enviado para assinatura. Cancele o envio em Assinaturas para mudar o relatório.`,
    );
}

export function demandDraft(rdo: RdoJson): void {
  demandFree(rdo);
  if (rdo.status === "RDO_STATUS_FINALIZADO")
    throw refusal(`O relatório ${rdo.codigo} está finalizado. Reabra-o para alterar.`);
}

/** Whether hours of the order can be billed: not if it was cancelled or deleted. */
export const isBillable = (context: Context, pedidoId = ""): boolean =>
  (orders(context).find(pedidoId)?.situacao ?? "CANCELADO") !== "CANCELADO";

const DAY = 86_400_000;

/** Other orders' reports that may include the same hours. Shifts may begin the day before their report's, or end the day after. */
function reportsBeside(context: Context, pedidoId: string, toBill: readonly RdoJson[]): RdoJson[] {
  const times = toBill
    .flatMap(({ equipe = [] }) => equipe.flatMap(({ entrada = "", saida = "" }) => [entrada, saida]))
    .map((time) => Date.parse(time))
    .filter(Number.isFinite);
  if (!times.length) return [];
  const day = (time: number) => new Date(time).toISOString();
  return reports(context)
    .list({
      conditions: [
        { fieldName: "dataExecucao", operator: "GTE", value: day(Math.min(...times) - 2 * DAY) },
        { fieldName: "dataExecucao", operator: "LTE", value: day(Math.max(...times) + 2 * DAY) },
      ],
    })
    .filter((rdo) => rdo.pedidoId !== pedidoId);
}

/** Refuses to bill overlapping hours of a person, which were entered twice. */
export function demandOnce(context: Context, pedidoId: string, toBill: readonly RdoJson[]): void {
  const ids = new Set(toBill.map(({ id }) => id));
  const counts = ({ id, status, lancamentoId }: RdoJson) =>
    !ids.has(id) && (lancamentoId || status !== "RDO_STATUS_RASCUNHO");
  const rowsOf = (list: readonly RdoJson[]) =>
    list.flatMap(({ id, codigo, equipe = [] }) => equipe.map((row) => ({ ...row, codigo, isNew: ids.has(id) })));
  const own = rowsOf([...reports(context).list({ match: { pedidoId } }).filter(counts), ...toBill]);
  const others = rowsOf(
    reportsBeside(context, pedidoId, toBill).filter((rdo) => counts(rdo) && isBillable(context, rdo.pedidoId)),
  );
  // Across orders, compare only registered people; others may share a name.
  const known = [...own, ...others].filter(({ pessoaId }) => pessoaId);
  const twice = [...horasRepetidas(own), ...horasRepetidas(known)].find((found) => found.some(({ isNew }) => isNew));
  if (!twice) return;
  const codes = [...new Set(twice.map(({ codigo }) => codigo))];
  const where = codes.length > 1 ? `nos relatórios ${codes.join(" e ")}` : `no relatório ${codes[0]}`;
  throw invalid(
    `${twice[0]!.pessoaNome} está mais de uma vez no mesmo horário ${where}. Corrija a equipe, para que as horas não sejam cobradas duas vezes.`,
    "rdo.equipe",
  );
}

export const settled = (rdo: RdoJson): RdoJson => ({
  ...rdo,
  codigo: rdo.codigo?.trim(),
  situacaoServico:
    rdo.situacaoServico === "SITUACAO_SERVICO_UNSPECIFIED" ? "SITUACAO_SERVICO_EM_ANDAMENTO" : rdo.situacaoServico,
  equipe: rdo.equipe?.map((row) => ({ ...row, id: row.id || newId(), pessoaNome: row.pessoaNome?.trim() })),
});

/** Creates a report for the order, for users with the permission. */
export function createReport(context: Context, order: PedidoJson, given: RdoJson): RdoJson {
  const { id: pedidoId, tipo, situacao, numero } = order;
  if (!given.dataExecucao) throw invalid("Informe a data do serviço.", "rdo.dataExecucao");
  if (tipo !== "os") throw invalid("Relatórios diários são de ordens de serviço.", "rdo.pedidoId");
  if (situacao === "CANCELADO") throw invalid("Esta ordem de serviço foi cancelada.", "rdo.pedidoId");
  return context.transaction(() => {
    const sequencia = reports(context).nextNumber("sequencia", { pedidoId });
    const codigo = given.codigo?.trim() || `${numero}-${sequencia}`;
    return reports(context).create(
      settled({ ...given, ...ofOrder(order), pedidoId, sequencia, codigo, status: "RDO_STATUS_RASCUNHO" }),
    );
  });
}

/** Checks the hours, and finishes the report for signing and billing. */
export function finished(context: Context, rdo: RdoJson): RdoJson {
  const problem = rdo.equipe?.map(erroDaLinha).find(Boolean);
  if (problem) throw invalid(problem, "rdo.equipe");
  demandOnce(context, rdo.pedidoId!, [rdo]);
  // From now on the customer reads it.
  const order = orders(context).find(rdo.pedidoId!);
  if (order) tellWhereToPay(context, order, pick(rdo, ["servicoRealizado", "impedimentos", "equipe"]));
  return { ...rdo, status: "RDO_STATUS_FINALIZADO", finalizadoEm: new Date().toISOString() };
}
