/** Money that a bank line brings or takes though it was typed as paid in cash. */
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { toCents } from "../../../../src/core/money/money.ts";
import { orders } from "../../orders/shared/orders.ts";
import { titles } from "../../titles/shared/titles.ts";
import { around } from "../shared/balances.ts";
import { closings } from "../shared/drawer.ts";
import { unexplained } from "../shared/fit.ts";
import { isStanding } from "../shared/movements.ts";
import { moveToCount, neverThere } from "../shared/seen.ts";
import { lines, movementsOfLine, paidOn } from "../shared/statementLines.ts";
import { type Asked, onDay, type Recogniser, type SameMoney } from "./asked.ts";
import { invoiceOf, invoiceOfSale } from "./invoices.ts";
import { SENT } from "./names.ts";
import { payTogether } from "./paying.ts";
import { wordsOf } from "./payoutSales.ts";
import { ofSender } from "./people.ts";
import { TWIN_DAYS } from "./reach.ts";
import { takeBack } from "./takingBack.ts";

/** What these payments were for is paid by the line instead, and no drawer lacks their cash. */
export function paidByLine(asked: Asked, typed: readonly MovimentoCaixaJson[]): SameMoney {
  const { context, line, isIncome } = asked;
  const [{ pessoaNome, descricao, createdAt }] = typed as [MovimentoCaixaJson];
  return {
    question:
      `${asked.money()} foram digitados por engano como dinheiro em ${onDay(createdAt)}, e ${isIncome ? "vieram" : "saíram"} por esta linha:` +
      ` ${isIncome && pessoaNome ? `${pessoaNome} pagou só uma vez` : descricao}.`,
    about: typed.map(({ id }) => id),
    agree() {
      const { id: counted = "" } = neverThere(context, { ...typed[0], valor: line.valor }) ?? {};
      for (const payment of typed) takeBack(context, payment, `Pago pelo banco: ${line.descricao}`);
      const day = paidOn(line);
      const open = typed.map(({ source, sourceId = "" }) =>
        source === "TITULO"
          ? invoiceOf(titles(context).get(sourceId), day)
          : invoiceOfSale(context, orders(context).get(sourceId), day),
      );
      payTogether(context, line, open);
      if (!isIncome) return;
      // The count has it as Pix.
      for (const id of movementsOfLine(lines(context).get(line.id!))) {
        const closing = closings(context).find(counted);
        const come = context.records(MovimentoCaixaSchema).get(id);
        if (closing && unexplained(closing, "PIX") >= toCents(come.valor))
          moveToCount(context, closing, { ...come, tipoPagamento: "PIX" });
      }
    },
  };
}

/** A sale, debt or bill of this amount, if the till's count has lacked its cash, or found that it was still there. */
export const typedAsCash: Recogniser = (asked) => {
  const { context, line } = asked;
  if (!SENT.test(wordsOf(line))) return undefined;
  const typed = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { valor: line.valor, tipoPagamento: "DINHEIRO", source: ["PEDIDO", "TITULO"] },
      conditions: around([line.data!], 1, TWIN_DAYS),
    })
    .filter((one) => isStanding(one) && neverThere(context, one));
  const own = ofSender(context, line, typed, ({ pessoaNome }) => pessoaNome)[0];
  const payment = own ?? typed.find(({ pessoaNome }) => !pessoaNome);
  return payment && paidByLine(asked, [payment]);
};
