/**
 * What was owed for imported sales used to bear the day of the import, where the income statement would count years of sales
 * in one month. Once for each company, such titles get the days of their sales.
 */
import { dayOf } from "../../../src/core/money/days.ts";
import { beside } from "../../core/beside.ts";
import type { Context } from "../../core/context.ts";
import { inTurns } from "../../core/pieces.ts";
import { everyDay } from "../titles/shared/daily.ts";
import { dateBack, titles } from "../titles/shared/titles.ts";
import { orders } from "./shared/orders.ts";
import { SALE, titleKey } from "./shared/saleTitles.ts";

const DONE = "gateway.ImportedTitles";

const findOwed = beside("titles of imported sales", (context) =>
  Array.from(orders(context).iterate({ match: { importado: true } }), ({ pagamentos = [] }) =>
    pagamentos.flatMap((payment) =>
      payment.createdAt
        ? (payment.parcelas ?? []).map((part) => ({ origemId: titleKey(payment, part), at: payment.createdAt! }))
        : [],
    ),
  ).flat(),
);

export async function dateImported(context: Context): Promise<void> {
  const { store, orgId } = context;
  if (store.get(DONE, "", orgId)) return;
  await inTurns(await findOwed(context, {}), ({ origemId, at }) => {
    const title = titles(context).first({ match: { origem: SALE, origemId } });
    if (title && dayOf(title.createdAt!) !== dayOf(at)) dateBack(context, title.id!, at);
  });
  store.put(DONE, "", { id: orgId, data: {} });
}
everyDay(dateImported);
