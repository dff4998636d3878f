/** Cash that a till has sent to the safe, and that somebody writes down there by hand: it has only changed its place, and is no income. */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { cashAccounts } from "./shared/accounts.ts";
import { around } from "./shared/balances.ts";
import { isStanding, staysOutside } from "./shared/movements.ts";

/** It is written down in the evening, or the next morning. */
const DAYS = 1;

const WRITTEN = "escrito-";
/** How such a movement is called, which arrives for a withdrawal. */
export const writtenDown = (id: string): string => `${WRITTEN}${id}`;
/** Whoever deletes it leaves the till's withdrawal as it was. */
export const isWrittenDown = ({ sourceKey = "" }: MovimentoCaixaJson): boolean => sourceKey.includes(WRITTEN);

/**
 * The withdrawal whose cash arrives with this movement, if the till hasn't said where it went. If it has, the cash is in the safe already, and is
 * refused; whoever says what it was has other money.
 */
export function withdrawalOf(
  context: Context,
  { id = "", nome, tipo }: CaixaJson,
  { valor, planoContaId, pessoaId, createdAt = new Date().toISOString() }: MovimentoCaixaJson,
): MovimentoCaixaJson | undefined {
  const isSafe = tipo !== "TIPO_CAIXA_BANCO" && tipo !== "TIPO_CAIXA_CARTAO" && !cashAccounts(context).includes(id);
  if (!isSafe || planoContaId || pessoaId) return undefined;
  const movements = context.records(MovimentoCaixaSchema);
  const withdrawn = movements
    .list({
      match: { source: "SANGRIA", tipoPagamento: "DINHEIRO", valor: -Number(valor) },
      conditions: around([createdAt], DAYS, DAYS),
    })
    .filter((one) => !one.planoContaId && isStanding(one));
  const underway = withdrawn.find((one) => staysOutside(context, one));
  const arrived = withdrawn.find(({ sourceId }) =>
    movements.list({ match: { source: "SANGRIA", sourceId, caixa: id } }).some(isStanding),
  );
  if (!underway && arrived)
    throw invalid(
      `Os ${formataDinheiro(valor)} da sangria de ${arrived.userName} já estão em ${nome}. Se é outro dinheiro, informe o plano de contas.`,
      "movimentoCaixa.planoContaId",
    );
  return underway;
}
