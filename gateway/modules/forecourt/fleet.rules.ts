/** Fleet sales: the questions of the till, and the checks when a sale is paid by an agreement. */
import { ConvenioSchema, type ConvenioJson } from "#schema/convenio/convenio_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { VeiculoSchema, VeiculoService } from "#schema/veiculo/veiculo_pb.js";
import { formataNumero, quantityText, toNumber } from "../../../src/core/format/numbers.ts";
import { isFuelLine, litres3 } from "../../../src/modules/forecourt/shared/fuel.ts";
import { limitesDoVeiculo } from "../../../src/modules/forecourt/shared/frotaPdv.ts";
import { isLent } from "../../../src/modules/orders/shared/lent.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { isOnCredit } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { readOrder } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { demandPunctuality } from "../titles/shared/creditLimit.ts";
import { agentContext } from "./agent.ts";
import { agreementOf, authorise, consumptionOf, saleTime } from "./shared/fleet.ts";

rule(VeiculoService.method.autoriza, ({ pedidoId = "" }, context) => authorise(context, readOrder(context, pedidoId)));

/** Whether a payment uses the customer's agreement, also one that was switched off: it is refused then, not freed of its limits. */
const byAgreement = (context: Context, { pessoa }: PedidoJson, { formaPagamentoId }: PedidoPagamentoJson): boolean =>
  Boolean(formaPagamentoId) && agreementOf(context, pessoa?.id)?.formaPagamentoId === formaPagamentoId;

/** Refuses fuel by an agreement that was deleted: its limits would be gone, and not its credit. */
function demandAgreement(context: Context, order: PedidoJson, { formaPagamentoId }: PedidoPagamentoJson): void {
  const { id: pessoaId, nome } = order.pessoa ?? {};
  if (!pessoaId || !formaPagamentoId || order.importado || !order.produtos?.some(isFuelLine)) return;
  if (agreementOf(context, pessoaId)) return;
  if (context.records(ConvenioSchema).hidden({ match: { pessoaId, formaPagamentoId }, limit: 1 }).length)
    throw invalid(
      `O convênio de frota de ${nome} foi excluído. Cadastre-o de novo em Posto › Convênios de frota, ou receba de outra forma.`,
      "formaPagamentoId",
    );
}

/**
 * Refuses fuel on other credit than the customer's agreement: no limit would hold, and no invoice would ask for it. Whoever
 * changes agreements may decide so.
 */
function demandInvoice(
  context: Context,
  order: PedidoJson,
  { formaPagamentoId, tipoPagamento }: PedidoPagamentoJson,
): void {
  const agreement = agreementOf(context, order.pessoa?.id);
  if (!agreement?.ativo || !agreement.formaPagamentoId || agreement.formaPagamentoId === formaPagamentoId) return;
  if (!isOnCredit(tipoPagamento) || order.importado || !order.produtos?.some(isFuelLine)) return;
  // Money that has come from afar, such as by a boleto, is never refused.
  if (!context.caller.user || context.can("posto.convenio.altera")) return;
  throw invalid(
    `${order.pessoa?.nome} abastece a prazo pelo convênio. Receba em ${agreement.formaPagamentoNome || "sua forma de pagamento"}, para entrar na fatura.`,
    "formaPagamentoId",
  );
}

joinSales("fleet", {
  /** Stores the agreement's terms in the sale when it is closed, for its fiscal note. */
  complete: (context, order, before) => {
    if (order.situacao !== "FECHADO" || before?.situacao === "FECHADO") return order;
    const isOnAccount = order.pagamentos?.some(
      (payment) => isEffective(payment) && byAgreement(context, order, payment),
    );
    const isSold = order.produtos?.some((line) => !isLent(line));
    const agreement = isOnAccount && isSold && !order.importado ? agreementOf(context, order.pessoa?.id) : undefined;
    return { ...order, notaDoConvenioId: agreement?.nfeNaFatura ? agreement.id : "" };
  },
  // Check the limits in the transaction that stores the payment, so that two tills cannot both use the rest.
  paid: (context, order, payment) => {
    if (!isEffective(payment)) return;
    demandAgreement(context, order, payment);
    demandInvoice(context, order, payment);
    if (order.situacao !== "FECHADO" && byAgreement(context, order, payment)) authorise(context, order);
  },
  changed: (context, order) => {
    if (
      order.situacao === "FECHADO" &&
      !order.importado &&
      order.pagamentos?.some((payment) => isEffective(payment) && byAgreement(context, order, payment))
    )
      authorise(context, order);
  },
});

rule(VeiculoService.method.comprovante, async ({ pedidoId = "" }, context) => {
  const order = readOrder(context, pedidoId);
  const agreement = agreementOf(context, order.pessoa?.id);
  // Limits apply only to payments by the agreement.
  const isOnAccount = Boolean(
    order.pagamentos?.some((payment) => isEffective(payment) && byAgreement(context, order, payment)),
  );
  const produtos = (order.produtos ?? []).map(({ nome, quantidade, un, valorTotal, postoNumBico }) => ({
    nome,
    quantidade,
    un,
    valorTotal,
    bico: postoNumBico ? `Bico ${postoNumBico}` : "",
  }));
  const data = {
    numero: order.numero,
    data: saleTime(order),
    cliente: order.pessoa?.nome,
    cpfCnpj: order.pessoa?.cpfCnpj,
    placa: order.postoPlaca,
    km: order.postoKm ? quantityText(order.postoKm) : "",
    motorista: order.postoMotoristaNome,
    produtos,
    litros: formataNumero(
      litres3((order.produtos ?? []).filter(isFuelLine).reduce((sum, { quantidade }) => sum + Number(quantidade), 0)),
      3,
    ),
    valorTotal: order.valorTotal,
  };
  return {
    response: await reportAnswer(context, { modulo: "frota_comprovante", data }),
    vias: isOnAccount ? (agreement?.viasComprovante ?? 0) : 0,
    nfeNaFatura: Boolean(order.notaDoConvenioId),
    emiteNfe: isOnAccount && Boolean(agreement?.emiteNfe),
  };
});

/** Whether the agreement allows buying now: pumps must not serve customers whom the till would refuse. */
function mayBuy(context: Context, agreement: ConvenioJson): boolean {
  if (!context.records(PersonSchema).find(agreement.pessoaId ?? "")) return false;
  try {
    demandPunctuality(context, agreement);
    return true;
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
}

/** The tags of vehicles that may fill up now, with their remaining litres. */
rule(VeiculoService.method.tags, (_, caller) => {
  const context = agentContext(caller);
  const agreements = new Map(
    context
      .records(ConvenioSchema)
      .list({ match: { ativo: true } })
      .filter((one) => mayBuy(context, one))
      .map((one) => [one.pessoaId, one]),
  );
  const vehicles = context
    .records(VeiculoSchema)
    .list()
    .filter(({ tag, inativo, pessoaId }) => tag && !inativo && agreements.has(pessoaId));
  return {
    tags: vehicles.flatMap((vehicle) => {
      const limits = limitesDoVeiculo(vehicle, agreements.get(vehicle.pessoaId));
      const { litrosDia, litrosMes } = consumptionOf(context, {
        postoVeiculoId: vehicle.id,
        pessoa: { id: vehicle.pessoaId },
      });
      const rest = [
        [limits.limiteLitrosAbastecimento, 0],
        [limits.limiteLitrosDia, litrosDia],
        [limits.limiteLitrosMes, litrosMes],
      ].flatMap(([limit, taken]) => (limit! > 0 ? limit! - taken! : []));
      // Leave out vehicles without remaining litres, since pumps read 0 as "no limit".
      if (rest.some((litres) => litres <= 0)) return [];
      return {
        tag: vehicle.tag,
        placa: vehicle.placa,
        cliente: vehicle.pessoaNome,
        limiteLitros: rest.length ? litres3(Math.min(...rest)) : 0,
        nivelPreco: toNumber(vehicle.nivelPreco),
      };
    }),
  };
});
