/** Books the money of a bank line as new. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { postMovement } from "../shared/movements.ts";

/** What the user says of money that is new. */
export type Said = Pick<
  MovimentoCaixaJson,
  "descricao" | "planoContaId" | "planoContaNome" | "pessoaId" | "pessoaNome"
>;

/** Books the line's money as new, or a part of it. */
export const launch = (
  context: Context,
  line: ExtratoLancamentoJson,
  said: Said,
  { amount = toCents(line.valor), key = line.id! } = {},
): MovimentoCaixaJson =>
  postMovement(context, {
    ...said,
    ...{ account: line.caixaId, amount, source: "EXTRATO", sourceId: line.id!, key },
    ...{ createdAt: line.data, competence: line.data, turnoId: "", tipoPagamento: "TRANSFERENCIA BANCARIA" },
    docNumber: line.documento?.slice(0, 60),
  });
