/**
 * Settles card sales that were rung up as cash: moves them once from cash to the card's payment method, and makes the titles
 * that the acquirer owes. Can be undone.
 */
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import {
  AcertoSchema,
  type AcertaRequestJson,
  type AcertoJson,
  type VendaCartaoJson,
} from "#schema/vendacartao/venda_cartao_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isForeign } from "../../../src/core/money/currencies.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { fromCents, share, sum, toCents } from "../../../src/core/money/money.ts";
import { cardTypeText, scheduleOf } from "../../../src/modules/cash/shared/cardSales.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { makeTitles, takeBackTitles, type TitleLine } from "../titles/shared/titles.ts";
import { cardSales, matchDay } from "./cardSales.ts";
import { accountOf, accountUntilPaid } from "./shared/accounts.ts";
import { closingOf, recount } from "./shared/counted.ts";
import { explain } from "./shared/explained.ts";
import { closings } from "./shared/drawer.ts";
import { postMovement, reverseMovement } from "./shared/movements.ts";
import { drawerOfTurn, turnAt } from "./shared/turns.ts";
import { usualPlaces } from "./shared/usualPlaces.ts";
import { payByEarlierPayout } from "./statement/correctedCards.ts";

/**
 * Movements carry this as their source and titles as their origem. undoSettlement looks titles up
 * by the same value, so a changed text would no longer match titles that are already stored.
 */
const SOURCE = "CARTAO" as const;
export const settlements = (context: Context) => context.records(AcertoSchema);

const saleLabel = ({ valorBruto, tipoPagamento, nsu }: VendaCartaoJson) =>
  `A venda de ${formataDinheiro(valorBruto)} (${cardTypeText(tipoPagamento)}${nsu ? `, NSU ${nsu}` : ""})`;

/**
 * The state is looked up before the day, so a cancelled sale of another day is refused as
 * cancelled. A state outside the table, such as SITUACAO_PENDENTE, passes on to the day check.
 * settle calls this after matchDay, because matching can change the state that is judged here.
 */
function demandOpen(sale: VendaCartaoJson, day: string): void {
  const reasons: Partial<Record<NonNullable<VendaCartaoJson["situacao"]>, string>> = {
    SITUACAO_CONCILIADA: "já está no caixa como cartão. Acertada, ela sairia do dinheiro outra vez.",
    SITUACAO_ACERTADA: "já foi acertada.",
    SITUACAO_CANCELADA: "foi cancelada.",
  };
  const reason = reasons[sale.situacao!] ?? (dayOf(sale.dataHora!) === day ? undefined : `não é de ${dayText(day)}.`);
  if (reason) throw invalid(`${saleLabel(sale)} ${reason}`, "vendaIds");
}

/**
 * The type is compared as well as the id, because the id comes from the request: a method that
 * exists but is registered for another tipoPagamento is refused too.
 */
function methodFor(context: Context, tipoPagamento: string, id = ""): PaymentMethodJson {
  const method = context.records(PaymentMethodSchema).find(id);
  if (!method)
    throw invalid(
      `A forma de pagamento escolhida para ${cardTypeText(tipoPagamento)} não está mais no cadastro.`,
      "formas",
    );
  if (method.tipoPagamento !== tipoPagamento)
    throw invalid(`${method.nome} não recebe ${cardTypeText(tipoPagamento)}. Escolha outra forma.`, "formas");
  return method;
}

/** The account for payments in cash. */
const cashAccount = (context: Context) => {
  // Only methods that move the cash account and are not in a foreign currency count. The one
  // marked padrao wins, else the first in the list; with none at all, accountOf receives undefined
  // with "VENDAS".
  const methods = context
    .records(PaymentMethodSchema)
    .list({ match: { tipoPagamento: "DINHEIRO" } })
    .filter(({ naoMovimentaCaixa, tipoMoedaBaixa }) => !naoMovimentaCaixa && !isForeign(tipoMoedaBaixa));
  return accountOf(context, (methods.find(({ padrao }) => padrao) ?? methods[0])?.caixaId, "VENDAS");
};

interface Group {
  sales: VendaCartaoJson[];
  method: PaymentMethodJson;
  tipoPagamento: string;
  /** Id of the turn in which the money was taken. */
  turnoId: string;
}

/**
 * Posts one pair of movements for the whole group, not one per sale: sales of 30.00 and 20.00 give
 * an exit of -5000 cents from cash and an entry of 5000 in the method's account. The movements
 * come before the sales are updated, since each sale stores the id of the entry. Returns the ids
 * of the movements, which the settlement keeps for its undoing.
 */
function moveGroup(
  context: Context,
  acertoId: string,
  { sales, method, tipoPagamento, turnoId }: Group,
  index: number,
): string[] {
  const amount = sales.reduce((sum, { valorBruto }) => sum + toCents(valorBruto), 0);
  const closing = turnoId ? closingOf(context, turnoId) : undefined;
  // Once the closing of a turn is accepted, its figures are decided. The movements are then posted
  // without a turn, and explain ties them to the closing further down.
  const isDecided = closing?.situacao === "ACEITO";
  const gaveta = turnoId && drawerOfTurn(context, turnoId);
  const text = `Acerto de cartão: ${sales.length} ${sales.length === 1 ? "venda" : "vendas"} em ${method.nome}`;
  // Both movements share these fields. The time is that of the group's latest sale: settle sorts
  // by dataHora before grouping, and Map.groupBy keeps that order and makes no empty group, so
  // at(-1) finds a sale.
  const posting = {
    source: SOURCE,
    sourceId: acertoId,
    turnoId: isDecided ? "" : turnoId,
    createdAt: sales.at(-1)!.dataHora,
    descricao: text.slice(0, 200),
    ...usualPlaces(context, true),
  };
  // The key joins settlement, group index and direction, so the two movements of a group, and
  // those of different groups in one settlement, have distinct keys.
  const exit = postMovement(context, {
    ...posting,
    account: cashAccount(context).id,
    amount: -amount,
    gaveta,
    key: `${acertoId}:${index}:saida`,
    tipoPagamento: "DINHEIRO",
  });
  // A method that does not move the cash account gets no entry. The cash still leaves through the
  // exit, and the sales then store an empty movimentoCaixaId.
  const entry = method.naoMovimentaCaixa
    ? undefined
    : postMovement(context, {
        ...posting,
        account: accountUntilPaid(context, method.caixaId, "VENDAS").id,
        amount,
        key: `${acertoId}:${index}:entrada`,
        tipoPagamento,
        formaPagamentoId: method.id,
        formaPagamentoNome: method.nome,
        aReceber: true,
      });
  // The new state makes demandOpen refuse these sales in a later settlement. The id in acertoId
  // already exists here, although settle creates the settlement record only after all groups have
  // moved.
  for (const { id, ...sale } of sales) {
    cardSales(context).update(id!, {
      ...sale,
      id,
      situacao: "SITUACAO_ACERTADA",
      acertoId,
      movimentoCaixaId: entry?.id ?? "",
    });
  }
  const owed = sales.flatMap((sale) => owe(context, sale, method));
  const moved = [exit, ...(entry ? [entry] : [])];
  // The acceptance has corrected the same money: it must not move twice.
  if (isDecided) for (const movement of moved) explain(context, closings(context).get(closing.id!), movement);
  payByEarlierPayout(context, entry, owed);
  return moved.map(({ id }) => id!);
}

/** Makes a title for each instalment that the acquirer owes, less its fee. */
function owe(context: Context, sale: VendaCartaoJson, method: PaymentMethodJson): ContasJson[] {
  const customer = sale.pedidoId ? context.records(PedidoSchema).find(sale.pedidoId)?.pessoa : undefined;
  const parts = scheduleOf(sale, method);
  // Splits the gross cents of the sale over the instalments, going by the valorBruto of each. The
  // result follows the order of parts, which is why the loop below reads it by index.
  const sold = share(
    toCents(sale.valorBruto),
    parts.map(({ valorBruto }) => valorBruto),
  );
  return parts.flatMap(({ parcela, valorLiquido, dataPrevista }, index) => {
    // An instalment with nothing left after the fee gets no title but still counts in the total:
    // if the second of three is zero, the titles read 1/3 and 3/3.
    if (toCents(valorLiquido) <= 0) return [];
    // The key is sale id and instalment number, such as "abc-2" for the second instalment of sale
    // "abc". undoSettlement builds the same text to find the title, so both places must change
    // together. The debtor is the acquirer; the customer of the order is only the reference
    // person.
    const line: TitleLine = {
      key: `${sale.id}-${parcela}`,
      descricao: `Venda em cartão de ${dayText(dayOf(sale.dataHora!))}${sale.nsu ? `, NSU ${sale.nsu}` : ""}`,
      valor: valorLiquido,
      valorVendido: fromCents(sold[index]!),
      vencimento: dataPrevista,
      parcela: parts.length > 1 ? `${parcela}/${parts.length}` : "",
      parcelas: parts.length,
      tipoPagamento: sale.tipoPagamento,
      numDocumento: sale.nsu,
      pessoaId: method.adquirenteId,
      pessoaNome: method.adquirenteNome || sale.adquirenteNome || method.nome,
      pessoaCpfCnpj: method.adquirenteCnpj || sale.adquirenteCnpj,
      pessoaReferenciaId: customer?.id,
      pessoaReferenciaNome: customer?.nome,
      pessoaReferenciaCpfCnpj: customer?.cpfCnpj,
      formaPagamentoPadrao: { formaPagamentoId: method.id, formaPagamentoNome: method.nome },
    };
    return makeTitles(context, { tipo: "rec", origem: SOURCE, origemId: line.key }, [line]);
  });
}

export function settle(
  context: Context,
  { data, usuarioCaixaId = "", usuarioCaixaNome, vendaIds = [], formas = [] }: AcertaRequestJson,
): AcertoJson {
  if (!data) throw invalid("Informe o dia das vendas.", "data");
  if (!usuarioCaixaId) throw invalid("Escolha o usuário do caixa que recebeu as vendas.", "usuarioCaixaId");
  const day = dayOf(data);
  return context.transaction(() => {
    // Match the day first: the sale may have been changed to a card at the till.
    matchDay(context, day);
    // The Set drops repeated ids, so a sale sent twice is moved and totalled once.
    const sales = [...new Set(vendaIds)].map((id) => cardSales(context).get(id));
    if (!sales.length) throw invalid("Selecione as vendas para acertar.", "vendaIds");
    for (const sale of sales) demandOpen(sale, day);
    // Types sent without a formaPagamentoId are left out. If a type is sent twice, the last method
    // wins.
    const methods = new Map(
      formas.flatMap(({ tipoPagamento = "", formaPagamentoId }) =>
        formaPagamentoId ? [[tipoPagamento, methodFor(context, tipoPagamento, formaPagamentoId)]] : [],
      ),
    );
    // Sales whose type has no chosen method are skipped without an error and stay open; the
    // record's vendaIds and valor cover only the chosen ones. The request fails only if none
    // remain.
    const chosen = sales
      .filter(({ tipoPagamento = "" }) => methods.has(tipoPagamento))
      .toSorted((a, b) => a.dataHora!.localeCompare(b.dataHora!));
    if (!chosen.length) throw invalid("Escolha a forma de pagamento da maquininha.", "formas");
    const turnOf = ({ dataHora }: VendaCartaoJson) => turnAt(context, usuarioCaixaId, dataHora!)?.id ?? "";
    // One group per turn and card type, because each movement has a single turn and a single
    // method. Two types in one turn plus a sale outside any turn make three groups. A sale without
    // a turn has a key starting with "|", which splits back into an empty turnoId.
    const groups = [...Map.groupBy(chosen, (sale) => `${turnOf(sale)}|${sale.tipoPagamento}`)].map(
      ([key, own]): Group => {
        const [turnoId, tipoPagamento] = key.split("|");
        return { sales: own, method: methods.get(tipoPagamento)!, tipoPagamento, turnoId };
      },
    );
    // The id is made before the record, since the movements, their keys and the sales refer to it.
    const id = newId();
    const movimentoIds = groups.flatMap((group, index) => moveGroup(context, id, group, index));
    // Runs after every group has posted, because one turn can appear in several groups and its
    // count must include all their movements.
    for (const { turnoId } of groups) recount(context, turnoId);
    const tipos = [...Map.groupBy(chosen, ({ tipoPagamento }) => tipoPagamento!)].map(([tipoPagamento, own]) => {
      const { id: formaPagamentoId, nome: formaPagamentoNome } = methods.get(tipoPagamento)!;
      return { tipoPagamento, valor: total(own), formaPagamentoId, formaPagamentoNome };
    });
    const { user } = context.caller;
    // Noon keeps the calendar day through the conversion to UTC: at three hours behind UTC it is
    // stored as 15:00 of the same day, whereas midnight ahead of UTC would fall on the day before.
    return settlements(context).create(
      {
        userId: user?.id,
        userName: user?.name,
        data: new Date(`${day}T12:00:00`).toISOString(),
        usuarioCaixaId,
        usuarioCaixaNome,
        valor: total(chosen),
        tipos,
        vendaIds: chosen.map((sale) => sale.id!),
        movimentoIds,
      },
      id,
    );
  });
}

const total = (sales: readonly VendaCartaoJson[]) => sum(sales.map(({ valorBruto }) => valorBruto));

/** Undoes a settlement; refused if one of its titles is paid. */
export function undoSettlement(context: Context, id: string): AcertoJson {
  return context.transaction(() => {
    const settlement = settlements(context).get(id);
    // A second undo returns the record as it stands, so movements are not reversed twice.
    if (settlement.desfeito) return settlement;
    const reason = "Acerto de cartão desfeito";
    for (const saleId of settlement.vendaIds ?? []) {
      const { id: _, ...sale } = cardSales(context).get(saleId);
      // Takes the highest instalment number the sale can show: parcelas of 3 with a receipt
      // numbered 4 gives 4, and a sale with neither gives 1. The loop may thus name an instalment
      // for which owe made no title.
      const count = Math.max(1, sale.parcelas ?? 1, ...(sale.recebimentos ?? []).map(({ parcela = 0 }) => parcela));
      for (let part = 1; part <= count; part++)
        takeBackTitles(context, { origem: SOURCE, origemId: `${saleId}-${part}` }, reason);
      // If the acquirer cancelled the sale while it was settled, it becomes cancelled now and the
      // flag is cleared. Otherwise it is pending and can be settled again.
      const situacao = sale.canceladaNaAdquirente ? "SITUACAO_CANCELADA" : "SITUACAO_PENDENTE";
      cardSales(context).update(saleId, {
        ...sale,
        id: saleId,
        situacao,
        acertoId: "",
        movimentoCaixaId: "",
        canceladaNaAdquirente: false,
      });
    }
    const movements = context.records(MovimentoCaixaSchema);
    const turns = new Set<string>();
    for (const movementId of settlement.movimentoIds ?? []) {
      const { turnoId = "" } = movements.get(movementId);
      // A turn may have been accepted after the settlement. Its reversal is then posted without a
      // turn, which leaves the accepted count as it was; only turns not yet accepted are
      // recounted.
      const isCounted = Boolean(turnoId) && closingOf(context, turnoId)?.situacao !== "ACEITO";
      reverseMovement(context, movementId, reason, { turnoId: isCounted ? turnoId : "" });
      if (isCounted) turns.add(turnoId);
    }
    for (const turnoId of turns) recount(context, turnoId);
    return settlements(context).update(id, {
      ...settlement,
      desfeito: true,
      desfeitoEm: new Date().toISOString(),
      desfeitoPor: context.caller.user?.name ?? "Sistema",
    });
  });
}
