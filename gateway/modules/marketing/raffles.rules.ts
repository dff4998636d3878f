/** Raffles: sales get coupons when they are closed, and lose them when they are reopened or cancelled. */
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import {
  CupomSchema,
  SorteioSchema,
  SorteioService,
  type CupomJson,
  type SorteioJson,
} from "#schema/sorteio/sorteio_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Layout } from "../../../src/modules/reports/shared/layout.ts";
import { rollFoot, rollHead } from "../../../src/modules/reports/shared/parts.ts";
import { Context, isOwnToday } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { invalid } from "../../core/errors.ts";
import { defineEvent } from "../../core/notifications.ts";
import { followRecords, newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changedHands, orders } from "../orders/shared/orders.ts";
import { finishedReturnsOf, returns } from "../policies/shared/returns.ts";

const service = SorteioService.method;
const coupons = (context: Context) => context.records(CupomSchema);

/** Most coupons of one sale in all raffles together: somebody prints and hands them out while others wait. */
const MOST_COUPONS = 100;

const runs = ({ inicio = "", fim = "" }: SorteioJson, day: string) =>
  (!inicio || inicio <= day) && (!fim || fim >= day);

/** Coupons of the raffles that ran when the sale was closed. One that was open for a while gets back the numbers that its customer knows. */
function earn(context: Context, order: PedidoJson): PedidoJson {
  const day = dayOf(order.dataHoraFechamento!);
  let left = MOST_COUPONS;
  const earned = context
    .records(SorteioSchema)
    .list()
    .filter((raffle) => runs(raffle, day))
    .flatMap(({ id = "", aCada: current = 0 }) => {
      const former = coupons(context).list({
        match: { sorteioId: id, pedidoId: order.id! },
        orderBy: [{ fieldName: "numero" }],
      });
      // The customer holds what the raffle promised when he bought.
      const aCada = former[0]?.aCada ?? current;
      const each = toCents(aCada);
      const count = each > 0 ? Math.min(left, Math.floor(toCents(order.valorTotal) / each)) : 0;
      left -= count;
      let numero = 0;
      return Array.from({ length: count }, (_, place) => {
        const known = former[place];
        if (known) {
          coupons(context).update(known.id!, { ...known, pessoaNome: order.pessoa?.nome, anuladoEm: undefined });
          return { id, cupomId: known.id };
        }
        // Those of one sale follow each other: to draw each number takes longer than to store its coupon.
        numero = numero ? numero + 1 : coupons(context).nextNumber("numero", { sorteioId: id });
        const cupomId = newId();
        coupons(context).create(
          {
            sorteioId: id,
            numero,
            aCada,
            pedidoId: order.id,
            pedidoNumero: order.numero,
            pessoaNome: order.pessoa?.nome,
          },
          cupomId,
        );
        return { id, cupomId };
      });
    });
  return { ...order, cuponsSorteios: earned };
}

function lose(context: Context, order: PedidoJson): PedidoJson {
  const anuladoEm = new Date().toISOString();
  for (const coupon of coupons(context).list({ match: { pedidoId: order.id! } }))
    if (!coupon.anuladoEm) coupons(context).update(coupon.id!, { ...coupon, anuladoEm });
  return { ...order, cuponsSorteios: [] };
}

/** Withdraws the last coupons of a sale after a return, and gives them back if the return is undone. */
function followReturn(context: Context, orderId: string): void {
  const order = orders(context).find(orderId);
  const earned = coupons(context).list({ match: { pedidoId: orderId }, orderBy: [{ fieldName: "numero" }] });
  if (order?.situacao !== "FECHADO" || !earned.length) return;
  const left = finishedReturnsOf(context, orderId).reduce(
    (cents, { total }) => cents - toCents(total),
    toCents(order.valorTotal),
  );
  // Leave out coupons that the sale had when it was closed with a higher total.
  const own = new Set(order.cuponsSorteios?.map(({ cupomId }) => cupomId));
  const places = new Map<string, number>();
  for (const coupon of earned.filter(({ id }) => own.has(id))) {
    const { sorteioId = "", aCada = 0, anuladoEm } = coupon;
    const place = (places.get(sorteioId) ?? 0) + 1;
    places.set(sorteioId, place);
    const isEarned = place * toCents(aCada) <= left;
    if (isEarned === Boolean(anuladoEm))
      coupons(context).update(coupon.id!, { ...coupon, anuladoEm: isEarned ? undefined : new Date().toISOString() });
  }
}

followRecords((store, { typeName }, { org, id }) => {
  if (typeName !== DevolucaoSchema.typeName) return;
  const context = new Context(store, { orgId: org });
  const { vendaId = "" } = returns(context).find(id) ?? {};
  if (vendaId) followReturn(context, vendaId);
});

joinSales("raffles", {
  stored: (context, order, before) => {
    // Coupons of a sale without a name belong to whoever holds them.
    if (!changedHands(order, before) || !before.pessoa?.nome) return;
    for (const coupon of coupons(context).list({ match: { pedidoId: order.id! } }))
      coupons(context).update(coupon.id!, { ...coupon, pessoaNome: order.pessoa?.nome });
  },
  // Act only when the sale is closed or reopened.
  complete: (context, order, before) => {
    const [is, was] = [order.situacao === "FECHADO", before?.situacao === "FECHADO"];
    if (is !== was && !documentType(order.tipo).isOffer) return is ? earn(context, order) : lose(context, order);
    // Take the coupons from the stored sale: a copy has none, and an older page must not remove them.
    return order.cuponsSorteios || before?.cuponsSorteios
      ? { ...order, cuponsSorteios: before?.cuponsSorteios ?? [] }
      : order;
  },
});

const demandDays = ({ inicio = "", fim = "" }: SorteioJson = {}) => {
  if (inicio && fim && fim < inicio) throw invalid("O sorteio termina antes de começar.", "fim");
};
rule(service.create, (request, _context, generic) => (demandDays(request.sorteio), generic(request)));

const changed = defineEvent({
  key: "vendas.sorteio.valor",
  name: "Outro valor por cupom de sorteio",
  description: "Quem mudou quanto um cliente precisa comprar por cupom de um sorteio que já começou",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

/** At another amount for a minute, a friend gets more coupons than all others together. */
rule(service.update, (request, context, generic) =>
  context.transaction(() => {
    demandDays(request.sorteio);
    const { id = "", aCada: before } = context.records(SorteioSchema).get(request.id || request.sorteio?.id || "");
    const answer = generic(request);
    const { nome, aCada } = answer.sorteio!;
    const isRunning = coupons(context).exists({ match: { sorteioId: id } });
    if (aCada !== before && isRunning && !context.can("vendas.pedido.estorno")) {
      const names = [`de ${formataDinheiro(before)} para ${formataDinheiro(aCada)}`];
      const titleOf = () => `${context.user.name} mudou o valor por cupom do sorteio ${nome}`;
      countOfDay(context, changed, { about: id, names, titleOf });
    }
    return answer;
  }),
);
/** Refuses to delete a raffle before its end, since customers have coupons. */
rule(service.delete, (request, context, generic) => {
  const { id = "", fim = "" } = context.records(SorteioSchema).get(request.id!);
  const held = coupons(context).count({ match: { sorteioId: id, anuladoEm: undefined } });
  if (held && !(fim && fim < dayOf(new Date())))
    throw invalid(
      `${countText(held, "cupom deste sorteio está", "cupons deste sorteio estão")} com clientes. Informe o dia em que ele termina, e exclua-o depois.`,
      "id",
    );
  return generic(request);
});

const layout: Layout = {
  page: { size: "80mm" },
  header: rollHead,
  // Each coupon ends with a line of its own.
  footer: rollFoot.slice(1),
  content: [
    {
      each: "cupons",
      content: [
        { text: "{sorteio}", bold: true, align: "center", size: 12, space: 3 },
        { text: "Cupom nº {numero}", bold: true, align: "center", size: 16 },
        { when: "cliente", text: "{cliente}", align: "center" },
        { text: "Venda {venda} · {data|data}", align: "center", size: 8 },
        { when: "via", text: "{via}", align: "center", size: 8 },
        { when: "texto", text: "{texto}", align: "center", space: 2 },
        { line: "dashed", space: 3 },
      ],
    },
  ],
};

const printed = defineEvent({
  key: "vendas.sorteio.impresso",
  name: "Cupons de sorteio impressos depois",
  description: "Quem imprimiu cupons de vendas de colegas ou de outro dia, que podem não chegar ao cliente",
  group: "vendas",
  permission: "vendas.sorteio.altera",
});

/** Whoever sells hands out the coupons at once. Later on somebody may look for the number that was drawn. */
function tellPrinted(context: Context, raffle: SorteioJson, own: readonly CupomJson[]): void {
  if (context.can("vendas.sorteio.altera")) return;
  const names = own.filter((coupon) => !isOwnToday(context, coupon)).map(({ numero }) => `nº ${numero}`);
  if (!names.length) return;
  const titleOf = (count: number) =>
    `${context.user.name} imprimiu ${countText(count, "cupom", "cupons")} de ${raffle.nome} de colegas ou de outro dia`;
  countOfDay(context, printed, { about: raffle.id!, names, titleOf, callsFrom: 2 });
}

/** Prints coupons, for users who may see sales. A second one says so, since a sale without a name pays whoever holds the paper. */
rule(service.imprimir, ({ id = "", cuponsIds = [] }, context) => {
  if (
    !(["vendas.sorteio.consulta", "vendas.pedido.consulta", "vendas.pdv.consulta"] as const).some((right) =>
      context.can(right),
    )
  )
    context.demand("vendas.sorteio.consulta");
  const raffle = context.records(SorteioSchema).get(id);
  const own = [...new Set(cuponsIds)]
    .flatMap((cupomId) => coupons(context).find(cupomId) ?? [])
    .filter(({ sorteioId, anuladoEm }) => sorteioId === id && !anuladoEm);
  const [impressoEm, impressoPor] = [new Date().toISOString(), context.user.name ?? ""];
  context.transaction(() => {
    for (const coupon of own) coupons(context).update(coupon.id!, { ...coupon, impressoEm, impressoPor });
    tellPrinted(context, raffle, own);
  });
  const by = (when: string, who = "") => `${formatDatetime(when, "DD/MM/YYYY HH:mm")} por ${who}`;
  const cupons = own.map(({ numero = 0, pessoaNome, pedidoNumero, createdAt, ...before }) => ({
    sorteio: raffle.nome,
    numero: String(numero).padStart(6, "0"),
    cliente: pessoaNome,
    venda: String(pedidoNumero ?? ""),
    data: createdAt,
    via: before.impressoEm
      ? `2ª via de ${by(impressoEm, impressoPor)}; a anterior, de ${by(before.impressoEm, before.impressoPor)}`
      : `Impresso em ${by(impressoEm, impressoPor)}`,
    texto: raffle.cupomImpressao,
  }));
  return { response: { id, data: JSON.stringify({ template: layout, cupons }) } };
});

rule(service.listCupons, ({ id = "", filter = {} }, context) => {
  context.records(SorteioSchema).get(id);
  return {
    cupomList: coupons(context).list({
      limit: 50,
      ...filter,
      match: { sorteioId: id },
      orderBy: [{ fieldName: "numero", direction: "DESC" }],
    }),
    total: coupons(context).count({ match: { sorteioId: id } }),
    anulados: coupons(context).count({
      match: { sorteioId: id },
      conditions: [{ fieldName: "anuladoEm", operator: "NOT_NULL" }],
    }),
  };
});
