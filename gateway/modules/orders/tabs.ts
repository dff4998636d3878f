/**
 * Regulars have their purchases written down, and pay once a month: who gets no message of each may pay for what strangers have bought in cash.
 * Colleagues sell to them as well, so each one is held against his own weeks before.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { isOnCredit } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { usualBefore, type DaySums } from "../../core/risen.ts";
import { tellsAgain, weeksBefore, type Note, type ToldSums } from "../../core/weekWord.ts";
import { addressesOf } from "../people/shared/contacts.ts";

const KNOWN = "gateway.Tabs";
const MOST_WEEKS = 10;

/** By colleague and day. */
type Week = Record<string, Record<Day, Cents>>;

/**
 * One instance gathers one week: add takes in each closed sale first, then lines holds every
 * colleague's total against what was usual before. Nothing is cleared in between, so another week
 * needs a new instance.
 */
export class Tabs {
  private readonly context: Context;
  private readonly isTold: (userId: string) => boolean;
  private readonly week: Week = {};
  private readonly hears = new Map<string, boolean>();

  /** `isTold`: whether the word of the week may name this user. */
  constructor(context: Context, isTold: (userId: string) => boolean) {
    this.context = context;
    this.isTold = isTold;
  }

  /**
   * Looks each customer up once and remembers the answer. An id without a record counts as heard,
   * so its sales are left out rather than held against anybody.
   */
  private isUnheard(personId: string): boolean {
    if (!this.hears.has(personId)) {
      const person = this.context.records(PersonSchema).find(personId);
      this.hears.set(personId, !person || addressesOf(this.context, person).length > 0);
    }
    return !this.hears.get(personId);
  }

  add({ dataHoraFechamento = "", pagamentos = [], pessoa }: PedidoJson): void {
    for (const { tipoPagamento, userId, valorPago, ...payment } of pagamentos) {
      // Without a user there is nobody to count it for, and without a person's id nobody whose
      // addresses could be looked up.
      if (!userId || !isOnCredit(tipoPagamento) || !isEffective(payment) || !pessoa?.id) continue;
      if (!this.isUnheard(pessoa.id)) continue;
      const [own, day] = [(this.week[userId] ??= {}), dayOf(dataHoraFechamento)];
      own[day] = (own[day] ?? 0) + toCents(valorPago);
    }
  }

  lines(note: Note): string[] {
    const { context, week } = this;
    // A copy, so that what tellsAgain may do to it stays out of the stored record until it is
    // handed to note below.
    const told = structuredClone(context.store.get(KNOWN, context.orgId, "told")?.data ?? {}) as unknown as ToldSums;
    const sums = new Map<string, DaySums>();
    // This week comes last because a later entry for the same day replaces the earlier one instead
    // of adding to it: 5000 cents kept for a day and 8000 now give 8000, not 13000. It also
    // guarantees an entry in sums for every id of the week.
    for (const one of [...weeksBefore(context, note, KNOWN, week, MOST_WEEKS), week])
      for (const [id, days] of Object.entries(one))
        sums.set(id, new Map([...(sums.get(id) ?? []), ...(Object.entries(days) as [Day, Cents][])]));
    const names = Object.entries(week).flatMap(([id, days]) => {
      const others = [...sums].flatMap(([other, own]) => (other === id ? [] : [own]));
      const usual = this.isTold(id) ? usualBefore(sums.get(id)!, others, addDays(today(), -1)) : undefined;
      const now = addCents(Object.values(days));
      // Whoever may not be named, or has no usual sum yet, drops out before tellsAgain is asked,
      // so told is not consulted for them.
      if (usual === undefined || !tellsAgain(told, id, now)) return [];
      const [sold, before] = [now, usual].map((cents) => formataDinheiro(fromCents(cents)));
      return `${context.users.find(id)?.name} ${sold} (antes ${before} por semana)`;
    });
    // Noted even when no name is left to tell.
    note(KNOWN, "told", told);
    return names.length ? [`Vendas a prazo a clientes que não recebem aviso da compra: ${someOf(names)}`] : [];
  }
}
