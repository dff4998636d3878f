/** What happened at a till beside its sales: whoever accepts its closing has to know of it. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type {
  DinheiroEstrangeiroJson,
  EntradaDeOutroJson,
  SangriaJson,
  TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isForeign } from "../../../../src/core/money/currencies.ts";
import { sum, toCents } from "../../../../src/core/money/money.ts";
import { documentSources } from "../../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../../core/context.ts";
import { during } from "./balances.ts";
import { turns } from "./turns.ts";

/**
 * What left the drawer of a turn: whoever accepts its closing compares it with what he was handed. Change for another till is in the count of that
 * one, and named as well: somebody could take out as much as the manager has just brought there.
 */
export function withdrawalsOf(context: Context, turnoId: string[]): SangriaJson[] {
  const movements = context.records(MovimentoCaixaSchema);
  const source = "SANGRIA";
  const tillOf = (sourceId = ""): string | undefined => {
    const change = movements.list({ match: { source: "SUPRIMENTO", sourceId } }).find((one) => !one.reversedById);
    return change?.turnoId && turns(context).find(change.turnoId)?.operadorNome;
  };
  return movements
    .list({ match: { turnoId, source }, orderBy: [{ fieldName: "code" }] })
    .filter(({ valor, reversedById }) => toCents(valor) < 0 && !reversedById)
    .map(({ id, sourceId, createdAt: em, valor, descricao, userName }) => ({
      em,
      userName,
      valor: -Number(valor),
      contaNome: movements.list({ match: { source, sourceId } }).find((other) => other.id !== id)?.caixaNome,
      trocoPara: tillOf(sourceId),
      descricao,
    }));
}

/** What others say they have put into the drawer: who counts it may miss their cash, or their slips, and has to know whom to ask. */
export function receivedByOthers(
  context: Context,
  turnoId: string[],
  operatorId = "",
  tipoPagamento = "DINHEIRO",
): EntradaDeOutroJson[] {
  const movements = context.records(MovimentoCaixaSchema);
  const match = { turnoId, tipoPagamento, source: ["PEDIDO", "TITULO", "ABERTURA", "SUPRIMENTO"] };
  // What an opening or a count has found in the drawer was only booked into the turn: nobody has brought it.
  const layThere = ({ source, sourceId, caixa, valor = 0 }: MovimentoCaixaJson) =>
    source === "ABERTURA" && movements.exists({ match: { source, sourceId, caixa, turnoId: "", valor: -valor } });
  const received = movements.list({ match }).filter((movement) => !layThere(movement));
  const byUser = Map.groupBy(received, ({ userId = "" }) => userId);
  return [...byUser].flatMap(([userId, movements]) => {
    const valor = sum(movements.map((movement) => movement.valor));
    return userId && userId !== operatorId && valor > 0 ? { userName: movements[0].userName, valor } : [];
  });
}

/** Cash in other currencies, which is counted in no drawer: whoever accepts the closing asks for it. */
export function foreignCash(context: Context, turn: TurnoCaixaJson, until: string): DinheiroEstrangeiroJson[] {
  const accounts = context.records(CaixaSchema).list();
  return accounts
    .filter(({ tipoMoeda }) => isForeign(tipoMoeda))
    .flatMap(({ id = "", nome, tipoMoeda }) => {
      const valor = context.records(MovimentoCaixaSchema).sum("valor", {
        match: {
          caixa: id,
          tipoPagamento: "DINHEIRO",
          source: documentSources,
          ...(turn.operadorId && { userId: turn.operadorId }),
        },
        conditions: during(["GTE", turn.inicio!], ["LTE", until]),
      });
      return toCents(valor) ? [{ contaNome: nome, moeda: tipoMoeda, valor }] : [];
    });
}
