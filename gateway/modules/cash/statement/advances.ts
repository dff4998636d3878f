/** Money that was launched as new, and whose debt was entered later for a larger sum: an advance, a deposit. */
import { toCents } from "../../../../src/core/money/money.ts";
import { lines, movementsOfLine } from "../shared/statementLines.ts";
import { onDay, openIn, type Recogniser } from "./asked.ts";
import { isEnteredAfter, launchedUntil } from "./enteredLater.ts";
import { idOf, invoicesOf, owedIn } from "./invoices.ts";
import { payTogether } from "./paying.ts";
import { ofSender } from "./people.ts";

/** With this line the advance comes to all that is open. */
export const withAdvance: Recogniser = (asked) => {
  const { context, line, isIncome, invoices, paid } = asked;
  const rest = owedIn(invoices) - paid;
  if (rest <= 0) return undefined;
  const [first] = invoices;
  const advances = launchedUntil(context, line.caixaId!, line.data!).flatMap((own) => {
    const isRest = toCents(own.valor) === (isIncome ? rest : -rest);
    if (!isRest || !invoices.some((one) => isEnteredAfter(idOf(one), own.id))) return [];
    const earlier = lines(context).find(own.sourceId!);
    const isWhole = earlier?.situacao === "CONCILIADO" && movementsOfLine(earlier).join() === own.id;
    return isWhole && ofSender(context, earlier, [first!], ({ name }) => name).length ? earlier : [];
  });
  const [earlier] = advances;
  return (
    earlier && {
      question: `${openIn(asked, invoices)} ${asked.money()} e os ${asked.money(rest)} que foram lançados do extrato em ${onDay(earlier.data)} pagam tudo.`,
      about: [earlier.movimentoCaixaId],
      agree() {
        payTogether(context, line, invoices);
        const open = lines(context).update(earlier.id!, { ...earlier, situacao: "PENDENTE" });
        payTogether(context, open, invoicesOf(context, { ...line, data: earlier.data }, first!.person));
      },
    }
  );
};
