/** Money that was launched as new, and whose debt was entered later for a larger sum: an advance, a deposit. */
import { toCents } from "../../../../src/core/money/money.ts";
import { lines, movementsOfLine } from "../shared/statementLines.ts";
import { type Asked, onDay, openIn, type Recogniser, type SameMoney } from "./asked.ts";
import { isEnteredAfter, launchedUntil } from "./enteredLater.ts";
import { idOf, invoicesOf, owedIn } from "./invoices.ts";
import { payTogether } from "./paying.ts";
import { ofSender } from "./people.ts";

/** Whether with this line the advance comes to all that is open, or to a part of it. */
function advance(asked: Asked, isAll: boolean): SameMoney | undefined {
  const { context, line, isIncome, invoices, paid } = asked;
  const rest = owedIn(invoices) - paid;
  if (rest <= 0) return undefined;
  const [first] = invoices;
  const earlier = launchedUntil(context, line.caixaId!, line.data!)
    .flatMap((own) => {
      const amount = isIncome ? toCents(own.valor) : -toCents(own.valor);
      const isFitting = isAll ? amount === rest : amount > 0 && amount < rest;
      if (!isFitting || !invoices.some((one) => isEnteredAfter(idOf(one), own.id))) return [];
      const told = lines(context).find(own.sourceId!);
      const isWhole = told?.situacao === "CONCILIADO" && movementsOfLine(told).join() === own.id;
      return isWhole && ofSender(context, told, [first!], ({ name }) => name).length ? told : [];
    })
    .at(-1);
  if (!earlier) return undefined;
  const before = `os ${asked.money(Math.abs(toCents(earlier.valor)))} que foram lançados do extrato em ${onDay(earlier.data)}`;
  const what = isAll ? "tudo" : "o que vence primeiro";
  return {
    question: `${openIn(asked, invoices)} ${asked.money()} e ${before} pagam ${what}.`,
    about: [earlier.movimentoCaixaId],
    agree() {
      payTogether(context, line, invoices);
      const open = lines(context).update(earlier.id!, { ...earlier, situacao: "PENDENTE" });
      payTogether(context, open, invoicesOf(context, { ...line, data: earlier.data }, first!.person));
    },
  };
}

export const withAdvance: Recogniser = (asked) => advance(asked, true);

/** Such as the deposit for a work of which the first stage is paid. */
export const besideAdvance: Recogniser = (asked) => advance(asked, false);
