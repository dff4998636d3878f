/**
 * Cash and the drawers in which it lies. A drawer is that of a user, or the one that all share; each piece of cash names
 * its own. Cash in none was imported, or somebody has said that it no longer lies there.
 */
import {
  FechamentoCaixaSchema,
  type FechamentoCaixaJson,
  type TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";
import { members } from "../../../core/notifications.ts";
import { newId, type Records } from "../../../core/records.ts";
import { accountOf, cashAccounts } from "./accounts.ts";
import { daySpan } from "../../../core/zone.ts";
import { balanceOf, bounded } from "./balances.ts";
import { book, type Place } from "./booking.ts";
import { cashIn, currentTurn, drawerOf, hasOwnTills, ownDrawerId, SHARED_DRAWER, stillOpen, turns } from "./turns.ts";

/** Of cash that left one of several drawers: nobody knows which, until a count lacks it. */
export const SOME_DRAWER = "ALGUMA";

export const closings = (context: Context): Records<typeof FechamentoCaixaSchema> =>
  context.records(FechamentoCaixaSchema);

export const cashLine = ({ apuracoes }: FechamentoCaixaJson) =>
  apuracoes?.find(({ modalidade }) => modalidade === "DINHEIRO");

const drawerOfClosing = (context: Context, { turnoId = "" }: FechamentoCaixaJson): string =>
  drawerOf(turns(context).find(turnoId) ?? {});

/** Closings on which nobody has decided, by drawer, the newest first. */
const allWaiting = (context: Context): Map<string, FechamentoCaixaJson[]> =>
  Map.groupBy(
    closings(context).list({ match: { situacao: "PENDENTE" }, orderBy: [{ fieldName: "numero", direction: "DESC" }] }),
    (closing) => drawerOfClosing(context, closing),
  );

export const waitingIn = (context: Context, drawer: string): FechamentoCaixaJson[] =>
  allWaiting(context).get(drawer) ?? [];

/** The last closing of a drawer that was not rejected, or the last one before a moment. */
export const lastCount = (
  context: Context,
  drawer: string,
  { except = "", before = "" } = {},
): FechamentoCaixaJson | undefined => {
  const counted = closings(context).iterate({
    match: { situacao: ["PENDENTE", "ACEITO"] },
    conditions: before ? bounded("dataHoraFinal", ["LT", before]) : [],
    orderBy: [{ fieldName: "dataHoraFinal", direction: "DESC" }],
  });
  for (const closing of counted)
    if (closing.id !== except && drawerOfClosing(context, closing) === drawer) return closing;
  return undefined;
};

/** Of each drawer the last closing, or those that counted it on a day, or first after it; the caller's own come first. */
export function firstCounts(context: Context, moment?: string): FechamentoCaixaJson[] {
  const start = moment && new Date(daySpan(dayOf(moment))!.start);
  const counted = closings(context).list({
    match: { situacao: ["PENDENTE", "ACEITO"] },
    conditions: start ? bounded("dataHoraFinal", ["GTE", start]) : [],
    orderBy: [{ fieldName: "dataHoraFinal", direction: start ? "ASC" : "DESC" }],
    limit: 50,
  });
  const known = new Set<string>();
  const first = counted.filter((closing) => {
    const drawer = drawerOfClosing(context, closing);
    const isFirst = !known.has(drawer) || (moment && dayOf(closing.dataHoraFinal!) === dayOf(moment));
    known.add(drawer);
    return isFirst;
  });
  const isOwn = (closing: FechamentoCaixaJson) => drawerOfClosing(context, closing) === ownDrawerId(context);
  return first.toSorted((a, b) => Number(isOwn(b)) - Number(isOwn(a)));
}

/** Cash of a closing that waits, as the books have it, without what was used since. */
const setAside = (closing: FechamentoCaixaJson): Cents =>
  toCents(cashLine(closing)?.apurado) - toCents(closing.trocoMantido);

/** The same as it was counted: so much of it can be used. */
export const inHand = (closing: FechamentoCaixaJson): Cents =>
  toCents(cashLine(closing)?.informado) - toCents(closing.trocoMantido);

/** The cash that names a drawer, by the account in which it stands. */
const cashBy = (context: Context, gaveta: string | string[]): Map<string, Cents> =>
  new Map(
    [
      ...context
        .records(MovimentoCaixaSchema)
        .sumBy("valor", "caixa", { match: { gaveta, tipoPagamento: "DINHEIRO" } }),
    ].map(([account, amount]) => [account, toCents(amount)]),
  );

/** What must lie in a drawer: all cash that names it, less that of its closings that wait. */
export const mustHold = (context: Context, drawer: string, waiting = waitingIn(context, drawer)): Cents =>
  addCents(cashBy(context, drawer).values()) - addCents(waiting.map(setAside));

/** The drawers that are open or can be opened. What lies in others counts as cash in no drawer. */
function usableDrawers(context: Context): string[] {
  const usual = hasOwnTills(context) ? members(context).map(({ id }) => id!) : [SHARED_DRAWER];
  const open = turns(context).list({ match: { aberto: true } });
  return [...new Set([...usual, ...open.map(drawerOf)])];
}

/** Cash of the till that lies in no drawer, by account. */
function looseBy(context: Context): Map<string, Cents> {
  const usable = usableDrawers(context);
  const held = cashBy(context, usable);
  const waiting = [...allWaiting(context)].flatMap(([drawer, own]) => (usable.includes(drawer) ? [] : own));
  const sales = accountOf(context).id!;
  return new Map(
    cashAccounts(context).map((id) => [
      id,
      balanceOf(context, id, undefined, { tipoPagamento: "DINHEIRO" }) -
        (held.get(fold(id)) ?? 0) -
        (id === sales ? addCents(waiting.map(setAside)) : 0),
    ]),
  );
}

export const looseCash = (context: Context): Cents => Math.max(0, addCents(looseBy(context).values()));

/** Divides an amount among the accounts in which a drawer's cash stands ("": cash in no drawer); the rest is that of sales. */
export function standing(context: Context, drawer: string, amount: Cents): { account: string; amount: Cents }[] {
  const sales = accountOf(context).id!;
  const held = drawer ? cashBy(context, drawer) : looseBy(context);
  const others = cashAccounts(context).filter((id) => id !== sales);
  let left = amount;
  const parts = [sales, ...others].map((account) => {
    const part = Math.min(left, Math.max(0, held.get(drawer ? fold(account) : account) ?? 0));
    left -= part;
    return { account, amount: part };
  });
  parts[0].amount += left;
  return parts.filter((part) => part.amount);
}

/** Cash changes its drawer or its turn, and stays in its account. */
export function carry(
  context: Context,
  amount: Cents,
  from: Place,
  to: Place,
  about: { sourceId: string; descricao: string },
): void {
  if (!amount) return;
  if (amount < 0) return carry(context, -amount, to, from, about);
  const parts =
    from.gaveta === to.gaveta ? [{ account: accountOf(context).id!, amount }] : standing(context, from.gaveta, amount);
  for (const part of parts) {
    const account = accountOf(context, part.account);
    const posting = {
      source: "ABERTURA",
      ...about,
      descricao: about.descricao.slice(0, 200),
      tipoPagamento: "DINHEIRO",
    } as const;
    book(context, account, { ...posting, amount: -part.amount, key: newId() }, from);
    book(context, account, { ...posting, amount: part.amount, key: newId() }, to);
  }
}

/**
 * Uses counted cash of a drawer's closings that wait, and answers how much there was. Accepted, they withdraw so much less.
 * `reason`: its purpose, if not as change.
 */
export function useCounted(context: Context, drawer: string, amount: Cents, reason = ""): Cents {
  let missing = Math.max(0, amount);
  for (const closing of waitingIn(context, drawer)) {
    const part = Math.min(missing, inHand(closing));
    if (part <= 0) continue;
    closings(context).update(closing.id!, {
      ...closing,
      trocoMantido: fromCents(toCents(closing.trocoMantido) + part),
      saidasDepois: [closing.saidasDepois, reason].filter(Boolean).join("; ").slice(0, 500),
    });
    missing -= part;
  }
  return Math.max(0, amount) - missing;
}

/** Movements of one moment stand some milliseconds ahead, one after the other, and so does the end of their turn. */
const MOMENT = 50;

/**
 * The last closings of the drawers with which nobody has worked since a turn began, beside its own: the newest first. `meanwhile`: of those that were
 * closed since then.
 */
export function countedBeside(context: Context, turn: TurnoCaixaJson, meanwhile = false): FechamentoCaixaJson[] {
  const open = turns(context).list({ match: { aberto: true } });
  // What she has done since may have begun a turn without any cash.
  const isUsed = (one: TurnoCaixaJson) => one.comAbertura || cashIn(context, one) !== 0;
  const taken = new Set([turn, ...open.filter(isUsed)].map(drawerOf));
  const begun = Date.parse(turn.inicio!) + MOMENT;
  return [...firstCounts(context), ...[...allWaiting(context).values()].map(([last]) => last)]
    .filter((closing) => Date.parse(closing.dataHoraFinal!) > begun === meanwhile)
    .filter((closing) => !taken.has(drawerOfClosing(context, closing)))
    .toSorted((a, b) => b.dataHoraFinal!.localeCompare(a.dataHoraFinal!));
}

/** Who has begun with the change of a drawer since it was counted: there the same drawer goes on. */
function heirOf(context: Context, drawer: string): string | undefined {
  const last = lastCount(context, drawer);
  if (!last) return undefined;
  const left = context.records(MovimentoCaixaSchema).first({
    match: { gaveta: drawer, source: "ABERTURA", turnoId: "" },
    conditions: bounded("createdAt", ["GTE", last.dataHoraFinal!]),
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
  });
  const heir = drawerOf(turns(context).find(left?.sourceId ?? "") ?? { operadorId: drawer });
  return heir === drawer ? undefined : heir;
}

/** Cash of another drawer, of which a closing that waits may have `counted` a part, lies in that of a turn from now on. */
export function takeFrom(
  context: Context,
  turn: TurnoCaixaJson,
  other: string,
  part: Cents,
  {
    counted = part - Math.max(0, mustHold(context, other)),
    reason = `troco para ${turn.operadorNome}`,
    descricao = "Dinheiro de outra gaveta, para a abertura",
  } = {},
): void {
  useCounted(context, other, counted, reason);
  const [from, to] = [other, drawerOf(turn)].map((gaveta) => ({ gaveta, turnoId: "" }));
  carry(context, part, from, to, { sourceId: turn.id!, descricao });
}

/**
 * Where a till is handed to the next shift, its change lies in the drawer of whoever has closed it, counted or accepted. Answers how much of an
 * amount was taken over. `isSure`: only from a drawer that holds just so much, or that goes on from the own one.
 */
export function takeOver(context: Context, turn: TurnoCaixaJson, amount: Cents, isSure = false): Cents {
  const gaveta = drawerOf(turn);
  let missing = Math.max(0, amount);
  if (!missing) return 0;
  // Two who change places: whoever opened first has left just so much of her count.
  const swapped = turns(context)
    .list({ match: { aberto: true, comAbertura: true } })
    .map(drawerOf)
    .find((other) => other !== gaveta && addCents(waitingIn(context, other).map(inHand)) === amount);
  const heir = heirOf(context, gaveta);
  const others = [...new Set(countedBeside(context, turn).map((closing) => drawerOfClosing(context, closing)))]
    .map((other) => ({ other, there: liesIn(context, other) }))
    .map((one) => ({ ...one, fit: Number(one.there === amount) || Number(one.other === heir) / 2 }))
    .filter(({ fit }) => fit || !isSure)
    .toSorted((a, b) => b.fit - a.fit);
  for (const { other, there } of swapped ? [{ other: swapped, there: amount }] : others) {
    const part = Math.min(missing, there);
    takeFrom(context, turn, other, part, other === swapped ? { counted: part } : {});
    missing -= part;
  }
  return amount - missing;
}

/** A drawer, with its turn if that is open. */
export const drawerPlace = (context: Context, gaveta: string): Place => ({
  gaveta,
  turnoId:
    turns(context)
      .list({ match: { aberto: true } })
      .find((turn) => drawerOf(turn) === gaveta)?.id ?? "",
});

/** All cash that can be taken out of a drawer: counted money that waits is still there, too. */
export const liesIn = (context: Context, drawer: string, waiting = waitingIn(context, drawer)): Cents =>
  Math.max(0, mustHold(context, drawer, waiting)) + addCents(waiting.map((closing) => Math.max(0, inHand(closing))));

/** From where cash goes that somebody without an open turn pays out: his own drawer, else the only one that holds so much. */
export function payingPlace(context: Context, amount: Cents, wanted = context.caller.user?.id ?? ""): Place {
  const waiting = allWaiting(context);
  const able = [...new Set([...usableDrawers(context), ...waiting.keys()])].filter(
    (drawer) => liesIn(context, drawer, waiting.get(drawer) ?? []) >= amount,
  );
  const drawer = able.includes(wanted) ? wanted : able.length === 1 ? able[0] : SOME_DRAWER;
  return drawerPlace(context, drawer);
}

/** If just all cash of the closed drawers is carried away, each of them is empty: it lies in none from then on. */
function emptyClosed(context: Context, amount: Cents): boolean {
  const open = new Set(
    turns(context)
      .list({ match: { aberto: true } })
      .map(drawerOf),
  );
  const closed = usableDrawers(context)
    .filter((gaveta) => !open.has(gaveta))
    .map((gaveta) => ({ gaveta, cents: mustHold(context, gaveta) }))
    .filter(({ cents }) => cents);
  const all = addCents(closed.map(({ cents }) => cents)) + addCents(looseBy(context).values());
  if (closed.length < 2 || all !== amount) return false;
  for (const { gaveta, cents } of closed)
    carry(
      context,
      cents,
      { gaveta, turnoId: "" },
      { gaveta: "", turnoId: "" },
      { sourceId: "", descricao: "Dinheiro de todas as gavetas, levado junto" },
    );
  return true;
}

/**
 * Where cash goes or comes from that the office moves between accounts. It takes cash in no drawer first, and of a turn no more
 * than its drawer holds.
 */
export function transferPlace(context: Context, amount: Cents): Place {
  const own = currentTurn(context);
  if (amount > 0) {
    if (own) return { turnoId: own.id!, gaveta: drawerOf(own) };
    return { turnoId: "", gaveta: hasOwnTills(context) ? "" : SHARED_DRAWER };
  }
  if (looseCash(context) >= -amount || emptyClosed(context, -amount)) return { turnoId: "", gaveta: "" };
  return payingPlace(context, -amount, own && drawerOf(own));
}

/** If a drawer gives out more cash than it has, the rest comes from its closings that wait. */
export function coverDrawer(context: Context, { turnoId, gaveta }: Place, descricao: string): void {
  const turn = stillOpen(context, turnoId);
  // The turn was counted already: its closing is compared anew.
  if (!gaveta || gaveta === SOME_DRAWER || (turnoId && !turn)) return;
  const used = useCounted(context, gaveta, -mustHold(context, gaveta), descricao);
  if (!turn || !used) return;
  turns(context).update(turn.id!, { ...turn, usouDeAntes: fromCents(toCents(turn.usouDeAntes) + used) });
  carry(
    context,
    used,
    { gaveta, turnoId: "" },
    { gaveta, turnoId: turn.id! },
    { sourceId: turn.id!, descricao: `Dinheiro de antes, que estava no caixa: ${descricao}` },
  );
}

/** Others may have had the same reason. */
const withoutOne = (reasons: string[], gone: string): string[] => {
  const place = reasons.lastIndexOf(gone);
  return reasons.filter((_reason, index) => index !== place);
};

/**
 * Nothing was paid out after all: counted cash that `coverDrawer` took for it, and that is still there, waits again. `coming` is
 * about to be booked there.
 */
export function uncoverDrawer(
  context: Context,
  { turnoId, gaveta }: Place,
  descricao: string,
  coming: Cents = 0,
): void {
  const turn = stillOpen(context, turnoId);
  const there = coming + (turn ? cashIn(context, turn) : mustHold(context, gaveta));
  const unused = Math.max(0, Math.min(turn ? toCents(turn.usouDeAntes) : coming, there));
  let left = unused;
  for (const closing of waitingIn(context, gaveta)) {
    const part = Math.min(left, toCents(closing.trocoMantido));
    if (part <= 0) continue;
    closings(context).update(closing.id!, {
      ...closing,
      trocoMantido: fromCents(toCents(closing.trocoMantido) - part),
      saidasDepois: withoutOne(closing.saidasDepois?.split("; ") ?? [], descricao).join("; "),
    });
    left -= part;
  }
  if (!turn || left === unused) return;
  const back = unused - left;
  turns(context).update(turn.id!, { ...turn, usouDeAntes: fromCents(toCents(turn.usouDeAntes) - back) });
  carry(
    context,
    back,
    { gaveta, turnoId: turn.id! },
    { gaveta, turnoId: "" },
    { sourceId: turn.id!, descricao: `Dinheiro de antes, que não saiu do caixa: ${descricao}` },
  );
}
