/** What a supplier owes back, because a bill of his was paid twice. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { Context } from "../../../core/context.ts";
import { pick } from "../../../core/pick.ts";
import { dateBack, forgetTakenBack, makeTitles, takeBackTitles } from "./titles.ts";

export const PAID_TWICE = "PAGO_DUAS_VEZES";

/** Owes the company what this line of the bank has paid once more, or so much too much. It takes off the expense, and counts on its day. */
export function paidTwiceBack(
  context: Context,
  bill: ContasJson,
  { id = "", data = "", valor }: ExtratoLancamentoJson,
  what = "Pago duas vezes",
): void {
  const places = ["planoContaId", "planoContaNome", "centroCustoId", "centroCustoNome", "numDocumento"] as const;
  const [title] = makeTitles(context, { tipo: "rec", origem: PAID_TWICE, origemId: id }, [
    {
      ...pick(bill, ["pessoaId", "pessoaNome", "pessoaCpfCnpj", ...places]),
      key: "volta",
      valor: -valor!,
      descricao: `${what}: ${bill.descricao}`,
    },
  ]);
  dateBack(context, title!.id!, data);
}

/** The line was something else after all. `never`: from the start, so that the month of its payment counts neither of them. */
export function notPaidTwice(context: Context, lineId: string, reason: string, never: boolean): void {
  const origin = { origem: PAID_TWICE, origemId: lineId } as const;
  takeBackTitles(context, origin, reason, { remove: never });
  if (never) forgetTakenBack(context, origin);
}
