/** Card sales beside the tills: typed ones, a day's comparison, settlement and links to orders. */
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import {
  VendaCartaoSchema,
  VendaCartaoService,
  type TotalBandeiraJson,
  type TotalTipoJson,
  type VendaCartaoJson,
} from "#schema/vendacartao/venda_cartao_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { cardTypes } from "../../../src/modules/cash/shared/cardSales.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { colleagues } from "../identity/shared/members.ts";
import { joinSales } from "../orders/shared/joining.ts";
import {
  cardSales,
  keyOfTyped,
  knownAcquirers,
  matchDay,
  onDay,
  readySale,
  unlinked,
  type TillPayment,
} from "./cardSales.ts";
import { settle, settlements, undoSettlement } from "./cardSettlement.ts";
import { findMovement } from "./shared/movements.ts";

const { method } = VendaCartaoService;

rule(method.list, ({ filter = {}, ...request }, _context, generic) =>
  generic({
    ...request,
    filter: {
      ...filter,
      orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "dataHora", direction: "DESC" }],
    },
  }),
);

// --- Typed sales

rule(method.create, ({ vendaCartao = {} }, context) => {
  const sale = readySale(context, vendaCartao);
  const chave = keyOfTyped(sale);
  if (chave && cardSales(context).exists({ match: { chave } }))
    throw invalid("Esta venda já está aqui, com o mesmo NSU, dia e valor.", "vendaCartao.nsu");
  // Store it in its final state, since followers read that.
  const typed = keepReadOnly(VendaCartaoSchema, sale as JsonObject, undefined) as VendaCartaoJson;
  const { id } = cardSales(context).create({ ...typed, chave, origem: "ORIGEM_MANUAL", situacao: "SITUACAO_PENDENTE" });
  return { vendaCartao: cardSales(context).get(id!) };
});

beforeRestoring(VendaCartaoSchema, (context, sale) => {
  const { id = "", chave, situacao } = sale;
  if (
    chave &&
    cardSales(context)
      .list({ match: { chave }, limit: 2 })
      .some((one) => one.id !== id)
  )
    throw invalid("Esta venda já está aqui, com o mesmo NSU, dia e valor.");
  // The payment may be matched with another sale by now, so match the day again.
  if (situacao === "SITUACAO_CONCILIADA")
    cardSales(context).update(id, { ...sale, ...unlinked, situacao: "SITUACAO_PENDENTE" });
});

/** Members that users may change; data from the acquirer, and those used for a settlement, stay. */
const own = ["vendedorId", "vendedorNome", "produto"] as const;

rule(method.update, ({ id = "", vendaCartao = {}, updateMask }, context, generic) => {
  const stored = cardSales(context).get(id || vendaCartao.id || "");
  const isOpen = stored.origem === "ORIGEM_MANUAL" && stored.situacao === "SITUACAO_PENDENTE";
  if (!isOpen) {
    const paths = updateMask?.paths ?? own;
    const changes = Object.fromEntries(
      own.filter((member) => paths.includes(member)).map((member) => [member, vendaCartao[member]]),
    );
    return { vendaCartao: cardSales(context).update(stored.id!, { ...stored, ...changes }) };
  }
  const sale = readySale(context, changed(VendaCartaoSchema, stored, { ...stored, ...vendaCartao }, updateMask));
  generic({ id: stored.id, vendaCartao: sale });
  return {
    vendaCartao: cardSales(context).update(stored.id!, {
      ...cardSales(context).get(stored.id!),
      chave: keyOfTyped(sale),
    }),
  };
});

rule(method.delete, ({ id = "", ...request }, context, generic) => {
  const { situacao, origem } = cardSales(context).get(id);
  if (situacao === "SITUACAO_ACERTADA")
    throw invalid("Esta venda já foi acertada com o caixa. Desfaça o acerto antes.");
  if (origem === "ORIGEM_WEBHOOK" && situacao !== "SITUACAO_CANCELADA")
    throw invalid("A adquirente informou esta venda. Ela sai da conciliação quando a adquirente a cancela.");
  return generic({ ...request, id });
});

// --- A day

function totalsByType(sales: readonly VendaCartaoJson[], payments: readonly TillPayment[]): TotalTipoJson[] {
  const sum = (type: string, ...states: string[]): Cents =>
    sales
      .filter(({ tipoPagamento, situacao = "" }) => tipoPagamento === type && states.includes(situacao))
      .reduce((cents, { valorBruto }) => cents + toCents(valorBruto), 0);
  return cardTypes.flatMap(({ value: tipoPagamento }) => {
    const [open, matched, settled] = [
      sum(tipoPagamento, "SITUACAO_PENDENTE"),
      sum(tipoPagamento, "SITUACAO_CONCILIADA"),
      sum(tipoPagamento, "SITUACAO_ACERTADA"),
    ];
    const acquirer = open + matched + settled;
    const till =
      settled +
      payments
        .filter((payment) => payment.tipoPagamento === tipoPagamento)
        .reduce((cents, { amount }) => cents + amount, 0);
    if (!acquirer && !till) return [];
    return [
      {
        tipoPagamento,
        adquirente: fromCents(acquirer),
        caixa: fromCents(till),
        diferenca: fromCents(acquirer - till),
        aAcertar: fromCents(open),
        acertado: fromCents(settled),
      },
    ];
  });
}

function totalsByBrand(sales: readonly VendaCartaoJson[]): TotalBandeiraJson[] {
  const groups = Map.groupBy(
    sales.filter(({ situacao }) => situacao !== "SITUACAO_CANCELADA"),
    ({ tipoPagamento, bandeira }) => `${tipoPagamento}|${bandeira ?? ""}`,
  );
  return [...groups]
    .map(([key, own]) => {
      const [tipoPagamento, bandeira] = key.split("|");
      return {
        tipoPagamento,
        bandeira,
        valor: fromCents(own.reduce((cents, { valorBruto }) => cents + toCents(valorBruto), 0)),
        quantidade: own.length,
      };
    })
    .toSorted((a, b) => b.valor - a.valor);
}

rule(method.conciliacao, ({ data, adquirenteCnpj = "" }, context) => {
  const day = dayOf(data ?? new Date());
  const { sales, payments, alone } = matchDay(context, day);
  const cnpj = onlyCpfCnpj(adquirenteCnpj);
  const isMeant = (own = "") => !cnpj || !own || own === cnpj;
  const vendas = sales.filter((sale) => isMeant(sale.adquirenteCnpj));
  const shown = new Set(vendas.map(({ id }) => id));
  // Leave out payments that are matched with sales of other acquirers.
  const others = new Set(
    sales
      .filter(({ id }) => !shown.has(id))
      .flatMap(({ movimentoCaixaId, pagamentoId }) => [movimentoCaixaId, pagamentoId].filter(Boolean)),
  );
  const ofAcquirer = (payment: TillPayment) =>
    isMeant(payment.acquirer) && !others.has(payment.movimentoCaixaId) && !others.has(payment.pagamentoId);
  const acertos = settlements(context)
    .list({
      match: { desfeito: false },
      conditions: [{ fieldName: "data", fieldType: "DATE", operator: "EQUALS", value: day }],
    })
    .filter(({ vendaIds = [] }) => vendaIds.some((id) => shown.has(id)));
  const acquirers = new Map(
    [
      ...knownAcquirers(context),
      ...sales.map((sale) => ({ nome: sale.adquirenteNome ?? "", cnpj: sale.adquirenteCnpj ?? "" })),
    ].map((acquirer) => [acquirer.cnpj, acquirer]),
  );
  return {
    vendas,
    acertos,
    tipos: totalsByType(vendas, payments.filter(ofAcquirer)),
    bandeiras: totalsByBrand(vendas),
    adquirentes: [...acquirers.values()].filter((acquirer) => acquirer.cnpj),
    usuarios: tillUsers(context, day),
    semVenda: alone.filter(ofAcquirer).map(({ descricao, tipoPagamento, amount, dataHora, userName }) => ({
      descricao,
      tipoPagamento,
      valor: fromCents(amount),
      dataHora,
      userName,
    })),
  };
});

/** Users of the tills on that day, those who took cash first. */
function tillUsers(context: Context, day: string) {
  const counts = context
    .records(MovimentoCaixaSchema)
    .countValues(
      { fieldName: "userId" },
      { match: { tipoPagamento: "DINHEIRO" }, conditions: onDay(day, "createdAt") },
    );
  const users = colleagues(context).map(({ id = "", name = "" }) => ({ id, nome: name }));
  return users.toSorted(
    (a, b) => (counts.get(b.id) ?? 0) - (counts.get(a.id) ?? 0) || a.nome.localeCompare(b.nome, "pt-BR"),
  );
}

rule(method.acerta, (request, context) => ({ acerto: settle(context, request) }));
rule(method.desfazAcerto, ({ id = "" }, context) => ({ acerto: undoSettlement(context, id) }));

// --- Links to orders

joinSales("cardSales", {
  /** Refuses to take back a payment that was settled as a card sale since: as cash, the money would leave the till twice. */
  paid: (context, _order, payment) => {
    if (isEffective(payment)) return;
    const settled = cardSales(context).first({ match: { pagamentoId: payment.id, situacao: "SITUACAO_ACERTADA" } });
    if (settled)
      throw invalid(
        `O pagamento de ${formataDinheiro(payment.valorPago)} já foi acertado como venda em cartão. Desfaça antes o acerto, na conciliação de cartões.`,
      );
  },
});

rule(method.vincula, ({ id = "", pedidoId = "", pedidoNumero, pagamentoId = "" }, context) =>
  context.transaction(() => {
    const sale = cardSales(context).get(id);
    if (sale.situacao === "SITUACAO_ACERTADA")
      throw invalid("Esta venda já foi acertada com o caixa. Desfaça o acerto antes.");
    if (sale.situacao === "SITUACAO_CANCELADA") throw invalid("Esta venda foi cancelada.");
    const free = { ...sale, ...unlinked, situacao: "SITUACAO_PENDENTE" } as const;
    if (!pedidoId && !pedidoNumero) return { vendaCartao: cardSales(context).update(id, free) };
    const orders = context.records(PedidoSchema);
    const order = pedidoId ? orders.find(pedidoId) : orders.first({ match: { numero: pedidoNumero } });
    if (!order) throw notFound("O pedido não foi encontrado.");
    const payment = order.pagamentos?.find((candidate) => candidate.id === pagamentoId);
    if (!payment || !isEffective(payment)) throw invalid("Escolha um pagamento recebido deste pedido.", "pagamentoId");
    const other = cardSales(context).first({
      match: { pagamentoId, situacao: ["SITUACAO_PENDENTE", "SITUACAO_CONCILIADA", "SITUACAO_ACERTADA"] },
    });
    if (other && other.id !== id)
      throw invalid(
        `Este pagamento já corresponde a outra venda em cartão, de ${formataDinheiro(other.valorBruto)}.`,
        "pagamentoId",
      );
    const isCash = payment.tipoPagamento === "DINHEIRO";
    if (
      isCash
        ? toCents(sale.valorBruto) > toCents(payment.valorPago)
        : toCents(sale.valorBruto) !== toCents(payment.valorPago)
    ) {
      throw invalid(
        `O pagamento é de ${formataDinheiro(payment.valorPago)}, e a venda em cartão de ${formataDinheiro(sale.valorBruto)}.`,
        "pagamentoId",
      );
    }
    const link = { pedidoId: order.id, pedidoNumero: Number(order.numero ?? 0), pagamentoId };
    const seller = sale.vendedorId ? {} : { vendedorId: order.vendedor?.id, vendedorNome: order.vendedor?.nome };
    // A sale that was rung up as cash still has to be settled.
    const state = isCash
      ? {}
      : {
          situacao: "SITUACAO_CONCILIADA" as const,
          movimentoCaixaId: findMovement(context, "PEDIDO", pagamentoId)?.id ?? "",
        };
    return { vendaCartao: cardSales(context).update(id, { ...free, ...link, ...seller, ...state }) };
  }),
);
