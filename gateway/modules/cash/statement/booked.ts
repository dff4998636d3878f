/** Money of a bank line that is booked already. */
import type { ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isSameCurrency } from "../../../../src/core/money/currencies.ts";
import { percentOf, toCents } from "../../../../src/core/money/money.ts";
import { neutralSources } from "../../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { accountOf } from "../shared/accounts.ts";
import { isStanding, transferMoney } from "../shared/movements.ts";
import { BANK_FEES } from "../shared/standardChart.ts";
import { lines, linesOf } from "../shared/statementLines.ts";
import { accountCalled } from "../shared/usualPlaces.ts";
import { type Asked, onDay, type Recogniser, type SameMoney } from "./asked.ts";
import { MOST_KEPT } from "./collected.ts";
import { mayStand } from "./counterparts.ts";
import { idOf, owedIn } from "./invoices.ts";
import { match } from "./matching.ts";
import { matchWithRest } from "./paying.ts";
import { ofSender, payersOf } from "./people.ts";
import { isNamedIn, namesOf, sendersOf } from "./names.ts";
import { AGAIN_DAYS, around, NEAR, TWIN_DAYS } from "./reach.ts";
import { groupsWith } from "./groupsAround.ts";
import { MOVED, movedHere } from "./takingBack.ts";

/** Finds a movement typed for the same payment, in this account or another one. */
function twinOf(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson | undefined {
  const { id: lineId, caixaId = "", valor, data = "", descricao = "" } = line;
  const currency = accountOf(context, caixaId).tipoMoeda;
  const movements = context.records(MovimentoCaixaSchema);
  const found = movements.list({
    match: { valor },
    conditions: around([data], TWIN_DAYS),
    orderBy: [{ fieldName: "createdAt" }],
  });
  /** Whether the movement is or was matched with another line. */
  const isTaken = (movement: MovimentoCaixaJson) =>
    [...lines(context).list({ match: { movimentoCaixaId: movement.id } }), ...linesOf(context, movement)].some(
      ({ id }) => id !== lineId,
    );
  const isSender = sendersOf(descricao, namesOf(payersOf(context, [line]).get(toCents(valor)) ?? []));
  const open = found.filter((movement) => {
    const { sourceKey, pessoaNome, aReceber } = movement;
    // For what was put on credit a title stands, which this money may pay.
    if (aReceber || !isSender(pessoaNome)) return false;
    // Leave out reversed movements, and those that earlier matches of this line have booked.
    return mayStand(context, movement) && !sourceKey?.includes(`extrato-${lineId}`) && !isTaken(movement);
  });
  return open.find(({ caixa }) => caixa === caixaId) ?? open.find((movement) => mayBeHere(context, movement, currency));
}

/** Whether a movement of another account can be money of this currency that has come to the statement's account. */
export const mayBeHere = (context: Context, movement: MovimentoCaixaJson, currency?: string): boolean =>
  !neutralSources.includes(movement.source ?? "") &&
  movement.tipoPagamento !== "DINHEIRO" &&
  isSameCurrency(movement.caixaTipoMoeda, currency) &&
  !movedHere(context, movement.id!).length;

/** Transfers a movement typed in another account to the statement's account, and answers the one there. */
export function bringHere(context: Context, line: ExtratoLancamentoJson, twin: MovimentoCaixaJson): MovimentoCaixaJson {
  const amount = toCents(line.valor);
  const [from, to] = amount > 0 ? [twin.caixa!, line.caixaId!] : [line.caixaId!, twin.caixa!];
  const sides = transferMoney(context, {
    from,
    to,
    items: [{ tipoPagamento: twin.tipoPagamento, amount: Math.abs(amount) }],
    source: MOVED,
    sourceId: twin.id!,
    key: newId(),
    descricao: `Está em outra conta: ${twin.descricao}`.slice(0, 200),
    createdAt: line.data,
    turnoId: "",
  });
  return sides.find(({ caixa }) => caixa === line.caixaId)!;
}

/** What was given back to whom the line names, though the bank has told nothing near of how it had come; and then how it had. */
function givenBack(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson | undefined {
  const { caixaId, valor, data = "" } = line;
  return context
    .records(MovimentoCaixaSchema)
    .list({ match: { caixa: caixaId, valor }, conditions: around([data], AGAIN_DAYS) })
    .find(
      (movement) =>
        (movement.reversedById ? mayStand(context, movement) : movement.reversesId) &&
        isNamedIn(line.descricao, movement.pessoaNome) &&
        !linesOf(context, movement).length,
    );
}

/**
 * What is booked in the account, has no line yet and may be this one: of its amount some days away, or else of its sender. He may have sent it with
 * something else, or the bank has kept a fee.
 */
function bookedAround(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson | undefined {
  const { id = "", caixaId, valor = 0, data = "" } = line;
  const isWay = { fieldName: "valor", operator: valor < 0 ? ("LT" as const) : ("GT" as const), value: "0" };
  const booked = (match: object, ...days: [before: number, after: number]) =>
    context
      .records(MovimentoCaixaSchema)
      .list({ match: { caixa: caixaId, ...match }, conditions: [...around([data], ...days), isWay] })
      .filter((one) => isStanding(one) && !one.sourceKey?.includes(id));
  const near = booked({}, NEAR.movement, NEAR.movement);
  const isEqual = (one: MovimentoCaixaJson) => one.valor === valor;
  const likely = [
    ...near.filter(isEqual),
    ...near.filter((one) => !isEqual(one)),
    ...booked({ valor }, AGAIN_DAYS, -NEAR.movement),
  ];
  // Asked of those alone that fit: in most accounts very much is booked.
  const isFree = (one: MovimentoCaixaJson) => !linesOf(context, one).length;
  return (
    ofSender(context, line, likely, ({ pessoaNome }) => pessoaNome).find(isFree) ??
    near.find((one) => isEqual(one) && !one.pessoaNome && isFree(one))
  );
}

/** A movement that was typed for this money, here or in another account. */
export const typedAlready: Recogniser = (asked) => {
  const { context, line } = asked;
  const twin = twinOf(context, line);
  return (
    twin && {
      question: `${asked.money()} já estão em "${twin.caixaNome}": ${twin.descricao} (${onDay(twin.createdAt)}).`,
      about: [twin.id],
      agree() {
        const movement = twin.caixa === line.caixaId ? twin : bringHere(context, line, twin);
        asked.match({ movimentoCaixaId: movement.id });
      },
    }
  );
};

/** Several movements, or one together with other lines. */
export const inSum: Recogniser = (asked) => {
  const { context, line, account } = asked;
  const isOwn = ({ lancamentoId }: SugestaoJson) => lancamentoId === line.id;
  const group = groupsWith(context, line).find((one) => one.some(isOwn));
  const own = group?.find(isOwn);
  return (
    own && {
      question: `${asked.money()} já estão em "${account.nome}": ${own.descricao} (${onDay(own.data)}).`,
      about: group!.flatMap(({ movimentoCaixaIds = [] }) => movimentoCaixaIds),
      agree: () => match(context, ...group!),
    }
  );
};

/** What was given back already, or what had come before that. */
export const takenBack: Recogniser = (asked) => {
  const returned = givenBack(asked.context, asked.line);
  return (
    returned && {
      question: `${asked.money()} já estão em "${asked.account.nome}": ${returned.descricao} (${onDay(returned.createdAt)}).`,
      about: [returned.id],
      agree: () => asked.match({ movimentoCaixaId: returned.id }),
    }
  );
};

/** A movement of the line's sender that has waited for its line, also with another amount. */
export const waitingForLine: Recogniser = (asked) => {
  const { context, line, account, invoices, paid } = asked;
  const booked = bookedAround(context, line);
  if (!booked) return undefined;
  const there = Math.abs(toCents(booked.valor));
  // Who owes more pays that with a smaller amount.
  if (there - percentOf(there, MOST_KEPT) > paid && invoices.length) return undefined;
  const known = `${asked.money(there)} já estão em "${account.nome}": ${booked.descricao} (${onDay(booked.createdAt)}).`;
  const kept = toCents(booked.valor) - toCents(line.valor);
  if (kept >= 0 && kept <= percentOf(there, MOST_KEPT)) {
    const fee = { descricao: `Tarifa: ${booked.descricao}`.slice(0, 200), ...accountCalled(context, BANK_FEES) };
    return {
      question: known + (kept ? ` A diferença de ${asked.money(kept)} fica como tarifa do banco.` : ""),
      about: [booked.id],
      agree: () => matchWithRest(context, line, [booked], [], fee),
    };
  }
  return there > paid ? sentLess(asked, known, booked) : sentMore(asked, known, booked);
};

/** Money of just this amount that was booked for somebody else, if it alone waits for a line: relatives pay for each other. */
export const bookedForOther: Recogniser = (asked) => {
  const { context, line, account } = asked;
  const { id = "", caixaId, valor, data = "" } = line;
  const [booked, ...others] = context
    .records(MovimentoCaixaSchema)
    .list({ match: { caixa: caixaId, valor }, conditions: around([data], TWIN_DAYS) })
    .filter((one) => isStanding(one) && !one.sourceKey?.includes(id) && !linesOf(context, one).length);
  const isAlone = !others.length && lines(context).count({ match: { caixaId, valor, situacao: "PENDENTE" } }) < 2;
  return booked && isAlone
    ? {
        question:
          `${asked.money()} já estão em "${account.nome}": ${booked.descricao}` +
          ` (${[booked.pessoaNome, onDay(booked.createdAt)].filter(Boolean).join(", ")}).`,
        about: [booked.id],
        agree: () => asked.match({ movimentoCaixaId: booked.id }),
      }
    : undefined;
};

const sentLess = (asked: Asked, known: string, { id, valor }: MovimentoCaixaJson): SameMoney => ({
  question: `${known} Esta linha tem ${asked.money(Math.abs(toCents(valor)) - asked.paid)} a menos.`,
  about: [id],
  agree() {
    throw invalid(
      "Se o resto vier em outra linha, concilie as duas juntas. Se não vier, corrija o valor do pagamento.",
    );
  },
});

function sentMore(asked: Asked, known: string, booked: MovimentoCaixaJson): SameMoney {
  const { context, line, invoices, paid } = asked;
  const more = paid - Math.abs(toCents(booked.valor));
  const left = more - owedIn(invoices);
  const [first] = invoices;
  const paying = first ? ` Os outros ${asked.money(more)} pagam o que está em aberto com ${first.name}` : "";
  const rest =
    left > 0 ? `${first ? ", e" : " Os outros"} ${asked.money(left)} são lançados como você descreveu.` : ".";
  return {
    question: known + paying + rest,
    about: [booked.id, ...invoices.map(idOf)],
    agree: (said) => matchWithRest(context, line, [booked], invoices, said),
  };
}
