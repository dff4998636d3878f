/** Samples that build on the sample sales: returns in every state, goals, reminders, and some discount rules. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { CouponUsageSchema, DescontoSchema, type DescontoJson } from "#schema/desconto/desconto_pb.js";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { TeamSchema } from "#schema/sales/team/team_pb.js";
import { GoalSchema, type GoalJson } from "#schema/salestarget/salestarget_pb.js";
import { round, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { makeDice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { postMovement } from "../cash/shared/movements.ts";
import { usualPlaces } from "../cash/shared/usualPlaces.ts";
import { spansOf, withProgress } from "./goals.ts";
import { reminders, remindOf } from "./reminders.ts";
import { completed, customerOf, returns } from "./shared/returns.ts";

/**
 * This sample looks up records that it does not create, such as closed sales, the group Revenda
 * and an active team, so they have to exist before it runs.
 */
export const after = [
  "grupoPessoa",
  "merchandise",
  "paymentMethods",
  "person",
  "salesTeam",
  "soldDocuments",
  "soldGlasses",
];

const DAY = 86_400_000;
/**
 * A negative number gives a moment in the past; inDays(-1) is exactly 24 hours ago.
 */
const inDays = (days: number) => new Date(Date.now() + days * DAY).toISOString();

/** Rules that do not apply to everyday sales at the counter, so that the sample shop charges its list prices. */
function makeRules(context: Context): void {
  const rules = context.records(DescontoSchema);
  // The category and the group are both optional. Without the category the breakfast rule covers
  // all items, and without the group the volume rule carries no group condition.
  const category = context
    .records(CategoriaSchema)
    .first({ conditions: [{ fieldName: "nome", operator: "CONTAINS", value: "Café" }] });
  const group = context.records(GrupoPessoaSchema).first({ match: { nome: "Revenda" } });
  // The order matters: the coupon usages below refer to the second rule as made[1].
  const all: DescontoJson[] = [
    {
      nome: "Café da manhã",
      situacao: "SITUACAO_DESCONTO_INATIVO",
      descontoPercentual: 10,
      horaFim: "11:00",
      diaSemanaSegunda: true,
      diaSemanaTerca: true,
      diaSemanaQuarta: true,
      diaSemanaQuinta: true,
      diaSemanaSexta: true,
      ...(category
        ? { itens: [{ id: newId(), categoriaId: category.id, categoriaNome: category.nome }] }
        : { todosOsItens: true }),
    },
    {
      nome: "Bem-vindo",
      tipo: "TIPO_DESCONTO_CUPOM",
      todosOsItens: true,
      descontoPercentual: 10,
      descontoMaximoValor: 15,
      coupon: { code: "BEMVINDO10", usageLimit: 10, usageLimitPerCustomer: 1, releaseOnCancel: true },
    },
    { nome: "Loja virtual", todosOsItens: true, descontoPercentual: 5, canais: ["CANAL_VENDA_LOJA_VIRTUAL"] },
    {
      nome: "Natal passado",
      todosOsItens: true,
      descontoValor: 20,
      valorVendaMaiorQue: 200,
      validadeAPartir: inDays(-400),
      validadeAte: inDays(-370),
    },
    {
      nome: "Revenda em volume",
      todosOsItens: true,
      descontoPercentual: 3,
      valorVendaMaiorQue: 20_000,
      prioridade: 5,
      ...(group && { tipoGrupo: "TIPO_GRUPO_PESSOAS", grupoId: group.id, grupoNome: group.nome }),
    },
  ];
  const made = all.map((rule) => rules.create(rule));
  const sales = context.records(PedidoSchema).list({ match: { tipo: "ped", situacao: "FECHADO" }, limit: 5 });
  for (const [index, order] of sales.entries()) {
    const { id = "", numero, valorTotal, pessoa } = order;
    // Repeats the terms of the coupon, 10 percent but at most 15: a sale of 80 gets 8, and one of
    // 200 gets 15 instead of 20. The usages are dated one day apart, starting from yesterday.
    const usage = {
      descontoId: made[1].id,
      orderId: id,
      orderNumber: String(numero),
      orderValue: valorTotal,
      discountValue: Math.min(15, round(Number(valorTotal) / 10)),
      clientId: pessoa?.id,
      clientCpfCnpj: pessoa?.cpfCnpj,
      usedAt: inDays(-index - 1),
    };
    // The second argument joins the ids of rule and order, so each pair has a key of its own.
    context.records(CouponUsageSchema).create(usage, `${made[1].id}-${id}`);
  }
}

function makeReturns(context: Context, sales: readonly PedidoJson[]): void {
  const reasons = ["Embalagem amassada", "Comprou errado", "Não gostou do sabor", "Veio em dobro"];
  // Paired by position with the reasons and the sales. The position also dates the finished
  // returns: the first is from now, the second from a day ago.
  const states = ["FINALIZADA", "FINALIZADA", "CANCELADA", "PENDENTE"];
  states.forEach((situacao, index) => {
    const order = sales[index];
    const [line] = order?.produtos ?? [];
    // A missing sale or one without products is passed over, so a small shop gets fewer than four
    // returns.
    if (!order || !line) return;
    // Takes back one unit of the first line, or the whole quantity if less was sold, such as 0.3
    // of something weighed.
    const draft = completed(context, {
      vendaId: order.id,
      pessoa: customerOf(order),
      motivoDevolucao: reasons[index],
      produtos: [{ vendaItemId: line.id, quantidade: Math.min(1, Number(line.quantidade)) }],
    });
    const numero = returns(context).nextNumber("numero");
    const isDone = situacao === "FINALIZADA";
    const record = returns(context).create({
      ...draft,
      numero,
      situacao,
      userName: order.userName,
      ...(isDone && { dataHoraFinalizacao: inDays(-index), valorDinheiro: draft.total }),
      ...(situacao === "CANCELADA" && { cancelamentoMotivo: "O cliente ficou com o produto" }),
    });
    // Only a finished return pays money out, hence the negative amount: a total of 12.50 is posted
    // as -1250. The return has to be created first, because the movement refers to its id.
    if (isDone) {
      const movement = postMovement(context, {
        ...usualPlaces(context, true),
        amount: -toCents(record.total),
        source: "DEVOLUCAO",
        sourceId: record.id!,
        key: record.id!,
        createdAt: record.dataHoraFinalizacao,
        turnoId: "",
        descricao: `Devolução nº ${numero} do pedido nº ${order.numero}`,
        pessoaId: order.pessoa?.id,
        pessoaNome: order.pessoa?.nome,
      });
      // Completes the link in the other direction, from the return to its cash movement, which had
      // no id until now.
      returns(context).update(record.id!, { ...record, movimentoCaixaId: movement.id });
    }
    // A cancelled return leaves its sale unmarked, while a pending one marks it just like a
    // finished one.
    if (situacao === "CANCELADA") return;
    // Works on the stored entry itself and spreads its data, so that everything else in the sale
    // is kept beside the two new members.
    const entry = context.store.get(PedidoSchema.typeName, context.orgId, order.id!)!;
    context.store.put(PedidoSchema.typeName, context.orgId, {
      ...entry,
      data: { ...entry.data, devolucaoId: record.id!, devolucaoNumero: numero } as JsonObject,
    });
  });
}

/** Goals whose targets follow from the actual sales, so that they look right on any day. */
function makeGoals(context: Context): void {
  const now = new Date();
  // Day 0 of a month is the last day of the month before. In March, month(0) runs from the 1st to
  // the 31st of March, and month(-1) covers February; in January, month(-1) rolls back to December
  // of the previous year.
  const month = (step: number) => ({
    startDate: new Date(now.getFullYear(), now.getMonth() + step, 1).toISOString(),
    endDate: new Date(now.getFullYear(), now.getMonth() + step + 1, 0).toISOString(),
  });
  const [team] = context.records(TeamSchema).list({ match: { status: "TEAM_STATUS_ACTIVE" } });
  // Without an active team the list is empty, and the team goal is still created, with no team or
  // salespeople.
  const sellers = (team?.members ?? []).map(({ personId, personName }) => ({
    salespersonId: personId,
    salespersonName: personName,
  }));
  const rewards: GoalJson["rewards"] = [
    { type: "REWARD_TYPE_BRONZE", percentual: 100, tags: ["folga"] },
    { type: "REWARD_TYPE_SILVER", percentual: 120, tags: ["jantar"] },
    { type: "REWARD_TYPE_GOLD", percentual: 150, tags: ["viagem"] },
  ];
  const shop: GoalJson = { name: "Loja toda", ...month(0) };
  // The height is the part of the target that the sales so far should reach: 0.45 shows a goal not
  // yet half done, 1.08 one that was passed.
  const plans: [goal: GoalJson, height: number][] = [
    [{ name: "Mês do time", ...month(0), teamId: team?.id, teamName: team?.name, salespeople: sellers, rewards }, 0.45],
    [shop, 0.86],
    [{ name: "Mês passado", ...month(-1) }, 1.08],
  ];
  for (const [goal, height] of plans) {
    const base: GoalJson = {
      ...goal,
      basis: "GOAL_BASIS_DOCUMENT",
      status: "GOAL_STATUS_ACTIVE",
      currencyType: "CURRENCY_TYPE_BRL",
    };
    // Called only to learn the amounts achieved, so the monthly goal of 1 is a mere filler. The
    // last argument stops at the present for a running month and at the end of the span for a past
    // one.
    const counted = withProgress(
      context,
      { ...base, teamConfiguration: { monthlyValueGoal: 1 } },
      undefined,
      Math.min(Date.now(), spansOf(base).whole.end),
    );
    const reached = Number(counted.progress?.monthlyAchievedValue ?? 0);
    // Works back from the amount to the target and rounds to hundreds: 8000 at a height of 0.86
    // gives 9302.33, hence 9300. The minimum of 100 keeps a seller without sales from getting a
    // target of zero.
    const target = (value: number) => Math.max(100, Math.round(value / height / 100) * 100);
    // All but the first seller get a lower target, so that some are shown above their goal. At a
    // height of 0.45, sales of 900 give the first a target of 2000, and any other one of 800.
    const salespeople = counted.salespeople?.map(({ salespersonId, salespersonName, progress }, index) => ({
      salespersonId,
      salespersonName,
      monthlyValueGoal: target(Number(progress?.monthlyAchievedValue ?? 0) * (index ? 0.4 : 1)),
    }));
    // Builds on base and not on counted, so neither the measured progress nor the filler goal is
    // stored. Without any sales the target is derived from 8000.
    context.records(GoalSchema).create({
      ...base,
      salespeople,
      teamConfiguration: { monthlyValueGoal: target(reached || 8000), useValueAsCriteria: true },
    });
  }
}

function makeReminders(context: Context, sales: readonly PedidoJson[]): void {
  // The seed depends on the organisation alone, but the dates still move with the clock through
  // inDays.
  const dice = makeDice(`${context.orgId}.reminders`);
  sales.forEach((order, index) => {
    const [line] = order.produtos ?? [];
    if (!line) return;
    // Passes a copy with one product and no services, so that other lines of the sale play no
    // part. The first six sales fall due within 0 to 5 days, the next three today, yesterday and
    // two days ago, and the rest in 6 to 25 days.
    remindOf(context, {
      ...order,
      produtos: [
        {
          ...line,
          recompraDias: dice.pick([15, 30, 45]),
          recompraEm: inDays(index < 6 ? dice.between(0, 5) : index < 9 ? -index + 6 : dice.between(6, 25)),
        },
      ],
      servicos: [],
    });
  });
  // With the earliest date first, the three reminders handled here are the ones longest due; the
  // second is shown as failed.
  for (const [index, reminder] of reminders(context)
    .list({ orderBy: [{ fieldName: "remindAt" }] })
    .entries()) {
    if (index > 2) break;
    const hasFailed = index === 1;
    // A reminder that is not due yet is given the present moment, so that none appears to be
    // handled in the future.
    const at = new Date(Math.min(Date.parse(reminder.remindAt!), Date.now())).toISOString();
    reminders(context).update(reminder.id!, {
      ...reminder,
      status: hasFailed ? "REPURCHASE_STATUS_FAILED" : "REPURCHASE_STATUS_SENT",
      channel: "whatsapp",
      handledAt: at,
      detail: hasFailed ? "Número sem WhatsApp." : "",
      history: [
        {
          at,
          title: hasFailed ? "Mensagem não enviada" : "Lembrete enviado por WhatsApp",
          detail: hasFailed ? "Número sem WhatsApp." : "",
        },
      ],
    });
  }
}

/**
 * The rules and coupon usages are made at every size, the rest only for the full sample.
 */
const sample: Sample = (context, size) => {
  makeRules(context);
  if (size !== "full") return;
  // Newest first, and the slices below do not overlap: reminders use the latest 14 sales, and
  // returns start from the 21st. With 20 sales or fewer there are no returns.
  const sales = context.records(PedidoSchema).list({
    match: { tipo: "ped", situacao: "FECHADO" },
    orderBy: [{ fieldName: "dataHoraFechamento", direction: "DESC" }],
    limit: 40,
  });
  // The goals come after the returns, so their targets are worked out from the data as the returns
  // have left it.
  context.transaction(() => {
    makeReturns(context, sales.slice(20));
    makeGoals(context);
    makeReminders(context, sales.slice(0, 14));
  });
};
export default sample;
