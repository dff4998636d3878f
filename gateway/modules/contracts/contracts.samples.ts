/** Coffee by subscription: fourteen months of contracts in every state, some of them with a machine on loan. */
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ReadjustmentPlanSchema } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { nextCycleDay } from "../../../src/modules/orders/shared/recurrence.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { readMessage } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { makeDice } from "../../core/samples/dice.ts";
import { noteExample } from "../../core/samples/examples.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { bookPastPayments } from "../orders/shared/pastPayments.ts";

export const after = ["soldDocuments"];

/**
 * Name and unit price. The positions matter, because contracts pick by index: 2 for each tenth
 * contract, 0 or 1 for the others, and 3 as a second line where a machine is lent.
 */
const subscriptions = [
  ["Assinatura de café, 1 kg por mês", 89.9],
  ["Assinatura de café, 3 kg por mês", 249.9],
  ["Café para empresas, 10 kg por mês", 790],
  ["Manutenção preventiva da máquina", 120],
] as const;
/**
 * Noon at this offset is 15:00 UTC, so the timestamp falls on the same calendar day in both.
 */
const noon = (day: Day) => `${day}T12:00:00-03:00`;
const fates = ["CONTRACT_STATUS_SUSPENDED", "CONTRACT_STATUS_CANCELED", "CONTRACT_STATUS_INACTIVE"] as const;
const reasons = {
  CONTRACT_STATUS_SUSPENDED: "Férias coletivas",
  CONTRACT_STATUS_CANCELED: "Cliente desistiu",
  CONTRACT_STATUS_INACTIVE: "",
};

/**
 * Works in two passes. The first builds the cycles of each contract in memory; the second numbers,
 * links and stores them. They can't be merged, since a cycle names the number of its successor,
 * and numbers follow from the creation dates across contracts. Links, status and full period
 * total, which the contract rules otherwise write, are filled in by hand here.
 */
const sample: Sample = (context, size) => {
  const dice = makeDice(`${context.orgId}.contracts`);
  const customers = context
    .records(PersonSchema)
    .list()
    .filter(
      ({ tags = [], status }) => status !== "PERSON_STATUS_INACTIVE" && tags.some(({ value }) => value === "customer"),
    );
  const method = context
    .records(PaymentMethodSchema)
    .list()
    .find(({ tipoPagamento }) => tipoPagamento === "PIX");
  // Returns before the first record is created, so nothing is left half made. An empty customer
  // list would also break the modulo that hands out customers below.
  if (!customers.length || !method) return;
  // With 3 contracts the places are 0 to 2, so the variants below that need a higher place
  // (stopped, late, post-paid, quarterly, courtesy) appear only in the full size.
  const count = size === "full" ? 60 : 3;
  const services = subscriptions.map(([nome, valorUnitario]) =>
    context.records(ServicoSchema).create({ nome, valorUnitario, un: "UN" }),
  );
  const machine = context
    .records(ProdutoSchema)
    .create({ nome: "Máquina de espresso para comodato", un: "UN", valorUnitario: 4800, situacao: "ATIVO" });
  const plan = context.records(ReadjustmentPlanSchema).create({
    name: "Anual, 5%",
    situacao: "SITUACAO_ATIVO",
    tipo: "TIPO_REAJUSTE_PERCENTUAL",
    valor: 5,
    intervaloMeses: 12,
    padrao: true,
    aprovacao: true,
    diasAviso: 15,
    arredondamento: "ARREDONDAMENTO_FINAL_90",
    baseContagem: "BASE_CONTAGEM_CONTRATACAO",
    abrangencia: "ABRANGENCIA_TODOS",
    itensAlvo: "ITENS_ALVO_TODOS",
  });
  const index = context.records(ReadjustmentPlanSchema).create({
    name: "IPCA + 1%",
    situacao: "SITUACAO_ATIVO",
    tipo: "TIPO_REAJUSTE_INDICE",
    indice: "INDICE_IPCA",
    adicional: 1,
    intervaloMeses: 12,
    aprovacao: true,
    arredondamento: "ARREDONDAMENTO_CENTAVOS",
    baseContagem: "BASE_CONTAGEM_ULTIMO_REAJUSTE",
    abrangencia: "ABRANGENCIA_TODOS",
    itensAlvo: "ITENS_ALVO_SERVICOS",
  });

  const cycles: PedidoJson[] = [];
  for (let place = 0; place < count; place++) {
    const person = customers[place % customers.length]!;
    // At most 13 months and 27 days back in the full size, so no contract starts in the future.
    const start = addDays(addMonths(today(), -dice.between(0, size === "full" ? 13 : 2)), -dice.between(0, 27));
    // Places 5, 11, 17 and so on get a stopped status: 10 of 60. Place 17, the courtesy contract,
    // is among them.
    const status = place % 6 === 5 ? dice.pick(fates) : "CONTRACT_STATUS_ACTIVE";
    const isLate = status === "CONTRACT_STATUS_ACTIVE" && place % 9 === 4;
    // The day up to which cycles are made. For a stopped contract it may lie before the start; the
    // loop still makes one cycle then, which carries the stopped status.
    const ends = status === "CONTRACT_STATUS_ACTIVE" ? today() : addDays(today(), -dice.between(5, 70));
    const service = services[place % 10 === 0 ? 2 : dice.between(0, 1)]!;
    const hasMachine = place % 5 === 0;
    const lines = [service, ...(hasMachine ? [services[3]!] : [])];
    const follows = place % 4 === 0 ? index : plan;
    const terms: ContractJson = {
      number: `A-${String(place + 1).padStart(3, "0")}`,
      type: place % 11 === 7 ? "CONTRACT_TYPE_POST_PAID" : "CONTRACT_TYPE_PRE_PAID",
      recurrenceType: "MONTHLY",
      recurrenceIncrement: place % 13 === 6 ? 3 : 1,
      startDate: startOf(start),
      courtesy: place === 17,
      readjustment: { planId: follows.id, planName: follows.name },
      autoRenewDisabled: status === "CONTRACT_STATUS_INACTIVE",
      multaPercentual: 2,
      jurosMesPercentual: 1,
    };
    // The cycles of this contract, oldest first. Its length before each push is the renewal
    // number, so 0 marks the first cycle.
    const own: PedidoJson[] = [];
    let begin = start;
    // Drawn before the loop because later cycles refer back to the machine's line in the first
    // one.
    const lentId = newId();
    do {
      // The end is exclusive: it is also the day on which the next cycle begins.
      const end = nextCycleDay(terms, begin);
      const id = newId();
      // The comparison is strict, so a cycle ending exactly on that day gets a successor. Monthly
      // from 2026-01-10, seen on 2026-03-15: the cycles begin on 10 January, 10 February and 10
      // March, and the third, ending on 10 April, is the last.
      const isLast = end > ends;
      const due = terms.type === "CONTRACT_TYPE_POST_PAID" ? end : begin;
      // Earlier cycles ended by today, so they are due and count as paid. The last stays open if
      // it isn't due yet, if the contract is late, or by a chance of one in five.
      const isPaid = due <= today() && !(isLast && (isLate || dice.chance(0.2)));
      const paid = addDays(due, dice.chance(0.8) ? -dice.between(0, 4) : dice.between(1, 9));
      // A payment up to nine days late could fall after today, so it is capped at today.
      const paidAt = noon(paid < today() ? paid : today());
      const order = settleOrder({
        id,
        tipo: "TIPO_CONTRACT",
        situacao: "PENDENTE",
        orgId: context.orgId,
        pessoa: customerOf(person),
        createdAt: noon(
          addDays(begin, begin === start ? 0 : -15) < today() ? addDays(begin, begin === start ? 0 : -15) : today(),
        ),
        userName: own.length ? "Sistema" : "Ana",
        servicos: lines.map((line, number) => ({
          id: newId(),
          pedidoId: id,
          servicoId: line.id,
          servicoNome: line.nome,
          un: "UN",
          quantidade: 1,
          valorUnitario: line.valorUnitario,
          valorUnitarioOriginal: line.valorUnitario,
          numeroItem: number + 1,
          ...(own.length && { contractLineId: own[0]!.servicos![number]!.id }),
        })),
        produtos: hasMachine
          ? [
              {
                id: own.length ? newId() : lentId,
                pedidoId: id,
                produtoId: machine.id,
                nome: machine.nome,
                un: machine.un,
                quantidade: 1,
                comodato: true,
                skipStockDecrease: true,
                valorReposicao: machine.valorUnitario,
                numeroItem: 1,
                ...(own.length && { pedidoProdutoId: lentId, contractLineId: lentId }),
              },
            ]
          : [],
        contract: {
          ...terms,
          firstId: own[0]?.id ?? id,
          renewalNumber: own.length,
          previousDueDate: own.length ? startOf(begin) : undefined,
          recurrenceDueDate: startOf(end),
          dueDate: startOf(due),
          status: isLast ? status : "CONTRACT_STATUS_ACTIVE",
          ...(isLast &&
            status !== "CONTRACT_STATUS_ACTIVE" && { statusReason: reasons[status], statusChangedAt: noon(ends) }),
        },
        ...(own.length && { origem: "contrato", origemId: own.at(-1)!.id }),
      });
      // The first settling gives the total that the payment below must match; the order is then
      // settled again with that payment in it.
      const total = Number(order.valorTotal);
      // A courtesy cycle gets no payment and stays pending, even when it counts as paid above.
      const closed: PedidoJson =
        isPaid && !terms.courtesy
          ? settleOrder({
              ...order,
              situacao: "FECHADO",
              dataHoraFechamento: paidAt,
              pagamentos: [
                {
                  id: newId(),
                  situacao: "EFETIVADO",
                  formaPagamentoId: method.id,
                  formaPagamentoNome: method.nome,
                  tipoPagamento: "PIX",
                  valorPago: total,
                  valorLiquido: total,
                  numeroParcelas: 1,
                  createdAt: paidAt,
                  updatedAt: paidAt,
                },
              ],
            })
          : order;
      own.push({ ...closed, contract: { ...closed.contract, fullPeriodTotal: total } });
      begin = end;
      // This normally ends the loop. The limit of 600 days is a backstop, as a start lies less
      // than 430 days back.
      if (isLast) break;
    } while (daysBetween(start, begin) < 600);
    cycles.push(...own);
  }

  // Numbers run from 1 by creation date across contracts, so renewals of one contract interleave
  // with those of others. The timestamps share one format and offset, so comparing them as text
  // sorts them by time.
  const numbers = new Map(
    cycles.toSorted((a, b) => a.createdAt!.localeCompare(b.createdAt!)).map(({ id }, place) => [id!, place + 1]),
  );
  // Maps a cycle's id to its successor, which points back through its origin. First cycles have no
  // origin and are left out.
  const next = new Map(cycles.filter(({ origemId }) => origemId).map((cycle) => [cycle.origemId!, cycle]));
  context.transaction(() => {
    for (const cycle of cycles.toSorted((a, b) => numbers.get(a.id!)! - numbers.get(b.id!)!)) {
      const after = next.get(cycle.id!);
      const numero = numbers.get(cycle.id!)!;
      // Undefined for the last cycle, so spreading it below adds nothing. Its missing successor id
      // is what the nightly renewal looks for when it lists contracts to continue.
      const renewed = after && {
        contract: {
          ...cycle.contract,
          recurrenceCreatedId: after.id,
          recurrenceCreatedNumber: String(numbers.get(after.id!)),
        },
        recorrencias: [
          {
            id: after.id,
            pedidoId: after.id,
            numero: numbers.get(after.id!),
            data: after.createdAt,
            valor: after.valorTotal,
            situacao: after.situacao,
          },
        ],
      };
      // Built only now because the description contains the document number.
      const created = {
        id: newId(),
        type: "PEDIDO_EVENT_TYPE_CREATED" as const,
        createdAt: cycle.createdAt,
        userName: cycle.userName,
        description: `${documentLabel({ tipo: "TIPO_CONTRACT", numero })} criado`,
      };
      const data = readMessage(PedidoSchema, {
        ...cycle,
        ...renewed,
        numero,
        revisao: 1,
        updatedAt: cycle.dataHoraFechamento ?? cycle.createdAt,
        events: [created],
      });
      context.store.put(PedidoSchema.typeName, context.orgId, { id: cycle.id!, data });
      noteExample(context.orgId, cycle.id!, PedidoSchema.typeName);
      bookPastPayments(context, data as PedidoJson);
    }
  });
};
export default sample;
