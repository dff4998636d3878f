/**
 * What leaves without a buyer is missed by no count: whoever writes goods off could take them home. So the word of the week names
 * who has written off how much in a month, unless that goes on as it was told.
 */
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { joinWeek, tellsAgain, type ToldSums } from "../../../core/weekWord.ts";
import { mayHear } from "../../../core/notifications.ts";

interface Loss {
  userId?: string;
  /** In reais, by what it had cost. */
  cost: number;
}

const permission = "vendas.pedido.estorno";
const DAYS = 28;
/** Each shop breaks something in a month. */
const WORTH_A_LINE = 100_00;
const TOLD = "gateway.Losses";

/** Nothing is sold for so many times its cost. */
const UNLIKELY = 10;
/** An entry at next to nothing makes goods cheap for as long as it stands, and many shops enter no costs: then it is half of the price. */
export function costOf(context: Context, produtoId = "", custoUnitario = 0): number {
  const { custoMedio = 0, precoCusto = 0, valorUnitario = 0 } = context.records(ProdutoSchema).find(produtoId) ?? {};
  const cost = Math.max(custoUnitario, custoMedio, precoCusto);
  return cost * UNLIKELY < valorUnitario ? valorUnitario / 2 : cost;
}

/** `lossesIn` answers what was written off between two moments. `what`: "Perdas, quebras e contagens a menos em 28 dias". */
export function tellLosses(what: string, lossesIn: (context: Context, from: string, until: string) => Loss[]): void {
  joinWeek({
    permission,
    textOf: (context, _from, until, note) => {
      const { store, orgId } = context;
      const told = structuredClone(store.get(TOLD, orgId, what)?.data.told ?? {}) as unknown as ToldSums;
      const losses = lossesIn(context, startOf(addDays(dayOf(until), -DAYS)), until);
      const news = [...Map.groupBy(losses, ({ userId = "" }) => userId)].flatMap(([id, own]) => {
        const user = context.users.find(id);
        const cents = toCents(sum(own.map(({ cost }) => cost)));
        if (!user || cents < WORTH_A_LINE || mayHear(context, permission, user)) return [];
        return tellsAgain(told, id, cents, { weeks: DAYS / 7 }) ? { name: user.name, cents } : [];
      });
      note(TOLD, what, { told });
      if (!news.length) return "";
      const names = news
        .toSorted((one, other) => other.cents - one.cents)
        .map(({ name, cents }) => `${name} ${formataDinheiro(fromCents(cents))}`);
      return `${what}: ${names.join(", ")}`;
    },
  });
}
