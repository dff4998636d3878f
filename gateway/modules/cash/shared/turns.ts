/**
 * Turns of the till, from opening to closing. A turn begins when somebody opens it, or with its first movement, so that no
 * sale is left out. Operators have turns of their own if the settings say so.
 */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { TurnoCaixaSchema, type TurnoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { Context } from "../../../core/context.ts";
import { forbidden } from "../../../core/errors.ts";
import { members } from "../../../core/notifications.ts";
import type { Records } from "../../../core/records.ts";
import { daySpan } from "../../../core/zone.ts";

export const turns = (context: Context): Records<typeof TurnoCaixaSchema> => context.records(TurnoCaixaSchema);

export const hasOwnTills = (context: Context) =>
  Boolean(context.records(ConfigSchema).find(context.orgId)?.vendas?.caixaPorUsuario);

/** The drawer that all operators share. */
export const SHARED_DRAWER = "LOJA";

/** The drawer whose cash a turn counts. */
export const drawerOf = ({ operadorId }: TurnoCaixaJson): string => operadorId || SHARED_DRAWER;
/** The same, by the id of the turn. */
export const drawerOfTurn = (context: Context, turnoId = ""): string => drawerOf(turns(context).get(turnoId));

/** The drawer that the caller opens. */
export const ownDrawerId = (context: Context): string =>
  (hasOwnTills(context) && context.caller.user?.id) || SHARED_DRAWER;

/** The caller's own open turn, if operators have their own. */
export const ownDrawer = (context: Context): TurnoCaixaJson | undefined =>
  context.caller.user?.id
    ? turns(context).first({ match: { aberto: true, operadorId: context.caller.user.id } })
    : undefined;

/** The caller's open turn. A shared one from before the settings were changed goes on until it is closed. */
export function currentTurn(context: Context): TurnoCaixaJson | undefined {
  return ownDrawer(context) ?? turns(context).first({ match: { aberto: true, operadorId: "" } });
}

const LONGEST_PAUSE = 8 * 3_600_000;

/** Permissions of which any allows opening and closing the till. */
const tillRights = ["vendas.pedido.cria", "vendas.pedido.altera", "financeiro.movimento_caixa.cria"] as const;

export function demandTill(context: Context): void {
  if (!tillRights.some((key) => context.can(key)))
    throw forbidden("Você não tem permissão para operar o caixa.", tillRights[0]);
}

/**
 * Open turns that were abandoned: their operator has left the company or its tills, or went home without closing. No other
 * user's sales go into them.
 */
export function leftTurns(context: Context): (TurnoCaixaJson & { isForgotten: boolean })[] {
  const { store, orgId } = context;
  const here = new Map(members(context).map((user) => [user.id, new Context(store, { user, orgId })]));
  const mayClose = (operator?: Context) => tillRights.some((key) => operator?.can(key));
  // Allow for shifts through midnight.
  const start = new Date(Math.min(daySpan(today())!.start, Date.now() - LONGEST_PAUSE)).toISOString();
  const isIdle = ({ id = "", inicio = "" }: TurnoCaixaJson) =>
    inicio < start &&
    !context.records(MovimentoCaixaSchema).exists({
      match: { turnoId: id },
      conditions: [{ fieldName: "createdAt", fieldType: "DATE_TIME", operator: "GTE", value: start }],
    });
  return turns(context)
    .list({ match: { aberto: true } })
    .filter((turn) => turn.operadorId && (!mayClose(here.get(turn.operadorId)) || isIdle(turn)))
    .map((turn) => ({ ...turn, isForgotten: here.has(turn.operadorId) }));
}

export function beginTurn(context: Context): TurnoCaixaJson {
  const { user } = context.caller;
  return turns(context).create({
    operadorId: hasOwnTills(context) ? user?.id : "",
    operadorNome: user?.name ?? "Sistema",
    inicio: new Date().toISOString(),
    aberto: true,
  });
}

/** The caller's open turn; begins one if there is none. */
export const joinTurn = (context: Context): TurnoCaixaJson => currentTurn(context) ?? beginTurn(context);

/**
 * The turn in which an operator, or the shared till, took money at that moment; else the nearest of the day, since a card is
 * often paid just before the sale that begins the turn.
 */
export function turnAt(context: Context, operadorId: string, moment: string): TurnoCaixaJson | undefined {
  const day = daySpan(dayOf(moment))!;
  const conditions = [
    { fieldName: "inicio", fieldType: "DATE_TIME", operator: "LTE", value: new Date(day.end).toISOString() },
  ] as const;
  const begun = turns(context).list({
    match: { operadorId: [operadorId, ""] },
    conditions: [...conditions],
    orderBy: [{ fieldName: "inicio", direction: "DESC" }],
    limit: 20,
  });
  const time = Date.parse(moment);
  const distance = ({ inicio, fim, aberto }: TurnoCaixaJson) =>
    Math.max(0, Date.parse(inicio!) - time, aberto ? 0 : time - Date.parse(fim!));
  return begun
    .filter(({ aberto, fim }) => aberto || Date.parse(fim!) >= day.start)
    .sort((a, b) => distance(a) - distance(b))[0];
}

/** The ids of a turn and of those that it includes, by which its movements are found. */
export const turnIds = ({ id, inclui = [] }: TurnoCaixaJson): string[] => [id!, ...inclui];

/** The open turn that includes this one, and will count its money. */
export const stillOpen = (context: Context, turnId = ""): TurnoCaixaJson | undefined =>
  turnId
    ? turns(context)
        .list({ match: { aberto: true } })
        .find((turn) => turnIds(turn).includes(turnId))
    : undefined;

/** Totals of the turn's movements by payment type. */
export function totalsOf(context: Context, turn: TurnoCaixaJson): Map<string, Cents> {
  const movements = context.records(MovimentoCaixaSchema);
  const turnoId = turnIds(turn);
  const kinds = movements.countValues({ fieldName: "tipoPagamento" }, { match: { turnoId } }).keys();
  return new Map(
    [...kinds].map((tipoPagamento) => [
      tipoPagamento,
      toCents(movements.sum("valor", { match: { turnoId, tipoPagamento } })),
    ]),
  );
}

export const cashIn = (context: Context, turn: TurnoCaixaJson): Cents =>
  toCents(
    context
      .records(MovimentoCaixaSchema)
      .sum("valor", { match: { turnoId: turnIds(turn), tipoPagamento: "DINHEIRO" } }),
  );

/** Reopens the turn of a rejected closing, or adds it to the one that is open now. */
export function resumeTurn(context: Context, turnId: string): void {
  const turn = turns(context).get(turnId);
  const next = turns(context).first({ match: { aberto: true, operadorId: turn.operadorId ?? "" } });
  if (!next) {
    turns(context).update(turnId, { ...turn, aberto: true, fim: undefined });
    return;
  }
  const inclui = [...(next.inclui ?? []), ...turnIds(turn)];
  turns(context).update(next.id!, {
    ...next,
    inicio: turn.inicio,
    comAbertura: next.comAbertura || turn.comAbertura,
    faltouNaAbertura: sum([next.faltouNaAbertura, turn.faltouNaAbertura]),
    usouDeAntes: sum([next.usouDeAntes, turn.usouDeAntes]),
    inclui,
  });
}
